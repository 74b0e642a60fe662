/*
 * Keeps one libvpx decoder context, which InitDecode opens anew each time and the destructor
 * closes; mIsOpen tells whether there is one to destroy.
 */
#pragma once

#include <vpx/vpx_decoder.h>

#include "VideoDecoder.h"

namespace webrtc {
inline namespace engine {

/// VP8 by libvpx.
class VP8Decoder final : public VideoDecoder {
public:
    ~VP8Decoder() override;

    int InitDecode() override;
    Result Decode(const EncodedImage& image, VideoFramePool& pool, VideoFramePtr& out) override;

private:
    void close();

    vpx_codec_ctx_t mCodec{};
    bool mIsOpen = false;
};

}  // namespace engine
}  // namespace webrtc
