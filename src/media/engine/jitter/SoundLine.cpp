/*
 * Played and waiting samples share one array: mNext parts them and mEnd closes the line. New
 * sound, real or made up, is written at mEnd, play reads from mNext, and shorten and lengthen take
 * out or repeat one period right at mNext. What was played is kept because the search for a period
 * looks back into it. goOn carries its state in mConcealed until add sets that to 0.
 */
#include "SoundLine.h"

#include <algorithm>
#include <cmath>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kStep = 4;  // of the first, coarse comparison

/// How alike two pieces are, whatever their loudness: 1 the same, 0 nothing in common.
double likeness(const std::int16_t* a, const std::int16_t* b, std::size_t length,
                std::size_t step) {
    // The energies begin at 1 so that silence gives 0 and not 0 / 0. If b is a at twice the
    // loudness, the product is 2E and the root of E * 4E is 2E as well: 1. Opposite pieces come
    // near -1.
    float product = 0, energyA = 1, energyB = 1;
    for (std::size_t i = 0; i < length; i += step) {
        const auto x = static_cast<float>(a[i]);
        const auto y = static_cast<float>(b[i]);
        product += x * y;
        energyA += x * x;
        energyB += y * y;
    }
    return static_cast<double>(product) / std::sqrt(static_cast<double>(energyA) * energyB);
}

/// From `from` at the first sample to `to` behind the last.
std::int16_t fade(std::int16_t from, std::int16_t to, std::size_t i, std::size_t length) {
    // Fixed point with 12 bits: sample 120 of 240 has a share of 2048, half of each. Sample 0 is
    // exactly the old sound.
    const auto share = static_cast<int>((i << 12) / length);
    return static_cast<std::int16_t>((from * (4096 - share) + to * share) >> 12);
}

}  // namespace

SoundLine::Period SoundLine::findPeriod(std::size_t at, bool later, std::size_t longest) const {
    const std::int16_t* const fixed = &mSound[at];
    const auto compare = [&](std::size_t length, std::size_t step) {
        return likeness(fixed, later ? fixed + length : fixed - length, kWindow, step);
    };
    // Tries every fourth length on every fourth sample, then each length up to 3 around the best
    // on all samples: 240 leads to 237 to 243.
    Period best{kShortestPeriod, -1};
    for (std::size_t length = kShortestPeriod; length <= longest; length += kStep) {
        const double value = compare(length, kStep);
        if (value > best.likeness) best = {length, value};
    }
    const std::size_t from = std::max(best.length - kStep + 1, kShortestPeriod);
    const std::size_t to = std::min(best.length + kStep - 1, longest);
    best.likeness = -1;
    for (std::size_t length = from; length <= to; ++length) {
        const double value = compare(length, 1);
        if (value > best.likeness) best = {length, value};
    }
    return best;
}

bool SoundLine::isQuiet(std::size_t at, std::size_t length) const {
    constexpr int kHeard = 100;
    return std::all_of(&mSound[at], &mSound[at] + length,
                       [](std::int16_t sample) { return std::abs(sample) < kHeard; });
}

bool SoundLine::isSteady() const {
    constexpr double kSame = 0.995;
    return findPeriod(mEnd - kWindow, false).likeness > kSame;
}

void SoundLine::makeRoom(std::size_t samples) {
    // Moves the line only when the array would overflow. Afterwards at most 9600 samples wait from
    // 2400 on, so another 9600 fit. Places in the line worked out before this call may no longer
    // hold.
    if (mEnd + samples <= mSound.size()) return;
    const std::size_t gone = mNext - kBehind;
    std::copy(mSound.begin() + static_cast<std::ptrdiff_t>(gone),
              mSound.begin() + static_cast<std::ptrdiff_t>(mEnd), mSound.begin());
    mNext -= gone;
    mEnd -= gone;
}

void SoundLine::add(std::span<const std::int16_t> sound) {
    // What goes beyond kAhead waiting samples is dropped: with 9000 waiting, 600 of 960 get in.
    const std::size_t count = std::min(sound.size(), kAhead - std::min(size(), kAhead));
    makeRoom(count);
    std::copy_n(sound.begin(), count, mSound.begin() + static_cast<std::ptrdiff_t>(mEnd));
    mEnd += count;
    mConcealed = 0;
}

void SoundLine::goOn(std::span<std::int16_t> out) {
    constexpr std::size_t kFull = 480, kSilent = 9600;
    if (mConcealed >= kSilent) return std::fill(out.begin(), out.end(), std::int16_t{0});
    if (mConcealed == 0) {
        mPeriodLength = findPeriod(mEnd - kWindow, false).length;
        std::copy_n(&mSound[mEnd - mPeriodLength], mPeriodLength, mPeriod.begin());
        // It goes on from where it ends, each time.
        const int step = mSound[mEnd - 1] - mSound[mEnd - mPeriodLength - 1];
        // If the line ends at 1000 and the sample before the period was 900, the copy begins 100
        // higher, and that shift fades out over 120 samples. The period was the end of the line,
        // so its repetitions join as well.
        for (std::size_t i = 0; i < kShortestPeriod; ++i) {
            const int moved = std::clamp(mPeriod[i] + step, -32768, 32767);
            mPeriod[i] = fade(static_cast<std::int16_t>(moved), mPeriod[i], i, kShortestPeriod);
        }
        mPeriodAt = 0;
    }
    for (auto& sample : out) {
        // Full for the first 10 ms, then down evenly: after 5040 samples past is 4560 of 9120 and
        // the gain 2048, one half.
        const std::size_t past = std::clamp(mConcealed, kFull, kSilent) - kFull;
        const auto gain = static_cast<int>(4096 - (past << 12) / (kSilent - kFull));
        sample = static_cast<std::int16_t>(mPeriod[mPeriodAt] * gain >> 12);
        mPeriodAt = (mPeriodAt + 1) % mPeriodLength;
        ++mConcealed;
    }
}

void SoundLine::conceal(std::size_t samples) {
    samples = std::min(samples, kAhead - std::min(size(), kAhead));
    makeRoom(samples);
    // mEnd moves afterwards, since goOn takes its period from right before it.
    goOn({mSound.data() + mEnd, samples});
    mEnd += samples;
}

std::size_t SoundLine::join(std::span<const std::int16_t> sound, std::size_t spare) {
    if (sound.size() < kFade) {
        add(sound);
        return 0;
    }
    std::array<std::int16_t, kFade> before;
    // Has to come before add: a concealment that already runs goes on here, while add would make
    // it begin afresh.
    goOn(before);
    std::size_t skipped = 0;
    double best = -2;
    spare = std::min(spare, sound.size() - kFade);
    for (std::size_t i = 0; i <= spare; i += kStep) {
        const double value = likeness(before.data(), &sound[i], kFade, kStep);
        // A later start must be clearly better, or an even sound would lose samples for nothing.
        // The first start beats -2 in any case.
        if (value > best + 1e-3) {
            best = value;
            skipped = i;
        }
    }
    sound = sound.subspan(skipped);
    for (std::size_t i = 0; i < kFade; ++i) before[i] = fade(before[i], sound[i], i, kFade);
    add(before);
    add(sound.subspan(kFade));
    return skipped;
}

std::size_t SoundLine::shorten(std::size_t most, double alike) {
    if (size() < kWindow + kShortestPeriod) return 0;
    // The window one period later has to lie in the line, and so do two whole periods: of 1000
    // waiting samples at most 500 can go.
    most = std::min({most, kLongestPeriod, size() - kWindow, size() / 2});
    if (most < kShortestPeriod) return 0;
    // Of silence nobody misses anything.
    const Period period =
        isQuiet(mNext, 2 * most) ? Period{most, 1} : findPeriod(mNext, true, most);
    if (period.likeness < alike && !isQuiet(mNext)) return 0;
    // The first period fades into the second, which then is gone.
    for (std::size_t i = 0; i < period.length; ++i) {
        auto& second = mSound[mNext + period.length + i];
        second = fade(mSound[mNext + i], second, i, period.length);
    }
    // What was played stays right before what comes.
    std::int16_t* const next = mSound.data() + mNext;
    // Covers the first period, now blended into the second, with the latest of what was played,
    // because lengthen searches backwards from mNext.
    std::copy_backward(next - kBehind + period.length, next, next + period.length);
    mNext += period.length;
    return period.length;
}

std::size_t SoundLine::lengthen() {
    if (size() < kWindow || size() + kLongestPeriod > kAhead) return 0;
    makeRoom(kLongestPeriod);
    const Period period = findPeriod(mNext, false);
    if (period.likeness < kAlike && !isQuiet(mNext)) return 0;
    std::array<std::int16_t, kLongestPeriod> again;
    for (std::size_t i = 0; i < period.length; ++i) {
        // Begins with the sample that was due next and ends near the last one played, which that
        // same sample followed before. So neither seam jumps.
        again[i] = fade(mSound[mNext + i], mSound[mNext + i - period.length], i, period.length);
    }
    std::int16_t* const sound = mSound.data();  // the line may reach to its very end
    std::copy_backward(sound + mNext, sound + mEnd, sound + mEnd + period.length);
    std::copy_n(again.begin(), period.length, &mSound[mNext]);
    mEnd += period.length;
    return period.length;
}

void SoundLine::play(std::span<std::int16_t> out) {
    // When too little waits the rest is zeros; made-up sound has to be added before this call.
    const std::size_t count = std::min(out.size(), size());
    const auto end = std::copy_n(mSound.data() + mNext, count, out.begin());
    std::fill(end, out.end(), std::int16_t{0});
    mNext += count;
}

}  // namespace engine
}  // namespace webrtc
