#pragma once

#include <functional>
#include <memory>

#include "media/engine/VoEHardware.h"

namespace resip {
class Reactor;
}

namespace webrtc_recon {

/// A voice engine with its interfaces. Made, used and ended on one worker thread.
class EngineInterfaces {
public:
    struct Options {
        webrtc::AudioLayer layer = webrtc::AudioLayer::PlatformDefault;
        int encoderThreads = 0;
        int usage = -1;  ///< what the sound is for, as the platform knows it; -1: not given
    };

    /// The engine that the phones of this worker share: the one that runs, whatever its options, or
    /// a new one. Null when it does not start. The last stack that lets go ends it.
    static std::shared_ptr<EngineInterfaces> shared(resip::Reactor& worker, const Options& options);
    /// An engine for local sounds or for a level meter.
    static std::unique_ptr<EngineInterfaces> own(resip::Reactor& worker, const Options& options);

    ~EngineInterfaces();
    EngineInterfaces(const EngineInterfaces&) = delete;
    EngineInterfaces& operator=(const EngineInterfaces&) = delete;

    // They live as long as this.
    webrtc::VoEAudioProcessing* audioProcessing = nullptr;
    webrtc::VoEBase* base = nullptr;
    webrtc::VoECodec* codec = nullptr;
    webrtc::VoEConference* conference = nullptr;
    webrtc::VoEDtmf* dtmf = nullptr;
    webrtc::VoEFile* file = nullptr;
    webrtc::VoEHardware* hardware = nullptr;
    webrtc::VoENetEqStats* netEqStats = nullptr;
    webrtc::VoENetwork* network = nullptr;
    webrtc::VoERTP_RTCP* rtpRtcp = nullptr;
    webrtc::VoEVolumeControl* volume = nullptr;

    const Options& options() const { return mOptions; }

private:
    EngineInterfaces(resip::Reactor& worker, const Options& options);

    const Options mOptions;
    std::unique_ptr<webrtc::VoiceEngine> mEngine;
};

}  // namespace webrtc_recon
