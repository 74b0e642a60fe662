#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <string>

namespace webrtc {
inline namespace engine {

/// Writes a WAV file of 16 bits and one channel. What a process leaves that dies is a file that
/// plays, but for its last second.
class WavWriter {
public:
    /// Null when the file cannot be made. Replaces one that is there.
    static std::unique_ptr<WavWriter> create(const std::string& path, int rate);
    ~WavWriter();

    int sampleRate() const { return mRate; }

    /// False when the disk is full, say; what was written before stays.
    bool write(std::span<const std::int16_t> samples);
    /// Somebody has deleted the file, and what is written to it is lost.
    bool isDeleted() const;

private:
    bool updateHeader();
    WavWriter(std::FILE* file, int rate);
    bool hasName() const;

    std::FILE* const mFile;
    const int mRate;
    const bool mHadName;  ///< files in memory have none
    std::uint32_t mBytes = 0;
    std::uint32_t mHeaderBytes = 0;  // that the file knows of
};

}  // namespace engine
}  // namespace webrtc
