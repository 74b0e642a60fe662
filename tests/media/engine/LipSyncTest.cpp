/*
 * Feeds the waits that LipSync asks for back into the delays of picture and sound, and checks that
 * within ten rounds the two come less than 40 ms apart.
 */
#include "media/engine/video/LipSync.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace webrtc {
namespace {

TEST(LipSync, LetsTheFirstWaitForTheSecond) {
    // Under way by themselves, in ms; then how far apart they are seen and heard after ten seconds.
    const struct {
        int picture, sound, picture2, sound2;
    } cases[] = {{200, 40, 40, 240}, {10, 60, 300, 60}, {30, 30, 30, 45}};
    for (const auto& c : cases) {
        LipSync sync;
        const auto settle = [&](int picture, int sound) {
            int late = 0;
            for (int second = 0; second < 10; ++second) {
                // Each waits at least as long as it is told, but its own delay may be longer. With
                // 200 and 40 ms, only a wait for the sound can bring them together.
                const int seen = std::max(picture, sync.pictureWaitMs());
                const int heard = std::max(sound, sync.soundWaitMs());
                late = seen - heard;
                sync.update(1'000'000 + seen, 1'000'000 + heard);
            }
            return std::abs(late);
        };
        EXPECT_LT(settle(c.picture, c.sound), 40);
        EXPECT_LT(settle(c.picture2, c.sound2), 40) << "the other one became late";
    }
    LipSync sync;
    EXPECT_FALSE(sync.update(0, 100'000)) << "their clocks have nothing to do with each other";
}

}  // namespace
}  // namespace webrtc
