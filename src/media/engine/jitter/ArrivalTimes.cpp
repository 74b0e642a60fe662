#include "ArrivalTimes.h"

#include <algorithm>
#include <numeric>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::int64_t kMemory = 10 * 48000;
constexpr std::int64_t kBurst = 4800;
/// When the network becomes worse, 10 s are too long to wait for a verdict.
constexpr std::size_t kRecent = 50;

/// The lead of the latest packet when so many are too late.
std::int64_t latestBut(std::size_t lateOnes, std::span<std::int64_t> leads) {
    const auto place = leads.begin() + static_cast<std::ptrdiff_t>(lateOnes);
    std::nth_element(leads.begin(), place, leads.end());
    return *place;
}

}  // namespace

void ArrivalTimes::add(std::int64_t lead, std::int64_t played) {
    constexpr std::int64_t kLongest = 24000;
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

    // No network delays every packet by that much: the sender's clock stood still for a while.
    constexpr std::size_t kEnough = 25;
    mSoonest = soonest(mCount);
    if (mCount > kEnough && mSoonest - soonest(kEnough) > kLongest) {
        while (mCount > kEnough) dropFirst();
        mFirstMean = {};
        mSoonest = soonest(mCount);
    }

    const std::span all(leads.data(), mCount);
    mHasBursts = mSoonest - *std::min_element(all.begin(), all.end()) > kBurst;
    measureDrift(std::accumulate(all.begin(), all.end(), std::int64_t{0}) /
                     static_cast<std::int64_t>(mCount),
                 played);

    constexpr std::size_t kLateOfRecent = 2;
    const auto usual = withoutStandstill(all, played);
    const std::size_t recent = std::min(mCount, kRecent);
    const std::int64_t now = latestBut(std::min(kLateOfRecent, recent - 1), usual.first(recent));
    const std::int64_t latest = std::min(now, latestBut(usual.size() * 3 / 100, usual));
    mLongestWait = std::min(mSoonest - latest, kLongest);
}

/// A wireless network that stood still once need not do it again: to wait for that would keep both
/// sides from a conversation for 10 s. Gives the leads without those packets.
std::span<std::int64_t> ArrivalTimes::withoutStandstill(std::span<std::int64_t> leads,
                                                        std::int64_t played) {
    const auto isLate = [&](std::int64_t lead) { return lead < mSoonest - kBurst; };
    const auto first = std::find_if(leads.begin(), leads.end(), isLate);
    const auto last = std::find_if_not(first, leads.end(), isLate);
    if (std::any_of(last, leads.end(), isLate)) mRestlessUntil = played + kMemory;
    const bool isOver = first - leads.begin() > static_cast<std::ptrdiff_t>(kRecent);
    if (!isOver || played < mRestlessUntil) return leads;
    return {leads.begin(), std::move(last, leads.end(), first)};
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
