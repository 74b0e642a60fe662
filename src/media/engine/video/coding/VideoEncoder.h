#pragma once

#include <memory>

#include "../VideoCodec.h"
#include "../VideoFrame.h"
#include "EncodedImage.h"

namespace webrtc {
inline namespace engine {

/// One codec for one outgoing stream, on one thread at a time. Operations return 0, or -1.
class VideoEncoder {
public:
    /// Null for a codec that we do not have.
    static std::unique_ptr<VideoEncoder> create(VideoCodecType type);
    virtual ~VideoEncoder() = default;

    /// `payloadRoom`: bytes in a packet, for codecs that cut their pictures themselves. Again:
    /// begins anew, with a key frame.
    virtual int InitEncode(const VideoCodec& settings, std::size_t payloadRoom) = 0;

    /// Takes pictures of any size; another size begins with a key frame. `out` stays empty when the
    /// picture was left out to keep the rate.
    virtual int Encode(const VideoFrame& picture, bool keyFrame, EncodedImage& out) = 0;

    virtual int SetRates(int kbps, int framesPerSecond) = 0;
};

}  // namespace engine
}  // namespace webrtc
