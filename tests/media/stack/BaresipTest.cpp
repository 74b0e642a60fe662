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

// Alice does the signalling alone: her offer names the port of the stream's own flow, so the sound
// runs straight between baresip and the TestStack. The stream must exist before the offer is
// written.
struct Call {
    /// `format` is the payload type, the name and the rate.
    Call(TestStack& phone, const std::string& format) : stream(phone.createStream()) {
        alice.dum->setInviteSessionHandler(&log);
        // "120 opus/48000/2" gives 120, which goes into the m= line beside 101, while the whole
        // string becomes the rtpmap.
        const std::string type = format.substr(0, format.find(' '));
        const resip::SdpContents offer(
            "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(stream.flow->port) + " RTP/AVP " + type + " 101\r\na=rtpmap:" + format +
            "\r\na=rtpmap:101 telephone-event/8000\r\na=fmtp:101 0-15\r\n");
        alice.dum->send(alice.dum->makeInviteSession(resip::NameAddr(baresip.uri()), &offer));
        EXPECT_TRUE(resip::drive({&alice}, [&] { return log.has("connected"); })) << log.heard;
    }
    int peerPort() const { return log.call->remoteSdp().session().media().front().port; }
    // The condition never holds, so alice is served for the whole time while the sound flows on
    // the worker.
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
    const struct {
        const char* format;
        const char* name;
    } cases[] = {{"0 PCMU/8000", "PCMU"}, {"120 opus/48000/2", "opus"}, {"9 G722/8000", "G722"}};
    for (const auto& c : cases) {
        TestWorker worker;
        TestStack phone(worker, 1000);
        Call call(phone, c.format);
        // The port is taken from baresip's answer, so this has to come after the call is
        // connected.
        phone.start(call.stream, call.peerPort(), {c.name});
        call.goOn(1500);
        const auto heard = phone.end();
        call.baresip.command("hangup");
        EXPECT_TRUE(resip::drive({&call.alice}, [&] { return call.log.has("terminated"); }));

        ASSERT_GT(heard.size(), 60'000u) << c.name;
        // Samples 12000 to 60000 are one second from 0.25 s on, hence the demand for more than
        // 60000 above.
        EXPECT_GT(pitch(std::span(heard).subspan(12'000, 48'000), 48'000, 440), 0.98) << c.name;
        ASSERT_EQ(call.baresip.heard().size(), 1u) << c.name;
        const Baresip::Sound sound = call.baresip.heard().front();
        // Channels are interleaved: two at 48000 make 96000 values a second, and pitch() gets that
        // product as its rate. The piece ends at 1 s, inside the 1.1 s asked for.
        const auto second = static_cast<std::size_t>(sound.rate * sound.channels);
        ASSERT_GT(sound.samples.size(), second * 11 / 10) << c.name;
        const auto piece = std::span(sound.samples).subspan(second / 4, second * 3 / 4);
        EXPECT_GT(pitch(piece, sound.rate * sound.channels, 1000), 0.9) << c.name;
    }
}

TEST(BaresipStream, NamesOurDigits) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    TestWorker worker;
    TestStack phone(worker, 0);
    Call call(phone, "0 PCMU/8000");
    phone.start(call.stream, call.peerPort(), {"PCMU", "telephone-event"});
    call.goOn(200);
    // Events 10 and 11 are star and hash. All four are asked for in one task, so the stream has to
    // send them one after another for baresip to name them in order.
    worker.run([&] {
        for (const int digit : {5, 10, 0, 11}) {
            call.stream.stream->playTelephoneEvent(digit, false, false, true, 0, 10);
        }
    });
    EXPECT_TRUE(resip::drive({&call.alice}, [&] { return call.baresip.digits() == "5*0#"; }))
        << call.baresip.events();
    phone.end();
}

}  // namespace
}  // namespace webrtc_recon
