#include "ArrivalTimes.h"

#include <algorithm>
#include <numeric>

namespace webrtc {
inline namespace engine {

void ArrivalTimes::add(std::int64_t lead, std::int64_t played) {
    constexpr std::int64_t kMemory = 10 * 48000, kLongest = 24000;
    if (mCount == mPackets.size()) dropFirst();
    mPackets[(mFirst + mCount++) % mPackets.size()] = {lead, played};
    while (mPackets[mFirst].played < played - kMemory) dropFirst();

    // One that is neither sooner nor later than expected changes little.
    constexpr int kSeldom = 10;
    const bool isExpected = lead <= mSoonest && lead >= mSoonest - mLongestWait;
    if (mCount > 1 && isExpected && ++mUnjudged < kSeldom) return;
    mUnjudged = 0;

    std::array<std::int64_t, 1024> leads{};
    for (std::size_t i = 0; i < mCount; ++i) {  // the latest first
        leads[i] = mPackets[(mFirst + mCount - 1 - i) % mPackets.size()].lead;
    }
    const auto soonest = [&](std::size_t count) {
        return *std::max_element(leads.begin(), leads.begin() + static_cast<std::ptrdiff_t>(count));
    };
    const auto soonerThan = [&](std::size_t lateOnes, std::size_t count) {
        const auto place = leads.begin() + static_cast<std::ptrdiff_t>(lateOnes);
        std::nth_element(leads.begin(), place, leads.begin() + static_cast<std::ptrdiff_t>(count));
        return *place;
    };

    // No network delays every packet by that much: the sender's clock stood still for a while.
    constexpr std::size_t kEnough = 25;
    mSoonest = soonest(mCount);
    if (mCount > kEnough && mSoonest - soonest(kEnough) > kLongest) {
        while (mCount > kEnough) dropFirst();
        mFirstMean = {};
        mSoonest = soonest(mCount);
    }

    // When the network becomes worse, 10 s are too long to wait for a verdict.
    constexpr std::size_t kRecent = 50, kLateOfRecent = 2;
    const std::size_t recent = std::min(mCount, kRecent);
    const std::int64_t now = soonerThan(std::min(kLateOfRecent, recent - 1), recent);
    const std::int64_t latest = std::min(now, soonerThan(mCount * 3 / 100, mCount));
    mLongestWait = std::min(mSoonest - latest, kLongest);

    constexpr std::int64_t kBurst = 4800;
    const auto end = leads.begin() + static_cast<std::ptrdiff_t>(mCount);
    mHasBursts = mSoonest - *std::min_element(leads.begin(), end) > kBurst;
    measureDrift(
        std::accumulate(leads.begin(), end, std::int64_t{0}) / static_cast<std::int64_t>(mCount),
        played);
}

void ArrivalTimes::measureDrift(std::int64_t lead, std::int64_t played) {
    constexpr std::int64_t kMinute = 60 * 48000;
    constexpr std::size_t kMany = 200;
    if (mFirstMean.played == 0 && mCount >= kMany) mFirstMean = {lead, played};
    const std::int64_t time = played - mFirstMean.played;
    if (mFirstMean.played == 0 || time < kMinute) return;
    mDrift = static_cast<int>((lead - mFirstMean.lead) * 1'000'000 / time);
}

void ArrivalTimes::dropFirst() {
    mFirst = (mFirst + 1) % mPackets.size();
    --mCount;
}

}  // namespace engine
}  // namespace webrtc
