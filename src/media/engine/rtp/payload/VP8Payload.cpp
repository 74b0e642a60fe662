/*
 * Cuts VP8 pictures into payloads behind a four-byte descriptor, and takes descriptors of varying
 * length off again. start() fixes the number of packets, and next() spreads the remaining bytes
 * evenly over those left. The depacketizer keeps nothing between payloads.
 */
#include "VP8Payload.h"

#include "../../video/coding/VP8Header.h"
#include "base/ByteReader.h"
#include "base/ByteWriter.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kDescriptor = 4;

// RFC 7741 4.2
constexpr std::uint8_t kExtended = 0x80, kBegins = 0x10, kPartition = 0x07;
constexpr std::uint8_t kPictureId = 0x80, kLayerIndex = 0x40, kLayer = 0x20, kKeyIndex = 0x10;
constexpr std::uint8_t kLongId = 0x80;

}  // namespace

bool VP8Packetizer::start(const EncodedImage& image, std::size_t room) {
    if (image.bytes.empty() || room <= kDescriptor) return false;
    const std::size_t most = room - kDescriptor;
    mRest = image.bytes;
    // With room for 1004, 2500 bytes need three packets, which next() fills with 834, 833 and 833.
    mPacketsLeft = (mRest.size() + most - 1) / most;
    mIsFirst = true;
    // Goes from 32767 back to 0. A picture refused above uses up no number.
    mPictureId = (mPictureId + 1) & 0x7fff;
    return true;
}

std::size_t VP8Packetizer::next(std::span<std::uint8_t> out, bool& last) {
    if (mPacketsLeft == 0) return 0;
    // Packets of one size: a small last one would be lost as easily as a large one.
    const std::size_t size = (mRest.size() + mPacketsLeft - 1) / mPacketsLeft;
    resip::ByteWriter payload(out);
    payload.u8(kExtended | (std::exchange(mIsFirst, false) ? kBegins : 0U));
    payload.u8(kPictureId);
    payload.u16(0x8000U | mPictureId);
    payload.bytes(mRest.first(size));
    mRest = mRest.subspan(size);
    last = --mPacketsLeft == 0;
    return payload.ok() ? payload.size() : 0;
}

bool VP8Depacketizer::parse(std::span<const std::uint8_t> payload, VideoPayload& out) {
    resip::ByteReader reader(payload);
    const std::uint8_t first = reader.u8();
    if (first & kExtended) {
        const std::uint8_t parts = reader.u8();
        // The second byte of the number is there only when the first has its top bit set.
        if (parts & kPictureId && reader.u8() & kLongId) reader.u8();
        if (parts & kLayerIndex) reader.u8();
        // Both fields share one byte, so it is skipped once even when both flags are set.
        if (parts & (kLayer | kKeyIndex)) reader.u8();
    }
    out = {};
    out.data = reader.bytes(reader.left());
    if (!reader.ok() || out.data.empty()) return false;
    // Other partitions can have a start bit too; only partition 0 opens the picture and has the
    // header read below.
    out.begins = (first & kBegins) != 0 && (first & kPartition) == 0;
    if (!out.begins) return true;
    const auto header = VP8Header::read(out.data);
    if (!header) return false;
    out.keyFrame = header->keyFrame;
    out.width = header->width;
    out.height = header->height;
    return true;
}

}  // namespace engine
}  // namespace webrtc
