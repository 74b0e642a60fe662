/*
 * Cuts encoded pictures into RTP payloads, parses them and puts them together again, to compare
 * the result byte for byte with the picture it began with. The round trip goes from
 * VideoPacketizer through VideoDepacketizer to FrameAssembler. Further tests feed the assembler by
 * hand with numbers that jump, fall back or never finish a picture, and the depacketizer with
 * payloads that are cut short. Time is passed in as a number, so waiting is simulated.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "media/engine/rtp/payload/FrameAssembler.h"
#include "media/engine/rtp/payload/VideoPacketizer.h"

namespace webrtc {
namespace {

/// Units of these lengths behind start codes. `header`: the first bytes of each.
EncodedImage picture(const std::vector<std::uint8_t>& header, std::initializer_list<int> lengths) {
    // `nals` holds offset and length of each unit without its start code: for lengths 10 and 20
    // the offsets are 4 and 18. The header counts towards the length.
    EncodedImage image;
    for (const int length : lengths) {
        image.bytes.insert(image.bytes.end(), {0, 0, 0, 1});
        image.nals.emplace_back(image.bytes.size(), length);
        image.bytes.insert(image.bytes.end(), header.begin(), header.end());
        for (int i = static_cast<int>(header.size()); i < length; ++i) {
            // Values from 1 to 255 and never 0, so that the filling cannot look like another start
            // code.
            image.bytes.push_back(static_cast<std::uint8_t>(1 + i % 255));
        }
    }
    return image;
}

TEST(VideoPayload, CutsPicturesAndPutsThemTogetherAgain) {
    const std::vector<std::uint8_t> h264{0x65}, h265{19 << 1, 1};
    // How the sizes come about: H.265 of 3000 loses its 2 header bytes, and 2998 are split into
    // 1000, 1000 and 998, each behind 3 bytes. Three units of 100 share a packet of 2 + 3 * (2 +
    // 100) = 308; 100 and 1150 would need 1256 and go alone. For H.264, 1 + 12 + 22 = 35, and 2499
    // / 3 + 2 = 835. Mode 0 neither joins nor splits, so 1201 is refused.
    const struct {
        VideoCodecType type;
        int mode;
        EncodedImage image;
        std::vector<std::size_t> sizes;  // empty: it does not fit
    } cases[] = {
        {VideoCodecType::H265, 1, picture(h265, {3000}), {1003, 1003, 1001}},
        {VideoCodecType::H265, 1, picture(h265, {100, 100, 100}), {308}},
        {VideoCodecType::H265, 1, picture(h265, {100, 1150}), {100, 1150}},
        {VideoCodecType::H264, 1, picture(h264, {10, 20, 2500, 30}), {35, 835, 835, 835, 30}},
        {VideoCodecType::H264, 0, picture(h264, {10, 1200}), {10, 1200}},
        {VideoCodecType::H264, 0, picture(h264, {10, 1201}), {}},
        {VideoCodecType::H264, 1, picture(h264, {0}), {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto packetizer =
            VideoPacketizer::create({.codecType = c.type, .packetizationMode = c.mode});
        const auto depacketizer = VideoDepacketizer::create(c.type);
        ASSERT_EQ(packetizer->start(c.image, 1200), !c.sizes.empty());
        FrameAssembler assembler;
        std::vector<std::size_t> sizes;
        std::uint8_t bytes[1500];
        // A packet of the picture before tells where this one begins.
        RtpPacket packet{.payloadType = 96, .marker = true, .sequenceNumber = 65534};
        assembler.insert(packet, {.data = std::span(bytes).first(1)}, 0);
        packet.timestamp = 3000;
        bool last = c.sizes.empty();
        while (!last) {
            sizes.push_back(packetizer->next(bytes, last));
            VideoPayload payload;
            ASSERT_TRUE(depacketizer->parse(std::span(bytes).first(sizes.back()), payload));
            // 16 bits wide: a picture of three packets takes 65535, 0 and 1 and has to be put
            // together across the wrap.
            ++packet.sequenceNumber;
            packet.marker = last;
            assembler.insert(packet, payload, 0);
        }
        EXPECT_EQ(sizes, c.sizes);
        if (c.sizes.empty()) continue;
        EncodedImage whole;
        ASSERT_TRUE(assembler.next(whole, 0));
        EXPECT_TRUE(whole.keyFrame);
        EXPECT_EQ(whole.bytes, c.image.bytes);
    }
}

TEST(VideoPayload, GoesOnAfterAPacketThatCountsFarAhead) {
    for (const std::uint16_t ahead : {900, 2000, 30'000}) {
        FrameAssembler assembler;
        const std::uint8_t byte = 1;
        EncodedImage image;
        std::int64_t nowMs = 0;
        const auto send = [&](std::uint16_t number) {
            const RtpPacket packet{.payloadType = 96,
                                   .marker = true,
                                   .sequenceNumber = number,
                                   .timestamp = 3000U * number};
            // The peer obeys a request for a key frame with its very next packet; this is how the
            // assembler gets past a loss.
            const bool isKeyFrame = number == 0 || assembler.needsKeyFrame(nowMs);
            assembler.insert(packet, {.data = {&byte, 1}, .begins = true, .keyFrame = isKeyFrame},
                             nowMs);
        };
        int shown = 0;
        for (std::uint16_t number = 0; number < 300; ++number, nowMs += 33) {
            // The stray packet comes before number 10 and stays below half of the 16-bit range, so
            // it counts as ahead. Numbers 50, 150 and 250 are not sent, which leaves 297 regular
            // pictures.
            if (number == 10) send(ahead);
            if (number % 100 != 50) send(number);
            while (assembler.next(image, nowMs)) ++shown;
        }
        EXPECT_GT(shown, 200) << ahead;
    }
}

TEST(VideoPayload, GoesOnWhenAPeerCountsAnewALittleLower) {
    FrameAssembler assembler;
    const std::uint8_t byte = 1;
    const auto send = [&](std::uint16_t number, bool isKeyFrame) {
        const RtpPacket packet{.payloadType = 96, .marker = true, .sequenceNumber = number};
        assembler.insert(packet, {.data = {&byte, 1}, .begins = true, .keyFrame = isKeyFrame}, 0);
    };
    // None of these is a key frame, so nothing can be shown yet, but 899 is now the newest number.
    // The key frames that follow from 100 on look like latecomers until the assembler accepts a
    // new count.
    for (std::uint16_t number = 0; number < 900; ++number) send(number, false);
    for (std::uint16_t number = 100; number < 200; ++number) send(number, true);
    EncodedImage image;
    EXPECT_TRUE(assembler.next(image, 0));
}

TEST(VideoPayload, SpendsLittleTimeOnAPictureThatBeginsWithEachPacket) {
    FrameAssembler assembler;
    const std::uint8_t byte = 1;
    EncodedImage image;
    const std::clock_t begin = std::clock();
    // Without marker and with one timestamp the picture is never complete and keeps growing. Going
    // through all earlier packets at each call would add up to about two million steps.
    for (std::uint16_t number = 0; number < 2000; ++number) {
        const RtpPacket packet{.payloadType = 96, .sequenceNumber = number};
        assembler.insert(packet, {.data = {&byte, 1}, .begins = true}, 0);
        EXPECT_FALSE(assembler.next(image, 0));
    }
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

TEST(VideoPayload, TellsTheSizeThatH265PicturesAreSeenIn) {
    // Of 856 x 488, whose edge is cut off; the second has two layers in time.
    const std::vector<std::uint8_t> parameters[] = {
        {0x42, 0x01, 0x01, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0x90, 0x00, 0x00, 0x03,
         0x00, 0x00, 0x03, 0x00, 0x5a, 0xa0, 0x06, 0xb2, 0x01, 0xe9, 0xd4, 0x99, 0x65},
        {0x42, 0x01, 0x03, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0x90, 0x00, 0x00, 0x03, 0x00,
         0x00, 0x03, 0x00, 0x5a, 0xc0, 0x00, 0x01, 0x60, 0x00, 0x00, 0x03, 0x00, 0x90, 0x00,
         0x00, 0x03, 0x00, 0x00, 0x03, 0x00, 0x5a, 0xa0, 0x06, 0xb2, 0x01, 0xe9, 0xd4, 0x99}};
    const auto depacketizer = VideoDepacketizer::create(VideoCodecType::H265);
    for (const auto& whole : parameters) {
        VideoPayload payload;
        ASSERT_TRUE(depacketizer->parse(whole, payload));
        EXPECT_EQ(payload.width, 854);
        EXPECT_EQ(payload.height, 482);
        // The same `payload` is used again: a parameter set without its last 6 bytes is still
        // accepted, but the size from the call before must be gone.
        ASSERT_TRUE(depacketizer->parse(std::span(whole).first(whole.size() - 6), payload));
        EXPECT_EQ(payload.width, 0) << "it ends too soon";
    }
}

TEST(VideoPayload, RefusesWhatReachesPastItsEnd) {
    // Examples: the H.264 unit of type 24 announces 9 bytes where 1 is left, and type 28 ends
    // behind its two header bytes.
    const struct {
        VideoCodecType type;
        std::vector<std::uint8_t> payload;
    } cases[] = {
        {VideoCodecType::VP8, {}},
        {VideoCodecType::VP8, {0x90, 0xf0, 0x80}},        // descriptor
        {VideoCodecType::VP8, {0x10, 0, 0, 0, 1, 2, 3}},  // key frame without a start code
        {VideoCodecType::H264, {24, 0, 9, 1}},            // a unit longer than the packet
        {VideoCodecType::H264, {28, 0x85}},               // a piece of nothing
        {VideoCodecType::H264, {29, 1, 2, 3}},            // another mode
        {VideoCodecType::H265, {48 << 1, 1, 0, 0}},       // an empty unit
        {VideoCodecType::H265, {48 << 1, 1, 0, 9, 2}},
        {VideoCodecType::H265, {49 << 1, 1, 0x93}},
    };
    for (const auto& c : cases) {
        VideoPayload payload;
        EXPECT_FALSE(VideoDepacketizer::create(c.type)->parse(c.payload, payload)) << &c - cases;
    }
}

}  // namespace
}  // namespace webrtc
