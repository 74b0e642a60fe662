#pragma once

#include <functional>
#include <memory>

#include "ConversationEvents.h"
#include "MediaNegotiation.h"
#include "OutgoingTransfer.h"
#include "Participant.h"
#include "sip/dialog/AppDialogSet.h"

namespace recon {

class RemoteParticipantDialogSet;
struct OfferedMedia;

/// One call leg: the party at the other end of one dialog.
///
/// Its set owns it until its place has answered, then the dialog layer does.
class RemoteParticipant final : public Participant, public resip::AppDialog {
public:
    using SipMessage = resip::SipMessage;
    using TerminatedReason = resip::InviteSessionHandler::TerminatedReason;

    enum class Life {
        Waiting,  ///< somebody wants us to make this call, and nobody has decided
        Connecting,
        Connected,
        Ending,  ///< we have hung up, and the last word is missing
        Ended,
    };

    RemoteParticipant(ConversationManager& manager, RemoteParticipantDialogSet& set,
                      ParticipantHandle handle);
    ~RemoteParticipant() override;

    Life life() const noexcept { return mLife; }
    RemoteParticipantDialogSet& set() const noexcept { return mSet; }
    ConversationManager& manager() const noexcept { return mManager; }
    MediaNegotiation& media() noexcept { return mMedia; }
    OutgoingTransfer& transfer() noexcept { return mTransfer; }
    /// Nobody in its conversations is there to talk, so the peer hears nothing of us but music.
    bool isHeld() const noexcept { return mIsHeld; }
    /// Where the peer's signalling comes from, if that shows.
    const std::optional<resip::GenericIPAddress>& host() const noexcept { return mHost; }
    /// The incoming call, as long as we have not taken or refused it.
    resip::ServerInviteSession* unanswered() const;

    // ---- What the application wants

    void alert(bool earlyMedia);
    void accept(const CallMediaSettings& settings);
    void reject(unsigned code);
    void updateMedia(const CallMediaSettings& settings, bool sendOffer);
    void askAgain();
    void updateMediaConnection();
    void destroy(const resip::Data& reason) override;

    // ---- What becomes of it

    /// Does `work` later, unless this leg has gone by then.
    void post(std::function<void()> work, std::uint32_t delayMs = 0);
    /// Does what had to wait until the leg is free, as soon as this turn is over.
    void settleSoon(std::uint32_t pauseMs = 0);
    /// The same once the peer has the ACK that leaves now. An offer may overtake it at a proxy;
    /// some web pages then take neither, and end the call half a minute later.
    void settleAfterAck() { settleSoon(100); }
    /// Tells the application that the call is over, once.
    void terminate(unsigned code, TerminatedReason reason, const SipMessage* message);
    /// Another place has answered.
    void markStale();
    void leave() { leaveConversations(); }
    /// The application's call goes on over there.
    void moveTo(RemoteParticipant& successor) { replaceWith(successor); }
    /// It gets its call back when nobody takes this one, and else ends with it.
    void setPredecessor(const RemoteParticipant& leg) { mPredecessor = leg.AppDialog::getHandle(); }
    void waitForDecision() { enter(Life::Waiting); }
    /// A call that this leg's peer wants us to make. He may have a lot of them open, not any
    /// number.
    void addReferral(const RemoteParticipant& call);
    bool hasManyReferrals() const;
    /// Writes down what it does now.
    void logState() const;

    // ---- The dialog layer's events

    void onNewSession(const SipMessage& response);
    void onProvisional(const SipMessage& response);
    void onEarlyMedia(const SipMessage& response, const resip::SdpContents& sdp);
    void onAccepted(const SipMessage& response);
    void onAcknowledged(const SipMessage& ack);
    void onTerminated(TerminatedReason reason, const SipMessage* message);
    void onForkDestroyed();
    void onAnswer(const SipMessage& message, const resip::SdpContents& answer);
    void onOffer(const SipMessage& message, const resip::SdpContents& offer);
    void onOfferRequired(const SipMessage& message);

    // ---- Participant

    void onJoined(Conversation& conversation) override;
    void onLeft(Conversation& conversation) override;
    void onHoldChanged() override;

private:
    void locate(const SipMessage& message);
    void enter(Life next);
    const char* stateName() const;
    /// The application wants something that makes no sense now.
    void logInvalidState(const char* wish) const;
    void connect(const SipMessage& message);
    void settle();
    /// The first word on an incoming call. `offered` null: there was no offer.
    void announce(const SipMessage& invite, const OfferedMedia* offered);
    /// True when the caller wants a kind of answer that he must not ask for, or no call.
    bool refuseAnswerMode(const SipMessage& invite, bool& autoAnswer);

    RemoteParticipantDialogSet& mSet;
    Life mLife = Life::Connecting;
    bool mIsHeld = false;
    std::optional<resip::GenericIPAddress> mHost;
    bool mWillSettle = false;
    MediaNegotiation mMedia;
    OutgoingTransfer mTransfer;
    resip::AppDialogHandle mPredecessor;
    std::vector<resip::AppDialogHandle> mReferrals;
};

}  // namespace recon
