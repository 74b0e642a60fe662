#include "H264Payload.h"

#include <algorithm>
#include <utility>

#include "../../video/coding/H264Units.h"
#include "base/ByteReader.h"
#include "base/ByteWriter.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint8_t kTypeBits = 31, kReferenceBits = 0x60;
constexpr std::uint8_t kTogether = 24, kPiece = 28;  // RFC 6184 5.4: STAP-A, FU-A
constexpr std::uint8_t kFirstPiece = 0x80, kLastPiece = 0x40;
constexpr std::uint8_t kLastSingle = 23;
constexpr std::size_t kPieceHeader = 2;

}  // namespace

bool H264Packetizer::start(const EncodedImage& image, std::size_t room) {
    mRoom = room;
    mUnit = mPiecesLeft = 0;
    mUnits.clear();
    for (const auto& [offset, length] : image.nals) {
        if (length == 0 || offset > image.bytes.size() || length > image.bytes.size() - offset) {
            return false;
        }
        mUnits.push_back(Unit(image.bytes).subspan(offset, length));
    }
    const bool fits = mHasMode1 ? room > kPieceHeader
                                : std::all_of(mUnits.begin(), mUnits.end(), [&](const Unit& unit) {
                                      return unit.size() <= room;
                                  });
    return fits && !mUnits.empty();
}

/// How many of the next units travel in one packet.
std::size_t H264Packetizer::countTogether() const {
    std::size_t size = 1;
    std::size_t count = 0;
    while (mHasMode1 && mUnit + count < mUnits.size()) {
        size += 2 + mUnits[mUnit + count].size();
        if (size > mRoom) break;
        ++count;
    }
    return std::max<std::size_t>(count, 1);
}

std::size_t H264Packetizer::nextPiece(std::span<std::uint8_t> out) {
    const std::uint8_t header = mUnits[mUnit][0];
    const bool isFirst = mPiece.size() + 1 == mUnits[mUnit].size();
    const std::size_t size = (mPiece.size() + mPiecesLeft - 1) / mPiecesLeft;
    const bool isLast = --mPiecesLeft == 0;
    resip::ByteWriter payload(out);
    payload.u8((header & ~kTypeBits) | kPiece);
    payload.u8((header & kTypeBits) | (isFirst ? kFirstPiece : 0U) | (isLast ? kLastPiece : 0U));
    payload.bytes(mPiece.first(size));
    mPiece = mPiece.subspan(size);
    if (isLast) ++mUnit;
    return payload.ok() ? payload.size() : 0;
}

std::size_t H264Packetizer::next(std::span<std::uint8_t> out, bool& last) {
    if (mUnit == mUnits.size()) return 0;
    const Unit unit = mUnits[mUnit];
    std::size_t size = 0;
    if (mPiecesLeft == 0 && unit.size() > mRoom) {
        const std::size_t most = mRoom - kPieceHeader;
        mPiece = unit.subspan(1);
        mPiecesLeft = (mPiece.size() + most - 1) / most;
    }
    if (mPiecesLeft > 0) {
        size = nextPiece(out);
    } else if (const std::size_t count = countTogether(); count > 1) {
        resip::ByteWriter payload(out);
        std::uint8_t importance = 0;
        for (std::size_t i = 0; i < count; ++i) {
            importance = std::max<std::uint8_t>(importance, mUnits[mUnit + i][0] & kReferenceBits);
        }
        payload.u8(importance | kTogether);
        for (std::size_t i = 0; i < count; ++i) {
            payload.u16(static_cast<std::uint32_t>(mUnits[mUnit].size()));
            payload.bytes(mUnits[mUnit++]);
        }
        size = payload.ok() ? payload.size() : 0;
    } else if (unit.size() <= out.size()) {
        std::copy(unit.begin(), unit.end(), out.begin());
        size = unit.size();
        ++mUnit;
    }
    last = mUnit == mUnits.size();
    return size;
}

void H264Depacketizer::add(std::uint8_t header, std::span<const std::uint8_t> rest,
                           VideoPayload& out) {
    const H264Unit type = typeOfH264(header);
    // Parameters and delimiters stand before the first slice of a picture.
    if (mBytes.empty()) {
        out.begins = type == H264Unit::SequenceParameters || type == H264Unit::Delimiter;
    }
    out.keyFrame |= type == H264Unit::KeySlice;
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
            add(static_cast<std::uint8_t>((header & ~kTypeBits) | (piece & kTypeBits)), data, out);
        } else {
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
