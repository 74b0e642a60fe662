/*
 * Counts go into a ring of ten one-second sums. Callers add to now(); next(), called once per
 * block played, moves on after 100 blocks and empties the oldest sum. fill() turns the total into
 * rates and adds figures on the latest 100 waits. JitterBuffer holds its `playing` mutex around
 * all this.
 */
#include "JitterFigures.h"

#include <algorithm>
#include <numeric>

namespace webrtc {
inline namespace engine {
namespace {

/// In 1/2^14.
std::uint16_t share(unsigned part, unsigned whole) {
    constexpr std::uint64_t kWhole = 1 << 14;
    // 1 of 4 gives 4096. Concealment is counted only at the next decode, perhaps a second after it
    // was played, hence the limit.
    return static_cast<std::uint16_t>(whole == 0 ? 0 : std::min(part * kWhole / whole, kWhole));
}

}  // namespace

void JitterFigures::Counts::operator+=(const Counts& other) {
    packets += other.packets;
    lost += other.lost;
    discarded += other.discarded;
    played += other.played;
    concealed += other.concealed;
    added += other.added;
    removed += other.removed;
}

void JitterFigures::next() {
    now().played += 480;
    if (++mBlocks % 100 != 0) return;
    constexpr unsigned kAgainAndAgain = 4;
    const Counts all = sum();
    // With 500 packets here, 10 lost are not enough, as 500 > 500 fails; 11 are.
    mIsLossy = all.lost >= kAgainAndAgain && all.lost * 50 > all.packets;
    // Has to come before the move: fill() adds the running second itself.
    mAddedSamples += now().added;
    mSecond = (mSecond + 1) % mSeconds.size();
    now() = {};
}

void JitterFigures::waited(int ms) {
    mWaits[mWaitCount++ % mWaits.size()] = ms;
}

JitterFigures::Counts JitterFigures::sum() const {
    Counts sum;
    for (const Counts& second : mSeconds) sum += second;
    return sum;
}

void JitterFigures::fill(NetworkStatistics& statistics) const {
    const Counts sum = this->sum();
    const unsigned expected = sum.packets + sum.lost;
    statistics.currentEffectivePacketLossRate = share(sum.lost, expected);
    statistics.currentDiscardRate = share(sum.discarded, expected);
    statistics.currentSynthesizedAudioInsertRate = share(sum.concealed, sum.played);
    statistics.currentSynthesizedAudioPreemptiveInsertRate = share(sum.added, sum.played);
    statistics.currentAccelerateRate = share(sum.removed, sum.played);
    statistics.addedSamples = static_cast<int>(mAddedSamples + mSeconds[mSecond].added);

    // A copy, as sorting mWaits would lose which wait is the oldest.
    auto waits = mWaits;
    const auto end =
        waits.begin() + static_cast<std::ptrdiff_t>(std::min(mWaitCount, waits.size()));
    // Without waits the four fields below stay untouched.
    if (end == waits.begin()) return;
    std::sort(waits.begin(), end);
    const auto count = static_cast<int>(end - waits.begin());
    statistics.meanWaitingTimeMs = std::accumulate(waits.begin(), end, 0) / count;
    statistics.medianWaitingTimeMs = waits[static_cast<std::size_t>(count / 2)];
    statistics.minWaitingTimeMs = waits.front();
    statistics.maxWaitingTimeMs = *(end - 1);
}

}  // namespace engine
}  // namespace webrtc
