#pragma once

#include <functional>
#include <optional>

#include "CallRequests.h"
#include "CallTransfer.h"
#include "OfferAnswer.h"
#include "SessionTimer.h"
#include "UsageOf.h"
#include "sip/message/SdpContents.h"

namespace resip {

/// What both ends of a call have in common, once there is a dialog: offers and answers, requests
/// inside the call, its end. Made for ClientInviteSession and ServerInviteSession.
template <typename Interface>
class InviteSessionUsage : public UsageOf<Interface>, public Call {
public:
    using TerminatedReason = InviteSessionHandler::TerminatedReason;
    using OfferAnswerType = InviteSession::OfferAnswerType;

    AppDialogHandle getAppDialog() const override { return mDialog.app().getHandle(); }

    // ---- InviteSession
    void provideOffer(const SdpContents& offer) override;
    void provideAnswer(const SdpContents& answer) override;
    void reject(int code, const Warning* warning) override;
    void reject415(const std::vector<Mime>& accepted) override;
    void end() override { end(Data()); }
    void end(const Data& reason) override;
    void refer(const NameAddr& referTo, bool referSub) override;
    void refer(const NameAddr& referTo, InviteSessionHandle toReplace) override;
    void acceptReferNoSub(int code) override { mTransfer.answer(code); }
    void info(const Contents& body) override { sendInside(INFO, body); }
    void message(const Contents& body) override { sendInside(MESSAGE, body); }
    void acceptNIT(int code) override { mRequests.answer(code); }
    void rejectNIT(int code) override { mRequests.answer(code); }
    const SdpContents& localSdp() const override { return orEmpty(mOffers.local()); }
    const SdpContents& remoteSdp() const override { return orEmpty(mOffers.remote()); }
    const NameAddr& peerAddress() const override { return mDialog.remoteNameAddr(); }
    const Uri& remoteTarget() const override { return mDialog.remoteTarget(); }
    bool isConnected() const override { return mLife == Life::Connected; }
    bool isEarly() const override { return false; }
    bool isAccepted() const override { return mLife >= Life::Accepted; }
    bool isTerminated() const override { return mLife == Life::Terminated; }
    void send(std::shared_ptr<SipMessage> message) override;

    // ---- Call
    InviteSessionHandle session() override {
        return InviteSessionHandle(static_cast<InviteSession&>(*this));
    }
    Dialog& dialog() const override { return mDialog; }
    void transmit(const std::shared_ptr<SipMessage>& message) override;
    void tell(const Event& event) override;
    void endReplaced(const SipMessage& invite) override;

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
    /// Early until a 2xx; Accepted while the peer's ACK is missing.
    enum class Life { Early, Accepted, Connected, Terminated };
    using Sdp = OfferAnswer::Sdp;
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

    InviteSessionUsage(DialogSet& set, Dialog& dialog);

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
    /// Refuses a call that is not answered yet.
    virtual void refuseCall(const std::function<void(SipMessage&)>& edit, int code) = 0;

    void takeOffer(const SipMessage& message, const SdpContents& offer);
    void takeAnswer(const SipMessage& message, const SdpContents& answer);
    /// Sends a 2xx to an INVITE again and again until its ACK comes.
    void sendAccept(const std::shared_ptr<SipMessage>& response);
    /// The ACK for a 2xx to an INVITE of ours, the PRACK for a reliable provisional response; `sdp`
    /// null: none.
    void acknowledge(const SipMessage& response, const SdpContents* sdp);
    void answerWithSdp(const SipMessage& request, int code, const SdpContents* sdp);
    void learnFrom(const SipMessage& message);
    void startSessionTimer(const SipMessage& message, bool weAsked);

    Dialog& mDialog;
    Life mLife = Life::Early;
    OfferAnswer mOffers;
    SessionTimer mSessionTimer;
    bool mPeerTakesUpdate = false;
    /// Offer and answer have both gone out reliably before the call was answered.
    bool mAgreedEarly = false;
    bool mMadeTheCall = false;

private:
    void onReinvite(const SipMessage& request);
    void onUpdate(const SipMessage& request);
    void onAck(const SipMessage& request);
    void onBye(const SipMessage& request);
    void onOfferResponse(const SipMessage& response);
    void onOfferAccepted(const SipMessage& response, bool isRefresh);
    void onOfferRefused(const SipMessage& response, bool isRefresh);
    void onResponseAfterEnd(const SipMessage& response);
    void refuseOffer(const std::function<void(SipMessage&)>& edit, int code);
    static const SdpContents& orEmpty(const Sdp& sdp);
    void sendOffer(Sdp offer);
    void sendInside(MethodTypes method, const Contents& body);
    void refreshSession();
    void repeatAccept();

    std::shared_ptr<SipMessage> mOfferRequest;  ///< our re-INVITE or UPDATE under way
    std::shared_ptr<SipMessage> mAck;           ///< for the latest 2xx, which may come again
    std::shared_ptr<SipMessage> mAccept;        ///< our 2xx that waits for its ACK
    std::uint64_t mAcceptEveryMs = 0;
    std::uint64_t mAcceptUntil = 0;  ///< then the ACK is lost for good
    Sdp mOfferAgain;                 ///< after the wait that ends a glare
    bool mGlareRetried = false;
    bool mIsRefresh = false;  ///< mOfferRequest only keeps the session alive
    bool mByeIsOpen = false;
    bool mReported = false;  ///< the application has heard the last word
    TerminatedReason mEndedBy = TerminatedReason::LocalBye;
    std::unique_ptr<SipMessage> mEndMessage;
    std::optional<Data> mEndOnceAcknowledged;  ///< with this reason
    CallRequests mRequests;
    CallTransfer mTransfer;
};

}  // namespace resip
