#pragma once

#include <memory>

#include "VideoInterfaces.h"
#include "media/engine/VoEHardware.h"

namespace webrtc_recon {

/// A voice engine with its interfaces. Made, used and ended on one worker thread.
class EngineInterfaces {
public:
    struct Options {
        webrtc::AudioLayer layer = webrtc::AudioLayer::PlatformDefault;
        int encoderThreads = 0;
        int usage = -1;  ///< what the sound is for, as the platform knows it; -1: not given
        bool isForCalls = true;
        // For the layer `File`
        std::string inputFile;
        std::string outputFile;
    };

    /// The engine that the phones of this worker share: the one that runs, or a new one. Null when
    /// it does not start, and when `layer` needs other devices than the running one has. The last
    /// stack that lets go ends it.
    static std::shared_ptr<EngineInterfaces> shared(const Options& options);
    /// An engine for local sounds or for a level meter. Null when it does not start.
    static std::unique_ptr<EngineInterfaces> own(const Options& options);

    /// Whether `shared` would give an engine with the devices of this layer, once `mine` is gone.
    static bool isFree(webrtc::AudioLayer layer, const std::shared_ptr<EngineInterfaces>& mine);

    ~EngineInterfaces();
    EngineInterfaces(const EngineInterfaces&) = delete;
    EngineInterfaces& operator=(const EngineInterfaces&) = delete;

    /// A number for a conference or a recorder that no other phone of the engine uses.
    int newNumber() { return ++mLastNumber; }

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

    /// The video engine, made when it is asked for the first time.
    VideoInterfaces& video();

    /// Set by the first phone that hears anything; the others leave what it may have changed since.
    bool cleansMicrophone = false;

private:
    explicit EngineInterfaces(std::unique_ptr<webrtc::VoiceEngine> engine);
    bool start(const Options& options);

    std::unique_ptr<webrtc::VoiceEngine> mEngine;
    std::unique_ptr<VideoInterfaces> mVideo;  ///< ends before the engine whose sound it follows
    webrtc::AudioLayer mLayer = webrtc::AudioLayer::PlatformDefault;
    int mLastNumber = 0;
};

}  // namespace webrtc_recon
