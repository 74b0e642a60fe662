/*
 * Checks that payloads handed to a SendPath for passing on leave under the payload type in force
 * when they are sent. Packets go through a real RTP module into Sent, which notes their types.
 */
#include "media/engine/SendPath.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "media/engine/rtp/ModuleRtpRtcpImpl.h"

namespace webrtc {
namespace {

struct Sent final : ModuleRtpRtcpImpl::Client {
    bool sendRtp(std::span<const std::uint8_t> bytes) override {
        const auto packet = RtpPacket::parse(bytes);
        types.push_back(packet->payloadType);
        return true;
    }
    bool sendRtcp(std::span<const std::uint8_t>) override { return true; }
    std::vector<int> types;
};

// What is passed on may begin in the middle of a packet of the channel's own.
TEST(SendPath, PassesPayloadsOnUnderTheTypeThatWasSetMeanwhile) {
    Sent sent;
    ModuleRtpRtcpImpl rtp(sent);
    SendPath path(0, rtp, [] { return true; });
    path.start();
    path.encode(Block{});
    path.setPassthrough(std::make_unique<Passthrough>());
    const std::vector<std::uint8_t> payload(160);
    // One payload of 160 bytes leaves over two calls of encode(), so the two rounds at the end
    // make two packets.
    const auto passOn = [&] {
        RtpPacket packet;
        packet.payload = payload;
        path.passthrough()->add(packet);
        path.encode(Block{});
        path.encode(Block{});
    };
    passOn();
    path.configure([](EncoderSettings& settings) { settings.codec.pltype = 100; });
    // Clearing after configure() keeps the types sent before the change out of the comparison.
    sent.types.clear();
    passOn();
    passOn();
    EXPECT_THAT(sent.types, testing::ElementsAre(100, 100));
}

}  // namespace
}  // namespace webrtc
