#pragma once

#include <vpx/vpx_encoder.h>

#include "VideoEncoder.h"

namespace webrtc {
inline namespace engine {

/// VP8 (RFC 6386) by libvpx. One thread: four take 2.5 times the work and are hardly faster.
class VP8Encoder final : public VideoEncoder {
public:
    ~VP8Encoder() override;

    int InitEncode(const VideoCodec& settings, std::size_t payloadRoom) override;
    int Encode(const VideoFrame& picture, bool keyFrame, EncodedImage& out) override;
    int SetRates(int kbps, int framesPerSecond) override;

private:
    bool open(int width, int height);
    void close();

    VideoCodec mSettings;
    vpx_codec_enc_cfg_t mConfig{};
    vpx_codec_ctx_t mCodec{};
    bool mIsOpen = false;
    int mFramesPerSecond = 30;
    std::int64_t mTime = 0;  // by the encoder's clock: 90,000 a second
    std::uint32_t mTimestamp = 0;
    int mSinceKeyFrame = 0;
};

}  // namespace engine
}  // namespace webrtc
