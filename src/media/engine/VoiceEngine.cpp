/*
 * Builds the engine as one object that holds a core and the faces, each constructed from that
 * core. `Create` makes the object, and the `GetInterface` functions hand out pointers to its
 * members, so a face needs no allocation of its own and must not be deleted by itself. The two
 * delay calls pass by the faces and ask the core for the peer's channel.
 */
#include "VoiceEngine.h"

#include <algorithm>

#include "EngineCore.h"
#include "face/VoEAudioProcessingImpl.h"
#include "face/VoEBaseImpl.h"
#include "face/VoECodecImpl.h"
#include "face/VoEConferenceImpl.h"
#include "face/VoEDtmfImpl.h"
#include "face/VoEFileImpl.h"
#include "face/VoEHardwareImpl.h"
#include "face/VoENetEqStatsImpl.h"
#include "face/VoENetworkImpl.h"
#include "face/VoERTP_RTCPImpl.h"
#include "face/VoEVolumeControlImpl.h"

namespace webrtc {
inline namespace engine {
namespace {

struct VoiceEngineImpl final : VoiceEngine {
    explicit VoiceEngineImpl(const Config& config) : core(config) {}

    // Adds three waits: the transit from the peer's clock, the sound held in the jitter buffer,
    // and what the speaker takes beyond the pictures' own delay. A transit of 40, a buffer of 80
    // and a playout delay of 100 give 40 + 80 + (100 - 60) = 160.
    std::optional<std::int64_t> soundDelay(const std::string& cname) const override {
        const auto channel = core.findPeer(cname);
        // An unknown name and a channel that has no transit yet both end as null.
        const auto transit = channel ? channel->rtp().transit() : std::nullopt;
        if (!transit) return std::nullopt;
        // Pictures take about that long through the peer's camera and our screen.
        constexpr int kCameraAndScreenMs = 60;
        // A playout delay below 60 counts as 0, so it cannot shorten the sum.
        const int speakerMs = std::max(core.playoutDelayMs() - kCameraAndScreenMs, 0);
        return transit->ms + channel->jitter().statistics().currentBufferSizeMs + speakerMs;
    }
    // A name that is not found is passed over, and the value is not kept here for a channel that
    // comes later.
    void setLeastSoundDelay(const std::string& cname, int ms) override {
        if (const auto channel = core.findPeer(cname)) channel->jitter().setMinimumDelay(ms);
    }

    // Must stay ahead of the faces: they are constructed from it, and members are destroyed in
    // reverse order, so it outlives them.
    EngineCore core;
    VoEBaseImpl base{core};
    VoECodecImpl codec{core};
    VoENetworkImpl network{core};
    VoEHardwareImpl hardware{core};
    VoERTP_RTCPImpl rtpRtcp{core};
    VoENetEqStatsImpl netEqStats{core};
    VoEDtmfImpl dtmf{core};
    VoEFileImpl file{core};
    VoEConferenceImpl conference{core};
    VoEVolumeControlImpl volumeControl{core};
    VoEAudioProcessingImpl audioProcessing{core};
};

// Picks one member out of the engine; null stays null. The cast is unchecked, so the engine has to
// be one that `Create` made.
template <class Impl>
Impl* faceOf(VoiceEngine* engine, Impl VoiceEngineImpl::*face) {
    return engine ? &(static_cast<VoiceEngineImpl*>(engine)->*face) : nullptr;
}

}  // namespace

std::unique_ptr<VoiceEngine> VoiceEngine::Create(const Config& config) {
    return std::make_unique<VoiceEngineImpl>(config);
}

VoEBase* VoEBase::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::base);
}
VoECodec* VoECodec::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::codec);
}
VoENetwork* VoENetwork::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::network);
}
VoERTP_RTCP* VoERTP_RTCP::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::rtpRtcp);
}
VoENetEqStats* VoENetEqStats::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::netEqStats);
}
VoEDtmf* VoEDtmf::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::dtmf);
}
VoEFile* VoEFile::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::file);
}
VoEConference* VoEConference::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::conference);
}
VoEVolumeControl* VoEVolumeControl::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::volumeControl);
}
VoEAudioProcessing* VoEAudioProcessing::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::audioProcessing);
}
VoEHardware* VoEHardware::GetInterface(VoiceEngine* engine) {
    return faceOf(engine, &VoiceEngineImpl::hardware);
}

}  // namespace engine
}  // namespace webrtc
