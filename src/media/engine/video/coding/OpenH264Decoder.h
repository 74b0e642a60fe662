#pragma once

#include <wels/codec_api.h>

#include "VideoDecoder.h"

namespace webrtc {
inline namespace engine {

/// H.264 by OpenH264.
class OpenH264Decoder final : public VideoDecoder {
public:
    OpenH264Decoder();
    ~OpenH264Decoder() override;

    int InitDecode() override;
    Result Decode(const EncodedImage& image, VideoFramePool& pool, VideoFramePtr& out) override;

private:
    struct Release {
        void operator()(ISVCDecoder* codec) const { WelsDestroyDecoder(codec); }
    };
    std::unique_ptr<ISVCDecoder, Release> mCodec;
    bool mIsOpen = false;
};

}  // namespace engine
}  // namespace webrtc
