#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/Result.h>
#include <orvane/SipConversationHandler.h>
#include <orvane/SipHeader.h>
#include <orvane/VideoSurfaceType.h>

namespace Orvane {

class Phone;

namespace SipConversation {

/// How a digit travels: as an event beside the sound, as a sound, as a SIP message of its own, or
/// in several ways at once. Where events are among them, the sound is for peers without events.
enum DtmfMode : int {
    DtmfMode_RFC2833 = 1,
    DtmfMode_InBand = 2,
    DtmfMode_SIP_INFO = 3,
    DtmfMode_RFC2833_InBand = 4,
    DtmfMode_RFC2833_SIP_INFO = 5,
    DtmfMode_InBand_SIP_INFO = 6,
    DtmfMode_Everything = 7,
};

/// The calls of SIP accounts.
///
///     calls->setHandler(account, &handler);  // before the account is enabled
///     accounts->enable(account);
///     ...
///     const auto call = calls->createConversation(account);
///     calls->addParticipant(call, "bob");
///     calls->start(call);
///
/// Any thread. Calls return at once, with 0 unless something else is said; what becomes of them,
/// the handler hears. When `createConversation` fails, the phone's error handler hears why, and
/// everything else that names this call, or one that has ended, does nothing. For a list of all
/// calls ask SipConversationStateManager.
///
/// **All connected calls of a phone hear each other.** Hold one before you take another, or all
/// three talk. That is also how a conference is made: take them off hold. Where each talks with the
/// program alone, give each call a `MediaInfo::conferenceMixId` of its own.
///
/// A program that listens, as for speech recognition, gets the samples from the phone's connection
/// to itself: two peer connections at "127.0.0.1", one with the call's `conferenceMixId` as its
/// `mixId`, the other with a `mixContribution` of 0 and an audio callback.
class ORVANE_API SipConversationManager {
public:
    /// Null for a null phone and for one that ends.
    static SipConversationManager* getInterface(Phone* phone);

    /// An account without handler has no calls. Null removes it: it is out of use when this
    /// returns, and callers are refused, unless somebody reads a SipConversationEventManager.
    virtual int setHandler(SipAccountHandle account, SipConversationHandler* handler) = 0;
    /// For this network, or for all that have no settings of their own.
    virtual int setDefaultSettings(SipAccountHandle account,
                                   const SipConversationSettings& settings,
                                   NetworkTransport transport) = 0;
    virtual int setDefaultSettings(SipAccountHandle account,
                                   const SipConversationSettings& settings) = 0;
    /// No longer necessary.
    virtual int setCallInitiatedFromPush(SipConversationHandle call) = 0;

    // ---- An outgoing call, in this order. The account is enabled.

    virtual SipConversationHandle createConversation(SipAccountHandle account) = 0;
    /// "bob", "100", "sip:bob@example.org" or "\"Bob\" <sip:bob@example.org>"; "sip:192.0.2.7" for
    /// a device without a server. "sips:" is for accounts that use TLS.
    virtual int addParticipant(SipConversationHandle call, const orv::string& target) = 0;
    /// What you want of one type of media in the next `start`, `accept` or
    /// `sendMediaChangeRequest`. Without it a new call has audio, encrypted only if the peer calls
    /// so, and one that goes on stays as it is. That keeps its encryption unless another one is
    /// named. A codec counts in a new call alone. Pictures also want Media::Video::startCapture.
    virtual int configureMedia(SipConversationHandle call, const MediaInfo& media) = 0;
    virtual int setMediaEnabled(SipConversationHandle call, MediaType type, bool enabled) = 0;
    /// The same, but the medium stays in the descriptions, as inactive. A web page whose camera was
    /// shown goes on with it afterwards; it does not once pictures have been disabled.
    virtual int setMediaEnabledByDirection(SipConversationHandle call, MediaType type,
                                           bool enabled) = 0;
    /// Not 0: the peer does not hear who calls.
    virtual int setAnonymousMode(SipConversationHandle call, unsigned int anonymousMode) = 0;
    /// Calls encrypted, and again in clear when the peer cannot.
    virtual int setBestEffortMediaEncryption(SipConversationHandle call, bool enabled) = 0;
    virtual int setMediaCryptoSuites(SipConversationHandle call,
                                     const orv::vector<MediaCryptoSuite>& suites) = 0;
    virtual int setCryptoSuitesForMedia(SipConversationHandle call, MediaType type,
                                        const orv::vector<MediaCryptoSuite>& suites) = 0;
    virtual int start(SipConversationHandle call) = 0;

    // ---- In a call

    virtual int hold(SipConversationHandle call) = 0;
    virtual int unhold(SipConversationHandle call) = 0;
    /// Offers what `configureMedia` and its neighbours have said.
    virtual int sendMediaChangeRequest(SipConversationHandle call) = 0;
    virtual int end(SipConversationHandle call) = 0;

    // ---- An incoming call, or the peer's wish for other media

    /// Sends the caller to somebody else.
    virtual int redirect(SipConversationHandle call, const orv::string& target,
                         const orv::string& reason) = 0;
    /// Until then the caller does not know that it rings here.
    virtual int sendRingingResponse(SipConversationHandle call) = 0;
    /// With a SIP status from 300 to 699. 0: busy, or that the media do not suit.
    virtual int reject(SipConversationHandle call, unsigned int statusCode) = 0;
    /// Without `configureMedia` or `setMediaEnabled`: audio alone, whatever else is offered.
    virtual int accept(SipConversationHandle call) = 0;

    // ---- Transfers. The target's phone gets a new call, which wants to be accepted like any
    // other; with two calls it is a ConversationType_IncomingTransferRequest.

    /// For the call of a TransferRequestEvent.
    virtual int acceptIncomingTransferRequest(SipConversationHandle target) = 0;
    virtual int rejectIncomingTransferRequest(SipConversationHandle target) = 0;
    /// Asks the peer to call `target` instead. That ends the call once they talk.
    virtual int transfer(SipConversationHandle transferee, const orv::string& target) = 0;
    /// Connects the peers of two calls: `transferee` takes your place in the call with `target`.
    /// With `false` the call with the transferee stays.
    virtual int transfer(SipConversationHandle target, SipConversationHandle transferee,
                         bool endTransfereeOnSuccess) = 0;
    virtual int transfer(SipConversationHandle target, SipConversationHandle transferee) = 0;

    // ---- Digits to the peer. Those that he dials are not reported.

    /// The account's ways in order of preference, from place 0 to 6: the next one is taken where a
    /// way is barred. Place 7 and above empties the list. At first DtmfMode_RFC2833_InBand alone.
    virtual int setDtmfMode(SipAccountHandle account, unsigned int ordinal, DtmfMode mode) = 0;
    /// 0 to 9, 10 for "*", 11 for "#", 12 to 15 for "A" to "D". It ends by itself.
    virtual int startDtmfTone(SipConversationHandle call, unsigned int tone, bool playLocally) = 0;
    /// Does nothing.
    virtual int stopDtmfTone() = 0;

    /// Does nothing on a network that has no settings of its own.
    virtual int setAnswerMode(SipAccountHandle account, const AnswerModeSettings& mode,
                              NetworkTransport transport) = 0;

    // ---- How it goes

    /// Once in three seconds for each call.
    virtual int refreshConversationStatistics(SipConversationHandle call,
                                              bool includeNetworkStatistics,
                                              bool includeJitterStatistics,
                                              bool includeRemoteStatistics) = 0;
    /// The network's alone.
    virtual int refreshConversationStatistics(SipConversationHandle call) = 0;

    // ---- Headers of the application's own

    /// An account keeps its first handler until that is removed with null, which waits until the
    /// handler is out of use.
    virtual int setAdornmentHandler(SipAccountHandle account,
                                    SipConversationAdornmentHandler* handler) = 0;
    /// To be called by the handler, while it runs; otherwise kFailed.
    virtual int adornMessage(SipConversationHandle call, unsigned int messageId,
                             const orv::vector<SipHeader>& headers) = 0;

    // ---- Sounds for the peer, and how loud it is

    /// The stream stays yours. It is in use until `stopPlaySound` returns, unless its own `read`
    /// calls that, or until the call's end is reported; neither waits longer than a second for a
    /// `read` that has no sound yet, which then has to return before the stream ends. `repeat` does
    /// nothing. No event tells that a sound is over, here or below.
    virtual int playSoundStream(SipConversationHandle call, PlaySoundStream* stream,
                                bool repeat) = 0;
    /// In place of the one before:
    ///
    ///     file:/tmp/hello.wav
    ///     seq:tone=440,0,300;silence=200    tones (Hz, a second one or 0, ms) and silences
    ///     tone:                             a whistle of 1000 Hz
    ///     silence:
    ///
    /// `onError` tells what cannot be played. Music on hold: MediaManager::setMoHEnabled.
    virtual int playSound(SipConversationHandle call, const orv::string& resourceUri,
                          bool repeat) = 0;
    virtual int stopPlaySound(SipConversationHandle call) = 0;
    virtual int startMonitoringAudioDeviceLevels(SipConversationHandle call) = 0;
    virtual int stopMonitoringAudioDeviceLevels(SipConversationHandle call) = 0;

    /// Adds the call settings of a JSON document to `settings`:
    ///
    ///     {"conversation": [{"conversationSettings": {"prackMode": 1, "sessionName": "call"}}]}
    virtual int decodeProvisioningResponse(const orv::string& document,
                                           orv::vector<SipConversationSettings>& settings) = 0;
    /// Of all accounts.
    virtual unsigned int getActiveCallCount() = 0;

    // ---- Other platforms' alone: kFailed

    virtual int setCallKitMode(SipConversationHandle call) = 0;
    virtual int setTelecomFrameworkMode(SipConversationHandle call) = 0;

    // ---- Also before `start` or `accept`

    /// Where the peer is seen: see Media::VideoSurfaceType. Null changes nothing.
    virtual int setIncomingVideoRenderTarget(SipConversationHandle call, void* surface,
                                             Media::VideoSurfaceType type) = 0;
    /// Keeps the sound devices open for the next call after the end of this one.
    virtual int setAudioDeviceCloseDelay(SipConversationHandle call, int milliseconds) = 0;
    /// Where the caller is. Sent with the first message of the call.
    virtual int setCallGeolocationInfo(SipConversationHandle call, const Geolocation& location) = 0;

    // ---- Runs the handlers: see Phone::process.

    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    virtual int process(int timeout) = 0;
    virtual void interruptProcess() = 0;

protected:
    virtual ~SipConversationManager() = default;
};

}  // namespace SipConversation
}  // namespace Orvane
