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
    void takeWaiting(std::uint8_t** planes, SBufferInfo& info);

    struct Release {
        void operator()(ISVCDecoder* codec) const { WelsDestroyDecoder(codec); }
    };
    std::unique_ptr<ISVCDecoder, Release> mCodec;
    bool mIsOpen = false;
    bool mReorders = false;  // pictures do not come in the order in which they are shown
};

}  // namespace engine
}  // namespace webrtc
