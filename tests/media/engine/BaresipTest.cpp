// Calls with a softphone of another make: what each of the two hears of the other.

#include "Baresip.h"

#include <gtest/gtest.h>

#include "Pitch.h"
#include "TestPhone.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace webrtc {
namespace {

using resip::Baresip;
using resip::pitch;

struct Call {
    explicit Call(double hertz) : phone(hertz) {
        alice.dum->setInviteSessionHandler(&log);
        const resip::SdpContents offer = resip::sdp(phone.port);
        alice.dum->send(alice.dum->makeInviteSession(resip::NameAddr(baresip.uri()), &offer));
        EXPECT_TRUE(resip::drive({&alice}, [&] { return log.has("connected"); })) << log.heard;
    }
    int peerPort() const { return log.call->remoteSdp().session().media().front().port; }
    void goOn(int ms) {
        resip::drive(
            {&alice}, [] { return false; }, ms);
    }

    Baresip baresip;
    resip::UserAgent alice;
    resip::CallLog log;
    TestPhone phone;
};

TEST(Baresip, HearsUsAndIsHeard) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Call call(1000);
    call.phone.talkTo(call.peerPort(), TestPhone::codec("PCMU"), false);
    call.goOn(1500);
    const auto heard = call.phone.hangUp();
    call.baresip.command("hangup");
    EXPECT_TRUE(resip::drive({&call.alice}, [&] { return call.log.has("terminated"); }));

    ASSERT_GT(heard.size(), 60'000u);
    EXPECT_GT(pitch(std::span(heard).subspan(12'000, 48'000), 48'000, 440), 0.99);
    ASSERT_EQ(call.baresip.heard().size(), 1u);
    const Baresip::Sound sound = call.baresip.heard().front();
    ASSERT_GT(sound.samples.size(), 9'000u);
    EXPECT_GT(pitch(std::span(sound.samples).subspan(2'000, 7'000), sound.rate, 1000), 0.99);
}

}  // namespace
}  // namespace webrtc
