#pragma once

#include <memory>

#include "../VideoCodec.h"
#include "../VideoFrame.h"
#include "EncodedImage.h"

namespace webrtc {
inline namespace engine {

/// One codec for one incoming stream, on one thread at a time.
class VideoDecoder {
public:
    enum Result {
        Ok = 0,
        Failed = -1,
        Damaged = 8,  ///< decoded, but not as it was sent
    };
    /// Peers may claim any size. More is refused before memory is taken.
    static constexpr int kMostPixels = 9'437'184;

    /// Null for a codec that we do not have.
    static std::unique_ptr<VideoDecoder> create(VideoCodecType type);
    virtual ~VideoDecoder() = default;

    virtual int InitDecode() = 0;

    /// `out` stays null when the image holds no picture, and while all pictures are in use.
    virtual Result Decode(const EncodedImage& image, VideoFramePool& pool, VideoFramePtr& out) = 0;
};

}  // namespace engine
}  // namespace webrtc
