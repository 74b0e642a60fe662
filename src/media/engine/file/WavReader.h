#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "SoundSource.h"

namespace webrtc {
inline namespace engine {

/// The sound of a WAV file: 8 to 32 bits, floating point or G.711, up to eight channels, 8 to
/// 192 kHz. The first two channels, which are left and right, are averaged.
class WavReader final : public SoundSource {
public:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    using File = std::unique_ptr<std::FILE, Close>;

    /// Null when the file cannot be opened, is no WAV of these kinds, or has no sound in it, and
    /// when its disk hangs.
    static std::unique_ptr<WavReader> open(const std::string& path);
    static std::unique_ptr<WavReader> read(File file);

    int sampleRate() const override { return mRate; }
    std::size_t read(std::span<std::int16_t> samples) override;
    bool rewind() override;

    std::uint64_t lengthMs() const;
    /// Leaves out what is before `fromMs` and, unless it is 0, from `toMs` on. False when nothing
    /// is left.
    bool cut(int fromMs, int toMs);

private:
    enum class Format { Pcm = 1, Float = 3, ALaw = 6, MuLaw = 7 };

    explicit WavReader(File file) : mFile(std::move(file)) {}
    bool readHeader();
    bool readFormat(std::uint32_t size);
    std::int16_t sampleAt(const std::uint8_t* bytes) const;

    File mFile;
    Format mFormat = Format::Pcm;
    int mRate = 0;
    std::size_t mChannels = 0, mSampleBytes = 0;
    std::uint64_t mBegin = 0, mEnd = 0;  // of the sound, in the file
    std::uint64_t mPosition = 0;
    std::vector<std::uint8_t> mBytes;
};

}  // namespace engine
}  // namespace webrtc
