#include "PeerConnectionManagerInterface.h"

#include <orvane/Result.h>

#include "base/Random.h"
#include "media/devices/AudioInterface.h"
#include "media/devices/MediaManagerInterface.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {
namespace PeerConnection {
namespace {

using recon::AVOfferAnswerSession;

constexpr const char* kUnknown = "unknown peer connection handle";

std::atomic<PeerConnectionHandle> sConnections{0};
std::atomic<MediaStreamHandle> sMediaStreams{0};
std::atomic<unsigned int> sAudioCallbacks{0};

bool refuse(const AudioCallbackConfig& config) {
    if (!config.callback) return true;
    const unsigned rate = config.sampleRate, duration = config.frameDurationMs;
    if (rate != 8000 && rate != 16000 && rate != 32000 && rate != 48000) {
        LOG_AT(Err, LogSubsystem::PEERCONNECTION,
               "addAudioCallback: unsupported sampleRate "
                   << rate << ". Must be 8000, 16000, 32000, or 48000.");
        return true;
    }
    if (duration <= 1000 && duration % 10 == 0) return false;
    LOG_AT(Err, LogSubsystem::PEERCONNECTION,
           "addAudioCallback: frameDurationMs ("
               << duration << ")"
               << (duration > 1000 ? " exceeds maximum of 1000." : " is not a multiple of 10ms."));
    return true;
}

}  // namespace

PeerConnectionManager* PeerConnectionManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<PeerConnectionManagerInterface>(
        phone, "PeerConnectionManagerInterface");
}

// ---- Life

PeerConnectionManagerInterface::PeerConnectionManagerInterface(PhoneInterface* phone)
    : PeerEvents(phone, true, LogSubsystem::PEERCONNECTION),
      mPhone(phone),
      mMediaManager(
          dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(phone))),
      mFlows(std::make_unique<flowmanager::FlowManager>(
          mMediaManager->getMediaStack()->getMediaTransportsReactorFactory())) {
    const SslCipherOptions ciphers = phone->sslCipherOptions();
    mFlows->initializeDtlsFactory(resip::Random::cryptoHex(6) + "@local",
                                  ciphers.getTLSVersion(SslCipherUsage_SIP),
                                  ciphers.getCiphers(SslCipherUsage_SIP).view(), "");
    mFlows->whenDtlsReady(*sdkReactor(),
                          [] {});  // it takes a while: by the first offer it is there
}

void PeerConnectionManagerInterface::Release() {
    if (!mConnections.empty()) {
        LOG_AT(Err, LogSubsystem::PEERCONNECTION,
               "PeerConnectionManagerInterface::~PeerConnectionManagerInterface: "
                   << mConnections.size()
                   << " peer connection(s) were not closed before destruction - cleaning up");
    }
    mConnections.clear();
    mResolver.reset();
    mFlows.reset();
    if (!mDelivery) return delete this;
    // An audio callback may be inside a call to this module, or take its time. The worker does not
    // wait for it, and the thread for other callbacks may be waiting for the phone's end.
    std::thread([this] {
        mDelivery.reset();
        sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
    }).detach();
}

// ---- Posting

template <typename Work>
int PeerConnectionManagerInterface::post(Work work) {
    sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

template <typename Work, typename OrElse>
int PeerConnectionManagerInterface::postTo(PeerConnectionHandle connection, Work work,
                                           OrElse orElse) {
    return post([=, this] {
        const auto entry = mConnections.find(connection);
        if (entry != mConnections.end()) return static_cast<void>(work(*entry->second));
        LOG_AT(Warning, LogSubsystem::PEERCONNECTION,
               "could not find PeerConnectionHandle " << connection << " in map of size "
                                                      << mConnections.size());
        orElse();
    });
}

template <typename Work>
int PeerConnectionManagerInterface::postTo(PeerConnectionHandle connection,
                                           ErrorEvent::Reason reason, Work work) {
    return postTo(connection, std::move(work), [=, this] {
        fireError(connection, reason, kUnknown);
        if (mHandlers.contains(connection)) return;
        mPhone->fireError("PeerConnectionManager",
                          std::string(kUnknown) + ": " + std::to_string(connection));
    });
}

// ---- Connections

PeerConnectionHandle PeerConnectionManagerInterface::createPeerConnection() {
    const PeerConnectionHandle connection = ++sConnections;
    post([=, this] { create(connection); });
    return connection;
}

void PeerConnectionManagerInterface::create(PeerConnectionHandle connection) {
    if (!mFlows) return;
    const auto& stack = mMediaManager->getMediaStackPtr();
    mMediaManager->ensureStarted();
    auto created =
        std::make_unique<PeerConnectionManagerImpl>(connection, *this, *mPhone, stack, *mFlows);
    created->setCloseAudioDeviceDelay(mCloseDeviceDelayMs);
    mConnections[connection] = std::move(created);
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerInterface::createPeerConnectionImpl(): successfully added "
           "PeerConnectionHandle "
               << connection << " to map");
}

int PeerConnectionManagerInterface::close(PeerConnectionHandle connection) {
    return postTo(connection, [=, this](PeerConnectionManagerImpl&) {
        mConnections.erase(connection);
        forgetHandler(connection);
    });
}

void PeerConnectionManagerInterface::forgetHandler(PeerConnectionHandle connection) {
    if (!mHandlers.contains(connection)) return;
    // Behind the last event that waits for the application.
    callbackFifo()->post(resip::makeStaticReadCallback(
        [this, connection, worker = sdkReactor(), life = std::weak_ptr(mLife)] {
            worker->post(resip::makeStaticReadCallback([=, this] {
                if (!life.expired()) mHandlers.remove(connection);
            }));
        }));
}

std::vector<PeerConnectionHandle> PeerConnectionManagerInterface::connections() const {
    std::vector<PeerConnectionHandle> handles;
    for (const auto& [handle, connection] : mConnections) handles.push_back(handle);
    return handles;
}

PeerConnectionSnapshot PeerConnectionManagerInterface::snapshot(
    PeerConnectionHandle connection) const {
    const auto entry = mConnections.find(connection);
    if (entry != mConnections.end()) return entry->second->snapshot();
    PeerConnectionSnapshot unknown;
    unknown.handle = connection;
    return unknown;
}

int PeerConnectionManagerInterface::setDefaultSettings(PeerConnectionHandle connection,
                                                       const PeerConnectionSettings& settings) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [=](auto& self) { self.setSettings(settings); });
}

int PeerConnectionManagerInterface::preResolveNatTraversalServer(const orv::string& host,
                                                                 int port) {
    return post([=, this] {
        if (!mFlows) return;
        if (!mResolver) mResolver = std::make_unique<ResolveHelper>(*sdkReactor(), *mFlows);
        mResolver->resolve(host.view(), port);
    });
}

// ---- Descriptions

int PeerConnectionManagerInterface::createOffer(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Offer, [](auto& self) { self.createOffer(); });
}

int PeerConnectionManagerInterface::createAnswer(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Answer, [](auto& self) { self.createAnswer(); });
}

int PeerConnectionManagerInterface::setLocalDescription(PeerConnectionHandle connection,
                                                        const SessionDescription& description,
                                                        const orv::string& webhook) {
    return postDescription(PeerConnectionManagerImpl::Side::Local, connection, description,
                           webhook);
}
int PeerConnectionManagerInterface::setLocalDescription(PeerConnectionHandle connection,
                                                        const SessionDescription& description) {
    return setLocalDescription(connection, description, "");
}
int PeerConnectionManagerInterface::setRemoteDescription(PeerConnectionHandle connection,
                                                         const SessionDescription& description,
                                                         const orv::string& webhook) {
    return postDescription(PeerConnectionManagerImpl::Side::Remote, connection, description,
                           webhook);
}
int PeerConnectionManagerInterface::setRemoteDescription(PeerConnectionHandle connection,
                                                         const SessionDescription& description) {
    return setRemoteDescription(connection, description, "");
}

int PeerConnectionManagerInterface::postDescription(PeerConnectionManagerImpl::Side side,
                                                    PeerConnectionHandle connection,
                                                    const SessionDescription& description,
                                                    const orv::string& webhook) {
    const auto set = [=](auto& self) { self.setDescription(side, description, webhook); };
    if (webhook.empty()) {
        const bool isLocal = side == PeerConnectionManagerImpl::Side::Local;
        return postTo(
            connection,
            isLocal ? ErrorEvent::Reason_LocalDescription : ErrorEvent::Reason_RemoteDescription,
            set);
    }
    return postTo(connection, set, [=, this] {
        if (auto* const queue = CompletionQueue::getInterface(mPhone)) {
            queue->completeWebhookError(webhook, {kFailed, kUnknown});
        }
    });
}

// ---- Media

MediaStreamHandle PeerConnectionManagerInterface::createMediaStream() {
    return ++sMediaStreams;
}

int PeerConnectionManagerInterface::configureMedia(PeerConnectionHandle connection,
                                                   MediaStreamHandle mediaStream,
                                                   const PeerConnectionMediaInfo& info) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [=](auto& self) { self.configureMedia(mediaStream, info); });
}

int PeerConnectionManagerInterface::startWebVideoServer(PeerConnectionHandle connection,
                                                        MediaStreamHandle) {
    return postTo(connection, [=, this](auto&) {
        fireError(connection, ErrorEvent::Reason_Media, "There is no web video server");
    });
}

PlaySoundHandle PeerConnectionManagerInterface::playSound(PeerConnectionHandle connection,
                                                          const orv::string& resourceUri,
                                                          bool repeat) {
    const PlaySoundHandle sound = Media::AudioInterface::newSoundHandle();
    postTo(
        connection, [=](auto& self) { self.sounds().play(sound, resourceUri, repeat); },
        [=, this] {
            fire("PeerConnectionHandler::onPlaySoundFailure",
                 &PeerConnectionHandler::onPlaySoundFailure, connection,
                 PlaySoundFailureEvent{sound, "peer connection handle not found"});
        });
    return sound;
}

int PeerConnectionManagerInterface::stopPlaySound(PeerConnectionHandle connection,
                                                  PlaySoundHandle sound) {
    return postTo(connection, [=](auto& self) { self.sounds().stop(sound); });
}

int PeerConnectionManagerInterface::setCloseAudioDeviceDelay(int msecs) {
    return post([=, this] {
        mCloseDeviceDelayMs = msecs;
        for (auto& [handle, connection] : mConnections) connection->setCloseAudioDeviceDelay(msecs);
    });
}

int PeerConnectionManagerInterface::addAdditionalDestination(PeerConnectionHandle connection,
                                                             const SessionDescription& receiver) {
    return postTo(connection, ErrorEvent::Reason_Media, [=](auto& self) {
        self.change("addAdditionalDestination", &AVOfferAnswerSession::addAdditionalDestination,
                    receiver);
    });
}
int PeerConnectionManagerInterface::removeAdditionalDestination(
    PeerConnectionHandle connection, const SessionDescription& receiver) {
    return postTo(connection, [=](auto& self) {
        self.change("removeAdditionalDestination",
                    &AVOfferAnswerSession::removeAdditionalDestination, receiver);
    });
}
int PeerConnectionManagerInterface::pauseTxMedia(PeerConnectionHandle connection,
                                                 const SessionDescription& receiver) {
    return postTo(connection, ErrorEvent::Reason_Media, [=](auto& self) {
        self.change("pauseTxMedia", &AVOfferAnswerSession::pauseTxMedia, receiver);
    });
}

int PeerConnectionManagerInterface::pauseAudioReceive(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [](auto& self) { self.pauseAudioReceive(true); });
}
int PeerConnectionManagerInterface::resumeAudioReceive(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [](auto& self) { self.pauseAudioReceive(false); });
}
int PeerConnectionManagerInterface::hold(PeerConnectionHandle connection, bool held) {
    return postTo(connection, [=](auto& self) { self.pauseSend(held); });
}

// ---- Watching

int PeerConnectionManagerInterface::startIncomingMediaInactivityMonitor(
    PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Media, [](auto& self) { self.monitor().start(); });
}
int PeerConnectionManagerInterface::stopIncomingMediaInactivityMonitor(
    PeerConnectionHandle connection) {
    return postTo(connection, [](auto& self) { self.monitor().stop(); });
}
int PeerConnectionManagerInterface::setMediaInactivityTimeoutMsecs(PeerConnectionHandle connection,
                                                                   int msecs) {
    if (connection != 0) {
        return postTo(connection, [=](auto& self) { self.monitor().setTimeout(msecs); });
    }
    return post([=, this] {
        for (auto& [handle, each] : mConnections) each->monitor().setTimeout(msecs);
    });
}

int PeerConnectionManagerInterface::startLoggingMediaStatistics(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [](auto& self) { self.statistics().start(); });
}
int PeerConnectionManagerInterface::stopLoggingMediaStatistics(PeerConnectionHandle connection) {
    return postTo(connection, [](auto& self) { self.statistics().stop(); });
}
int PeerConnectionManagerInterface::logMediaStatistics(PeerConnectionHandle connection) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [](auto& self) { self.statistics().write(); });
}
int PeerConnectionManagerInterface::setLoggingMediaStatisticsFrequencyMsecs(
    PeerConnectionHandle connection, int msecs) {
    return postTo(connection, ErrorEvent::Reason_Media,
                  [=](auto& self) { self.statistics().setPeriod(msecs); });
}

// ---- Audio for the application

unsigned int PeerConnectionManagerInterface::addAudioCallback(PeerConnectionHandle connection,
                                                              const AudioCallbackConfig& config) {
    if (refuse(config)) return 0;
    const unsigned int callbackId = ++sAudioCallbacks;
    postTo(connection, ErrorEvent::Reason_Media, [=, this](auto& self) {
        if (!mDelivery) mDelivery = std::make_unique<AudioDelivery>();
        self.audio().add(callbackId, config, *mDelivery);
    });
    return callbackId;
}

int PeerConnectionManagerInterface::removeAudioCallback(PeerConnectionHandle connection,
                                                        unsigned int callbackId) {
    return postTo(connection, [=](auto& self) { self.audio().remove(callbackId); });
}

}  // namespace PeerConnection
}  // namespace Orvane
