#pragma once

#include <algorithm>
#include <memory>

#include "../VoEFile.h"
#include "SoundSource.h"

namespace webrtc {
inline namespace engine {

/// The application's own sound: 16 bits, 16 kHz, one channel.
class InStreamSource final : public SoundSource {
public:
    explicit InStreamSource(std::shared_ptr<InStream> stream) : mStream(std::move(stream)) {}

    int sampleRate() const override { return 16000; }
    std::size_t read(std::span<std::int16_t> samples) override {
        const int bytes = mStream->Read(samples.data(), static_cast<int>(samples.size_bytes()));
        return bytes <= 0 ? 0
                          : std::min(static_cast<std::size_t>(bytes), samples.size_bytes()) /
                                sizeof(std::int16_t);
    }
    bool rewind() override { return mStream->Rewind() == 0; }

private:
    const std::shared_ptr<InStream> mStream;
};

}  // namespace engine
}  // namespace webrtc
