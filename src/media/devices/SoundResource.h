#pragma once

#include <optional>

#include "base/Data.h"

namespace Orvane {
namespace Media {

/// The texts by which applications name sounds, for phones and peer connections alike.
enum class SoundSourceType { Other = 0, Tone = 1, Silence = 2, File = 3, Sequence = 4 };

/// By its beginning: "tone:", "silence:", "file:" or "seq:".
SoundSourceType getSoundSourceType(std::string_view resource);

struct Tone {
    int event = 0;  ///< of RFC 4733, or of the engine's patterns
    int ms = 200;
    int attenuationDb = 10;
};

/// "tone:5;duration=300;attdb=3". None for what is no tone.
std::optional<Tone> parseToneUri(std::string_view resource);

/// The file that a resource names, with or without "file:".
resip::Data soundFile(std::string_view resource);

}  // namespace Media
}  // namespace Orvane
