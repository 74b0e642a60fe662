#include "EngineInterfaces.h"

#include "StreamLog.h"
#include "media/engine/VoEAudioProcessing.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoEConference.h"
#include "media/engine/VoEDtmf.h"
#include "media/engine/VoEFile.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoENetwork.h"
#include "media/engine/VoERTP_RTCP.h"
#include "media/engine/VoEVolumeControl.h"
#include "media/engine/VoiceEngine.h"

namespace webrtc_recon {
namespace {

thread_local std::weak_ptr<EngineInterfaces> tShared;

/// The silent and the file device stand for themselves, all other layers for the sound server.
bool useSameDevices(webrtc::AudioLayer a, webrtc::AudioLayer b) {
    const auto standsAlone = [](webrtc::AudioLayer layer) {
        return layer == webrtc::AudioLayer::Dummy || layer == webrtc::AudioLayer::File;
    };
    return a == b || (!standsAlone(a) && !standsAlone(b));
}

}  // namespace

std::shared_ptr<EngineInterfaces> EngineInterfaces::shared(const Options& options) {
    if (auto running = tShared.lock()) return isFree(options.layer, nullptr) ? running : nullptr;
    std::shared_ptr<EngineInterfaces> created = own(options);
    tShared = created;
    return created;
}

std::unique_ptr<EngineInterfaces> EngineInterfaces::own(const Options& options) {
    if (options.encoderThreads > 0) {
        LOG_AT(Info, kStreamLog,
               "Using audio encoder thread pool with " << options.encoderThreads << " threads");
    }
    auto engine = webrtc::VoiceEngine::Create(
        {.encoderThreads = options.encoderThreads, .isForCalls = options.isForCalls});
    if (!engine) return nullptr;
    LOG_AT(Info, kStreamLog, "Initializing MediaStack");
    std::unique_ptr<EngineInterfaces> created(new EngineInterfaces(std::move(engine)));
    return created->start(options) ? std::move(created) : nullptr;
}

bool EngineInterfaces::isFree(webrtc::AudioLayer layer,
                              const std::shared_ptr<EngineInterfaces>& mine) {
    const auto running = tShared.lock();
    if (!running || layer == webrtc::AudioLayer::PlatformDefault) return true;
    const bool isMineAlone = running == mine && running.use_count() == 2;
    return isMineAlone || useSameDevices(layer, running->mLayer);
}

EngineInterfaces::EngineInterfaces(std::unique_ptr<webrtc::VoiceEngine> engine)
    : audioProcessing(webrtc::VoEAudioProcessing::GetInterface(engine.get())),
      base(webrtc::VoEBase::GetInterface(engine.get())),
      codec(webrtc::VoECodec::GetInterface(engine.get())),
      conference(webrtc::VoEConference::GetInterface(engine.get())),
      dtmf(webrtc::VoEDtmf::GetInterface(engine.get())),
      file(webrtc::VoEFile::GetInterface(engine.get())),
      hardware(webrtc::VoEHardware::GetInterface(engine.get())),
      netEqStats(webrtc::VoENetEqStats::GetInterface(engine.get())),
      network(webrtc::VoENetwork::GetInterface(engine.get())),
      rtpRtcp(webrtc::VoERTP_RTCP::GetInterface(engine.get())),
      volume(webrtc::VoEVolumeControl::GetInterface(engine.get())),
      mEngine(std::move(engine)) {}

EngineInterfaces::~EngineInterfaces() = default;

bool EngineInterfaces::start(const Options& options) {
    mLayer = options.layer;
    hardware->SetAudioDeviceLayer(options.layer);
    hardware->SetAudioUsage(options.usage);
    hardware->SetAudioDeviceFile(options.inputFile, options.outputFile);
    return base->Init() == 0;
}

VideoInterfaces& EngineInterfaces::video() {
    if (!mVideo) mVideo = std::make_unique<VideoInterfaces>(*mEngine);
    return *mVideo;
}

}  // namespace webrtc_recon
