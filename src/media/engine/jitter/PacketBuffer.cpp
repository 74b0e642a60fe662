/*
 * Packets wait in a ring of slots, in a window of sequence numbers from mNext to mEnd, until
 * take() hands them over in order. insert() refuses what comes too late and drops from the front
 * when slots, packets or time run out. Absent numbers dropped add up in mGone, which missing() has
 * to read before take() clears it.
 */
#include "PacketBuffer.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

PacketBuffer::Outcome PacketBuffer::insert(const RtpPacket& packet, std::int64_t position,
                                           std::int64_t arrival) {
    const std::uint16_t number = packet.sequenceNumber;
    if (mSlots.empty()) mSlots.resize(kSlots);
    if (mNext == mEnd && !mHasBegun) mNext = mEnd = number;
    if (isNoLongerWaitedFor(number)) {
        // mCame reaches back kSlots numbers; for an older one it would tell of another packet.
        const bool isRecent = static_cast<std::uint16_t>(mNext - number) <= kSlots;
        return isRecent && mCame[number % kSlots] ? Outcome::Double : Outcome::Late;
    }
    // Until something was taken or dropped the window can open backwards: with mNext 100, number
    // 98 makes it begin at 98.
    if (distance(number) >= 0x8000) mNext = number;
    while (distance(number) >= kSlots || mSize >= kMost) drop();

    Slot& place = slot(number);
    const auto state = packet.payload.empty() ? State::Empty : State::Full;
    if (place.state >= state) return Outcome::Double;
    place.state = state;
    place.packet.header = packet;
    place.packet.payload.assign(packet.payload.begin(), packet.payload.end());
    place.packet.position = position;
    place.packet.arrival = arrival;
    if (state == State::Full) {
        ++mSize;
        // Packets may come out of order, so the largest position counts; the first one in an empty
        // buffer starts afresh.
        mLast = mSize == 1 ? position : std::max(mLast, position);
    }
    if (distance(number) >= distance(mEnd)) mEnd = static_cast<std::uint16_t>(number + 1);
    while (span() > kLongest) drop();
    return Outcome::Taken;
}

bool PacketBuffer::isNoLongerWaitedFor(std::uint16_t number) const {
    const bool isBefore = distance(number) >= 0x8000;
    if (isBefore && (mHasBegun || static_cast<std::uint16_t>(mEnd - number) > kSlots)) return true;
    // There is no room for it but that of all behind it.
    const auto behindFirst = [&] {
        return static_cast<std::int16_t>(number - front()->header.sequenceNumber);
    };
    // Room is made from the front, so mNext would pass this number before a packet went.
    return mSize >= kMost && behindFirst() < 0;
}

void PacketBuffer::drop() {
    if (slot(mNext).state == State::Full) {
        --mSize;
        ++mOverflow;
    } else if (mHasBegun && slot(mNext).state == State::Absent) {
        ++mGone;
    }
    // An empty window moves as a whole, else mNext would overtake mEnd.
    if (mNext == mEnd) ++mEnd;
    moveOn();
    mHasBegun = true;
}

void PacketBuffer::moveOn() {
    Slot& first = slot(mNext);
    mCame[mNext % kSlots] = first.state == State::Full;
    first.state = State::Absent;
    ++mNext;
}

const PacketBuffer::Packet* PacketBuffer::front() const {
    if (mSize == 0) return nullptr;
    std::uint16_t number = mNext;
    while (slot(number).state != State::Full) ++number;
    return &slot(number).packet;
}

int PacketBuffer::missing() const {
    int missing = mGone;
    for (std::uint16_t number = mNext; mSize != 0 && slot(number).state != State::Full; ++number) {
        // Empty slots are no loss: mGone 1, then Absent, Empty and Full give 2.
        missing += slot(number).state == State::Absent;
    }
    return mHasBegun ? missing : 0;
}

// Needs a Full slot, else the loop finds no end. moveOn() comes after the swap, while the state is
// still Full, so mCame notes the arrival.
void PacketBuffer::take(Packet& packet) {
    while (slot(mNext).state != State::Full) moveOn();
    std::swap(slot(mNext).packet, packet);
    moveOn();
    --mSize;
    mGone = 0;
    mHasBegun = true;
}

std::int64_t PacketBuffer::span() const {
    const Packet* const first = front();
    return first ? mLast - first->position : 0;
}

// mOverflow stays: drops from before still get reported.
void PacketBuffer::clear() {
    for (auto& place : mSlots) place.state = State::Absent;
    mCame.reset();
    mSize = 0;
    mNext = mEnd = 0;
    mHasBegun = false;
    mGone = 0;
}

}  // namespace engine
}  // namespace webrtc
