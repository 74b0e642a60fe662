#pragma once

#include <atomic>

#include "base/Random.h"

namespace Orvane::JsonApi {

/// New handles that a proxy gives out by itself. Several phones that use one server hardly get the
/// same ones. Never 0 or 0xFFFFFFFF. Any thread.
class HandleSeries {
public:
    unsigned int next() {
        for (;;) {
            const unsigned int handle = mBase + mNext++;
            if (handle != 0 && handle != 0xFFFFFFFF) return handle;
        }
    }

private:
    static unsigned int randomBase() {
        unsigned int base;
        do {
            base = resip::Random::getCryptoRandom() & 0xFFFF0000;
        } while (!base);
        return base;
    }

    const unsigned int mBase = randomBase();
    std::atomic<unsigned int> mNext{1};
};

}  // namespace Orvane::JsonApi
