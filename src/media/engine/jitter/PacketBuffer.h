#pragma once

#include <bitset>
#include <cstdint>
#include <vector>

#include "../rtp/RtpPacket.h"

namespace webrtc {
inline namespace engine {

/// The packets of one stream in the order of their numbers, at most 240 of them and 2 s. It keeps
/// their memory for those that come later.
class PacketBuffer {
public:
    struct Packet {
        RtpPacket header;
        std::vector<std::uint8_t> payload;
        std::int64_t position = 0;  ///< on the `Timeline`
        std::int64_t arrival = 0;   ///< how much had been played, in the same samples
    };
    enum class Outcome { Taken, Double, Late };

    /// A packet without payload only says that its number is no loss; one with a payload may come
    /// after it under the same number.
    Outcome insert(const RtpPacket& packet, std::int64_t position, std::int64_t arrival);

    /// The next in order, null when there is none. Valid until the buffer changes.
    const Packet* front() const;

    /// How many numbers before it never came.
    int missing() const;

    /// Gives the next packet in exchange for one that is no longer needed.
    void take(Packet& packet);

    /// With a payload.
    std::size_t size() const { return mSize; }

    /// The time from the next packet to the last, in samples of 48 kHz.
    std::int64_t span() const;

    /// How many packets had to go because too many came, since it was asked last.
    int takeOverflow() { return std::exchange(mOverflow, 0); }

    void clear();

private:
    static constexpr std::size_t kSlots = 256, kMost = 240;
    static constexpr std::int64_t kLongest = 2 * 48000;

    enum class State : std::uint8_t { Absent, Empty, Full };
    struct Slot {
        State state = State::Absent;
        Packet packet;
    };
    Slot& slot(std::uint16_t number) { return mSlots[number % kSlots]; }
    const Slot& slot(std::uint16_t number) const { return mSlots[number % kSlots]; }
    std::uint16_t distance(std::uint16_t number) const {
        return static_cast<std::uint16_t>(number - mNext);
    }
    bool isNoLongerWaitedFor(std::uint16_t number) const;
    void drop();
    void moveOn();

    std::vector<Slot> mSlots;   ///< made with the first packet: many channels never get one
    std::bitset<kSlots> mCame;  ///< of the numbers before the next
    std::size_t mSize = 0;
    std::uint16_t mNext = 0, mEnd = 0;  // between them is what has come and was not taken
    bool mHasBegun = false;             // something was taken: nothing before that can come
    std::int64_t mLast = 0;             // the position of the latest
    int mOverflow = 0;
    int mGone = 0;  // never came, and there was no room to wait for them
};

}  // namespace engine
}  // namespace webrtc
