/*
 * Reads whether a VP8 picture is a key frame and, if so, its size; whether the bytes sufficed is
 * asked once, at the end.
 */
#include "VP8Header.h"

#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {

std::optional<VP8Header> VP8Header::read(std::span<const std::uint8_t> picture) {
    constexpr std::uint32_t kStartCode = 0x9d012a;
    constexpr int kSizeBits = 0x3fff;  // above them: how it is to be stretched
    resip::ByteReader reader(picture);
    VP8Header header;
    header.keyFrame = (reader.u8() & 1) == 0;
    reader.bytes(2);
    if (header.keyFrame) {
        if (reader.u24() != kStartCode) return std::nullopt;
        // Low byte first, read in its own statement because the operands of | have no fixed order.
        // 0x80, 0x42 gives 0x4280, masked to 640.
        const int widthLow = reader.u8();
        header.width = (widthLow | reader.u8() << 8) & kSizeBits;
        const int heightLow = reader.u8();
        header.height = (heightLow | reader.u8() << 8) & kSizeBits;
    }
    if (!reader.ok()) return std::nullopt;
    return header;
}

}  // namespace engine
}  // namespace webrtc
