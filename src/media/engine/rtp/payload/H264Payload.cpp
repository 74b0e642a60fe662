/*
 * Writes the header bytes of joined and split H.264 units, and turns received payloads back into
 * units behind four-byte start codes. UnitPacketizer decides what is joined or cut; the packetizer
 * here only fills in the headers. On the way back, parse() empties mBytes, chooses by the type in
 * the first byte, and passes whole units and first pieces to add(). out.data is a view of mBytes,
 * so another parse() on the same object overwrites it.
 */
#include "H264Payload.h"

#include <algorithm>

#include "../../video/coding/H264Units.h"
#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint32_t kTypeBits = 31, kReferenceBits = 0x60;
constexpr std::uint8_t kTogether = 24, kPiece = 28;  // RFC 6184 5.4: STAP-A, FU-A
constexpr std::uint8_t kFirstPiece = 0x80, kLastPiece = 0x40;
constexpr std::uint8_t kLastSingle = 23;
constexpr std::uint8_t kFirstMacroblock = 0x80;  // H.264 7.3.3: a slice begins with its number

}  // namespace

// The common header carries the highest reference bits found inside: units 0x67 and 0x41 have 0x60
// and 0x40, which gives 0x78.
void H264Packetizer::writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const {
    std::uint32_t importance = 0;
    for (const Unit unit : units) importance = std::max(importance, unit[0] & kReferenceBits);
    out.u8(importance | kTogether);
}

void H264Packetizer::writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const {
    // The type moves to the second byte: 0x65 leaves as 0x7c, then 0x85 first, 0x05 between and
    // 0x45 last.
    out.u8((unit[0] & ~kTypeBits & 0xff) | kPiece);
    out.u8((unit[0] & kTypeBits) | (first ? kFirstPiece : 0U) | (last ? kLastPiece : 0U));
}

void H264Depacketizer::add(std::uint8_t header, std::span<const std::uint8_t> rest,
                           VideoPayload& out) {
    const H264Unit type = typeOfH264(header);
    // Parameters and delimiters stand before the first slice of a picture, which may come without.
    if (mBytes.empty()) {
        // The macroblock number is Exp-Golomb coded and zero is a single 1 bit, so a set top bit
        // means macroblock 0.
        const bool isFirstSlice = !rest.empty() && rest[0] >= kFirstMacroblock;
        out.begins = type == H264Unit::SequenceParameters || type == H264Unit::Delimiter ||
                     (type == H264Unit::KeySlice && isFirstSlice);
    }
    out.keyFrame |= type == H264Unit::KeySlice;
    out.parameters |= type == H264Unit::SequenceParameters || type == H264Unit::PictureParameters;
    mBytes.insert(mBytes.end(), {0, 0, 0, 1, header});
    mBytes.insert(mBytes.end(), rest.begin(), rest.end());
}

bool H264Depacketizer::parse(std::span<const std::uint8_t> payload, VideoPayload& out) {
    out = {};
    mBytes.clear();
    resip::ByteReader reader(payload);
    const std::uint8_t header = reader.u8();
    const std::uint8_t type = header & kTypeBits;
    if (type == kTogether) {
        while (reader.left() > 0) {
            const auto unit = reader.bytes(reader.u16());
            if (!reader.ok()) return false;
            if (!unit.empty()) add(unit[0], unit.subspan(1), out);
        }
    } else if (type == kPiece) {
        const std::uint8_t piece = reader.u8();
        const auto data = reader.bytes(reader.left());
        if (data.empty()) return false;
        if (piece & kFirstPiece) {
            // The unit's own header is put together again: 0x7c and 0x85 give 0x65.
            add(static_cast<std::uint8_t>((header & ~kTypeBits) | (piece & kTypeBits)), data, out);
        } else {
            // Later pieces get neither start code nor header, as they continue the bytes of the
            // packet before.
            mBytes.assign(data.begin(), data.end());
        }
    } else if (type >= 1 && type <= kLastSingle && reader.left() > 0) {
        add(header, reader.bytes(reader.left()), out);
    }
    out.data = mBytes;
    return reader.ok() && !mBytes.empty();
}

}  // namespace engine
}  // namespace webrtc
