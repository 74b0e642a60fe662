#include "media/engine/video/Playout.h"

#include <gtest/gtest.h>

namespace webrtc {
namespace {

TEST(Playout, WaitsAsLongAsMostPicturesNeeded) {
    // What the pictures of some seconds need in turn, and how long each waits for its turn then.
    const struct {
        std::vector<int> needed;
        int leastMs, shown;
    } cases[] = {
        {{5}, 0, 5},
        {{5, 45, 25, 65}, 0, 65},
        {{5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 5, 300}, 0, 5},
        {{5, 900}, 0, 505},
        {{5}, 200, 205},
        {{5, 45, 25, 65}, 30, 65},
    };
    Playout playout;  // what was before is forgotten
    std::uint32_t timestamp = 0xffff0000;
    std::int64_t filmedMs = 1'000'000;
    for (const auto& c : cases) {
        std::int64_t dueMs = 0;
        for (int i = 0; i < 300; ++i, filmedMs += 40, timestamp += 3600) {
            const int needed = c.needed[static_cast<std::size_t>(i) % c.needed.size()];
            dueMs = playout.dueMs(timestamp, filmedMs + needed, c.leastMs) - filmedMs;
        }
        EXPECT_EQ(dueMs, c.shown) << &c - cases;
        timestamp += 1'000'000'000;  // another source counts from somewhere else
    }
}

TEST(Playout, KeepsNoPictureForLongWhenThePeersClockLeaps) {
    Playout playout;
    for (std::uint32_t i = 0; i < 20; ++i) {
        const std::int64_t readyMs = 33 * i;
        EXPECT_LE(playout.dueMs(90 * 900 * i, readyMs, 0) - readyMs, Playout::kMostMs);
    }
}

}  // namespace
}  // namespace webrtc
