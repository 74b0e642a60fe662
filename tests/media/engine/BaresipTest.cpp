// Calls with a softphone of another make: what each of the two hears of the other.

#include "Baresip.h"

#include <gtest/gtest.h>

#include <thread>

#include "Pitch.h"
#include "TestEngine.h"
#include "media/engine/VoEDtmf.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace webrtc {
namespace {

using resip::Baresip;
using resip::pitch;

/// A port of 127.0.0.1 for RTP, with a thread that reads it.
class UdpTransport final : public Transport {
public:
    UdpTransport() {
        const sockaddr_in address = resip::loopback(port);
        EXPECT_EQ(::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }
    // The reader thread uses the socket, so it is joined before the socket closes; a thread still
    // joinable when it is destroyed would end the whole program.
    ~UdpTransport() override {
        disconnect();
        ::close(mSocket);
    }

    // Connecting a UDP socket fixes the peer: send needs no address from then on, and recv yields
    // only what comes from that port.
    void connect(int peer) {
        const sockaddr_in address = resip::loopback(peer);
        ::connect(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    // The thread keeps a reference to the network, so it has to be stopped while the engine still
    // lives.
    void read(VoENetwork& network, int channel) {
        mReader = std::thread([this, &network, channel] {
            std::uint8_t packet[1500];
            while (!mStop) {
                pollfd ready{mSocket, POLLIN, 0};
                // The wait is bounded to 20 ms so that the loop looks at mStop again even when no
                // packet arrives.
                if (::poll(&ready, 1, 20) <= 0) continue;
                const auto size = ::recv(mSocket, packet, sizeof packet, 0);
                if (size > 0) {
                    network.ReceivedRTPPacket(channel, packet, static_cast<std::size_t>(size));
                }
            }
        });
    }

    /// Before the engine ends.
    void disconnect() {
        // May run twice, from Call::end and from the destructor: the second time there is nothing
        // left to join.
        mStop = true;
        if (mReader.joinable()) mReader.join();
    }

    const int port = resip::freePort();

private:
    int SendPacket(int, const void* data, std::size_t length) override {
        return static_cast<int>(::send(mSocket, data, length, 0));
    }
    // RTCP is dropped here, yet reported with a positive result as if it had gone out.
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }

    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::atomic<bool> mStop{false};
    std::thread mReader;
};

/// We whistle 1000 Hz, baresip 440.
struct Call {
    /// `formats` as they stand in the offer; payload type 101 is for digits.
    explicit Call(const std::string& formats) {
        alice.dum->setInviteSessionHandler(&log);
        // The transport, a member, has bound its port before this body runs, so the offer names a
        // port that can already receive.
        const resip::SdpContents offer(
            "v=0\r\no=- 7 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\nm=audio " +
            std::to_string(transport.port) + " RTP/AVP " + formats +
            " 101\r\na=rtpmap:120 opus/48000/2\r\na=rtpmap:101 telephone-event/8000\r\n"
            "a=fmtp:101 0-15\r\n");
        alice.dum->send(alice.dum->makeInviteSession(resip::NameAddr(baresip.uri()), &offer));
        EXPECT_TRUE(resip::drive({&alice}, [&] { return log.has("connected"); })) << log.heard;
        // The peer's port is known only from its answer, hence after the call is connected.
        transport.connect(log.call->remoteSdp().session().media().front().port);
    }

    void start(const CodecInst& codec) {
        channel = engine.call(transport, codec);
        transport.read(engine.face<VoENetwork>(), channel);
    }
    // The condition is never true, so this keeps our user agent served for the whole time instead
    // of returning early.
    void goOn(int ms) {
        resip::drive(
            {&alice}, [] { return false; }, ms);
    }

    /// Both hear the other without a hole for about so long.
    void end(double seconds) {
        baresip.command("hangup");
        EXPECT_TRUE(resip::drive({&alice}, [&] { return log.has("terminated"); })) << log.heard;
        // The reader must stop before the engine ends, since it hands packets to it.
        transport.disconnect();
        const auto heard = engine.end();
        // For 1.5 s this asks for more than 57,600 samples. It also keeps the subtraction below
        // from wrapping: a quarter of a second, 12,000 samples, is cut from each end to leave out
        // the start and the hangup.
        ASSERT_GT(heard.size(), 48'000 * (seconds - .3));
        const auto middle = std::span(heard).subspan(12'000, heard.size() - 24'000);
        EXPECT_GT(pitch(middle, 48'000, 440), .95);

        ASSERT_EQ(baresip.heard().size(), 1u);
        const Baresip::Sound sound = baresip.heard().front();
        std::vector<std::int16_t> one;
        // Steps over whole frames and so keeps the first channel only.
        for (std::size_t i = 0; i < sound.samples.size();
             i += static_cast<std::size_t>(sound.channels)) {
            one.push_back(sound.samples[i]);
        }
        ASSERT_GT(one.size(), sound.rate * (seconds - .3));
        const auto edge = static_cast<std::size_t>(sound.rate / 4);
        EXPECT_GT(pitch(std::span(one).subspan(edge, one.size() - 2 * edge), sound.rate, 1000),
                  .95);
    }

    // The order matters: members are destroyed in reverse, so the transport joins its reader
    // before the engine and baresip go, even when an assertion has left end early.
    Baresip baresip;
    TestEngine engine{1000};
    UdpTransport transport;
    resip::UserAgent alice;
    resip::CallLog log;
    int channel = -1;
};

TEST(Baresip, HearsUsAndIsHeardThroughEachCodec) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    for (const auto& [format, name, channels] :
         std::initializer_list<std::tuple<const char*, const char*, int>>{
             {"8", "PCMA", 1}, {"9", "G722", 1}, {"120", "opus", 2}}) {
        SCOPED_TRACE(name);
        Call call(format);
        call.start(TestEngine::codec(name, channels));
        call.goOn(1500);
        call.end(1.5);
    }
}

TEST(Baresip, HearsNoHoleWhenTheCodecChangesAndNamesTheDigits) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    // Both PCMU (0) and PCMA (8) are offered, so the sender may switch between them without a new
    // offer.
    Call call("0 8");
    call.start(TestEngine::codec("PCMU"));
    auto& codecs = call.engine.face<VoECodec>();
    CodecInst longPackets = TestEngine::codec("PCMU");
    // 320 samples at 8000 Hz make packets of 40 ms.
    longPackets.pacsize = 320;
    for (const CodecInst& codec : {TestEngine::codec("PCMA"), longPackets}) {
        call.goOn(500);
        EXPECT_EQ(codecs.SetSendCodec(call.channel, codec), 0);
    }
    call.goOn(500);

    auto& tones = call.engine.face<VoEDtmf>();
    EXPECT_EQ(tones.SetSendTelephoneEventPayloadType(call.channel, 101), 0);
    // Events 11 and 12 stand for # and A, and the repeated 4 must arrive as two digits, not as one
    // long one.
    for (const int digit : {4, 4, 11, 12}) {
        EXPECT_EQ(tones.SendTelephoneEvent(call.channel, digit, true, 100, 10), 0);
    }
    // The offer names events 0 to 15, so 16 is the first to be refused.
    EXPECT_EQ(tones.SendTelephoneEvent(call.channel, 16, true, 100, 10), -1);
    call.goOn(1200);
    EXPECT_EQ(call.baresip.digits(), "44#A");
    call.end(1.5);
}

}  // namespace
}  // namespace webrtc
