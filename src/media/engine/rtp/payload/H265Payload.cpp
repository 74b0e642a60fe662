#include "H265Payload.h"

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

std::uint8_t withType(std::uint8_t firstByte, int type) {
    return static_cast<std::uint8_t>((firstByte & kNotType) | type << 1);
}

}  // namespace

void H265Packetizer::writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const {
    out.u8(withType(units[0][0], kTogether));
    out.u8(units[0][1]);
}

void H265Packetizer::writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const {
    out.u8(withType(unit[0], kPiece));
    out.u8(unit[1]);
    out.u8((first ? kFirstPiece : 0U) | (last ? kLastPiece : 0U) |
           static_cast<std::uint32_t>(typeOf(unit[0])));
}

bool H265Depacketizer::add(std::span<const std::uint8_t> unit, VideoPayload& out) {
    if (unit.size() < 2) return false;
    const int type = typeOf(unit[0]);
    if (type == kTogether || type == kPiece) return false;
    // Parameters and delimiters stand before the first slice of a picture.
    if (mBytes.empty()) {
        out.begins = type == kVideoParameters || type == kSequenceParameters || type == kDelimiter;
    }
    out.keyFrame |= type >= kFirstKeySlice && type <= kLastKeySlice;
    mBytes.insert(mBytes.end(), {0, 0, 0, 1});
    mBytes.insert(mBytes.end(), unit.begin(), unit.end());
    return true;
}

bool H265Depacketizer::parse(std::span<const std::uint8_t> payload, VideoPayload& out) {
    out = {};
    mBytes.clear();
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
