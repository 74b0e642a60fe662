#pragma once

#include <functional>
#include <optional>

#include "Acceptance.h"
#include "CallRequests.h"
#include "CallTransfer.h"
#include "InviteSession.h"
#include "OfferAnswer.h"
#include "OwnOffer.h"
#include "SessionTimer.h"
#include "Usage.h"

namespace resip {

/// What both ends of a call have in common, once there is a dialog: offers and answers, requests
/// inside the call, its end. SessionFace shows it to applications.
class InviteSessionUsage : public Usage {
public:
    using Event = std::function<void(InviteSessionHandler&)>;
    using TerminatedReason = InviteSessionHandler::TerminatedReason;

    virtual InviteSessionHandle session() = 0;
    Dialog& dialog() const noexcept { return mDialog; }
    /// Shows a message to the application and sends it.
    void transmit(const std::shared_ptr<SipMessage>& message);
    /// Calls the handler of this call, if it has one.
    void tell(const Event& event);
    /// Another call takes its place (RFC 3891).
    void endReplaced(const SipMessage& invite);

    // ---- As in InviteSession
    void provideOffer(const SdpContents& offer);
    void forgetWaitingOffer();
    void provideAnswer(const SdpContents& answer);
    void reject(int code, const Warning* warning);
    void reject415(const std::vector<Mime>& accepted);
    void end(const Data& reason);
    void refer(const NameAddr& referTo, bool referSub);
    void refer(const NameAddr& referTo, InviteSessionHandle toReplace);
    void acceptReferNoSub(int code) { mTransfer.answer(code); }
    void sendInside(MethodTypes method, const Contents& body);
    void answerInside(int code) { mRequests.answer(code); }
    const SdpContents& localSdp() const;
    const SdpContents& remoteSdp() const;
    bool isEarly() const noexcept { return mState == State::Early && mRole == Role::Caller; }
    bool isAccepted() const noexcept { return mState >= State::Accepted; }
    bool isConnected() const noexcept { return mState == State::Connected; }
    bool isTerminated() const noexcept { return mState >= State::Ending; }

    // ---- Usage
    bool claims(const SipMessage& request) const override;
    void onRequest(const SipMessage& request) override;
    void onCancel(const SipMessage& request) override;
    void onResponse(const SipMessage& response) override;
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request) override;
    void onAnswerTooLate(const Data& transactionId) override;
    void onTimer(int timer) override;
    void shutDown() override;

protected:
    enum class Role { Caller, Callee };
    enum class State {
        Early,      ///< until a 2xx
        Accepted,   ///< the peer's ACK is missing
        Connected,  ///<
        Ending,     ///< the application hears the last word next
        Ended,      ///< it has heard it
    };
    enum Timer {
        kRepeatAccept,
        kStaleOffer,
        kCancelUnanswered,
        kGlare,
        kRefresh,
        kExpiry,
        kReportEnd,
        kLastOwn,  ///< derived classes go on from here
    };

    InviteSessionUsage(DialogSet& set, Dialog& dialog, Role role);

    InviteSessionHandler* selectHandler();
    void terminate(TerminatedReason reason, const SipMessage* message);
    /// The same from inside a call of the application, which must not be called back there.
    void terminateSoon(TerminatedReason reason, const SipMessage* message = nullptr);
    /// Tells the application the last word on this session, once, and goes.
    void endWith(const Event& lastWord);
    void sendBye(const Data& reason);
    /// Answers the peer's message that waits for our SDP, if there is one, without any.
    void dropOffering(int code);
    /// Says why, in the words given or those of the dialog set.
    void addReason(SipMessage& message, const Data& reason) const;

    /// Ends a call that is not answered yet.
    virtual void endEarly(const Data& reason) = 0;
    /// The same when somebody else has taken the call's place.
    virtual void endPickedUp() { endEarly(Data()); }
    /// Refuses a call that is not answered yet.
    virtual void refuseCall(const std::function<void(SipMessage&)>& edit, int code) = 0;

    void takeOffer(const SipMessage& message, const SdpContents& offer);
    void takeRepeatedOffer(const SipMessage& request, const SdpContents& offer);
    void takeAnswer(const SipMessage& message, const SdpContents& answer);
    /// Sends a 2xx to an INVITE again and again until its ACK comes.
    void sendAccept(const std::shared_ptr<SipMessage>& response);
    /// The ACK for a 2xx to an INVITE of ours, the PRACK for a reliable provisional response; `sdp`
    /// null: none.
    void acknowledge(const SipMessage& response, const SdpContents* sdp);
    void learnFrom(const SipMessage& message);
    void startSessionTimer(const SipMessage& message, bool weAsked);

    Dialog& mDialog;
    State mState = State::Early;
    OfferAnswer mOffers;
    SessionTimer mSessionTimer;
    /// Offer and answer have both gone out reliably before the call was answered.
    bool mAgreedEarly = false;

private:
    struct LastWord {
        TerminatedReason reason;
        std::unique_ptr<SipMessage> message;  ///< may be null
    };

    void onReinvite(const SipMessage& request);
    void putOff(const SipMessage& request);
    void onUpdate(const SipMessage& request);
    void onAck(const SipMessage& request);
    void onBye(const SipMessage& request);
    void onOfferResponse(const SipMessage& response);
    void onOfferAccepted(const SipMessage& response, OwnOffer::State offer);
    void onOfferRefused(const SipMessage& response, OwnOffer::State offer);
    void onResponseAfterEnd(const SipMessage& response);
    void refuseOffer(const std::function<void(SipMessage&)>& edit, int code);
    void answerWithSdp(const SipMessage& request, int code, const SdpContents* sdp);
    void sendOffer(OwnOffer::State state, OfferAnswer::Sdp offer);
    void offerAgain();
    void refreshSession();
    void repeatAccept();

    const Role mRole;
    bool mPeerTakesUpdate = false;
    OwnOffer mOwnOffer;
    std::shared_ptr<SipMessage> mAck;  ///< for the latest 2xx, which may come again
    Acceptance mAcceptance;
    std::optional<Data> mEndOnceAcknowledged;  ///< with this reason
    std::optional<LastWord> mLastWord;         ///< while it is Ending
    bool mByeIsOpen = false;
    bool mByeIsRepeated = false;
    CallRequests mRequests;
    CallTransfer mTransfer;
};

}  // namespace resip
