/*
 * Writes and reads the two-byte headers of H.265 units in RTP, and finds the picture size in
 * sequence parameters. The packetizer supplies headers for the cutting done in UnitPacketizer. In
 * the other direction parse() splits joined units or restores the header of a first piece, and
 * add() notes what each unit says of the picture before appending it to mBytes. Since out.data is
 * a view of that buffer, it has to be used before the next parse().
 */
#include "H265Payload.h"

#include "../../video/PictureSize.h"
#include "../../video/coding/BitReader.h"
#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {
namespace {

// H.265 7.4.2.2, RFC 7798 4.4
constexpr int kFirstKeySlice = 16, kLastKeySlice = 21;
constexpr int kVideoParameters = 32, kSequenceParameters = 33, kDelimiter = 35;
constexpr int kTogether = 48, kPiece = 49;
constexpr std::uint8_t kFirstPiece = 0x80, kLastPiece = 0x40, kPieceType = 0x3f;
constexpr std::uint8_t kNotType = 0x81;  // of a unit's first byte

int typeOf(std::uint8_t firstByte) {
    return firstByte >> 1 & 0x3f;
}

// Keeps the top bit and the lowest one, which belongs to the layer number: 0x26 with type 49
// becomes 0x62.
std::uint8_t withType(std::uint8_t firstByte, int type) {
    return static_cast<std::uint8_t>((firstByte & kNotType) | type << 1);
}

/// What sequence parameters say of the picture that people see (H.265 7.3.2.2, 7.3.3); 0 x 0 when
/// they are damaged, or those of another layer.
PictureSize sizeIn(std::span<const std::uint8_t> unit) {
    constexpr std::uint32_t kMostSide = 16384;
    // The layer number spans both bytes, one bit in the first and five in the second. The unit
    // must have two bytes, which add() has checked.
    if ((unit[0] & 1) != 0 || unit[1] >> 3 != 0) return {};
    BitReader reader(unit.subspan(2));
    reader.skip(4);
    const std::uint32_t furtherLayers = reader.bits(3);
    reader.skip(1 + 88 + 8);                                       // profile, level
    std::uint32_t told = furtherLayers > 0 ? reader.bits(16) : 0;  // two bits for each layer
    // Each turn uses up the top pair of flags, for a layer's profile (88 bits) and level (8 bits).
    // With 0x1000 the first turn skips nothing, the second skips 8 bits and ends the loop.
    for (; told != 0; told = told << 2 & 0xffff) {
        reader.skip((told & 0x8000 ? 88 : 0) + (told & 0x4000 ? 8 : 0));
    }
    reader.golomb();  // id
    const std::uint32_t chroma = reader.golomb();
    if (chroma == 3) reader.skip(1);
    std::uint32_t width = reader.golomb();
    std::uint32_t height = reader.golomb();
    if (!reader.ok() || width > kMostSide || height > kMostSide) return {};
    if (reader.bits(1) != 0) {
        // Cropping is counted in chroma samples: 1920 x 1088 in 4:2:0 with a bottom value of 4
        // loses 2 * 4 lines and becomes 1920 x 1080. The 64-bit sums cannot wrap, so the
        // comparison below holds for huge values too.
        const std::uint64_t unitWidth = chroma == 1 || chroma == 2 ? 2 : 1;
        const std::uint64_t unitHeight = chroma == 1 ? 2 : 1;
        const std::uint64_t left = reader.golomb(), right = reader.golomb();
        const std::uint64_t top = reader.golomb(), bottom = reader.golomb();
        const std::uint64_t cutWidth = unitWidth * (left + right);
        const std::uint64_t cutHeight = unitHeight * (top + bottom);
        if (!reader.ok() || cutWidth >= width || cutHeight >= height) return {};
        width -= static_cast<std::uint32_t>(cutWidth);
        height -= static_cast<std::uint32_t>(cutHeight);
    }
    return {static_cast<int>(width), static_cast<int>(height)};
}

}  // namespace

void H265Packetizer::writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const {
    out.u8(withType(units[0][0], kTogether));
    out.u8(units[0][1]);
}

void H265Packetizer::writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const {
    out.u8(withType(unit[0], kPiece));
    out.u8(unit[1]);
    // A unit that starts with 0x26 has type 19, so this byte is 0x93 first, 0x13 between and 0x53
    // last.
    out.u8((first ? kFirstPiece : 0U) | (last ? kLastPiece : 0U) |
           static_cast<std::uint32_t>(typeOf(unit[0])));
}

bool H265Depacketizer::add(std::span<const std::uint8_t> unit, VideoPayload& out) {
    if (unit.size() < 2) return false;
    const int type = typeOf(unit[0]);
    // Only whole units belong here; a joined packet inside another, or a piece that claims such a
    // type, makes the payload malformed.
    if (type == kTogether || type == kPiece) return false;
    // Parameters and delimiters stand before the first slice of a picture.
    if (mBytes.empty()) {
        out.begins = type == kVideoParameters || type == kSequenceParameters || type == kDelimiter;
    }
    if (type == kSequenceParameters) {
        const PictureSize size = sizeIn(unit);
        out.width = size.width;
        out.height = size.height;
    }
    out.keyFrame |= type >= kFirstKeySlice && type <= kLastKeySlice;
    mBytes.insert(mBytes.end(), {0, 0, 0, 1});
    mBytes.insert(mBytes.end(), unit.begin(), unit.end());
    return true;
}

bool H265Depacketizer::parse(std::span<const std::uint8_t> payload, VideoPayload& out) {
    out = {};
    mBytes.clear();
    // Two header bytes and at least one more; this also makes payload[2] valid below.
    if (payload.size() < 3) return false;
    const int type = typeOf(payload[0]);
    if (type == kTogether) {
        resip::ByteReader reader(payload.subspan(2));
        while (reader.left() > 0) {
            const auto unit = reader.bytes(reader.u16());
            if (!reader.ok() || !add(unit, out)) return false;
        }
    } else if (type == kPiece) {
        const std::uint8_t piece = payload[2];
        const auto data = payload.subspan(3);
        if (data.empty()) return false;
        if (piece & kFirstPiece) {
            // The type comes from the third byte, the rest from the packet's header: 0x62 and 0x93
            // give back 0x26.
            std::vector<std::uint8_t> unit{withType(payload[0], piece & kPieceType), payload[1]};
            unit.insert(unit.end(), data.begin(), data.end());
            if (!add(unit, out)) return false;
        } else {
            mBytes.assign(data.begin(), data.end());
        }
    } else if (!add(payload, out)) {
        return false;
    }
    out.data = mBytes;
    return true;
}

}  // namespace engine
}  // namespace webrtc
