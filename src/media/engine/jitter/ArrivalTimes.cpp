#include "ArrivalTimes.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

void ArrivalTimes::add(std::int64_t lead, std::int64_t played) {
    constexpr std::int64_t kMemory = 10 * 48000, kLongest = 24000;
    if (mCount == mPackets.size()) {
        mFirst = (mFirst + 1) % mPackets.size();
        --mCount;
    }
    mPackets[(mFirst + mCount++) % mPackets.size()] = {lead, played};
    while (mPackets[mFirst].played < played - kMemory) {
        mFirst = (mFirst + 1) % mPackets.size();
        --mCount;
    }

    std::array<std::int64_t, 1024> leads;
    for (std::size_t i = 0; i < mCount; ++i) {
        leads[i] = mPackets[(mFirst + i) % mPackets.size()].lead;
    }
    const auto end = leads.begin() + static_cast<std::ptrdiff_t>(mCount);
    const auto late = leads.begin() + static_cast<std::ptrdiff_t>(mCount * 3 / 100);
    std::nth_element(leads.begin(), late, end);
    mSoonest = *std::max_element(late, end);
    mLongestWait = std::min(mSoonest - *late, kLongest);
}

}  // namespace engine
}  // namespace webrtc
