/*
 * Turns a stream that counts in bytes into a source that counts in samples; the odd byte that one
 * `read` leaves over is kept in `mHalf` and leads the next, until `rewind` drops it.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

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
        const auto bytes = std::as_writable_bytes(samples);
        std::size_t filled = 0;
        if (mHalf) bytes[filled++] = *std::exchange(mHalf, {});
        // One byte is no sample yet, and to return 0 would mean the end, so it reads on until
        // there are two.
        while (filled < sizeof(std::int16_t)) {
            const auto rest = bytes.subspan(filled);
            const int size = mStream->Read(rest.data(), static_cast<int>(rest.size()));
            if (size <= 0) return 0;
            filled += std::min(static_cast<std::size_t>(size), rest.size());
        }
        // Of 5 bytes, 2 samples are returned and the fifth byte waits for its other half.
        if (filled % sizeof(std::int16_t) != 0) mHalf = bytes[filled - 1];
        return filled / sizeof(std::int16_t);
    }
    bool rewind() override {
        mHalf.reset();
        return mStream->Rewind() == 0;
    }
    bool endsByItself() const override { return mStream->EndsByItself(); }

private:
    const std::shared_ptr<InStream> mStream;
    std::optional<std::byte> mHalf;  ///< of a sample: pieces from a network end anywhere
};

}  // namespace engine
}  // namespace webrtc
