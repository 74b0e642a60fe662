/*
 * Decodes VP8 with libvpx, at most one picture a call. InitDecode opens the codec, and Decode
 * fails until it has. Decode reads the size from the header before libvpx sees the image, then
 * copies the decoded picture into one from the pool and gives it the image's times.
 */
#include "VP8Decoder.h"

#include <libyuv/convert.h>
#include <vpx/vp8dx.h>

#include <utility>

#include "VP8Header.h"

namespace webrtc {
inline namespace engine {

VP8Decoder::~VP8Decoder() {
    close();
}

void VP8Decoder::close() {
    if (std::exchange(mIsOpen, false)) vpx_codec_destroy(&mCodec);
}

int VP8Decoder::InitDecode() {
    close();
    // One thread; width and height 0 leave the size to the stream.
    const vpx_codec_dec_cfg_t config{1, 0, 0};
    mIsOpen = vpx_codec_dec_init(&mCodec, vpx_codec_vp8_dx(), &config, 0) == VPX_CODEC_OK;
    return mIsOpen ? 0 : -1;
}

VideoDecoder::Result VP8Decoder::Decode(const EncodedImage& image, VideoFramePool& pool,
                                        VideoFramePtr& out) {
    if (!mIsOpen) return Failed;
    if (image.bytes.empty()) return Ok;
    const auto header = VP8Header::read(image.bytes);
    // Pictures that are no key frames read as 0 x 0 and pass, since they cannot change the size.
    // Each side has 14 bits, so the product is at most 16383 x 16383 and fits into an int.
    if (!header || header->width * header->height > kMostPixels) return Failed;
    if (vpx_codec_decode(&mCodec, image.bytes.data(), static_cast<unsigned>(image.bytes.size()),
                         nullptr, 0) != VPX_CODEC_OK) {
        return Failed;
    }
    int isDamaged = 0;
    vpx_codec_control(&mCodec, VP8D_GET_FRAME_CORRUPTED, &isDamaged);
    vpx_codec_iter_t place = nullptr;
    const vpx_image_t* const decoded = vpx_codec_get_frame(&mCodec, &place);
    if (!decoded) return isDamaged ? Damaged : Ok;
    const auto picture =
        pool.take(static_cast<int>(decoded->d_w & ~1U), static_cast<int>(decoded->d_h & ~1U));
    if (picture) {
        libyuv::I420Copy(decoded->planes[0], decoded->stride[0], decoded->planes[1],
                         decoded->stride[1], decoded->planes[2], decoded->stride[2],
                         picture->planes[0].data(), picture->strides[0], picture->planes[1].data(),
                         picture->strides[1], picture->planes[2].data(), picture->strides[2],
                         picture->width, picture->height);
        picture->timestamp = image.timestamp;
        picture->ntpMs = image.ntpMs;
        out = picture;
    }
    return isDamaged ? Damaged : Ok;
}

}  // namespace engine
}  // namespace webrtc
