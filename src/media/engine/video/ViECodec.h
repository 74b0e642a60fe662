#pragma once

#include <span>

#include "VideoCodec.h"

namespace webrtc {
inline namespace engine {

class VideoEngine;

class ViEDecoderObserver {
public:
    virtual ~ViEDecoderObserver() = default;

    /// The peer's next picture has to stand alone. On the module thread.
    virtual void RequestNewKeyFrame(int channel) = 0;
};

struct VideoReceiveStatistics {
    int width = 0;  ///< of the latest picture
    int height = 0;
    int frameRate = 0;  ///< pictures in the last second
    int delayMs = 0;    ///< from a picture's first packet until it is shown
    unsigned keyFrames = 0;
    unsigned deltaFrames = 0;
    unsigned discardedPackets = 0;
};

/// In which form pictures travel.
class ViECodec {
public:
    static ViECodec* GetInterface(VideoEngine* engine);

    /// What there is, without an engine too: VP8 and H.264.
    static std::span<const VideoCodec> codecs();

    /// While pictures flow, too; the same codec again changes nothing.
    virtual int SetSendCodec(int channel, const VideoCodec& codec) = 0;
    virtual int GetSendCodec(int channel, VideoCodec& codec) = 0;

    /// The one that is being received; -1 before.
    virtual int GetRecCodec(int channel, VideoCodec& codec) = 0;

    /// All that may come, RTX too. What is missing in the list is not taken any more.
    virtual int SetReceiveCodecs(int channel, std::span<const VideoCodec> codecs) = 0;

    /// Makes the next picture one that stands alone.
    virtual int SendKeyFrame(int channel) = 0;

    /// Shows damaged pictures, too, rather than the last good one.
    virtual int SetAllowBrokenKeyFrames(int channel, bool allow) = 0;

    /// Whether the observer hears of the key frames that are wanted.
    virtual int SetKeyFrameRequestCallbackStatus(int channel, bool on) = 0;
    virtual int RegisterDecoderObserver(int channel, ViEDecoderObserver& observer) = 0;
    virtual int DeregisterDecoderObserver(int channel) = 0;

    virtual int GetTargetBitrate(int channel, unsigned& kbps) = 0;
    virtual int GetReceiveStatistics(int channel, VideoReceiveStatistics& statistics) = 0;

protected:
    ~ViECodec() = default;
};

}  // namespace engine
}  // namespace webrtc
