#include "SendRate.h"

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {
namespace {

constexpr double kLastingLoss = 0.04, kSuddenLoss = 0.35;         // beyond the line's
constexpr double kGrowth = 1.08, kGrowthNearFailure = 1.02;       // in a second
constexpr double kGrowthToStart = 2.2;                            // the same
constexpr double kLeastGrowth = 40'000, kLeastGrowthNear = 4000;  // at low rates
constexpr double kNear = 0.85, kBeyond = 1.15;                    // of the rate that failed
constexpr double kRemembered = 0.55;                              // of a loss, after a second
constexpr double kSame = 0.75;                                    // of a loss, where it has stayed
constexpr double kMostUnused = 0.6;
constexpr double kDraining = 0.7;        // of it, after a queue has overflowed
constexpr double kAfterLongQueue = 0.5;  // the sound needs as much as before
constexpr double kLeastLeft = 0.6;
constexpr double kTried = 0.6, kSurelyLeft = 0.12;  // of what the line carried
constexpr double kLeast = 50'000;
constexpr double kUntilTold = 500'000;  // nobody knows the line yet
constexpr double kPeak = 2.5;           // times the rate
constexpr double kLongestInterval = 5;
constexpr int kQueueMs = 60, kLongQueueMs = 300;
constexpr int kOwnQueueMs = 6000;
constexpr int kUntilDrainedMs = 400, kUntilJudgedMs = 2000;
constexpr int kSilenceMs = 10'000;

}  // namespace

SendRate::Limits SendRate::usual(int width, int height) {
    const int longer = std::max(width, height);
    if (longer >= 720) return {512'000, 1'024'000, 2'048'000};
    if (longer >= 640) return {128'000, 1'560'000, 2'048'000};
    if (std::min(width, height) > 352) return {512'000, 512'000, 2'048'000};
    return {128'000, 256'000, 1'024'000};
}

void SendRate::setLimits(const Limits& limits) {
    if (mRate == 0) mRate = std::min<double>(limits.start, kUntilTold);
    mLimits = limits;
}

void SendRate::setPeerLimit(int limit) {
    mPeerLimit = limit;
}

int SendRate::lid() const {
    return mPeerLimit > 0 ? std::min(mLimits.max, mPeerLimit) : mLimits.max;
}

/// Once it was too much, the least that was wanted may be, too.
double SendRate::within(double rate) const {
    const double least = mGaveWayMs > 0 ? kLeast : mLimits.min;
    return std::clamp<double>(rate, std::min<double>(least, lid()), lid());
}

void SendRate::report(const Report& report, std::int64_t nowMs) {
    const double seconds =
        mReportMs == 0 ? 1
                       : std::min(static_cast<double>(nowMs - mReportMs) / 1000, kLongestInterval);
    const std::int64_t sinceMs = std::exchange(mReportMs, nowMs);
    const bool isQueue = isQueueing(report.roundTripMs, nowMs);
    mLoss += (report.loss - mLoss) * (1 - std::pow(kRemembered, seconds));
    judgeLoss(report, sinceMs, isQueue, nowMs);
    if (!isQueue && report.loss < kLastingLoss) mCarried = std::max(mCarried, report.received);
    const double bearable = 1.5 * mOwnLoss + kLastingLoss;
    const bool isLossy =
        std::min(mLoss, report.loss) > bearable || report.loss > bearable + kSuddenLoss;
    if (nowMs - mGaveWayMs < kUntilDrainedMs) {
        // What is reported now left before.
    } else if (isQueue || (isLossy && !mSuspect)) {
        giveWay(report, isQueue, nowMs);
    } else if (!isQueue && !mSuspect && report.loss < bearable) {
        grow(report, seconds);
    }
    mRate = within(mRate);
}

bool SendRate::isQueueing(std::int64_t roundTripMs, std::int64_t nowMs) {
    const std::int64_t waitMs = roundTripMs > 0 ? mTrips.add(roundTripMs, nowMs) : 0;
    const bool isQueue = waitMs > kQueueMs;
    if (!isQueue || mLongestWaitMs == 0 || waitMs < mLongestWaitMs / 2) {  // it becomes shorter
        mQueueSinceMs = nowMs;
        mLongestWaitMs = 0;
    }
    if (isQueue) mLongestWaitMs = std::max(mLongestWaitMs, waitMs);
    return isQueue;
}

/// A queue that stays although no pictures leave is filled by others, or the way is another.
std::int64_t SendRate::queueMs(std::int64_t roundTripMs, std::int64_t nowMs) const {
    if (nowMs - mQueueSinceMs > kOwnQueueMs) return 0;
    return std::max<std::int64_t>(mTrips.waitMs(roundTripMs) - kQueueMs, 0);
}

/// A loss that stays is the line's own, and what was given up for it comes back. `sinceMs` is when
/// the time that is reported began.
void SendRate::judgeLoss(const Report& report, std::int64_t sinceMs, bool isQueue,
                         std::int64_t nowMs) {
    if (mLoss < mOwnLoss) mOwnLoss += (mLoss - mOwnLoss) / 8;
    if (!mSuspect || sinceMs < mSuspect->tellingMs) return;
    mSuspect->lossSince += report.loss;
    ++mSuspect->reports;
    const double loss = mSuspect->lossSince / mSuspect->reports;
    const bool isToldSoon = nowMs - sinceMs < kUntilJudgedMs;
    if (!isQueue && isToldSoon && loss < kLastingLoss && tryAgain()) return;
    if (mSuspect->mayHaveBeenAway && loss > kLastingLoss) {  // no, it has become narrow
        mCarried = mFailed = 0;
        mSuspect.reset();
        return;
    }
    if (nowMs - mGaveWayMs < kUntilJudgedMs) return;
    if (!isQueue && loss > kSame * mSuspect->loss) {
        mLoss = mOwnLoss = loss;
        mRate = std::max(mRate, mSuspect->rate);
        mFailed = 0;
    }
    mSuspect.reset();
}

/// Where much was lost and then nothing, the line may have been away for a moment, as between two
/// WiFi cells: most of what it carried is tried, once. False when that is no more than there is.
bool SendRate::tryAgain() {
    const double tried = kTried * std::min(mSuspect->rate, mCarried);
    if (mSuspect->loss < kSuddenLoss || tried <= mRate) return false;
    mRate = tried;
    mCarried = mFailed = 0;
    mSuspect.reset();
    return true;
}

void SendRate::giveWay(const Report& report, bool isQueue, std::int64_t nowMs) {
    // What waits in a full queue comes a round trip later.
    mSuspect = {.loss = report.loss,
                .rate = isQueue ? 0 : mRate,
                .tellingMs = nowMs + std::max<std::int64_t>(report.roundTripMs, kUntilDrainedMs)};
    const bool cameLess = report.received < 0.9 * report.sent;
    // Where next to nothing came, the line may have been away; then a key frame is urgent.
    const double least = isQueue ? 0 : kSurelyLeft * mCarried;
    mSuspect->mayHaveBeenAway = cameLess && report.received < least;
    const double came = cameLess ? std::max(report.received, least) : mRate;
    // Soon after a failure it is that one's losses which are still reported.
    const bool isAgain = nowMs - mGaveWayMs < kUntilJudgedMs;
    mFailed = isAgain ? std::max(came, kLeastLeft * mFailed) : came;
    const bool isLong = isQueue && mTrips.waitMs(report.roundTripMs) > kLongQueueMs;
    const double room = isLong                                  ? kAfterLongQueue
                        : isQueue && report.loss > kLastingLoss ? kDraining
                                                                : kNear;
    mRate = std::min(mRate, room * mFailed);
    mGaveWayMs = nowMs;
}

void SendRate::grow(const Report& report, double seconds) {
    if (report.sent < kMostUnused * mRate) return;  // nobody knows whether there is room for more
    if (mGaveWayMs == 0 && mRate < mLimits.start) {
        mRate = std::min<double>(mRate * std::pow(kGrowthToStart, seconds), mLimits.start);
        return;
    }
    if (mRate > kBeyond * mFailed) mFailed = 0;
    const bool isNear = mFailed > 0 && mRate >= kDraining * mFailed;
    const double least = (isNear ? kLeastGrowthNear : kLeastGrowth) * std::min(seconds, 1.0);
    mRate =
        std::max(mRate * std::pow(isNear ? kGrowthNearFailure : kGrowth, seconds), mRate + least);
}

int SendRate::target(std::int64_t nowMs) {
    if (mReportMs == 0) mReportMs = nowMs;
    if (nowMs - mReportMs > kSilenceMs) mRate = mLimits.min;
    return static_cast<int>(within(mRate));
}

int SendRate::peak(std::int64_t nowMs) {
    const double rate = target(nowMs);
    const double most = kPeak * rate;
    return static_cast<int>(mFailed > 0 ? std::clamp(mFailed, rate, most) : most);
}

}  // namespace engine
}  // namespace webrtc
