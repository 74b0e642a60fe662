#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// Puts the timestamps of one stream on an endless line that counts samples of 48 kHz. Where a
/// sender's clock jumps or changes its rate, the line goes on.
class Timeline {
public:
    /// `played` is the time on the listener's side.
    std::int64_t place(std::uint32_t timestamp, int timestampRate, std::int64_t played) {
        mPosition = find(timestamp, timestampRate, played);
        mRate = timestampRate;
        mLead = mPosition - played;
        mTimestamp = timestamp;
        return mPosition;
    }

    /// The same, for a packet that says nothing about the time of those after it.
    std::int64_t find(std::uint32_t timestamp, int timestampRate, std::int64_t played) const {
        constexpr std::int64_t kJump = 2 * 48000;
        const std::int64_t units = static_cast<std::int32_t>(timestamp - mTimestamp);
        const std::int64_t position = mPosition + units * 48000 / timestampRate;
        const std::int64_t change = position - played - mLead;
        const bool goesOn = mRate == timestampRate && change < kJump && change > -kJump;
        return goesOn ? position : played + mLead;
    }

private:
    int mRate = 0;
    std::uint32_t mTimestamp = 0;
    std::int64_t mPosition = 0;
    std::int64_t mLead = 0;  // of the last packet
};

}  // namespace engine
}  // namespace webrtc
