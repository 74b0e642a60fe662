#pragma once

#include <map>
#include <memory>

#include "CallLevels.h"
#include "ReconUserAgent.h"
#include "SipCall.h"
#include "account/SipAccountAwareFeature.h"
#include "conversation/CallMediaFactory.h"
#include "conversation/ConversationManager.h"

namespace Orvane {
namespace SipConversation {

class SipAVConversationManagerImpl;

/// The calls of an enabled account: a conversation manager that tells each SipCall what happens to
/// its legs. On the phone's worker.
class ReconConversationManagerImpl final : public recon::ConversationManager {
public:
    ReconConversationManagerImpl(SipAVConversationManagerImpl& owner, ReconUserAgent& userAgent,
                                 std::shared_ptr<webrtc_recon::MediaStackImpl> media);
    ~ReconConversationManagerImpl() override;

    SipAVConversationManagerImpl& owner() const noexcept { return mOwner; }
    const std::shared_ptr<webrtc_recon::MediaStackImpl>& mediaStack() const { return mMediaStack; }
    CallLevels& levels() noexcept { return mLevels; }

    // ---- Calls

    std::shared_ptr<SipCall> addCall(SipConversationHandle handle,
                                     SipCall::State state = SipCall::State::Created);
    /// Null when there is none.
    std::shared_ptr<SipCall> find(SipConversationHandle call) const;
    /// The same for one that has retired.
    std::shared_ptr<SipCall> findRetired(SipConversationHandle call) const;
    /// By handle. They may end meanwhile.
    std::vector<std::shared_ptr<SipCall>> calls() const;
    /// The account goes: every call ends now, and nobody can be called any more.
    void endCalls();

    // ---- For the calls

    /// From now on the call hears of this participant; null: nobody does.
    void file(recon::ParticipantHandle participant, SipCall* call);
    /// The call is over, but the application has not been told yet.
    void retire(const SipCall& call) { mRetired.insert(mCalls.extract(call.handle())); }
    /// The call has ended.
    void remove(const SipCall& call) {
        mCalls.erase(call.handle());
        mRetired.erase(call.handle());
    }
    /// With what the profile says now. `withDevice`: the user takes part; otherwise it is on hold.
    recon::ConversationHandle openConversation(bool withDevice);
    void setOnHold(recon::ConversationHandle conversation, bool on);
    /// How long the peer took to answer the first message.
    unsigned responseTimeMs(recon::ParticipantHandle participant) const;

    /// The settings or the way to the server have changed: later calls follow.
    void updateProfile();
    /// The account has registered. Calls move with it.
    void onRegistered(const SipAccount::SipRegistrationSuccessEvent& event);
    /// See NetworkChangeHandoverMode_Starcode.
    void handOver(SipCall& call, SipConversationHandle successor);
    /// The peer hears with our next message where we are now.
    void renewContact(recon::ParticipantHandle participant);
    /// Tells the peer the new contact, and where media go now.
    void moveLeg(recon::ParticipantHandle participant);
    /// The call uses this phone's present address until it moves.
    void keepAddress(recon::ParticipantHandle participant);
    /// The same, with the present way to the peer. False if that changes nothing.
    bool correctAddress(recon::ParticipantHandle participant);
    /// Whoever is called answers to an address or a connection that this phone no longer has.
    bool isOutOfReach(recon::ParticipantHandle participant) const;
    /// The call uses IPv4 where there is IPv6 now, or the other way round, and nobody translates.
    bool hasOtherIpVersion(recon::ParticipantHandle participant) const;

    // ---- recon::ConversationEvents

    void onIncomingParticipant(recon::ParticipantHandle participant, const SipMessage& invite,
                               const recon::IncomingCall& call) override;
    void onIncomingTransferRequest(recon::ParticipantHandle participant,
                                   recon::ParticipantHandle replaced, const SipMessage& invite,
                                   const recon::IncomingCall& call) override;
    void onIncomingJoinRequest(recon::ParticipantHandle participant,
                               recon::ParticipantHandle joined, const SipMessage& invite,
                               const recon::IncomingCall& call) override;
    void onRelatedConversation(recon::ConversationHandle conversation,
                               recon::ParticipantHandle participant,
                               recon::ConversationHandle originalConversation,
                               recon::ParticipantHandle originalParticipant) override;
    void onParticipantRedirected(recon::ParticipantHandle, const SipMessage& response) override;
    void onParticipantMovesOn(recon::ParticipantHandle, const resip::NameAddr& target) override;
    void onNewRedirectedSession(recon::ParticipantHandle participant,
                                recon::ParticipantHandle redirected, const SipMessage&) override;
    void onParticipantAlerting(recon::ParticipantHandle, const SipMessage& response) override;
    void onParticipantEarlyMedia(recon::ParticipantHandle, const SipMessage& response) override;
    void onReadyToSendInvite(recon::ParticipantHandle, SipMessage& invite) override;
    void onParticipantConnected(recon::ParticipantHandle, const SipMessage& message) override;
    void onParticipantTerminated(recon::ParticipantHandle, unsigned statusCode, TerminatedReason,
                                 const SipMessage* message) override;
    void onParticipantDestroyed(recon::ParticipantHandle) override;
    void onParticipantInfo(recon::ParticipantHandle, const SipMessage& info) override;
    void onParticipantInfoFailure(recon::ParticipantHandle, const SipMessage&) override;
    void onParticipantRedirectProgress(recon::ParticipantHandle, const SipMessage&) override;
    void onParticipantRedirectSuccess(recon::ParticipantHandle, const SipMessage*) override;
    void onParticipantRedirectFailure(recon::ParticipantHandle, unsigned statusCode,
                                      const resip::Data&, const SipMessage*) override;
    void onRequestOutgoingParticipant(recon::ParticipantHandle participant,
                                      recon::ParticipantHandle asking,
                                      const SipMessage& refer) override;
    void onParticipantMediaStreamCreated(recon::ParticipantHandle,
                                         std::shared_ptr<recon::RtpStream> stream) override;
    void onParticipantRefreshed(recon::ParticipantHandle participant,
                                const SipMessage& request) override;
    void onParticipantMediaChangeRequested(recon::ParticipantHandle,
                                           const recon::CallMediaSettings& offered, bool,
                                           const SipMessage& message) override;
    void onParticipantMediaChanged(recon::ParticipantHandle, const recon::NegotiatedMedium& audio,
                                   const recon::NegotiatedMedium& video,
                                   const SipMessage* message) override;
    void onParticipantRelayLost(recon::ParticipantHandle) override;
    void onParticipantMediaLost(recon::ParticipantHandle) override;
    void onParticipantHeldUnawares(recon::ParticipantHandle) override;
    void onParticipantOutOfReach(recon::ParticipantHandle, recon::MediaType) override;
    void onParticipantUnsuited(recon::ParticipantHandle) override;
    bool onLocalSdpOffer(recon::ParticipantHandle, const recon::CallMediaSettings& local) override;
    bool onLocalSdpAnswer(recon::ParticipantHandle, const resip::SdpContents& offer,
                          const recon::CallMediaSettings& local) override;
    void updateConversationProfile(std::shared_ptr<recon::ConversationProfile>& profile) override;

    // ---- The dialog layer's events, as far as they concern more than the conversation manager

    void onReadyToSend(resip::InviteSessionHandle session, SipMessage& message) override;
    void onReadyToSend(resip::ClientSubscriptionHandle subscription, SipMessage& message) override;
    void onReadyToSend(resip::ServerSubscriptionHandle subscription, SipMessage& message) override;
    void onReferResponse(resip::InviteSessionHandle session, const SipMessage& response) override;
    void onInfoSuccess(resip::InviteSessionHandle session, const SipMessage&) override;
    using ConversationManager::onAnswer;
    using ConversationManager::onOffer;
    using ConversationManager::onTerminated;
    void onAnswer(resip::InviteSessionHandle session, const SipMessage& message,
                  const resip::SdpContents& answer) override;
    void onOffer(resip::InviteSessionHandle session, const SipMessage& message,
                 const resip::SdpContents& offer) override;
    void onTerminated(resip::InviteSessionHandle session, TerminatedReason reason,
                      const SipMessage* message) override;

private:
    using CallPtr = std::shared_ptr<SipCall>;

    /// Null for participants that are no calls, and for calls that have ended.
    CallPtr callOf(recon::ParticipantHandle participant) const;
    /// The same for news that only a call can get: that there is none is logged.
    CallPtr knownCallOf(recon::ParticipantHandle participant) const;
    /// 0 for usages that are no calls.
    template <typename Usage>
    static recon::ParticipantHandle participantOf(const resip::Handle<Usage>& usage);
    template <typename Usage>
    CallPtr callOf(const resip::Handle<Usage>& usage) const;
    /// Reports an incoming call. `kind` says whether it is to replace or to join another one.
    void offer(recon::ParticipantHandle participant, const SipMessage& invite,
               const recon::IncomingCall& call, const NewConversationEvent& kind);
    SipConversationHandle handleOf(recon::ParticipantHandle participant) const;
    void adorn(recon::ParticipantHandle participant, SipMessage& message);
    /// The peer had the same host as our `former` contact: he is behind the same router, or on this
    /// machine, and has moved with us. Neither could tell the other where he is now.
    bool hasMovedAlong(const recon::RemoteParticipant& peer, const resip::NameAddr& former) const;

    SipAVConversationManagerImpl& mOwner;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mMediaStack;
    std::shared_ptr<recon::ConversationProfile> mProfile;
    recon::ParticipantHandle mDevice = 0;  ///< the user: microphone and speaker
    std::map<SipConversationHandle, CallPtr> mCalls, mRetired;
    std::map<recon::ParticipantHandle, SipCall*> mLegs;
    /// Whose messages a leg sends: also the last ones, when its call has ended for the application.
    std::map<recon::ParticipantHandle, SipConversationHandle> mNames;
    CallLevels mLevels{*this};
};

}  // namespace SipConversation
}  // namespace Orvane
