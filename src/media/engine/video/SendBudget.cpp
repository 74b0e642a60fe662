/*
 * Paces what leaves on one line and feeds the rate control. Each packet that is sent adds its
 * bytes to `mAhead`, which drains with time at the current line rate; pictures and repeats may
 * leave while it is low enough, repeats with more room. The same bytes are summed per interval,
 * and peer reports close an interval and turn it into loss and rates for `mRate`. Callers ask
 * first and book after sending.
 */
#include "SendBudget.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr double kUnderPayload = 60;  // RTP, SRTP, UDP and IP
constexpr double kUnderPacket = 48;
constexpr double kForPayload = 0.95;
constexpr int kLeastIntervalMs = 250, kMostIntervalMs = 1000, kLeastPackets = 20;
constexpr double kBurst = 6000;         // bytes
constexpr double kRepeatsMs = 100;      // of the line, at once
// Stands in while `mRate` gives 0, as it does before any limits are set; dividing by 0 would leave
// pictures no finite wait.
constexpr int kUntilLimited = 300'000;  // bit/s; repeats of pictures that were coded elsewhere
constexpr int kUntilCalmMs = 500;

}  // namespace

void SendBudget::setLimits(const SendRate::Limits& limits) {
    const std::lock_guard lock(mMutex);
    mRate.setLimits(limits);
}

void SendBudget::setPeerLimit(int bitsPerSecond) {
    const std::lock_guard lock(mMutex);
    mRate.setPeerLimit(bitsPerSecond);
}

void SendBudget::reported(const ReportBlock& block, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    // The sound waits in the same queue, and takes most of the line while that is being emptied.
    mClearMs = nowMs + 2 * mRate.queueMs(block.rttMs, nowMs);
    if (!mInterval) mInterval = {.beginMs = nowMs, .highest = block.extendedMax};
    Interval& interval = *mInterval;
    // The first report tells of all that has left: some peers take ten seconds for the second.
    const double came =
        interval.highest
            ? std::max(static_cast<std::int32_t>(block.extendedMax - *interval.highest), 0)
            : interval.sent.pictures / mPacketSize;
    interval.highest = block.extendedMax;
    interval.expected += came;
    // `fractionLost` counts in 256ths: 64 over 100 expected packets adds 25 lost ones.
    interval.lost += came * block.fractionLost / 256;
    const std::int64_t ms = nowMs - interval.beginMs;
    // Short intervals are carried on, not dropped: 10 packets in 300 ms wait for later reports,
    // until there are 20 or a second has passed.
    if (ms < kLeastIntervalMs || (interval.expected < kLeastPackets && ms < kMostIntervalMs))
        return;

    const Sent& sent = interval.sent;
    const double bitsPerSecond = 8000 / static_cast<double>(ms);
    const double loss = interval.expected > 0 ? interval.lost / interval.expected : 0;
    const double arrived = mPacketSize * (interval.expected - interval.lost);
    mRate.report({.loss = loss,
                  .roundTripMs = block.rttMs,
                  .sent = bitsPerSecond * (sent.pictures + sent.repeats),
                  .received = bitsPerSecond * (arrived + sent.repeats * (1 - loss))},
                 nowMs);
    // Moves halfway to the latest rate, so that one burst of repeats does not pull the pictures
    // down at once.
    mRepeatRate += (bitsPerSecond * sent.repeats - mRepeatRate) / 2;
    mInterval = {.beginMs = nowMs, .highest = block.extendedMax};
}

int SendBudget::target(std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    return mRate.target(nowMs);
}

int SendBudget::pictureRate(std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    const double target = mRate.target(nowMs);
    // Pictures keep half of the target however much is repeated: of 1,000,000 with 700,000 in
    // repeats they get 475,000, not 285,000.
    return static_cast<int>(kForPayload * std::max(target - mRepeatRate, target / 2));
}

std::int64_t SendBudget::pictureWaitMs(std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    drain(nowMs);
    if (nowMs < mClearMs) return mClearMs - nowMs;
    if (mAhead <= kBurst) return 0;
    // With 7000 bytes ahead at 100 bytes per ms, the 1000 above the burst take 10 ms; the 1 makes
    // up for the fraction that the cast cuts off.
    return 1 + static_cast<std::int64_t>((mAhead - kBurst) / bytesPerMs(nowMs));
}

bool SendBudget::mayRepeat(std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    drain(nowMs);
    // At 800,000 bit/s this allows 10,000 bytes beyond the burst, so repeats still pass where
    // pictures already wait.
    return nowMs >= mClearMs && mAhead <= kBurst + kRepeatsMs * mRate.target(nowMs) / 8000;
}

void SendBudget::sentPicture(std::size_t payload, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    const double bytes = static_cast<double>(payload) + kUnderPayload;
    book(bytes, nowMs);
    // The first packet sets the average, later ones move it by 1/32.
    mPacketSize += (bytes - mPacketSize) / (mPacketSize == 0 ? 1 : 32);
    if (!mInterval) mInterval = {.beginMs = nowMs};
    mInterval->sent.pictures += bytes;
}

void SendBudget::repeated(std::size_t packet, std::int64_t nowMs) {
    const std::lock_guard lock(mMutex);
    const double bytes = static_cast<double>(packet) + kUnderPacket;
    book(bytes, nowMs);
    // Set after booking, so that the time before this repeat is still drained at the earlier rate.
    mRepeatedMs = nowMs;
    if (mInterval) mInterval->sent.repeats += bytes;
}

// Like `book` and `drain`, this needs `mMutex` held by the caller and must not lock it again.
double SendBudget::bytesPerMs(std::int64_t nowMs) {
    // Where packets are lost that never were the line may be full: a burst would make it worse.
    const bool mayBeFull = nowMs - mRepeatedMs < kUntilCalmMs && !mRate.losesAnyway();
    const int rate = mayBeFull ? mRate.target(nowMs) : mRate.peak(nowMs);
    return (rate > 0 ? rate : kUntilLimited) / 8000.0;
}

void SendBudget::book(double bytes, std::int64_t nowMs) {
    drain(nowMs);
    mAhead += bytes;
}

void SendBudget::drain(std::int64_t nowMs) {
    // Moving `mDrainedMs` along counts each span once; all of it drains at the rate that holds
    // now.
    const auto passed = static_cast<double>(nowMs - std::exchange(mDrainedMs, nowMs));
    mAhead = std::max(mAhead - passed * bytesPerMs(nowMs), 0.0);
}

}  // namespace engine
}  // namespace webrtc
