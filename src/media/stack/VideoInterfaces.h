#pragma once

#include <memory>

namespace webrtc {
inline namespace engine {
class ViEBase;
class ViECapture;
class ViECodec;
class ViEConference;
class ViENetwork;
class ViERTP_RTCP;
class ViERender;
class VideoEngine;
class VoiceEngine;
}  // namespace engine
}  // namespace webrtc

namespace webrtc_recon {

/// A video engine with its interfaces. Made, used and ended on one worker thread.
class VideoInterfaces {
public:
    explicit VideoInterfaces(webrtc::VoiceEngine& voice);
    ~VideoInterfaces();
    VideoInterfaces(const VideoInterfaces&) = delete;
    VideoInterfaces& operator=(const VideoInterfaces&) = delete;

private:
    const std::unique_ptr<webrtc::VideoEngine> mEngine;

public:
    // They live as long as this.
    webrtc::ViEBase* const base;
    webrtc::ViECapture* const capture;
    webrtc::ViECodec* const codec;
    webrtc::ViEConference* const conference;
    webrtc::ViENetwork* const network;
    webrtc::ViERTP_RTCP* const rtpRtcp;
    webrtc::ViERender* const render;
};

}  // namespace webrtc_recon
