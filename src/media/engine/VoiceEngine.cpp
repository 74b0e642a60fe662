#include "VoiceEngine.h"

#include "VoEAudioProcessing.h"
#include "VoEBase.h"
#include "VoECodec.h"
#include "VoEConference.h"
#include "VoEDtmf.h"
#include "VoEFile.h"
#include "VoEHardware.h"
#include "VoENetEqStats.h"
#include "VoENetwork.h"
#include "VoERTP_RTCP.h"
#include "VoEVolumeControl.h"

namespace webrtc {
inline namespace engine {
namespace {

struct VoiceEngineImpl final : VoiceEngine,
                               VoEBase,
                               VoECodec,
                               VoENetwork,
                               VoERTP_RTCP,
                               VoENetEqStats,
                               VoEDtmf,
                               VoEFile,
                               VoEConference,
                               VoEVolumeControl,
                               VoEAudioProcessing,
                               VoEHardware {};

template <class Face>
Face* face(VoiceEngine* engine) {
    return static_cast<VoiceEngineImpl*>(engine);
}

}  // namespace

std::unique_ptr<VoiceEngine> VoiceEngine::Create(const Config&) {
    return std::make_unique<VoiceEngineImpl>();
}

VoEBase* VoEBase::GetInterface(VoiceEngine* e) {
    return face<VoEBase>(e);
}
VoECodec* VoECodec::GetInterface(VoiceEngine* e) {
    return face<VoECodec>(e);
}
VoENetwork* VoENetwork::GetInterface(VoiceEngine* e) {
    return face<VoENetwork>(e);
}
VoERTP_RTCP* VoERTP_RTCP::GetInterface(VoiceEngine* e) {
    return face<VoERTP_RTCP>(e);
}
VoENetEqStats* VoENetEqStats::GetInterface(VoiceEngine* e) {
    return face<VoENetEqStats>(e);
}
VoEDtmf* VoEDtmf::GetInterface(VoiceEngine* e) {
    return face<VoEDtmf>(e);
}
VoEFile* VoEFile::GetInterface(VoiceEngine* e) {
    return face<VoEFile>(e);
}
VoEConference* VoEConference::GetInterface(VoiceEngine* e) {
    return face<VoEConference>(e);
}
VoEVolumeControl* VoEVolumeControl::GetInterface(VoiceEngine* e) {
    return face<VoEVolumeControl>(e);
}
VoEAudioProcessing* VoEAudioProcessing::GetInterface(VoiceEngine* e) {
    return face<VoEAudioProcessing>(e);
}
VoEHardware* VoEHardware::GetInterface(VoiceEngine* e) {
    return face<VoEHardware>(e);
}

std::span<const CodecInst> VoECodec::codecs() {
    return {};
}

}  // namespace engine
}  // namespace webrtc
