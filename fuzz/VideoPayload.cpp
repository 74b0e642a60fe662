/*
 * Builds RTP packets from the input, takes them through one depacketizer and one FrameAssembler,
 * and drains the finished pictures after each packet.
 */
#include "base/ByteReader.h"
#include "media/engine/rtp/payload/FrameAssembler.h"

using namespace webrtc;

/// The codec; then for each packet its length, flags, number and payload. All that a peer sends has
/// to end as pictures, or as nothing.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr VideoCodecType kTypes[] = {VideoCodecType::VP8, VideoCodecType::H264,
                                         VideoCodecType::H265};
    resip::ByteReader reader({data, size});
    const auto depacketizer = VideoDepacketizer::create(kTypes[reader.u8() % 3]);
    FrameAssembler assembler;
    assembler.setLimits({.repairs = true, .damagedToo = size % 2 == 0});
    EncodedImage image;
    std::int64_t now = 1000;
    while (reader.left() != 0) {
        const std::size_t length = reader.u8();
        const std::uint8_t flags = reader.u8();
        RtpPacket packet;
        // Bit 0 is the marker, bits 1 to 3 the timestamp, and bits 4 to 7 are added to the time:
        // 0x35 sets the marker, gives timestamp 2 and moves now by 3.
        packet.marker = (flags & 1) != 0;
        packet.timestamp = flags >> 1 & 7;
        packet.sequenceNumber = reader.u16();
        now += flags >> 4;
        VideoPayload payload;
        if (!depacketizer->parse(reader.bytes(std::min(length, reader.left())), payload)) {
            // A packet that cannot be parsed still goes in, with an empty payload, so the
            // assembler is given its sequence number.
            payload = {};
        }
        assembler.insert(packet, payload, now);
        while (assembler.next(image, now)) {
        }
        assembler.missing(now, 20);
        assembler.needsKeyFrame(now);
    }
    return 0;
}
