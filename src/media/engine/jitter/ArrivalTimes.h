#pragma once

#include <array>
#include <cstdint>

namespace webrtc {
inline namespace engine {

/// How much sooner or later than others the packets of the last 10 s came, and so how long each
/// should wait. Times count samples of 48 kHz.
class ArrivalTimes {
public:
    /// `lead`: the packet's own time less that which is played when it comes, as if nothing had
    /// ever been added to the sound or left out of it.
    void add(std::int64_t lead, std::int64_t played);
    void clear() { mCount = 0; }

    /// How long the soonest packet waits when 97 % come in time; 500 ms at most.
    std::int64_t longestWait() const { return mLongestWait; }

    /// The lead of the soonest.
    std::int64_t soonest() const { return mSoonest; }

private:
    struct Packet {
        std::int64_t lead, played;
    };
    void dropFirst();

    std::array<Packet, 1024> mPackets;
    std::size_t mFirst = 0, mCount = 0;
    std::int64_t mLongestWait = 0, mSoonest = 0;
};

}  // namespace engine
}  // namespace webrtc
