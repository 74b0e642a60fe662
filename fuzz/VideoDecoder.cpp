/*
 * Feeds the input as a series of pictures to one decoder, VP8 if the first byte is even and H264
 * if it is odd.
 */
#include "media/engine/video/coding/VideoDecoder.h"

#include "base/ByteReader.h"

using namespace webrtc;

/// The codec; then pictures, each with its length before it.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    resip::ByteReader reader({data, size});
    const auto decoder =
        VideoDecoder::create(reader.u8() % 2 == 0 ? VideoCodecType::VP8 : VideoCodecType::H264);
    decoder->InitDecode();
    VideoFramePool pool(2);
    while (reader.left() != 0) {
        const std::size_t length = reader.u16();
        // A length of 500 with 20 bytes left gives 20, so the last picture may be cut short.
        const auto bytes = reader.bytes(std::min(length, reader.left()));
        EncodedImage image;
        image.bytes.assign(bytes.begin(), bytes.end());
        VideoFramePtr picture;
        // The result is ignored, so the same decoder goes on to the next picture after a failed
        // one.
        decoder->Decode(image, pool, picture);
    }
    return 0;
}
