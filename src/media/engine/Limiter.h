#pragma once

#include "Block.h"

namespace webrtc {
inline namespace engine {

/// Brings a sum of voices back into 16 bits. Where they are too loud together it turns all of them
/// down, at once and without a step, and comes back slowly; it never cuts or wraps.
class Limiter {
public:
    void limit(const WideBlock& sum, MutableBlockView out, int ceiling = kLoudest);

private:
    static constexpr int kLoudest = 32000;

    float mGain = 1;
};

}  // namespace engine
}  // namespace webrtc
