#include "Helper.h"

#include <algorithm>
#include <cstdint>

#include "Random.h"

namespace resip {

int Helper::jitterValue(int value, int lowerPercent, int upperPercent, int minimum) {
    if (value < minimum) return value;
    const int span = std::max(upperPercent - lowerPercent, 1);
    const std::int64_t percent = lowerPercent + Random::getRandom() % span;
    return static_cast<int>(value * percent / 100);
}

}  // namespace resip
