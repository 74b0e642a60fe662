/*
 * Cuts the NAL units of a picture into payloads, while subclasses write the headers. start()
 * checks and collects views of the units, and has to succeed before next() is called. next() then
 * moves mUnit towards the end; as long as mRest holds something, a unit is partly sent and its
 * pieces go first.
 */
#include "UnitPacketizer.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

bool UnitPacketizer::start(const EncodedImage& image, std::size_t room) {
    mRoom = room;
    mUnit = 0;
    mRest = {};
    mUnits.clear();
    for (const auto& [offset, length] : image.nals) {
        // Subtracting after the offset is checked avoids a sum that could overflow.
        if (length < mHeaderSize || offset > image.bytes.size() ||
            length > image.bytes.size() - offset) {
            return false;
        }
        mUnits.push_back(Unit(image.bytes).subspan(offset, length));
    }
    // Without single mode a piece needs its header, one byte more and some data; less room would
    // make beginPieces() divide by zero.
    const bool fits = mIsSingle ? std::all_of(mUnits.begin(), mUnits.end(),
                                              [&](Unit unit) { return unit.size() <= room; })
                                : room > mHeaderSize + 1;
    return fits && !mUnits.empty();
}

/// How many of the next units travel in one packet.
std::size_t UnitPacketizer::countTogether() const {
    std::size_t size = mHeaderSize;
    std::size_t count = 0;
    while (!mIsSingle && mUnit + count < mUnits.size()) {
        // Two bytes of length precede each unit. With a header of 1 and room for 100, units of 30,
        // 40 and 50 give 33, 75 and 127, so two travel together.
        size += 2 + mUnits[mUnit + count].size();
        if (size > mRoom) break;
        ++count;
    }
    return count;
}

/// Of one size, but for the last: a small one would be lost as easily as a large one.
void UnitPacketizer::beginPieces() {
    // With room for 1200 and a header of 1, a unit of 3001 bytes makes three pieces of 1000 rather
    // than two of 1198 and a rest.
    const std::size_t most = mRoom - mHeaderSize - 1;
    mRest = mUnits[mUnit].subspan(mHeaderSize);
    const std::size_t count = (mRest.size() + most - 1) / most;
    mPieceSize = (mRest.size() + count - 1) / count;
}

std::size_t UnitPacketizer::nextPiece(std::span<std::uint8_t> out) {
    const Unit unit = mUnits[mUnit];
    const Unit piece = mRest.first(std::min(mPieceSize, mRest.size()));
    // Only before the first piece do the rest and the header add up to the whole unit.
    const bool isFirst = mRest.size() + mHeaderSize == unit.size();
    mRest = mRest.subspan(piece.size());
    if (mRest.empty()) ++mUnit;
    resip::ByteWriter payload(out);
    writePiece(payload, unit, isFirst, mRest.empty());
    payload.bytes(piece);
    return payload.ok() ? payload.size() : 0;
}

std::size_t UnitPacketizer::next(std::span<std::uint8_t> out, bool& last) {
    if (mUnit == mUnits.size()) return 0;
    resip::ByteWriter payload(out);
    std::size_t size = 0;
    if (mRest.empty() && mUnits[mUnit].size() > mRoom) beginPieces();
    if (!mRest.empty()) {
        size = nextPiece(out);
    } else if (const std::size_t count = countTogether(); count > 1) {
        const std::span units = std::span<const Unit>(mUnits).subspan(mUnit, count);
        writeTogether(payload, units);
        for (const Unit unit : units) {
            payload.u16(static_cast<std::uint32_t>(unit.size()));
            payload.bytes(unit);
        }
        mUnit += count;
        size = payload.size();
    } else {
        payload.bytes(mUnits[mUnit++]);
        size = payload.size();
    }
    last = mUnit == mUnits.size();
    return payload.ok() ? size : 0;
}

}  // namespace engine
}  // namespace webrtc
