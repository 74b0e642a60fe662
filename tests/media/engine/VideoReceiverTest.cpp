#include "media/engine/video/VideoReceiver.h"

#include <gtest/gtest.h>

#include "media/TestPicture.h"
#include "media/engine/rtp/payload/VideoPacketizer.h"
#include "media/engine/video/coding/VideoEncoder.h"

namespace webrtc {
namespace {

/// Two ends of a wire: all that the one sends reaches the other at once.
struct End final : ModuleRtpRtcpImpl::Client {
    bool sendRtp(std::span<const std::uint8_t> packet) override {
        return !receiver || receiver->received(packet);
    }
    bool sendRtcp(std::span<const std::uint8_t>) override { return true; }

    ModuleRtpRtcpImpl rtp{*this};
    VideoReceiver* receiver = nullptr;
};

TEST(VideoReceiver, PassesPicturesOnBeforeTheirTurn) {
    using namespace std::chrono_literals;
    constexpr int kCount = 10;
    VideoCodec vp8;
    for (const VideoCodec& known : ViECodec::codecs()) {
        if (known.codecType == VideoCodecType::VP8) vp8 = known;
    }
    vp8.width = 320;
    vp8.height = 180;
    VideoFramePool pool(1);
    const auto encoder = VideoEncoder::create(vp8.codecType);
    EncodedImage image;
    ASSERT_EQ(encoder->InitEncode(vp8, 1200), 0);
    ASSERT_EQ(encoder->Encode(*TestPicture::make(pool, vp8.width, vp8.height, 1), true, image), 0);

    End alice, bob;
    std::atomic<int> passedOn{0}, shown{0}, passedAtFirst{0};
    VideoReceiver receiver(bob.rtp, {.picture =
                                         [&](const auto&) {
                                             if (shown++ == 0) passedAtFirst = passedOn.load();
                                         },
                                     .encoded = [&](const auto&, auto) { ++passedOn; },
                                     .keyFrameWanted = [] {}});
    alice.receiver = &receiver;
    alice.rtp.setSending(true);
    bob.rtp.setReceiving(true);
    receiver.setCodecs(std::span(&vp8, 1));
    receiver.setLeastDelay(300);
    receiver.start();
    const auto packetizer = VideoPacketizer::create(vp8);
    for (std::uint32_t i = 0; i < kCount; ++i) {
        ASSERT_TRUE(packetizer->start(image, 1200));
        std::uint8_t payload[1200];
        bool isLast = false;
        while (const auto size = packetizer->next(payload, isLast)) {
            alice.rtp.send(static_cast<std::uint8_t>(vp8.plType), isLast, 3000 * i,
                           std::span(payload, size));
        }
    }
    for (int i = 0; i < 300 && shown < kCount; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(passedAtFirst, kCount);
    EXPECT_EQ(shown, kCount);
    receiver.stop();
}

}  // namespace
}  // namespace webrtc
