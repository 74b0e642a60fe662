#include "LipSync.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace webrtc {
inline namespace engine {

bool LipSync::update(std::int64_t pictureMs, std::int64_t soundMs) {
    constexpr int kUnnoticed = 20;
    constexpr int kNonsense = 5000;  // a peer whose clocks have nothing to do with each other
    const std::int64_t late = pictureMs - soundMs;
    if (std::abs(late) < kUnnoticed || std::abs(late) > kNonsense) return false;
    // Half of the way at a time: neither side follows at once.
    const int step = static_cast<int>(late / 2);
    const int pictureBefore = mPictureWaitMs;
    const int soundBefore = mSoundWaitMs;
    if (step > 0) {
        const int less = std::min(step, mPictureWaitMs);
        mPictureWaitMs -= less;
        mSoundWaitMs = std::min(mSoundWaitMs + step - less, kMostMs);
    } else {
        const int less = std::min(-step, mSoundWaitMs);
        mSoundWaitMs -= less;
        mPictureWaitMs = std::min(mPictureWaitMs - step - less, kMostMs);
    }
    return mPictureWaitMs != pictureBefore || mSoundWaitMs != soundBefore;
}

bool LipSync::stop() {
    return std::exchange(mPictureWaitMs, 0) + std::exchange(mSoundWaitMs, 0) > 0;
}

}  // namespace engine
}  // namespace webrtc
