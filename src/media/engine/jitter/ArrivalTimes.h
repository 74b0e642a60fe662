#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace webrtc {
inline namespace engine {

/// How much sooner or later than others the packets of the last 10 s came, and so how long each
/// should wait. Times count samples of 48 kHz.
class ArrivalTimes {
public:
    /// `lead`: the packet's own time less that which is played when it comes, as if nothing had
    /// ever been added to the sound or left out of it.
    void add(std::int64_t lead, std::int64_t played);
    void clear() { *this = {}; }

    /// How long the soonest packet waits when 97 % come in time; 500 ms at most. Those that the
    /// network has held up once, a second ago or longer, do not count.
    std::int64_t longestWait() const { return mLongestWait; }

    /// The lead of the soonest.
    std::int64_t soonest() const { return mSoonest; }

    /// Whether some were later than others by more than 100 ms.
    bool hasBursts() const { return mHasBursts; }

    /// How much faster than ours the sender's clock is, in millionths; 0 for the first minute.
    int drift() const { return mDrift; }

private:
    struct Packet {
        std::int64_t lead, played;
    };
    void dropFirst();
    std::span<std::int64_t> withoutStandstill(std::span<std::int64_t> leads, std::int64_t played);
    void measureDrift(std::int64_t lead, std::int64_t played);

    std::array<Packet, 1024> mPackets;
    std::size_t mFirst = 0, mCount = 0;
    std::int64_t mLongestWait = 0, mSoonest = 0;
    bool mHasBursts = false;
    std::int64_t mRestlessUntil = 0;  // the network stood still more than once
    int mUnjudged = 0;                // packets since these were made
    Packet mFirstMean{};              // of the leads, when there were many for the first time
    int mDrift = 0;
};

}  // namespace engine
}  // namespace webrtc
