/*
 * Checks that a clock runs its callback once per 10 ms on average, however long the callback
 * takes, and not again after stop.
 */
#include "media/engine/device/BlockClock.h"

#include <gtest/gtest.h>

#include <chrono>

namespace webrtc {
namespace {

using namespace std::chrono_literals;

TEST(BlockClock, LosesNoTimeToItsWorkAndMakesUpForADelay) {
    std::atomic<int> blocks{0};
    BlockClock clock;
    const auto begin = std::chrono::steady_clock::now();
    // The 20th block lasts ten periods; without catching up, about nine blocks would be missing,
    // more than the 5 allowed.
    clock.start("BlockClock", [&] { std::this_thread::sleep_for(++blocks == 20 ? 100ms : 4ms); });
    std::this_thread::sleep_for(2s);
    clock.stop();
    const auto passed = (std::chrono::steady_clock::now() - begin) / 10ms;
    EXPECT_NEAR(blocks, passed, 5);
    const int atTheEnd = blocks;
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(blocks, atTheEnd);
}

}  // namespace
}  // namespace webrtc
