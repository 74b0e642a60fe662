#pragma once

#include "media/engine/VoEHardware.h"

namespace webrtc_recon {

/// The settings of a phone's media stack. Streams read them when they start.
struct MediaStackConfig {
    webrtc::AudioLayer audioLayer = webrtc::AudioLayer::PlatformDefault;
    int numAudioEncoderThreads = 0;  ///< 0: the microphone's thread encodes for all channels
    bool audioOutputDisabled = false;

    int rtpKeepAliveIntervalSec = 5;  ///< -1: none
    int mediaDscp = 46;               ///< of audio and video
    /// With the first alone, audio packets are not marked.
    bool audioQosFastlane = false;
    bool audioQosFastlaneMarking = false;
    bool videoQosFastlane = false;
    bool videoQosFastlaneMarking = false;
    bool rtcpXrStatsSummaryEnabled = true;

    bool brokenKeyFrameSupport = false;  ///< shows damaged pictures, too
    int keyFramePeriod = 0;              ///< pictures; 0: on request

    bool vqmonEnabled = true;
    int vqmonInterval = 0;  ///< seconds between two reports about a call; 10 at least
};

}  // namespace webrtc_recon
