/*
 * Runs a VideoReceiver on pictures that are really encoded, to see which of them are passed on,
 * shown or asked for anew. The fixture encodes a small picture, cuts it into packets and sends
 * them through the speaker's RTP module, whose `End` hands them straight to the receiver. `start`
 * has to come before `send`, as it connects the two. The callbacks count in atomics, and the tests
 * poll these for up to 3 seconds.
 */
#include "media/engine/video/VideoReceiver.h"

#include <gtest/gtest.h>

#include "media/TestPicture.h"
#include "media/engine/rtp/payload/VideoPacketizer.h"
#include "media/engine/video/coding/H264Units.h"
#include "media/engine/video/coding/VideoEncoder.h"

namespace webrtc {
namespace {

using namespace std::chrono_literals;

/// Two ends of a wire: all that the one sends reaches the other at once.
struct End final : ModuleRtpRtcpImpl::Client {
    bool sendRtp(std::span<const std::uint8_t> packet) override {
        return !receiver || receiver->received(packet);
    }
    bool sendRtcp(std::span<const std::uint8_t>) override { return true; }

    ModuleRtpRtcpImpl rtp{*this};
    // Not owned. It points to a local of the running test, so nothing may be sent between the end
    // of one receiver and `start` with the next.
    VideoReceiver* receiver = nullptr;
};

/// Small pictures, over such a wire.
class VideoReceiverTest : public testing::Test {
protected:
    explicit VideoReceiverTest(VideoCodecType type = VideoCodecType::VP8)
        : encoder(VideoEncoder::create(type)) {
        // Goes through the whole list, so of several entries with this type the last one is taken.
        for (const VideoCodec& known : ViECodec::codecs()) {
            if (known.codecType == type) codec = known;
        }
        codec.width = 320;
        codec.height = 180;
        EXPECT_EQ(encoder->InitEncode(codec, 1200), 0);
        alice.rtp.setSending(true);
        bob.rtp.setReceiving(true);
    }

    void start(VideoReceiver& receiver) {
        alice.receiver = &receiver;
        receiver.setCodecs(std::span(&codec, 1));
        receiver.start();
    }
    EncodedImage encode(bool isKeyFrame) {
        EncodedImage image;
        const auto picture = TestPicture::make(pool, codec.width, codec.height, 1);
        EXPECT_EQ(encoder->Encode(*picture, isKeyFrame, image), 0);
        return image;
    }
    void send(const EncodedImage& image) {
        const auto packetizer = VideoPacketizer::create(codec);
        ASSERT_TRUE(packetizer->start(image, 1200));
        std::uint8_t payload[1200];
        bool isLast = false;
        // A size of 0 ends the loop; `isLast` becomes the marker of the packet, by which the other
        // end knows that the picture is complete.
        while (const auto size = packetizer->next(payload, isLast)) {
            speaker->rtp.send(static_cast<std::uint8_t>(codec.plType), isLast, timestamp,
                              std::span(payload, size));
        }
        // Raised after the last packet, as all packets of a picture share one timestamp. 3000
        // steps of the 90 kHz video clock are a thirtieth of a second.
        timestamp += 3000;
    }

    VideoCodec codec;
    VideoFramePool pool{1};
    const std::unique_ptr<VideoEncoder> encoder;
    End alice, bob;
    End* speaker = &alice;
    std::uint32_t timestamp = 0;
};

TEST_F(VideoReceiverTest, PassesPicturesOnBeforeTheirTurn) {
    constexpr int kCount = 10;
    std::atomic<int> passedOn{0}, shown{0}, passedAtFirst{0};
    VideoReceiver receiver(bob.rtp, {.picture =
                                         [&](const auto&) {
                                             // Keeps how many had been passed on when the first
                                             // picture was shown. Ten are sent at once and the
                                             // first is held back for 300 ms, so it should be all
                                             // ten.
                                             if (shown++ == 0) passedAtFirst = passedOn.load();
                                         },
                                     .encoded = [&](const auto&, auto) { ++passedOn; },
                                     .keyFrameWanted = [] {}});
    receiver.setLeastDelay(300);
    start(receiver);
    const EncodedImage image = encode(true);
    for (int i = 0; i < kCount; ++i) send(image);
    for (int i = 0; i < 300 && shown < kCount; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(passedAtFirst, kCount);
    EXPECT_EQ(shown, kCount);
    receiver.stop();
}

TEST_F(VideoReceiverTest, AsksForAKeyFrameWhenThereIsNothingToShow) {
    std::atomic<int> shown{0};
    std::atomic<bool> isWanted{false};
    VideoReceiver receiver(bob.rtp, {.picture = [&](const auto&) { ++shown; },
                                     .encoded = [](const auto&, auto) {},
                                     .keyFrameWanted = [&] { isWanted = true; }});
    receiver.setAllowDamaged(true);
    start(receiver);
    EncodedImage huge = encode(true);
    send(huge);
    // A VP8 key frame has 3 bytes of tag and 3 of start code before its size. Both sides become
    // 0x3f3f, so 16191 x 16191 in place of 320 x 180.
    std::fill_n(huge.bytes.begin() + 6, 4, std::uint8_t{0x3f});  // width and height
    send(huge);
    for (int i = 0; i < 300 && shown < 2; ++i) {
        // `exchange` takes the wish back, so that a request brings one key frame; without one
        // there are only pictures that build on earlier ones.
        send(encode(isWanted.exchange(false)));
        std::this_thread::sleep_for(10ms);
        receiver.process();
    }
    EXPECT_GE(shown, 2);
    receiver.stop();
}

TEST_F(VideoReceiverTest, ShowsWhoTakesOverFromHisFirstPacketOn) {
    std::atomic<int> shown{0};
    VideoReceiver receiver(bob.rtp, {.picture = [&](const auto&) { ++shown; },
                                     .encoded = [](const auto&, auto) {},
                                     .keyFrameWanted = [] {}});
    start(receiver);
    send(encode(true));
    End carol;
    carol.rtp.setSending(true);
    carol.receiver = &receiver;
    // Carol sends with an RTP module of her own, while encoder and timestamps go on. All three
    // pictures have to be shown, so none of hers may be spent on noticing the change.
    speaker = &carol;
    send(encode(true));
    send(encode(false));
    for (int i = 0; i < 300 && shown < 3; ++i) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(shown, 3);
    receiver.stop();
}

struct H264ReceiverTest : VideoReceiverTest {
    H264ReceiverTest() : VideoReceiverTest(VideoCodecType::H264) {}
};

TEST_F(H264ReceiverTest, ShowsPicturesWhoseParametersComeApart) {
    const EncodedImage whole = encode(true);
    EncodedImage parameters, picture;
    for (const auto& [offset, length] : whole.nals) {
        const auto unit = whole.bytes.begin() + static_cast<std::ptrdiff_t>(offset);
        const bool isSlice = typeOfH264(*unit) == H264Unit::KeySlice;
        EncodedImage& part = isSlice ? picture : parameters;
        part.bytes.insert(part.bytes.end(), {0, 0, 0, 1});
        // Offsets count within the new part, behind the start code just written; those of `whole`
        // would not fit.
        part.nals.emplace_back(part.bytes.size(), length);
        part.bytes.insert(part.bytes.end(), unit, unit + static_cast<std::ptrdiff_t>(length));
    }
    for (const bool isInSdp : {true, false}) {
        std::atomic<int> shown{0};
        VideoReceiver receiver(bob.rtp, {.picture = [&](const auto&) { ++shown; },
                                         .encoded = [](const auto&, auto) {},
                                         .keyFrameWanted = [] {}});
        if (isInSdp) codec.parameterSets = parameters.bytes;
        start(receiver);
        // The receiver has been given them already. They must not stay, or the second round would
        // find them in its codec as well.
        codec.parameterSets.clear();
        if (!isInSdp) send(parameters);  // once, under a timestamp of their own
        for (int i = 0; i < 3; ++i) send(picture);
        for (int i = 0; i < 300 && shown < 3; ++i) std::this_thread::sleep_for(10ms);
        EXPECT_EQ(shown, 3) << isInSdp;
        receiver.stop();
    }
}

TEST_F(H264ReceiverTest, ShowsTheLastPictureOfEveryProfile) {
    for (const int profile : {1, 2}) {
        codec.profile = profile;
        ASSERT_EQ(encoder->InitEncode(codec, 1200), 0);
        std::atomic<int> shown{0};
        VideoReceiver receiver(bob.rtp, {.picture = [&](const auto&) { ++shown; },
                                         .encoded = [](const auto&, auto) {},
                                         .keyFrameWanted = [] {}});
        start(receiver);
        for (int sent = 1; sent <= 3; ++sent) {
            send(encode(sent == 1));
            // Each picture has to appear before the next is sent; a decoder that holds one back
            // until another comes would fail at the time limit.
            for (int i = 0; i < 300 && shown < sent; ++i) std::this_thread::sleep_for(10ms);
            EXPECT_EQ(shown, sent) << profile;
        }
        receiver.stop();
    }
}

}  // namespace
}  // namespace webrtc
