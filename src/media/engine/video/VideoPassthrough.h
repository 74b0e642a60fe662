#pragma once

#include <map>
#include <mutex>

#include "VideoCodec.h"
#include "coding/EncodedImage.h"

namespace webrtc {
inline namespace engine {

class VideoChannel;

/// H.264 pictures of one channel on their way out through others, without being decoded.
class VideoPassthrough {
public:
    // The owner's thread.
    void connect(VideoChannel& receive, VideoChannel& send);
    void disconnect(VideoChannel& receive, VideoChannel& send);
    /// Returns when nothing of the channel is being passed on.
    void remove(VideoChannel& channel);

    /// On the decoding thread of `receive`.
    void pass(VideoChannel& receive, const EncodedImage& image, VideoCodecType type);

    /// Who sees the pictures of `send` needs one that stands alone: the source is to give it.
    void requestKeyFrame(VideoChannel& send);

private:
    std::mutex mMutex;
    std::map<VideoChannel*, VideoChannel*> mSources;  // by the channel that sends
};

}  // namespace engine
}  // namespace webrtc
