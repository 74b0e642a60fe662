/*
 * Opens a WAV file, finds its sound and decodes it to 16 bits and one channel. `open` does the
 * slow part on a thread of its own and waits for a limited time; `read` of a file walks the chunks
 * until "data", and needs "fmt " to come before it. From then on `mBegin` and `mEnd` bound the
 * sound in bytes, `cut` narrows them, and `mPosition` has to move together with the file's own
 * position.
 */
#include "WavReader.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <system_error>

#include "../coding/AudioCoderG711.h"
#include "base/LooseThread.h"

namespace webrtc {
inline namespace engine {
namespace {

template <std::size_t kSize>
bool readAll(std::FILE* file, std::array<std::uint8_t, kSize>& bytes) {
    return std::fread(bytes.data(), 1, kSize, file) == kSize;
}

// The first byte is the lowest: 0x34, 0x12 give 0x1234. `count` must not be above 4.
std::uint32_t little(const std::uint8_t* bytes, int count) {
    std::uint32_t value = 0;
    while (count-- > 0) value = value << 8 | bytes[count];
    return value;
}

bool is(const std::uint8_t* bytes, const char* name) {
    return std::memcmp(bytes, name, 4) == 0;
}

/// The whole file in memory. Null when it cannot be read.
WavReader::File copyOf(std::FILE* file, std::size_t size) {
    std::vector<char> bytes(size);
    // The file may have become shorter since its size was taken, so only what was really read is
    // kept.
    bytes.resize(std::fread(bytes.data(), 1, size, file));
    if (bytes.empty()) return nullptr;
    // One byte more: the last one becomes 0.
    WavReader::File copy(::fmemopen(nullptr, bytes.size() + 1, "w+"));
    if (!copy || std::fwrite(bytes.data(), 1, bytes.size(), copy.get()) != bytes.size() ||
        std::fseek(copy.get(), 0, SEEK_SET) != 0) {
        return nullptr;
    }
    return copy;
}

WavReader::File openFile(const std::string& path) {
    // A pipe would hold up whoever opens it.
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return nullptr;
    WavReader::File file(std::fopen(path.c_str(), "rbe"));
    // An announcement that is repeated goes on as it began while somebody writes a new one into its
    // file. Music is too long for that.
    constexpr off_t kAnnouncement = 1 << 20;
    // A file of exactly 1 MiB is still copied; a larger one is read from the disk as it plays.
    if (!file || status.st_size > kAnnouncement) return file;
    return copyOf(file.get(), static_cast<std::size_t>(status.st_size));
}

}  // namespace

std::unique_ptr<WavReader> WavReader::open(const std::string& path) try {
    constexpr std::chrono::seconds kPatience(5);  // a disk may have to wake up
    // The thread's function holds a share of this too, so its result has a place to go even when
    // the wait is over and this function has returned.
    const auto reader = std::make_shared<std::unique_ptr<WavReader>>();
    resip::LooseThread opening([=] { *reader = read(openFile(path)); });
    return opening.end(kPatience) ? std::move(*reader) : nullptr;
} catch (const std::system_error&) {  // the user may have no more threads
    return nullptr;
}

std::unique_ptr<WavReader> WavReader::read(File file) {
    if (!file) return nullptr;
    std::unique_ptr<WavReader> reader(new WavReader(std::move(file)));
    if (!reader->readHeader()) return nullptr;
    return reader;
}

bool WavReader::readHeader() {
    std::array<std::uint8_t, 12> riff;
    if (!readAll(mFile.get(), riff) || !is(riff.data(), "RIFF") || !is(riff.data() + 8, "WAVE")) {
        return false;
    }
    std::array<std::uint8_t, 8> chunk;
    while (readAll(mFile.get(), chunk)) {
        const std::uint32_t size = little(chunk.data() + 4, 4);
        // The chunk's content starts here, after 4 bytes of name and 4 of size.
        const long begin = std::ftell(mFile.get());
        if (is(chunk.data(), "data")) {
            // Whoever writes to a pipe does not know the size; the end of the file counts then.
            if (std::fseek(mFile.get(), 0, SEEK_END) != 0) return false;
            const auto fileEnd = static_cast<std::uint64_t>(std::ftell(mFile.get()));
            mBegin = static_cast<std::uint64_t>(begin);
            // A size beyond the end of the file, as in one that was cut off, is held to what is
            // there. The sum is in 64 bits and cannot wrap.
            mEnd = size == 0 ? fileEnd : std::min(mBegin + size, fileEnd);
            // `mChannels` is still 0 when no format came before the sound. At least one whole
            // frame must be there, so a reader that was opened has a length above zero to play.
            return mChannels != 0 && mEnd >= mBegin + mChannels * mSampleBytes && rewind();
        }
        if (is(chunk.data(), "fmt ") && !readFormat(size)) return false;
        // Counted from `begin`, so it does not matter how much `readFormat` has read. Chunks are
        // padded to an even length: one of 5 bytes takes 6.
        if (std::fseek(mFile.get(), begin + static_cast<long>(size) + (size & 1), SEEK_SET) != 0) {
            return false;
        }
    }
    return false;
}

bool WavReader::readFormat(std::uint32_t size) {
    std::array<std::uint8_t, 16> format;
    if (size < format.size() || !readAll(mFile.get(), format)) return false;
    std::uint32_t kind = little(format.data(), 2);
    constexpr std::uint32_t kExtensible = 0xfffe;  // the kind is in what follows
    if (kind == kExtensible) {
        std::array<std::uint8_t, 10> extension;
        // The 10 bytes are the extension's size, the valid bits, the channel mask and the first
        // two bytes of the subformat, which hold the kind.
        if (size < format.size() + extension.size() || !readAll(mFile.get(), extension)) {
            return false;
        }
        kind = little(extension.data() + 8, 2);
    }
    const std::uint32_t channels = little(format.data() + 2, 2);
    const std::uint32_t rate = little(format.data() + 4, 4);
    const std::uint32_t bits = little(format.data() + 14, 2);
    mFormat = static_cast<Format>(kind);
    // The cast above takes any number, so kinds outside the enum are refused here. Integers have
    // 8, 16, 24 or 32 bits, floating point 32, G.711 8.
    const bool isKnown = mFormat == Format::Pcm     ? bits % 8 == 0 && bits >= 8 && bits <= 32
                         : mFormat == Format::Float ? bits == 32
                                                    : (kind == 6 || kind == 7) && bits == 8;
    if (!isKnown || channels < 1 || channels > 8 || rate < 8000 || rate > 192000) return false;
    mRate = static_cast<int>(rate);
    mChannels = channels;
    mSampleBytes = bits / 8;
    return true;
}

bool WavReader::rewind() {
    mPosition = mBegin;
    return std::fseek(mFile.get(), static_cast<long>(mBegin), SEEK_SET) == 0;
}

std::uint64_t WavReader::lengthMs() const {
    // Divides into whole frames first: 32000 bytes of 16 bits, one channel and 16 kHz are 16000
    // frames, or 1000 ms.
    return (mEnd - mBegin) / (mChannels * mSampleBytes) * 1000 / static_cast<std::uint64_t>(mRate);
}

bool WavReader::cut(int fromMs, int toMs) {
    const auto at = [&](int ms) {
        // The division by 1000 comes before the frame size, so the place is always the start of a
        // frame: 1 ms at 11025 Hz is 11 frames, in 16-bit stereo 44 bytes.
        return mBegin + static_cast<std::uint64_t>(std::max(ms, 0)) *
                            static_cast<std::uint64_t>(mRate) / 1000 * mChannels * mSampleBytes;
    };
    const std::uint64_t end = toMs > 0 ? std::min(at(toMs), mEnd) : mEnd;
    // Times count from the present `mBegin`, so a second cut is relative to the first. When
    // nothing is left, the bounds stay as they were.
    const std::uint64_t begin = at(fromMs);
    if (begin >= end) return false;
    mBegin = begin;
    mEnd = end;
    return rewind();
}

std::size_t WavReader::read(std::span<std::int16_t> samples) {
    const std::size_t frame = mChannels * mSampleBytes;
    // Stops at `mEnd`, so chunks behind the sound are not played, and an incomplete last frame is
    // left out.
    const auto wanted = std::min<std::uint64_t>(samples.size(), (mEnd - mPosition) / frame);
    mBytes.resize(static_cast<std::size_t>(wanted) * frame);
    const std::size_t count = std::fread(mBytes.data(), 1, mBytes.size(), mFile.get()) / frame;
    mPosition += count * frame;
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t* const bytes = mBytes.data() + i * frame;
        const int left = sampleAt(bytes);
        // One channel is averaged with itself and stays unchanged; channels after the second are
        // skipped with the frame. The sum is an `int` and cannot overflow.
        const int right = mChannels == 1 ? left : sampleAt(bytes + mSampleBytes);
        samples[i] = static_cast<std::int16_t>((left + right) / 2);
    }
    return count;
}

std::int16_t WavReader::sampleAt(const std::uint8_t* bytes) const {
    if (mFormat == Format::ALaw) return decodeG711(G711Law::A, *bytes);
    if (mFormat == Format::MuLaw) return decodeG711(G711Law::Mu, *bytes);
    if (mFormat == Format::Float) {
        const float sample = std::bit_cast<float>(little(bytes, 4));
        // For a NaN `fmin` gives 1, so the cast gets a value in range whatever the file holds. 0.5
        // becomes 16383.
        return static_cast<std::int16_t>(std::fmax(-1.0F, std::fmin(sample, 1.0F)) * 32767);
    }
    // Samples of 8 bits are unsigned with silence at 128: 0 becomes -32768 and 255 becomes 32512.
    if (mSampleBytes == 1) return static_cast<std::int16_t>((*bytes - 128) * 256);
    return static_cast<std::int16_t>(little(bytes + mSampleBytes - 2, 2));  // the highest 16 bits
}

}  // namespace engine
}  // namespace webrtc
