#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>

#include "BridgeMixer.h"
#include "ConversationEvents.h"
#include "ConversationProfile.h"
#include "MediaResourceCache.h"
#include "sip/dialog/AppDialogSet.h"
#include "sip/dialog/DumHandlers.h"
#include "sip/dialog/OutOfDialog.h"
#include "sip/dialog/Subscription.h"
#include "sip/message/NameAddr.h"

namespace resip {
class DialogUsageManager;
class SdpContents;
}  // namespace resip

namespace recon {

class CallMediaFactory;
class Conversation;
class Participant;
class RemoteParticipant;
class RemoteParticipantDialogSet;
class UserAgent;

/// The calls of one account: places and takes them, and keeps together who talks with whom.
///
/// A conversation holds participants: calls, the sound device of this phone, tones and files. A
/// call is on hold while its conversation lacks the sound device. Whoever derives from this class
/// hears what happens.
///
/// Lives on the worker, from the time that handlers can be added to the dialog layer until that is
/// about to go (`onAccountShutdown`). Unknown handles do nothing.
class ConversationManager : public ConversationEvents,
                            public resip::InviteSessionHandler,
                            public resip::DialogSetHandler,
                            public resip::OutOfDialogHandler,
                            public resip::ClientSubscriptionHandler,
                            public resip::ServerSubscriptionHandler {
public:
    using ConversationEvents::TerminatedReason;

    /// Signs up with the dialog layer for everything that has to do with calls. `media` null: the
    /// phone's own.
    explicit ConversationManager(UserAgent& userAgent,
                                 std::unique_ptr<CallMediaFactory> media = nullptr);
    ~ConversationManager() override;
    ConversationManager(const ConversationManager&) = delete;
    ConversationManager& operator=(const ConversationManager&) = delete;

    // ---- Handles: any thread

    static ConversationHandle getNewConversationHandle();
    static ParticipantHandle getNewParticipantHandle();
    static ConversationProfileHandle getNewConversationProfileHandle();

    // ---- Profiles. The first one is the default for outgoing calls, until another is said to be.

    ConversationProfileHandle addConversationProfile(std::shared_ptr<ConversationProfile> profile,
                                                     bool defaultOutgoing = false);
    /// 0 when there is no such profile.
    ConversationProfileHandle cloneConversationProfile(ConversationProfileHandle base);
    void removeConversationProfile(ConversationProfileHandle profile);
    /// These give null when there is none.
    std::shared_ptr<ConversationProfile> getConversationProfile(ConversationProfileHandle) const;
    std::shared_ptr<ConversationProfile> getDefaultOutgoingConversationProfile() const;
    /// Requests to this address are for this profile, whatever their To says.
    void setIncomingConversationProfile(const resip::Uri& address,
                                        ConversationProfileHandle profile) {
        mIncomingProfileByUri[address] = profile;
    }
    std::shared_ptr<ConversationProfile> getIncomingConversationProfile(
        const resip::SipMessage& request) const;

    /// What the account's AppDialogSetFactory gives out for a first request, once nobody else wants
    /// it: a call for an INVITE.
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(const resip::SipMessage& request);

    // ---- Conversations

    /// 0: the default profile.
    virtual ConversationHandle createConversation(ConversationProfileHandle profile = 0);
    /// Ends every call that is in no other conversation.
    virtual void destroyConversation(ConversationHandle conversation);
    /// All of `source` move to `destination`.
    virtual void joinConversation(ConversationHandle source, ConversationHandle destination);
    virtual void addParticipant(ConversationHandle conversation, ParticipantHandle participant);
    virtual void removeParticipant(ConversationHandle conversation, ParticipantHandle participant);
    /// Without a moment in which it is in neither.
    virtual void moveParticipant(ParticipantHandle participant, ConversationHandle source,
                                 ConversationHandle destination);

    // ---- Participants

    /// Calls `target`. `participant` comes from `getNewParticipantHandle`, so that the caller knows
    /// it before the first event. What cannot begin ends with `onParticipantTerminated` and
    /// `onParticipantDestroyed`.
    virtual void createRemoteParticipant(ParticipantHandle participant,
                                         ConversationHandle conversation,
                                         const resip::NameAddr& target,
                                         const CallMediaSettings& settings,
                                         const OutgoingCallOptions& options = {});
    /// The sound device. It belongs to no conversation at first.
    virtual ParticipantHandle createLocalParticipant();
    /// Plays "tone:5;duration=300" or "file:ring.wav;repeat" to the calls of the conversation.
    virtual ParticipantHandle createMediaResourceParticipant(ConversationHandle conversation,
                                                             const resip::Uri& media);
    /// Keeps a sound in memory, under a name. Any thread.
    virtual void addBufferToMediaResourceCache(const resip::Data& name, const resip::Data& buffer,
                                               int type) {
        mMediaResourceCache.addToCache(name, buffer, type);
    }
    /// Ends the call, with `reason` as the text of its Reason header.
    virtual void destroyParticipant(ParticipantHandle participant, const resip::Data& reason = {});

    // ---- Calls

    /// 180; with early media, the answer comes with it.
    virtual void alertParticipant(ParticipantHandle participant, bool earlyMedia = false);
    /// Takes the call, the peer's new media, or the call that a transfer asks for.
    virtual void answerParticipant(ParticipantHandle participant,
                                   const CallMediaSettings& settings);
    /// Before `answerParticipant`, for the call that a transfer asks for: whether that hides us.
    void setAnonymous(ParticipantHandle participant, bool isAnonymous);
    virtual void rejectParticipant(ParticipantHandle participant, unsigned statusCode);
    /// The peer of a call that stands waits for the decision about its new media: see
    /// `onParticipantMediaChangeRequested`.
    bool isMediaChangeRequested(ParticipantHandle participant) const;
    /// Sends the peer to somebody else: 302 before an answer, REFER after it.
    virtual void redirectParticipant(ParticipantHandle participant,
                                     const resip::NameAddr& destination,
                                     const resip::Data& reason = {});
    /// Connects the peers of two calls. The second may be another account's.
    virtual void redirectToParticipant(ParticipantHandle participant, ParticipantHandle destination,
                                       ConversationManager* destinationManager = nullptr);

    /// Wants other media from now on. Without `sendOffer` the peer hears of it with the next offer
    /// that something else causes.
    virtual void updateMedia(ParticipantHandle participant, const CallMediaSettings& settings,
                             bool sendOffer);
    /// Offers once more what the peer has refused, if it is still wanted. Each change of a hold
    /// does the same.
    void askAgain(ParticipantHandle participant);
    /// The network has changed: new ports, and a new offer with them.
    virtual void updateMediaConnection(ParticipantHandle participant);
    /// The address that the call's media use from the next `updateMediaConnection` on, and what
    /// its descriptions name in its place: see ConversationProfile::sessionAddress.
    virtual void updateLocalInterfaceOverride(ParticipantHandle participant,
                                              const resip::Data& address,
                                              const resip::Data& sessionAddress);

    /// See `onLocalSdpOffer`, `onLocalSdpAnswer`.
    virtual void provideAppSpecifiedOffer(ParticipantHandle participant,
                                          const resip::SdpContents& offer);
    virtual void provideAppSpecifiedAnswer(ParticipantHandle participant,
                                           const resip::SdpContents& answer);

    /// Null when the call has no such medium.
    std::shared_ptr<RtpStream> getRtpStream(ParticipantHandle participant, MediaType type) const;
    /// Invalid before there is a dialog, and after its end.
    resip::InviteSessionHandle getInviteSession(ParticipantHandle participant) const;

    /// Ends everything.
    virtual void shutdown();

    // ---- The dialog layer's events. Who overrides one calls this one too.

    void onNewSession(resip::ClientInviteSessionHandle, OfferAnswerType,
                      const SipMessage&) override;
    void onNewSession(resip::ServerInviteSessionHandle, OfferAnswerType,
                      const SipMessage&) override;
    void onFailure(resip::ClientInviteSessionHandle, const SipMessage&) override;
    void onEarlyMedia(resip::ClientInviteSessionHandle, const SipMessage&,
                      const resip::SdpContents&) override;
    void onProvisional(resip::ClientInviteSessionHandle, const SipMessage&) override;
    void onConnected(resip::ClientInviteSessionHandle, const SipMessage&) override;
    void onConnected(resip::InviteSessionHandle, const SipMessage&) override;
    void onStaleCallTimeout(resip::ClientInviteSessionHandle) override;
    void onTerminated(resip::InviteSessionHandle, TerminatedReason, const SipMessage*) override;
    void onForkDestroyed(resip::ClientInviteSessionHandle) override;
    void onRedirected(resip::ClientInviteSessionHandle, const SipMessage&) override;
    void onAnswer(resip::InviteSessionHandle, const SipMessage&,
                  const resip::SdpContents&) override;
    void onOffer(resip::InviteSessionHandle, const SipMessage&, const resip::SdpContents&) override;
    void onOfferRepeated(resip::InviteSessionHandle, const SipMessage&,
                         const resip::SdpContents&) override;
    void onRefreshed(resip::InviteSessionHandle, const SipMessage&) override;
    void onRemoteSdpChanged(resip::InviteSessionHandle, const SipMessage&,
                            const resip::SdpContents&) override;
    void onOfferRequired(resip::InviteSessionHandle, const SipMessage&) override;
    void onOfferWithdrawn(resip::InviteSessionHandle) override;
    void onOfferRejected(resip::InviteSessionHandle, const SipMessage*) override;
    void onInfo(resip::InviteSessionHandle, const SipMessage&) override;
    void onInfoFailure(resip::InviteSessionHandle, const SipMessage&) override;
    void onMessage(resip::InviteSessionHandle, const SipMessage&) override;
    void onRefer(resip::InviteSessionHandle, resip::ServerSubscriptionHandle,
                 const SipMessage&) override;
    void onReferNoSub(resip::InviteSessionHandle, const SipMessage&) override;
    void onReferRejected(resip::InviteSessionHandle, const SipMessage&) override;
    void onReferAccepted(resip::InviteSessionHandle, resip::ClientSubscriptionHandle,
                         const SipMessage&) override;

    void onTrying(resip::AppDialogSetHandle, const SipMessage&) override;
    void onNonDialogCreatingProvisional(resip::AppDialogSetHandle, const SipMessage&) override;
    /// From whoever follows redirects for the account.
    void onRedirectReceived(resip::AppDialogSetHandle, const SipMessage& response);
    void onTryingNextTarget(resip::AppDialogSetHandle, const resip::NameAddr& target);

    bool onSuccess(resip::ClientOutOfDialogReqHandle, const SipMessage&) override;
    bool onFailure(resip::ClientOutOfDialogReqHandle, const SipMessage&) override;
    bool onReceivedRequest(resip::ServerOutOfDialogReqHandle, const SipMessage&) override;

    void onNewSubscription(resip::ClientSubscriptionHandle, const SipMessage&) override;
    void onUpdateActive(resip::ClientSubscriptionHandle, const SipMessage&, bool) override;
    void onUpdatePending(resip::ClientSubscriptionHandle, const SipMessage&, bool) override;
    void onUpdateExtension(resip::ClientSubscriptionHandle, const SipMessage&, bool) override;
    int onRequestRetry(resip::ClientSubscriptionHandle, int, const SipMessage&) override;
    void onTerminated(resip::ClientSubscriptionHandle, const SipMessage*) override;

    void onNewSubscription(resip::ServerSubscriptionHandle, const SipMessage&) override;
    void onNewSubscriptionFromRefer(resip::ServerSubscriptionHandle, const SipMessage&) override;
    void onRefresh(resip::ServerSubscriptionHandle, const SipMessage&) override;
    void onNotifyRejected(resip::ServerSubscriptionHandle, const SipMessage&) override;
    void onError(resip::ServerSubscriptionHandle, const SipMessage&) override;
    void onExpired(resip::ServerSubscriptionHandle, SipMessage& notify) override;
    void onExpiredByClient(resip::ServerSubscriptionHandle, const SipMessage&,
                           SipMessage& notify) override;
    void onTerminated(resip::ServerSubscriptionHandle) override;

    // ---- For conversations, participants and dialog sets

    UserAgent& userAgent() const noexcept { return mUserAgent; }
    resip::DialogUsageManager& dum() const noexcept { return mDum; }
    CallMediaFactory& media() const noexcept { return *mMedia; }
    BridgeMixer& bridgeMixer() noexcept { return mBridgeMixer; }
    /// These give null when there is none, the last also for a participant that is no call.
    Conversation* getConversation(ConversationHandle conversation) const;
    Participant* getParticipant(ParticipantHandle participant) const;
    RemoteParticipant* getRemoteParticipant(ParticipantHandle participant) const;

    /// Works from the dialog layer's queue, unless the manager has gone by then.
    void post(std::function<void()> work, std::uint32_t delayMs = 0);

    /// A conversation with the same members, but for those that stay behind, and one more.
    ConversationHandle relateConversation(const Conversation& original, Participant& participant,
                                          const std::function<bool(const Participant&)>& comes);
    // These have ended. They live until this turn is over.
    void release(Conversation& conversation);
    void release(Participant& player);
    void release(RemoteParticipantDialogSet& unsent);

    /// The call leaves the list of those without an INVITE. Null when it is not there.
    std::unique_ptr<RemoteParticipantDialogSet> takeUnsent(const RemoteParticipantDialogSet& call);

    void addCall(RemoteParticipantDialogSet& call) { mCalls.insert(&call); }
    void removeCall(RemoteParticipantDialogSet& call) { mCalls.erase(&call); }

private:
    friend class Participant;  // files itself

    void answerOptions(resip::ServerOutOfDialogReq& request, const SipMessage& message);
    void onReferNotify(const char* name, resip::ClientSubscriptionHandle progress,
                       const SipMessage& notify);
    RemoteParticipant* findTarget(const SipMessage& refer) const;
    /// The peer of a call, or its server, wants us to call somebody else; without `leg` a stranger.
    /// `progress` invalid: and not to hear of it.
    void onReferral(RemoteParticipant* leg, resip::ServerSubscriptionHandle progress,
                    const SipMessage& refer, const std::function<void(int status)>& answer);
    /// A leg that waits for the application's decision.
    RemoteParticipant& takeReferral(const SipMessage& refer,
                                    resip::ServerSubscriptionHandle progress);
    /// Moves the call at once.
    void followReferral(RemoteParticipant& leg, const SipMessage& refer);
    void bury(std::shared_ptr<void> ended);
    void buryAll();

    UserAgent& mUserAgent;
    resip::DialogUsageManager& mDum;
    std::unique_ptr<CallMediaFactory> mMedia;
    BridgeMixer mBridgeMixer;
    MediaResourceCache mMediaResourceCache;
    const std::shared_ptr<bool> mIsAlive = std::make_shared<bool>(true);

    std::map<ConversationProfileHandle, std::shared_ptr<ConversationProfile>> mProfiles;
    ConversationProfileHandle mDefaultOutgoingProfile = 0;
    std::map<resip::Uri, ConversationProfileHandle> mIncomingProfileByUri;

    std::set<RemoteParticipantDialogSet*> mCalls;
    std::vector<std::unique_ptr<RemoteParticipantDialogSet>> mUnsent;  ///< without an INVITE yet
    std::map<ConversationHandle, std::unique_ptr<Conversation>> mConversations;
    std::map<ParticipantHandle, Participant*> mParticipants;             ///< all kinds
    std::map<ParticipantHandle, std::unique_ptr<Participant>> mPlayers;  ///< all but calls
    std::vector<std::shared_ptr<void>> mEnded;                           ///< until the turn is over
};

}  // namespace recon
