#include "MediaManagerInterface.h"

#include <orvane/Result.h>

#include "MediaStackUser.h"
#include "VideoInterface.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/VoEBase.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/transport/MediaTransportsReactorFactoryInterface.h"

namespace Orvane {
namespace Media {
namespace {

webrtc::AudioLayer engineLayer(AudioLayers layer) {
    switch (layer) {
        case AudioLayers_LinuxAlsa:
            return webrtc::AudioLayer::LinuxAlsa;
        case AudioLayers_LinuxPulse:
            return webrtc::AudioLayer::LinuxPulse;
        case AudioLayers_Dummy:
            return webrtc::AudioLayer::Dummy;
        case AudioLayers_File:
            return webrtc::AudioLayer::File;
        default:
            return webrtc::AudioLayer::PlatformDefault;
    }
}

bool hasSameDevices(const MediaStackSettings& one, const MediaStackSettings& other) {
    return one.audioLayer == other.audioLayer && one.streamType == other.streamType &&
           one.audioSource == other.audioSource;
}
bool isSame(const MediaStackSettings& one, const MediaStackSettings& other) {
    return hasSameDevices(one, other) && one.audioOutputDisabled == other.audioOutputDisabled &&
           one.numAudioEncoderThreads == other.numAudioEncoderThreads;
}

std::shared_ptr<webrtc_recon::MediaStackImpl> createStack(resip::Reactor& worker,
                                                          MediaTransportsReactorFactory* pool) {
    if (!pool) {
        pool = MediaTransportsReactorFactory::create();
        pool->initialize();
    }
    return std::make_shared<webrtc_recon::MediaStackImpl>(
        worker, dynamic_cast<resip::ReactorFactory&>(*pool));
}

}  // namespace

MediaManager* MediaManager::getInterface(Phone* phone) {
    MediaTransportsReactorFactory* const ownPool = nullptr;
    return PhoneInterface::getOrCreateModule<MediaManagerInterface>(phone, "MediaManagerInterface",
                                                                    ownPool);
}

MediaManagerInternal* MediaManagerInternal::getInterface(Phone* phone,
                                                         MediaTransportsReactorFactory* factory) {
    return PhoneInterface::getOrCreateModule<MediaManagerInterface>(phone, "MediaManagerInterface",
                                                                    factory);
}

MediaManagerInterface::MediaManagerInterface(PhoneInterface* phone,
                                             MediaTransportsReactorFactory* pool)
    : mPhone(phone),
      mQueue(std::make_shared<Queue>()),
      mStack(createStack(*phone->getSdkReactor(), pool)) {
    phone->addUnpumpedQueue(mQueue);
}

MediaManagerInterface::~MediaManagerInterface() {
    stop();
    mQueue->shutDown();
}

template <typename Work>
int MediaManagerInterface::post(Work work) {
    mPhone->getSdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

void MediaManagerInterface::sendError(const std::string& text) {
    mPhone->fireError("MediaManagerInterface", text.c_str());
}

// ---- The stack's life

int MediaManagerInterface::initializeMediaStack() {
    mWasAsked = true;
    return post([this] { begin(mSettings); });
}

int MediaManagerInterface::initializeMediaStack(const MediaStackSettings& settings) {
    mWasAsked = true;
    return post([this, settings] { begin(settings); });
}

int MediaManagerInterface::updateMediaSettings(const MediaStackSettings& settings) {
    return post([this, settings] { update(settings); });
}

void MediaManagerInterface::ensureStarted() {
    if (mStack->isInitialized()) return;
    start();
    mIsGuessed = true;
}

void MediaManagerInterface::begin(const MediaStackSettings& settings) {
    const bool isLate = std::exchange(mIsGuessed, false) && mStack->isInitialized();
    if (isLate && !isSame(settings, mSettings)) return restart(settings);
    mSettings = settings;
    start();
}

void MediaManagerInterface::start() {
    if (mStack->isInitialized()) return;
    auto& config = mStack->config();
    config.audioLayer = engineLayer(mSettings.audioLayer);
    config.audioOutputDisabled = mSettings.audioOutputDisabled;
    config.numAudioEncoderThreads = mSettings.numAudioEncoderThreads;
    if (!mStack->canUse(config.audioLayer)) {
        return sendError("Cannot start: another phone uses other audio devices");
    }
    if (!mStack->initialize()) return sendError("The media engine does not start");
    for (auto* user : std::vector(mUsers)) user->onMediaStackStarted();
}

void MediaManagerInterface::stop() {
    if (!mStack->isInitialized()) return;
    for (auto* user : std::vector(mUsers)) user->onMediaStackStopping();
    mStack->shutdown();
}

void MediaManagerInterface::update(const MediaStackSettings& settings) {
    if (!hasSameDevices(settings, mSettings)) return restart(settings);
    mSettings = settings;
}

void MediaManagerInterface::restart(const MediaStackSettings& settings) {
    if (mStack->numActiveRtpStreams() > 0) {
        return sendError("Cannot update media settings while RTP streams are active");
    }
    if (!mStack->canUse(engineLayer(settings.audioLayer))) {
        return sendError("Cannot update media settings: another phone uses other audio devices");
    }
    mSettings = settings;
    LOG_AT(Info, LogSubsystem::MEDIA, "Restarting MediaStack...");
    stop();
    start();
}

VideoInterface* MediaManagerInterface::videoModule() const {
    return dynamic_cast<VideoInterface*>(mPhone->getInterfaceByName("VideoInterface"));
}

void MediaManagerInterface::onPermissionGranted(int, Permission permission) {
    if (!mStack->engine()) return;
    if (permission == Permission_RecordAudio) {
        LOG_AT(Info, LogSubsystem::MEDIA,
               "Granted RECORD_AUDIO permission. Restarting audio capture.");
        mStack->engine()->base->RestartRecording();
    } else if (permission == Permission_Camera) {
        LOG_AT(Info, LogSubsystem::MEDIA, "Granted CAMERA permission. Querying video devices.");
        if (auto* const video = videoModule()) video->queryDeviceList();
    }
}

// ---- What the application chooses

int MediaManagerInterface::setRtpKeepAliveInterval(int seconds) {
    if (seconds < -1 || seconds > 60) return kFailed;
    return post([this, seconds] { mStack->config().rtpKeepAliveIntervalSec = seconds; });
}

int MediaManagerInterface::setRtcpXrStatisticsSummaryEnabled(bool enabled) {
    return post([this, enabled] { mStack->config().rtcpXrStatsSummaryEnabled = enabled; });
}

int MediaManagerInterface::setVQmonEnabled(bool enabled) {
    return post([this, enabled] { mStack->config().vqmonEnabled = enabled; });
}

int MediaManagerInterface::setMoHEnabled(bool enabled) {
    return post([this, enabled] {
        LOG_AT(Info, LogSubsystem::MEDIA, "MediaManagerInterface::setMoHEnabled=" << enabled);
        mStack->setMoHEnabled(enabled);
    });
}

int MediaManagerInterface::setDevicePerformanceProfile(DevicePerformanceProfile profile) {
    LOG_AT(Info, LogSubsystem::MEDIA, "setDevicePerformanceProfile = " << profile);
    return post([this, profile] {
        mProfile = profile;
        if (auto* const video = videoModule()) video->updatePerformanceProfile(profile);
        const auto opus = mStack->codecs().getAudioCodecByName("opus", -1);
        if (!opus) return;
        if (profile == DevicePerformanceProfile_Mobile) opus->codec.complexity = 5;
        if (profile == DevicePerformanceProfile_SlowMobile) opus->codec.complexity = 2;
    });
}

// ---- Events

int MediaManagerInterface::process(int timeout) {
    if (!mQueue->isShutDown() && !mWasAsked.exchange(true)) {
        LOG_AT(Warning, LogSubsystem::MEDIA,
               "MediaManagerInterface::initializeMediaStack() was not called explicitly");
        post([this] { ensureStarted(); });
    }
    return CallbackFifoHolder::process(mQueue, timeout);
}

void MediaManagerInterface::setCallbackHook(void (*hook)(void*), void* context) {
    mPhone->getSdkReactor()->execute(resip::makeStaticReadCallback([=, this] {
        mQueue->hook = hook ? std::function<void()>([=] { hook(context); }) : nullptr;
    }));
}

}  // namespace Media
}  // namespace Orvane
