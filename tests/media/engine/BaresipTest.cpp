// Calls with a softphone of another make: what each of the two hears of the other.

#include "Baresip.h"

#include <gtest/gtest.h>

#include <thread>

#include "Pitch.h"
#include "TestEngine.h"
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
        const sockaddr_in address = at(port);
        EXPECT_EQ(::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    }
    ~UdpTransport() override {
        disconnect();
        ::close(mSocket);
    }

    void connect(int peer) {
        const sockaddr_in address = at(peer);
        ::connect(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    void read(VoENetwork& network, int channel) {
        mReader = std::thread([this, &network, channel] {
            std::uint8_t packet[1500];
            while (!mStop) {
                pollfd ready{mSocket, POLLIN, 0};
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
        mStop = true;
        if (mReader.joinable()) mReader.join();
    }

    const int port = resip::freePort();

private:
    static sockaddr_in at(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    int SendPacket(int, const void* data, std::size_t length) override {
        return static_cast<int>(::send(mSocket, data, length, 0));
    }
    int SendRTCPPacket(int, const void*, std::size_t) override { return 1; }

    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::atomic<bool> mStop{false};
    std::thread mReader;
};

TEST(Baresip, HearsUsAndIsHeard) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Baresip baresip;
    TestEngine engine(1000);
    UdpTransport transport;
    resip::UserAgent alice;
    resip::CallLog log;
    alice.dum->setInviteSessionHandler(&log);
    const resip::SdpContents offer = resip::sdp(transport.port);
    alice.dum->send(alice.dum->makeInviteSession(resip::NameAddr(baresip.uri()), &offer));
    ASSERT_TRUE(resip::drive({&alice}, [&] { return log.has("connected"); })) << log.heard;

    transport.connect(log.call->remoteSdp().session().media().front().port);
    const int channel = engine.call(transport);
    transport.read(engine.face<VoENetwork>(), channel);
    resip::drive(
        {&alice}, [] { return false; }, 1500);
    baresip.command("hangup");
    EXPECT_TRUE(resip::drive({&alice}, [&] { return log.has("terminated"); })) << log.heard;

    transport.disconnect();
    const auto heard = engine.end();
    ASSERT_GT(heard.size(), 60'000u);
    EXPECT_GT(pitch(std::span(heard).subspan(12'000, 48'000), 48'000, 440), 0.95);
    ASSERT_EQ(baresip.heard().size(), 1u);
    const Baresip::Sound sound = baresip.heard().front();
    ASSERT_GT(sound.samples.size(), 9'000u);
    EXPECT_GT(pitch(std::span(sound.samples).subspan(2'000, 7'000), sound.rate, 1000), 0.95);
}

}  // namespace
}  // namespace webrtc
