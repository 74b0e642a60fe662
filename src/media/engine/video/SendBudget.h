#pragma once

#include <mutex>
#include <optional>

#include "../CallStatistics.h"
#include "SendRate.h"

namespace webrtc {
inline namespace engine {

/// Asked before anything of a channel leaves, be it new or a repeat: they share one line. Rates are
/// in bit/s and count what networks add to each packet. Any thread.
class SendBudget {
public:
    void setLimits(const SendRate::Limits& limits);
    void setPeerLimit(int bitsPerSecond);
    void reported(const ReportBlock& block, std::int64_t nowMs);

    int target(std::int64_t nowMs);
    /// What pictures may be coded with: what repeats and headers leave of the target.
    int pictureRate(std::int64_t nowMs);

    /// How long the next packet of a picture has to wait; 0: it may leave.
    std::int64_t pictureWaitMs(std::int64_t nowMs);
    /// Repeats go first, since pictures wait for them at the peer.
    bool mayRepeat(std::int64_t nowMs);

    void sentPicture(std::size_t payload, std::int64_t nowMs);
    void repeated(std::size_t packet, std::int64_t nowMs);

private:
    struct Sent {
        double pictures = 0, repeats = 0;  // bytes
    };
    struct Interval {  // between two reports that are far enough from each other to say something
        std::int64_t beginMs = 0;
        std::optional<std::uint32_t> highest;  // the last packet that came; none: no report yet
        double expected = 0, lost = 0;
        Sent sent;
    };

    double bytesPerMs(std::int64_t nowMs);
    void book(double bytes, std::int64_t nowMs);
    void drain(std::int64_t nowMs);

    std::mutex mMutex;
    SendRate mRate;
    std::optional<Interval> mInterval;
    double mPacketSize = 0;  // of pictures, on average
    double mRepeatRate = 0;
    std::int64_t mRepeatedMs = -1000;
    double mAhead = 0;          // bytes that left before their time
    std::int64_t mClearMs = 0;  // when what waits in a queue is through
    std::int64_t mDrainedMs = 0;
};

}  // namespace engine
}  // namespace webrtc
