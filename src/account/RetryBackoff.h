#pragma once

#include <algorithm>

namespace Orvane {
namespace SipAccount {

/// How many seconds to wait after each failure in a row: twice the least time, then each time the
/// double.
class RetryBackoff {
public:
    void reset(unsigned least) {
        mSeconds = std::max(1u, least);
        mShortWaitsLeft = 2;
    }
    unsigned next(unsigned most) {
        if (mShortWaitsLeft > 0) {
            --mShortWaitsLeft;
        } else if (mSeconds < most) {
            mSeconds = mSeconds > most / 2 ? most : 2 * mSeconds;
        }
        return mSeconds;
    }

private:
    unsigned mSeconds = 1;
    int mShortWaitsLeft = 0;
};

}  // namespace SipAccount
}  // namespace Orvane
