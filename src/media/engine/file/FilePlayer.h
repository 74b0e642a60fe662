#pragma once

#include <memory>

#include "../Block.h"
#include "SoundSource.h"
#include "base/LooseThread.h"

namespace webrtc {
inline namespace engine {

/// Reads a source up to `ahead` blocks ahead, so that an audio thread always has its next one. Each
/// has its own thread: a network disk or an application may be as slow as it likes.
class FilePlayer final {
public:
    FilePlayer(std::unique_ptr<SoundSource> source, bool loop, float scaling, std::size_t ahead);

    /// Returns when the source is not being read, or after a second: then it ends by itself. At
    /// once when it does so anyway.
    ~FilePlayer();

    /// An audio thread's. False at the end; silence while a slow source gives nothing.
    bool next(MutableBlockView block);

private:
    class Reader;
    const std::shared_ptr<Reader> mReader;
    resip::LooseThread mThread;
};

}  // namespace engine
}  // namespace webrtc
