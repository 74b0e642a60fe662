#pragma once

#include "../Block.h"
#include "../Resampler.h"
#include "../VoEFile.h"

namespace webrtc {
inline namespace engine {

/// Gives blocks to the application at the rate that it wants.
class StreamTap {
public:
    StreamTap(OutStream& stream, int rate) : mStream(stream), mResampler(kSampleRate, rate) {}

    void write(BlockView block) {
        Block sound;
        const auto samples = mResampler.process(block, sound);
        mStream.Write(sound.data(), static_cast<int>(samples * sizeof(std::int16_t)));
    }

private:
    OutStream& mStream;
    Resampler mResampler;
};

}  // namespace engine
}  // namespace webrtc
