#pragma once

#include <wels/codec_api.h>

#include "VideoEncoder.h"

namespace webrtc {
inline namespace engine {

/// H.264 by OpenH264, on one thread.
class OpenH264Encoder final : public VideoEncoder {
public:
    OpenH264Encoder();
    ~OpenH264Encoder() override;

    int InitEncode(const VideoCodec& settings, std::size_t payloadRoom) override;

    /// A key frame is made at once when the latest is a second old, and three times sooner;
    /// otherwise when that second is over.
    int Encode(const VideoFrame& picture, bool keyFrame, EncodedImage& out) override;

    int SetRates(int kbps, int framesPerSecond) override;

private:
    struct Release {
        void operator()(ISVCEncoder* codec) const { WelsDestroySVCEncoder(codec); }
    };
    bool isKeyFrameDue(bool wanted, std::int64_t ntpMs);
    bool open(int width, int height);

    std::unique_ptr<ISVCEncoder, Release> mCodec;
    SEncParamExt mParameters{};
    bool mIsOpen = false;

    std::int64_t mKeyFrameMs = 0;  // of the latest; 0: none yet
    std::int64_t mHoldOffMs = 0;   // when the next is due; 0: not
    int mForced = 0;
};

}  // namespace engine
}  // namespace webrtc
