#include "DtmfQueue.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kGapMs = 100;

}  // namespace

void DtmfQueue::add(const Digit& digit) {
    const std::lock_guard lock(mMutex);
    mDigits.push_back(digit);
}

void DtmfQueue::clear() {
    const std::lock_guard lock(mMutex);
    mDigits.clear();
}

std::optional<DtmfQueue::Digit> DtmfQueue::next(std::int64_t nowMs, bool isSounding) {
    const std::lock_guard lock(mMutex);
    if (isSounding) mQuietMs = nowMs + kGapMs;
    if (mDigits.empty() || nowMs < mReadyMs) return std::nullopt;
    if (!mDigits.front().outOfBand && nowMs < mQuietMs) return std::nullopt;
    const Digit digit = mDigits.front();
    mDigits.pop_front();
    mReadyMs = nowMs + digit.ms + kGapMs;
    return digit;
}

}  // namespace engine
}  // namespace webrtc
