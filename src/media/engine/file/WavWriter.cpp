/*
 * Writes a header of 44 bytes and appends sound behind it. `create` writes the header for no
 * sound, `write` renews it after about each second of sound, and the destructor does so a last
 * time before it closes the file. `mBytes` counts the sound that was accepted, `mHeaderBytes` what
 * the header was last given.
 */
#include "WavWriter.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "base/LocalFile.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kHeaderSize = 44;

}  // namespace

std::unique_ptr<WavWriter> WavWriter::create(const std::string& path, int rate) {
    Orvane::makeFileFor(0600, path);  // what people say is for nobody else
    std::FILE* const file = std::fopen(path.c_str(), "wbe");
    if (!file) return nullptr;
    std::unique_ptr<WavWriter> writer(new WavWriter(file, rate));
    if (!writer->updateHeader()) return nullptr;
    return writer;
}

// `hasName` uses `mFile`, which is declared before `mHadName` and therefore set by then.
WavWriter::WavWriter(std::FILE* file, int rate) : mFile(file), mRate(rate), mHadName(hasName()) {}

WavWriter::~WavWriter() {
    // A full disk may have refused the latest sound, which the header must not promise.
    std::fflush(mFile);
    struct stat status {};
    if (::fstat(::fileno(mFile), &status) == 0 && status.st_size >= kHeaderSize) {
        // If 32000 bytes were accepted but the file has only 20044, the header gets 20000.
        mBytes = static_cast<std::uint32_t>(
            std::min<std::int64_t>(mBytes, status.st_size - kHeaderSize));
    }
    updateHeader();
    std::fclose(mFile);
}

bool WavWriter::write(std::span<const std::int16_t> samples) {
    static_assert(std::endian::native == std::endian::little);
    const auto bytes = static_cast<std::uint32_t>(samples.size_bytes());
    constexpr std::uint32_t kLargest = 0xffff'0000;  // the format counts in 32 bits
    // Subtracts instead of adding, since a sum could wrap in 32 bits. On failure `mBytes` stays as
    // it was.
    if (bytes > kLargest - mBytes ||
        std::fwrite(samples.data(), 1, samples.size_bytes(), mFile) != samples.size_bytes()) {
        return false;
    }
    mBytes += bytes;
    const std::uint32_t second = 2 * static_cast<std::uint32_t>(mRate);
    // At 16 kHz the header is renewed, and a deletion noticed, once 32000 more bytes are there.
    return mBytes < mHeaderBytes + second || (updateHeader() && !isDeleted());
}

bool WavWriter::isDeleted() const {
    return mHadName && !hasName();
}

bool WavWriter::hasName() const {
    struct stat status {};
    // When `fstat` fails the file counts as named, so that alone does not pass for a deletion.
    return ::fstat(::fileno(mFile), &status) != 0 || status.st_nlink > 0;
}

bool WavWriter::updateHeader() {
    mHeaderBytes = mBytes;
    std::array<std::uint8_t, kHeaderSize> header{};
    const auto text = [&](std::size_t at, const char* four) {
        std::memcpy(header.data() + at, four, 4);
    };
    const auto number = [&](std::size_t at, std::uint32_t value, std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) {
            header[at + i] = static_cast<std::uint8_t>(value >> (8 * i));
        }
    };
    const auto rate = static_cast<std::uint32_t>(mRate);
    text(0, "RIFF");
    // The size leaves out the first 8 bytes: 44 - 8 = 36, plus the sound.
    number(4, 36 + mBytes, 4);
    text(8, "WAVE");
    text(12, "fmt ");
    number(16, 16, 4);
    number(20, 1, 2);  // PCM
    number(22, 1, 2);  // channel
    number(24, rate, 4);
    number(28, 2 * rate, 4);
    number(32, 2, 2);
    number(34, 16, 2);
    text(36, "data");
    number(40, mBytes, 4);
    // Goes back to the end, or the next samples would overwrite the sound from its start. The
    // flush hands header and sound to the system, which keeps them if the process dies.
    return std::fseek(mFile, 0, SEEK_SET) == 0 &&
           std::fwrite(header.data(), 1, header.size(), mFile) == header.size() &&
           std::fseek(mFile, 0, SEEK_END) == 0 && std::fflush(mFile) == 0;
}

}  // namespace engine
}  // namespace webrtc
