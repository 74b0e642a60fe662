/*
 * Takes the application's requests about calls and carries them out on the phone's worker. Most
 * methods post a piece of work that looks up the call or the account's engine when its turn comes,
 * so the number they return is about the posting and not about what became of the work; failures
 * show up as error events or in the log. Handles come from a counter and can be returned before
 * their call exists. Methods that look at the engines without posting, such as find and
 * keepOneCall, count on being called on the worker. Stopping a sound and removing an adornment
 * handler wait for the worker, because the application may want to free something right
 * afterwards.
 */
#include "SipAVConversationManagerInterface.h"

#include <orvane/AnalyticsManagerInternal.h>
#include <orvane/Result.h>

#include "CallEvents.h"
#include "CallRecords.h"
#include "CallSettingsDocument.h"
#include "SipAVConversationManagerImpl.h"
#include "media/devices/MediaManagerInterface.h"
#include "sip/message/GenericContents.h"

namespace Orvane {
namespace SipConversation {

SipConversationManager* SipConversationManager::getInterface(Phone* phone) {
    return SipAVConversationManagerInterface::get(phone, "SipAVConversationManagerInterface");
}

SipAVConversationManagerInterface::SipAVConversationManagerInterface(
    PhoneInterface* phone, SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts, {"ConversationManager"}, &LogSubsystem::SIP_CALL),
      mMedia(
          dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(phone))) {
    accounts->setCalls(this);
}

void SipAVConversationManagerInterface::Release() {
    // Takes back what the constructor set, before the base class does its own release, so that the
    // accounts do not keep a pointer to a module that is going.
    accounts().setCalls(nullptr);
    FeatureModule::Release();
}

SipConversationHandle SipAVConversationManagerInterface::nextHandle() {
    // One counter for the whole process, whatever the number of phones. It is atomic because
    // handles are drawn in the caller's thread, before anything is posted. It starts at 1, which
    // leaves 0 free to mean no call, as in the log of keepOneCall.
    static std::atomic<SipConversationHandle> next{1};
    return next++;
}

// Goes through the accounts one by one, as a handle does not tell which it belongs to. Disabled
// accounts have no bridge and are passed over. The first hit is enough because
// createConversationImpl refuses a handle in use. The shared pointer keeps the call alive while
// the caller works on it.
std::shared_ptr<SipCall> SipAVConversationManagerInterface::find(SipConversationHandle call) const {
    for (const auto& [account, engine] : engines()) {
        if (!engine->bridge()) continue;
        if (auto found = engine->bridge()->find(call)) return found;
    }
    return nullptr;
}

// For requests that may silently come to nothing: a call can end between the application's request
// and the moment the work runs. The work and what it has captured are copied, since the caller's
// arguments may be gone by then. A lambda with [=] copies the object behind a reference parameter
// too, but of a pointer just the pointer.
template <typename Work>
int SipAVConversationManagerInterface::with(SipConversationHandle call, Work work) {
    return post([=, this]() mutable {
        if (const auto found = find(call)) work(*found);
    });
}

// Like with(), but a missing call leaves an error in the log. The operation is kept as a bare
// pointer until the work runs, so it has to be a string literal or something else that lasts.
template <typename Work>
int SipAVConversationManagerInterface::withKnown(SipConversationHandle call, const char* operation,
                                                 Work work) {
    return post([=, this]() mutable {
        if (const auto found = find(call)) return work(*found);
        LOG_AT(Err, LogSubsystem::SIP_CALL,
               "CreationInfo not found in SipAVConversationManagerInterface::"
                   << operation << "() for conversation " << call << "!");
    });
}

// ---- Accounts

int SipAVConversationManagerInterface::setDefaultSettings(SipAccountHandle account,
                                                          const SipConversationSettings& settings,
                                                          NetworkTransport transport) {
    // Does not use postTo as its neighbours do, because an unknown account gets an error text of
    // its own here, before admit is asked.
    return post([=, this] {
        if (!accounts().getAccount(account)) {
            return fireError("Invalid account handle for SipAVConversationManager::init");
        }
        if (!admit(account, "setDefaultSettings")) return;
        // The at() counts on admit: once that has agreed, there has to be an engine for the
        // account, or this would throw on the worker.
        engines().at(account)->setDefaultSettings(settings, transport);
    });
}

int SipAVConversationManagerInterface::setDefaultSettings(SipAccountHandle account,
                                                          const SipConversationSettings& settings) {
    // TransportNone holds the settings for each network that has none of its own, so this sets the
    // common default.
    return setDefaultSettings(account, settings, TransportNone);
}

int SipAVConversationManagerInterface::setAnswerMode(SipAccountHandle account,
                                                     const AnswerModeSettings& mode,
                                                     NetworkTransport transport) {
    return postTo(account, "setAnswerMode", [=](SipAVConversationManagerImpl& calls) {
        calls.setAnswerMode(mode, transport);
    });
}

int SipAVConversationManagerInterface::setDtmfMode(SipAccountHandle account, unsigned int ordinal,
                                                   DtmfMode mode) {
    return postTo(account, "setDtmfMode", [=](SipAVConversationManagerImpl& calls) {
        calls.dtmfPreference().set(ordinal, mode);
        calls.dtmfPreference().log("setDtmfModeImpl");
    });
}

int SipAVConversationManagerInterface::setDtlsSrtpEnabled(SipAccountHandle account, bool enabled) {
    // Is just noted in the engine. Unlike the switch for video NACK, it does not make a live
    // bridge update its profile.
    return postTo(account, "setDtlsSrtpEnabled",
                  [=](SipAVConversationManagerImpl& calls) { calls.setDtlsSrtpEnabled(enabled); });
}

int SipAVConversationManagerInterface::setVideoNackEnabled(bool enabled) {
    // Goes to the engines there are when the work runs, with or without a bridge; each notes the
    // value and a live one updates its profile.
    return post([=, this] {
        for (const auto& [account, calls] : engines()) calls->setVideoNackEnabled(enabled);
    });
}

int SipAVConversationManagerInterface::setIgnoreBinding(SipAccountHandle account) {
    // Works in one direction: the engine has a way to set this flag but none to clear it.
    return postTo(account, "setIgnoreBinding",
                  [](SipAVConversationManagerImpl& calls) { calls.setIgnoreBinding(); });
}

int SipAVConversationManagerInterface::decodeProvisioningResponse(
    const orv::string& document, orv::vector<SipConversationSettings>& settings) {
    // Runs in the caller's thread and returns the decoder's own result, since neither an account
    // nor a call is touched.
    return decodeCallSettings(document, settings);
}

// ---- Outgoing calls

SipConversationHandle SipAVConversationManagerInterface::createConversation(
    SipAccountHandle account) {
    return createConversation(account, nextHandle());
}

SipConversationHandle SipAVConversationManagerInterface::createConversation(
    SipAccountHandle account, SipConversationHandle call) {
    // The application gets its handle before the call exists. What it asks of that handle next is
    // posted behind this work, so the order of posting must be kept. If the call is refused, the
    // handle stays without one and the application learns it from an error event.
    post([=, this] { createConversationImpl(account, call); });
    return call;
}

void SipAVConversationManagerInterface::createConversationImpl(SipAccountHandle account,
                                                               SipConversationHandle call) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerInterface::createConversationImpl(), account="
               << account << " handle=" << call);
    // The handle is already with the application, so a refusal can't be a return value. The text
    // names both numbers, which lets the application see which of its calls came to nothing.
    const auto refuse = [&](const char* why) {
        fireError(std::string("SipAVConversationManagerInterface::createConversation called ") +
                  why + ": " + std::to_string(account) +
                  " SipConversationHandle invalid: " + std::to_string(call));
    };
    // The checks go from the outside in, so that the reason given is the first thing that is
    // missing: the account, then its being enabled, then an engine with a bridge.
    const auto* const impl = accounts().getAccount(account);
    if (!impl) return refuse("with invalid account handle");
    if (!impl->isEnabled()) return refuse("before account enabled");
    const auto engine = engines().find(account);
    if (engine == engines().end() || !engine->second->bridge()) {
        return refuse("before a handler was set for the account");
    }
    // Looks through the calls of all accounts, because the caller may bring a handle of its own.
    // With two calls under one handle, find would reach just one of them.
    if (find(call)) return refuse("with the handle of another call");
    engine->second->bridge()->addCall(call);
}

int SipAVConversationManagerInterface::addParticipant(SipConversationHandle call,
                                                      const orv::string& target) {
    // A missing call is reported to the application here and not just passed over, as it is in
    // start.
    return post([=, this] {
        if (const auto found = find(call)) return found->addTarget(target);
        fireError(
            "SipAVConversationManagerInterface::addParticipant called with invalid "
            "conversation handle: " +
            std::to_string(call));
    });
}

int SipAVConversationManagerInterface::start(SipConversationHandle call) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerInterface::start(" << call << ")");
    return with(call, [](SipCall& found) { found.start(); });
}

// ---- What is wanted of a call

int SipAVConversationManagerInterface::configureMedia(SipConversationHandle call,
                                                      const MediaInfo& media) {
    return withKnown(call, "configureMediaImpl", [=](SipCall& found) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerInterface::configureMedia("
                   << call << ", " << (media.mediaType == MediaType_Audio ? "audio" : "video")
                   << ", direction " << media.mediaDirection << ")");
        // Asked when the work runs and not when the application calls. If a start was posted
        // before this, the call may be live by now, and the media are then a change to a running
        // call.
        if (found.isLive()) {
            found.wishes.reconfigure(media);
        } else {
            found.wishes.configure(media);
        }
    });
}

int SipAVConversationManagerInterface::setMediaEnabled(SipConversationHandle call, MediaType type,
                                                       bool enabled) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL, "SipAVConversationManagerInterface::setMediaEnabled()");
    return withKnown(call, "setMediaEnabledImpl", [=](SipCall& found) {
        // Differs from setMediaEnabledByDirection in the direction passed along with the switch:
        // None here, Inactive there. A missing call is also logged here, while it is ignored
        // there.
        found.wishes.enable(type, enabled, MediaDirection_None);
    });
}

int SipAVConversationManagerInterface::setMediaEnabledByDirection(SipConversationHandle call,
                                                                  MediaType type, bool enabled) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipAVConversationManagerInterface::setMediaEnabledByDirection(conversation "
               << call << ", media " << (type == MediaType_Video ? "video" : "audio")
               << ", enabled " << (enabled ? "true" : "false") << ")");
    return with(
        call, [=](SipCall& found) { found.wishes.enable(type, enabled, MediaDirection_Inactive); });
}

int SipAVConversationManagerInterface::setAnonymousMode(SipConversationHandle call,
                                                        unsigned int anonymousMode) {
    // Every value but 0 switches it on, so 2 does the same as 1.
    return with(call, [=](SipCall& found) { found.wishes.isAnonymous = anonymousMode != 0; });
}

int SipAVConversationManagerInterface::setBestEffortMediaEncryption(SipConversationHandle call,
                                                                    bool enabled) {
    return with(call, [=](SipCall& found) { found.wishes.bestEffortMediaEncryption = enabled; });
}

int SipAVConversationManagerInterface::setMediaCryptoSuites(
    SipConversationHandle call, const orv::vector<MediaCryptoSuite>& suites) {
    return with(call, [=](SipCall& found) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerInterface::setMediaCryptoSuitesImpl(): CRYPTO Suites size: "
                   << suites.size());
        found.wishes.setCryptoSuites(suites);
    });
}

int SipAVConversationManagerInterface::setCryptoSuitesForMedia(
    SipConversationHandle call, MediaType type, const orv::vector<MediaCryptoSuite>& suites) {
    return with(call, [=](SipCall& found) {
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "SipAVConversationManagerInterface::setCryptoSuitesForMediaImpl(): CRYPTO Suites "
               "size: "
                   << suites.size() << " for media-type: " << type);
        found.wishes.setCryptoSuites(suites, type);
    });
}

int SipAVConversationManagerInterface::setCallGeolocationInfo(SipConversationHandle call,
                                                              const Geolocation& location) {
    return with(call, [=](SipCall& found) { found.wishes.location = location; });
}

int SipAVConversationManagerInterface::setVideoNackSettings(SipConversationHandle call,
                                                            const NackSettings& settings) {
    return with(call, [=](SipCall& found) { found.wishes.nack = settings; });
}

int SipAVConversationManagerInterface::setIncomingVideoRenderTarget(SipConversationHandle call,
                                                                    void* surface,
                                                                    Media::VideoSurfaceType type) {
    // What is copied is the pointer, not the surface: it has to be valid still when the work runs,
    // which may be after this method has returned.
    return with(call, [=](SipCall& found) { found.video().setTarget(surface, type); });
}

int SipAVConversationManagerInterface::setForceTarget(SipConversationHandle call,
                                                      const orv::string& uri) {
    return with(call, [=](SipCall& found) { found.wishes.forceTarget = uri.view(); });
}

int SipAVConversationManagerInterface::setExternalSdpHandlingEnabled(SipConversationHandle call,
                                                                     bool enabled) {
    LOG_AT(
        Info, LogSubsystem::SIP_CALL,
        "SipConversationManager::setExternalSdpHandlingEnabled(" << call << ", " << enabled << ")");
    return with(call, [=](SipCall& found) { found.wishes.writesSdp = enabled; });
}

// ---- Calls that come in, and calls that stand

int SipAVConversationManagerInterface::sendRingingResponse(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.ring(); });
}

int SipAVConversationManagerInterface::accept(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.accept(); });
}

int SipAVConversationManagerInterface::reject(SipConversationHandle call, unsigned int statusCode) {
    return with(call, [=](SipCall& found) { found.reject(statusCode); });
}

int SipAVConversationManagerInterface::redirect(SipConversationHandle call,
                                                const orv::string& target,
                                                const orv::string& reason) {
    return with(call, [=](SipCall& found) { found.redirect(target, reason); });
}

int SipAVConversationManagerInterface::hold(SipConversationHandle call) {
    // Hold and unhold are one operation of the call with a flag, so whatever is changed there
    // concerns both.
    return with(call, [](SipCall& found) { found.hold(true); });
}

int SipAVConversationManagerInterface::unhold(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.hold(false); });
}

int SipAVConversationManagerInterface::sendMediaChangeRequest(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.sendMediaChangeRequest(); });
}

int SipAVConversationManagerInterface::end(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.end(); });
}

int SipAVConversationManagerInterface::provideSdpOffer(SipConversationHandle call,
                                                       const SessionDescription& offer) {
    return with(call, [=](SipCall& found) { found.provideOffer(offer); });
}

int SipAVConversationManagerInterface::provideSdpAnswer(SipConversationHandle call,
                                                        const SessionDescription&,
                                                        const SessionDescription& answer) {
    // The offer that the application passes back is left unnamed and unused; the call gets the
    // answer alone.
    return with(call, [=](SipCall& found) { found.provideAnswer(answer); });
}

// ---- Transfers

int SipAVConversationManagerInterface::acceptIncomingTransferRequest(SipConversationHandle target) {
    return with(target, [](SipCall& found) { found.acceptTransferRequest(); });
}

int SipAVConversationManagerInterface::rejectIncomingTransferRequest(SipConversationHandle target) {
    return with(target, [](SipCall& found) { found.rejectTransferRequest(); });
}

int SipAVConversationManagerInterface::transfer(SipConversationHandle transferee,
                                                const orv::string& target) {
    return post([=, this] {
        // Posts by itself and not through with(), so that a missing call leaves a warning.
        if (const auto found = find(transferee)) return found->transfer(target);
        LOG_AT(Warning, LogSubsystem::SIP_CALL,
               "Didn't find conversation for handle " << transferee);
    });
}

int SipAVConversationManagerInterface::transfer(SipConversationHandle target,
                                                SipConversationHandle transferee,
                                                bool endTransfereeOnSuccess) {
    // Both calls are looked up in the same piece of work, so neither can go between the two
    // lookups. The transferee's call carries out the transfer and gets the other as its target,
    // the reverse of the parameter order. If the target is gone, the transferee is told 481, SIP's
    // code for a call that does not exist. If the transferee is gone, there is nobody to tell and
    // the log has to do.
    return post([=, this] {
        const auto other = find(target);
        const auto found = find(transferee);
        if (other && found) return found->transfer(*other, endTransfereeOnSuccess);
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               "SipConversationManager::transferImpl(): transfer failed as could not retrieve sip "
               "call creation info, transferTargetConversation: "
                   << target << " transfer-target: " << (other != nullptr)
                   << " transfereeConversation: " << transferee
                   << " transferee: " << (found != nullptr));
        // The target may have hung up this very moment, and the other waits on hold.
        if (found) found->onTransferProgress(describeProgress(481));
    });
}

int SipAVConversationManagerInterface::transfer(SipConversationHandle target,
                                                SipConversationHandle transferee) {
    // Unless told otherwise, the transferee's call ends once the transfer has succeeded.
    return transfer(target, transferee, true);
}

// ---- To another network by a code

std::shared_ptr<SipCall> SipAVConversationManagerInterface::keepOneCall() {
    // The calls are collected first and ended in a second loop, because ending one may change the
    // list that is being walked. The shared pointers keep them alive until then. A call that is
    // live but not connected, or is on hold, goes into the first list alone.
    std::vector<std::shared_ptr<SipCall>> live, talking;
    for (const auto& [account, engine] : engines()) {
        if (!engine->bridge()) continue;
        for (const auto& call : engine->bridge()->calls()) {
            if (!call->isLive()) continue;
            live.push_back(call);
            if (call->state() == SipCall::State::Connected && !call->isOnHold()) {
                talking.push_back(call);
            }
        }
    }
    constexpr const char* kOperation =
        "SipConversationManager::endCallsNotApplicableForStarcodeNetworkChange(): ";
    // One call survives if it is the only one talking. Three live calls with one talking leave
    // that one and end two. With two talking there is no telling which should move, so all three
    // end, and with none talking they all end as well.
    const auto kept = talking.size() == 1 ? talking.front() : nullptr;
    for (const auto& call : live) {
        if (call == kept) continue;
        if (talking.size() > 1) {
            LOG_AT(Debug, LogSubsystem::SIP_CALL,
                   kOperation << "ending call: " << call->handle()
                              << " as more than one call is active");
        } else {
            LOG_AT(Debug, LogSubsystem::SIP_CALL,
                   kOperation << "ending inactive call: " << call->handle()
                              << " in state: " << call->reportedState());
        }
        call->end();
    }
    LOG_AT(Info, LogSubsystem::SIP_CALL,
           kOperation << "total call-states: " << live.size() << " active-calls: " << talking.size()
                      << " ended-calls: " << live.size() - (kept ? 1 : 0)
                      << " surviving call (not-ended): " << (kept ? kept->handle() : 0));
    // Null when no call was left, or when there was none to begin with.
    return kept;
}

SipConversationHandle SipAVConversationManagerInterface::networkChangeStarcodeHandover(
    SipConversationHandle call) {
    // Drawn here and not on the worker, so the application knows the new call's handle at once. If
    // the old call has gone by the time the work runs, the handle stays without a call and there
    // is just a line in the log.
    const SipConversationHandle successor = nextHandle();
    post([=, this] {
        if (const auto found = find(call)) return found->bridge().handOver(*found, successor);
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               "SipConversationManager::networkChangeStarcodeHandoverImpl(): invalid conversation "
               "handle: "
                   << call);
    });
    return successor;
}

// ---- Digits, texts and sounds

int SipAVConversationManagerInterface::startDtmfTone(SipConversationHandle call, unsigned int tone,
                                                     bool playLocally) {
    return with(call, [=](SipCall& found) { found.sendDigit(tone, playLocally); });
}

int SipAVConversationManagerInterface::sendInfo(SipConversationHandle call,
                                                const orv::string& text) {
    return with(call, [=](SipCall& found) {
        // The contents are made on the worker from the copied text, so the caller's string need
        // not last.
        found.sendInfo(resip::GenericContents(text.view(), resip::Mime("text", "plain")));
    });
}

int SipAVConversationManagerInterface::playSoundStream(SipConversationHandle call,
                                                       PlaySoundStream* stream, bool) {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "playSoundStream (conversation=" << call << ")");
    // The stream is passed as a pointer and must last beyond this call, at least until the work
    // has run. The last parameter has no name and no effect.
    return with(call, [=](SipCall& found) { found.streams().playStream(stream); });
}

int SipAVConversationManagerInterface::playSound(SipConversationHandle call,
                                                 const orv::string& resourceUri, bool repeat) {
    return with(call, [=](SipCall& found) { found.playSound(resourceUri, repeat); });
}

int SipAVConversationManagerInterface::stopPlaySound(SipConversationHandle call) {
    LOG_AT(Info, LogSubsystem::SIP_CALL, "stopPlaySound (conversation=" << call << ")");
    // If the request comes from within an application's sound, the stop is posted and nothing is
    // waited for: waiting there would mean waiting for itself.
    if (ApplicationSound::isAskingHere()) {
        return with(call, [](SipCall& found) { found.streams().stopSound(); });
    }
    // Filled on the worker and read here. Capturing it by reference works because execute does not
    // return before the callback has run. Holding shared pointers keeps the sounds alive until the
    // wait is over, even if the call goes in the meantime.
    std::vector<std::shared_ptr<ApplicationSound>> stopped;
    sdkReactor()->execute(resip::makeStaticReadCallback([=, this, &stopped] {
        for (const auto& [account, engine] : engines()) {
            if (!engine->bridge()) continue;
            auto found = engine->bridge()->find(call);
            // A call that has ended can still have a sound in use, so the retired ones are
            // searched too. Otherwise the application could free a sound that is still being read.
            if (!found) found = engine->bridge()->findRetired(call);
            if (!found) continue;
            found->streams().stopSound();
            stopped = found->streams().applicationSounds();
        }
    }));
    for (const auto& sound : stopped) sound->waitUntilUnused();  // here, where nobody else waits
    return 0;
}

int SipAVConversationManagerInterface::setAudioDeviceCloseDelay(SipConversationHandle call,
                                                                int milliseconds) {
    return with(call, [=](SipCall& found) { found.streams().setCloseDeviceDelay(milliseconds); });
}

// Looks up the call directly and does not post, so it has to be called on the worker.
void SipAVConversationManagerInterface::addConversationToRecorder(int recorder,
                                                                  unsigned int conversation) {
    const auto call = find(conversation);
    if (!call) {
        LOG_AT(Err, LogSubsystem::SIP_CALL,
               "didn't add conversation " << conversation << " to recorder " << recorder
                                          << " since creation info not found");
        return;
    }
    // The recorder is added first, and analytics hears of a recording only if the call was found.
    // Analytics is optional: without that interface the cast gives null and the recording goes on
    // untold.
    call->streams().addRecorder(recorder);
    auto* const analytics = dynamic_cast<Analytics::AnalyticsManagerInt*>(
        phone()->getInterfaceByName("AnalyticsManager"));
    if (analytics) analytics->ConvRecordingStarted(static_cast<int>(conversation));
}

void SipAVConversationManagerInterface::removeConversationFromRecorder(int recorder,
                                                                       unsigned int conversation) {
    // A call that has already gone is no error here: nothing is left to take out of the recorder.
    if (const auto call = find(conversation)) call->streams().removeRecorder(recorder);
}

// ---- How it goes

int SipAVConversationManagerInterface::refreshConversationStatistics(SipConversationHandle call,
                                                                     bool includeNetworkStatistics,
                                                                     bool includeJitterStatistics,
                                                                     bool includeRemoteStatistics,
                                                                     bool force) {
    // The three switches are packed in the order in which Choice takes them. As all are bool, a
    // mix-up would compile without a word.
    const CallStatistics::Choice choice{includeNetworkStatistics, includeJitterStatistics,
                                        includeRemoteStatistics};
    return with(call, [=](SipCall& found) { found.refreshStatistics(choice, force); });
}

int SipAVConversationManagerInterface::refreshConversationStatistics(SipConversationHandle call,
                                                                     bool includeNetworkStatistics,
                                                                     bool includeJitterStatistics,
                                                                     bool includeRemoteStatistics) {
    return refreshConversationStatistics(call, includeNetworkStatistics, includeJitterStatistics,
                                         includeRemoteStatistics, false);
}

int SipAVConversationManagerInterface::refreshConversationStatistics(SipConversationHandle call) {
    // The shortest form asks for network statistics alone, without jitter or remote ones, and does
    // not force a refresh.
    return refreshConversationStatistics(call, true, false, false, false);
}

int SipAVConversationManagerInterface::startMonitoringAudioDeviceLevels(
    SipConversationHandle call) {
    // The levels are kept by the bridge and not by the call, so the call is handed over to be
    // added there, and stopping has to take it out of the same place.
    return with(call, [](SipCall& found) { found.bridge().levels().add(found); });
}

int SipAVConversationManagerInterface::stopMonitoringAudioDeviceLevels(SipConversationHandle call) {
    return with(call, [](SipCall& found) { found.bridge().levels().remove(found); });
}

unsigned int SipAVConversationManagerInterface::getActiveCallCount() {
    // Reads an atomic and can be asked from any thread. A negative count is taken as 0, because
    // the cast would turn -1 into 4294967295 where unsigned int has 32 bits.
    return static_cast<unsigned int>(std::max(mActiveCalls.load(), 0));
}

int SipAVConversationManagerInterface::getActiveCallCount(SipAccountHandle account) const {
    const auto engine = engines().find(account);
    // An unknown account has no calls, so 0 is the answer and not an error. Unlike the total
    // above, this reads the engines themselves and belongs on the worker.
    return engine == engines().end() ? 0 : engine->second->callsInProgress();
}

bool SipAVConversationManagerInterface::usesStarcodeHandover(SipAccountHandle account) const {
    const auto engine = engines().find(account);
    // The answer follows the settings for the present network, so it can change when the network
    // does.
    return engine != engines().end() && engine->second->handsOverByCode();
}

// ---- Headers of the application's own

int SipAVConversationManagerInterface::setAdornmentHandler(
    SipAccountHandle account, SipConversationAdornmentHandler* handler) {
    // The first handler of an account stays: try_emplace does nothing if there is one, so to
    // replace it, pass null first and then the new one.
    if (handler) return post([=, this] { mAdornmentHandlers.try_emplace(account, handler); });
    // Waits for the worker. The handler is called there, so once this returns it is neither
    // running nor going to be called for this account, and the application may destroy it.
    sdkReactor()->execute(
        resip::makeStaticReadCallback([=, this] { mAdornmentHandlers.erase(account); }));
    return 0;
}

void SipAVConversationManagerInterface::adorn(SipAccountHandle account, SipConversationHandle call,
                                              SipAccount::SipAccountAdornmentEvent& event) {
    const auto handler = mAdornmentHandlers.find(account);
    if (handler == mAdornmentHandlers.end()) return;
    // A copy in the form that the application knows. The handler works on this one, and the
    // account's event changes just at the end.
    ConversationAdornmentEvent told{account,      event.messageId,    event.target,
                                    event.method, event.responseCode, event.message,
                                    event.headers};
    // Lets adornMessage find the event while the handler runs. It points to a local variable, so
    // it must not stay set afterwards. The outer value is put back rather than null, in case one
    // message is adorned within the handling of another. The shared pointer holds nothing, but its
    // deleter still runs at the end of the scope, even after an exception.
    ConversationAdornmentEvent* const outer = std::exchange(mAdorned, &told);
    // However the call ends.
    const std::shared_ptr<void> end(nullptr, [=, this](void*) { mAdorned = outer; });
    handler->second->onAdornMessage(call, told);
    // Nothing but the headers goes back to the account; changes to other fields of the copy are
    // lost.
    event.headers = told.headers;
}

int SipAVConversationManagerInterface::adornMessage(SipConversationHandle, unsigned int messageId,
                                                    const orv::vector<SipHeader>& headers) {
    // Works only from within onAdornMessage, on the worker and for the message being adorned
    // there. The thread is checked first, so that mAdorned is not read while the worker may be
    // changing it. The call's handle is not looked at, as the message id is enough to tell.
    if (!sdkReactor()->isCurrentThread() || !mAdorned || mAdorned->messageId != messageId) {
        return kFailed;
    }
    // Replaces the list and does not add to it: if the event came with two headers and the
    // application passes one, one is left. To keep the others it has to pass them again.
    mAdorned->headers = headers;
    return 0;
}

// ---- What there is not

int SipAVConversationManagerInterface::setCallInitiatedFromPush(SipConversationHandle) {
    LOG_AT(Warning, LogSubsystem::SIP_CALL,
           "setCallInitiatedFromPush is deprecated; it is no longer necessary to call this "
           "method.");
    // Does nothing but still reports success, so that applications which call it carry on as
    // before. The two methods below report failure, as what they ask for is not to be had here.
    return 0;
}

int SipAVConversationManagerInterface::setCallKitMode(SipConversationHandle call) {
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "SipConversationManager::Orvane::SipConversation::SipAVConversationManagerInterface::"
           "setCallKitMode("
               << call << ")");
    return kFailed;
}

int SipAVConversationManagerInterface::setTelecomFrameworkMode(SipConversationHandle) {
    LOG_AT(Err, LogSubsystem::SIP_CALL, "setTelecomFrameworkMode called on a non Android platform");
    return kFailed;
}

}  // namespace SipConversation
}  // namespace Orvane
