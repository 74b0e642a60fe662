/*
 * Copies a unit without its escape bytes and reads it from each byte's highest bit on. A failed
 * read clears a flag for good, so callers can check once after several reads.
 */
#include "BitReader.h"

namespace webrtc {
inline namespace engine {

BitReader::BitReader(std::span<const std::uint8_t> unit) {
    int zeros = 0;
    for (const std::uint8_t byte : unit) {
        if (zeros >= 2 && byte == 3) {  // stands there so that no start code appears
            zeros = 0;
            continue;
        }
        zeros = byte == 0 ? zeros + 1 : 0;
        mBytes.push_back(byte);
    }
}

std::uint32_t BitReader::bits(int count) {
    std::uint32_t value = 0;
    while (count-- > 0) value = value << 1 | bit();
    return value;
}

void BitReader::skip(int count) {
    while (count-- > 0) bit();
}

std::uint32_t BitReader::golomb() {
    int zeros = 0;
    while (mOk && bit() == 0) ++zeros;
    // A shift by 32 would be undefined. The bits 00101 have two zeros, and 3 + 1 gives 4.
    if (zeros > 31) mOk = false;
    return mOk ? (1U << zeros) - 1 + bits(zeros) : 0;
}

// Odd values are positive, even ones negative or zero: 3 gives 2, 4 gives -2.
std::int32_t BitReader::signedGolomb() {
    const std::uint32_t value = golomb();
    const auto half = static_cast<std::int32_t>(value / 2 + value % 2);
    return value % 2 == 0 ? -half : half;
}

std::uint32_t BitReader::bit() {
    if (mPlace / 8 >= mBytes.size()) {
        mOk = false;
        return 0;
    }
    const std::uint32_t value = mBytes[mPlace / 8] >> (7 - mPlace % 8) & 1;
    ++mPlace;
    return value;
}

}  // namespace engine
}  // namespace webrtc
