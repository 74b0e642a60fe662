/*
 * Judges at each progress call of libcurl whether the transfer may go on, by comparing the byte
 * counts with those seen before.
 */
#include "CurlPPProgress.h"

namespace Orvane {

int CurlPPProgress::progress(double, double downloaded, double, double uploaded) {
    if (*mIsCancelled) return -1;
    const auto now = std::chrono::steady_clock::now();
    const std::pair counts(downloaded, uploaded);
    // The first call starts the clock even if nothing has been transferred yet.
    if (counts != mLast || mLastTime == decltype(mLastTime)()) {
        mLast = counts;
        mLastTime = now;
    }
    return mTimeout.count() > 0 && now - mLastTime >= mTimeout ? -1 : 0;
}

}  // namespace Orvane
