#pragma once

#include <cstdint>
#include <optional>

#include "../rtp/WaitMeter.h"

namespace webrtc {
inline namespace engine {

/// How much a channel may send. When a queue grows on the way, or much is lost, it goes down at
/// once to what came through; it comes up again slowly, more so near the rate that failed. A loss
/// that stays when less is sent is the line's own, and costs nothing; a line that was away for a
/// moment costs little. It begins low, and is soon where it is to start if that comes through: a
/// queue that fills at once would keep pictures back for seconds. Rates are in bit/s. Belongs to
/// one thread.
class SendRate {
public:
    struct Limits {
        int min = 0;
        int start = 0;
        int max = 0;

        friend bool operator==(const Limits&, const Limits&) = default;
    };

    /// What a peer's reports say of the time since the one before.
    struct Report {
        double loss = 0;               ///< of 1
        std::int64_t roundTripMs = 0;  ///< 0: unknown
        double sent = 0;
        double received = 0;
    };

    /// What a picture of this size needs, and what it can use.
    static Limits usual(int width, int height);

    /// The rate goes on from where it is, within the new limits.
    void setLimits(const Limits& limits);

    /// What the peer takes at most; 0: it has not said.
    void setPeerLimit(int limit);

    void report(const Report& report, std::int64_t nowMs);

    /// How long packets with this round trip wait in a queue of our own; 0 before the first report.
    std::int64_t queueMs(std::int64_t roundTripMs, std::int64_t nowMs) const;

    int target(std::int64_t nowMs);

    /// How fast a large picture may leave: no faster than the line that failed last.
    int peak(std::int64_t nowMs);

    /// Packets are lost however little is sent.
    bool losesAnyway() const { return mOwnLoss > 0.01; }

private:
    int lid() const;
    double within(double rate) const;
    bool isQueueing(std::int64_t roundTripMs, std::int64_t nowMs);
    void judgeLoss(const Report& report, std::int64_t sinceMs, bool isQueueing, std::int64_t nowMs);
    bool tryAgain();
    void giveWay(const Report& report, bool isQueue, std::int64_t nowMs);
    void grow(const Report& report, double seconds);

    Limits mLimits;
    int mPeerLimit = 0;
    double mRate = 0;
    double mFailed = 0;   ///< what came through when it was too much; 0: it never was
    double mCarried = 0;  ///< the most that came through whole since a line seemed to be back
    std::int64_t mReportMs = 0, mGaveWayMs = 0;

    WaitMeter mTrips;
    std::int64_t mQueueSinceMs = 0, mLongestWaitMs = 0;

    double mLoss = 0;                ///< of late
    double mOwnLoss = 0;             ///< the line's, whatever is sent
    struct Suspect {                 ///< a loss for which less is being sent
        double loss = 0, rate = 0;   ///< as they were
        std::int64_t tellingMs = 0;  ///< from when on reports tell of the lower rate alone
        double lossSince = 0;        ///< the sum of what was reported since
        int reports = 0;
        bool mayHaveBeenAway = false;
    };
    std::optional<Suspect> mSuspect;
};

}  // namespace engine
}  // namespace webrtc
