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
    wait(1000);

    // Muting one phone leaves the other's microphone open.
    worker.run([&] { alice.stack->setMicMute(true); });
    wait(1000);
    // Who holds us goes on with music for all; whom we hold is in nobody's ear.
    worker.run([&] { a2.stream.stream->pauseRtpSend(); });
    wait(1000);
    worker.run([&] { a2.stream.stream->pauseRtpReceive(); });
    wait(1000);
    alice.end();
    wait(1000);
    bob.end();

    EXPECT_TRUE(a1.hears(a2.hertz, 400, 900));
    EXPECT_TRUE(a1.hears(kMicrophone, 400, 900));
    EXPECT_TRUE(b1.hears(b2.hertz, 400, 900));
    EXPECT_TRUE(b1.hears(kMicrophone, 400, 900));
    for (Friend* one : {&a1, &a2}) {
        for (Friend* other : {&b1, &b2}) {
            EXPECT_FALSE(one->hears(other->hertz, 400, 900));
            EXPECT_FALSE(other->hears(one->hertz, 400, 900));
        }
    }

    EXPECT_TRUE(a1.hears(a2.hertz, 1400, 1900));
    EXPECT_FALSE(a1.hears(kMicrophone, 1400, 1900));
    EXPECT_TRUE(b1.hears(kMicrophone, 1400, 1900));

    EXPECT_TRUE(a1.hears(a2.hertz, 2400, 2900));
    EXPECT_FALSE(a2.hears(a1.hertz, 2400, 2900));

    EXPECT_FALSE(a1.hears(a2.hertz, 3400, 3900));
    EXPECT_TRUE(b1.hears(b2.hertz, 3400, 3900));

    EXPECT_TRUE(b2.hears(b1.hertz, 4400, 4900));
    EXPECT_TRUE(b2.hears(kMicrophone, 4400, 4900));
}

}  // namespace
}  // namespace webrtc_recon
