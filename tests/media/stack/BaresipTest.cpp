// Calls with a softphone of another make, through streams: what each of the two hears.

#include "Baresip.h"

#include "Pitch.h"
#include "TestStack.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace webrtc_recon {
namespace {

using resip::Baresip;
using resip::pitch;

struct Call {
    explicit Call(TestStack& phone) : stream(phone.createStream()) {
        alice.dum->setInviteSessionHandler(&log);
        const resip::SdpContents offer = resip::sdp(stream.flow->port);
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
    TestStack::Stream stream;
};

TEST(BaresipStream, HearsUsAndIsHeard) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    TestWorker worker;
    TestStack phone(worker, 1000);
    Call call(phone);
    phone.start(call.stream, call.peerPort(), {"PCMU"});
    call.goOn(1500);
    const auto heard = phone.end();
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
}  // namespace webrtc_recon
