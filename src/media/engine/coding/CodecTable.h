#pragma once

#include <memory>
#include <span>

#include "../CodecInst.h"
#include "AudioEncoder.h"

namespace webrtc {
inline namespace engine {

/// How a channel sends its voice: the codec, and what is wrapped around it.
struct EncoderSettings {
    CodecInst codec;
    bool vad = false;  ///< silence is not sent
    int vadMode = 0;   ///< 0 to 3, 3 hears the least as speech
    bool comfortNoise = true;
    bool fec = false;
    double projectedLoss = 0;

    bool operator==(const EncoderSettings&) const = default;
};

/// The codecs that this engine has. Any thread.
class CodecTable {
public:
    static std::span<const CodecInst> codecs();

    /// Whether there is a row of this name, rate, packet size, bit rate and number of channels.
    static bool canSend(const CodecInst& codec);

    /// Null for what cannot be sent.
    static std::unique_ptr<AudioEncoder> createEncoder(const EncoderSettings& settings);

    /// What `CreateAudioDecoder` knows the codec by; -1 for none.
    static int decoderIdentifier(const CodecInst& codec);
};

}  // namespace engine
}  // namespace webrtc
