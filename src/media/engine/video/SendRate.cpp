#include "SendRate.h"

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {
namespace {

constexpr double kLittleLoss = 0.02, kMuchLoss = 0.1;
constexpr double kGrowth = 1.08;  // in a second
constexpr double kLongestInterval = 5;
constexpr int kQueueMs = 200;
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
    if (mRate == 0) mRate = limits.start;
    mLimits = limits;
}

void SendRate::setPeerLimit(int limit) {
    mPeerLimit = limit;
}

int SendRate::lid() const {
    return mPeerLimit > 0 ? std::min(mLimits.max, mPeerLimit) : mLimits.max;
}

void SendRate::report(int fractionLost, std::int64_t roundTripMs, std::int64_t nowMs) {
    const double seconds =
        mReportMs == 0 ? 1
                       : std::min(static_cast<double>(nowMs - mReportMs) / 1000, kLongestInterval);
    mReportMs = nowMs;
    if (roundTripMs > 0) {
        mShortestTripMs = std::min(mShortestTripMs.value_or(roundTripMs), roundTripMs);
    }
    const bool isQueueing = mShortestTripMs && roundTripMs > *mShortestTripMs + kQueueMs;
    const double loss = fractionLost / 256.0;
    if (loss > kMuchLoss) {
        mRate *= 1 - loss / 2;
    } else if (loss < kLittleLoss && !isQueueing) {
        mRate *= std::pow(kGrowth, seconds);
    }
    mRate = std::clamp<double>(mRate, std::min(mLimits.min, lid()), lid());
}

int SendRate::target(std::int64_t nowMs) {
    if (mReportMs == 0) mReportMs = nowMs;
    if (nowMs - mReportMs > kSilenceMs) mRate = mLimits.min;
    return static_cast<int>(std::clamp<double>(mRate, std::min(mLimits.min, lid()), lid()));
}

}  // namespace engine
}  // namespace webrtc
