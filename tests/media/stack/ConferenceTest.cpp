// Who hears whom: phones that share a worker, and with it an engine and its sound devices.

#include "Friend.h"

namespace webrtc_recon {
namespace {

constexpr double kMicrophone = 1300;

TEST(Conference, TwoPhonesOfOneWorker) {
    TestWorker worker;
    TestStack alice(worker, kMicrophone), bob(worker, 0);
    ASSERT_EQ(alice.stack->engine(), bob.stack->engine());
    Friend a1(alice, 500), a2(alice, 700), b1(bob, 900), b2(bob, 1100);
    const auto after = [&](const std::function<void()>& change) {
        worker.run(change);
        const auto moment = std::chrono::steady_clock::now();
        wait(1000);
        return moment;
    };
    const auto atFirst = after([] {});
    // Muting one phone leaves the other's microphone open.
    const auto muted = after([&] { alice.stack->setMicMute(true); });
    // Who holds us goes on with music for all; whom we hold is in nobody's ear.
    const auto heldByPeer = after([&] { a2.stream.stream->pauseRtpSend(); });
    const auto held = after([&] { a2.stream.stream->pauseRtpReceive(); });
    alice.end();
    const auto alone = after([] {});
    bob.end();

    EXPECT_TRUE(a1.hears(a2.hertz, atFirst));
    EXPECT_TRUE(a1.hears(kMicrophone, atFirst));
    EXPECT_TRUE(b1.hears(b2.hertz, atFirst));
    EXPECT_TRUE(b1.hears(kMicrophone, atFirst));
    for (Friend* one : {&a1, &a2}) {
        for (Friend* other : {&b1, &b2}) {
            EXPECT_FALSE(one->hears(other->hertz, atFirst));
            EXPECT_FALSE(other->hears(one->hertz, atFirst));
        }
    }

    EXPECT_TRUE(a1.hears(a2.hertz, muted));
    EXPECT_FALSE(a1.hears(kMicrophone, muted));
    EXPECT_TRUE(b1.hears(kMicrophone, muted));

    EXPECT_TRUE(a1.hears(a2.hertz, heldByPeer));
    EXPECT_FALSE(a2.hears(a1.hertz, heldByPeer));

    EXPECT_FALSE(a1.hears(a2.hertz, held));
    EXPECT_TRUE(b1.hears(b2.hertz, held));

    EXPECT_TRUE(b2.hears(b1.hertz, alone));
    EXPECT_TRUE(b2.hears(kMicrophone, alone));
}

}  // namespace
}  // namespace webrtc_recon
