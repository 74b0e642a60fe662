// A call with a softphone of another make: signalling by us, and its sound both ways.

#include "Baresip.h"

#include <gtest/gtest.h>

#include "Pitch.h"
#include "sip/CallLog.h"
#include "sip/UserAgent.h"

namespace resip {
namespace {

/// 20 ms of 1000 Hz as PCMU: eight samples make a period.
std::string packet(std::uint16_t number) {
    static constexpr unsigned char kPeriod[] = {0xff, 0x9c, 0x93, 0x9c, 0xff, 0x1c, 0x13, 0x1c};
    // RTP counts time in samples: 160 at 8000 a second are 20 ms, so packet 3 carries timestamp
    // 480.
    const std::uint32_t timestamp = number * 160u;
    // Version 2 and payload type 0, then the number, high byte first; with timestamp and source
    // that makes a header of 12 bytes.
    std::string packet{char(0x80), 0, char(number >> 8), char(number)};
    for (int shift = 24; shift >= 0; shift -= 8) packet += char(timestamp >> shift);
    packet += "ssrc";
    for (int i = 0; i < 160; ++i) packet += char(kPeriod[i % 8]);
    return packet;
}

std::int16_t fromMuLaw(std::uint8_t code) {
    code = static_cast<std::uint8_t>(~code);
    // Code 0x80 inverts to 0x7f: mantissa 15 and exponent 7 give (120 + 132) << 7 = 32256, less
    // the bias of 132 is 32124. Code 0x00 gives the same with a minus.
    const int value = (((code & 15) << 3) + 132) << ((code >> 4) & 7);
    return static_cast<std::int16_t>(code & 128 ? 132 - value : value - 132);
}

TEST(Baresip, TalksWithUs) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Baresip baresip;
    UserAgent alice;
    CallLog log;
    alice.dum->setInviteSessionHandler(&log);

    const int port = freePort();
    const int media = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    ASSERT_EQ(::bind(media, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);

    const SdpContents offer = sdp(port);
    alice.dum->send(alice.dum->makeInviteSession(NameAddr(baresip.uri()), &offer));
    ASSERT_TRUE(drive({&alice}, [&] { return log.has("connected"); })) << log.heard;
    // Until here the address was our own, for bind(); from now on it is where the answer wants its
    // sound.
    address.sin_port =
        htons(static_cast<std::uint16_t>(log.call->remoteSdp().session().media().front().port));

    std::vector<std::int16_t> heard;
    for (std::uint16_t number = 0; number < 50; ++number) {
        const std::string out = packet(number);
        ::sendto(media, out.data(), out.size(), 0, reinterpret_cast<sockaddr*>(&address),
                 sizeof address);
        // A condition that never holds makes this a pause of 20 ms, the pace of the packets, in
        // which signalling goes on.
        drive(
            {&alice}, [] { return false; }, 20);
        std::uint8_t in[1500];
        // Ends at -1, when nothing waits, and at a packet with no sound after its header.
        for (ssize_t size; (size = ::recv(media, in, sizeof in, MSG_DONTWAIT)) > 12;) {
            for (ssize_t i = 12; i < size; ++i) heard.push_back(fromMuLaw(in[i]));
        }
    }
    baresip.command("hangup");
    ASSERT_TRUE(drive({&alice}, [&] { return log.has("terminated:RemoteBye"); })) << log.heard;
    ::close(media);

    // Fifty rounds of 160 samples would be 8000, so a late start or a few lost packets are
    // forgiven.
    EXPECT_GT(heard.size(), 6000u);
    EXPECT_GT(pitch(heard, 8000, 440), 0.9);
    ASSERT_EQ(baresip.heard().size(), 1u);
    const Baresip::Sound sound = baresip.heard().front();
    EXPECT_GT(sound.samples.size(), 6000u);
    EXPECT_GT(pitch(sound.samples, sound.rate, 1000), 0.9);
}

}  // namespace
}  // namespace resip
