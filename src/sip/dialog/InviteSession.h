#pragma once

#include <memory>

#include "DialogUsage.h"
#include "sip/message/NameAddr.h"
#include "sip/message/ParserContainer.h"
#include "sip/message/Warning.h"

namespace resip {

class Contents;
class Mime;
class SdpContents;

/// One call, from the first INVITE to its end. Every operation is legal inside `onAnswer` and
/// `onConnected`: the ACK is out by then.
class InviteSession : public DialogUsage {
public:
    enum class OfferAnswerType { None, Offer, Answer };

    /// The offer that `onOfferRequired` asks for, or a new one: a re-INVITE, or an UPDATE while the
    /// call is not answered yet and the peer allows it.
    virtual void provideOffer(const SdpContents& offer) = 0;
    /// An offer that has met one of the peer's waits, and goes out once more. This one will not.
    virtual void forgetWaitingOffer() = 0;
    /// The answer to `onOffer`. For an incoming call it waits for `provisional` or `accept`.
    virtual void provideAnswer(const SdpContents& answer) = 0;
    /// Refuses the call, or, in an answered one, the peer's new offer alone: 300 to 699.
    virtual void reject(int code, const Warning* warning = nullptr) = 0;
    virtual void reject415(const std::vector<Mime>& accepted) = 0;

    /// BYE, CANCEL or a refusal, whichever the state wants. A CANCEL waits for the first
    /// provisional response.
    void end() override = 0;
    /// The same, with a Reason header.
    virtual void end(const Data& reason) = 0;

    virtual void refer(const NameAddr& referTo, bool referSub = true) = 0;
    /// Asks the peer to call the other end of `toReplace` in its place.
    virtual void refer(const NameAddr& referTo, InviteSessionHandle toReplace) = 0;
    /// Answers a REFER without subscription.
    virtual void acceptReferNoSub(int code = 202) = 0;

    /// One such request is open at a time; more wait for it.
    virtual void info(const Contents& body) = 0;
    virtual void message(const Contents& body) = 0;
    /// Answers the peer's open INFO or MESSAGE.
    virtual void acceptNIT(int code = 200) = 0;
    virtual void rejectNIT(int code) = 0;

    virtual const SdpContents& localSdp() const = 0;  ///< without media when there is none
    virtual const SdpContents& remoteSdp() const = 0;
    virtual const NameAddr& peerAddress() const = 0;
    virtual const Uri& remoteTarget() const = 0;
    virtual bool isConnected() const = 0;
    virtual bool isEarly() const = 0;  ///< an outgoing call with a dialog and no answer yet
    virtual bool isAccepted() const = 0;
    virtual bool isTerminated() const = 0;
};

class ClientInviteSession : public InviteSession {};

class ServerInviteSession : public InviteSession {
public:
    /// 101 to 199, also from inside `onNewSession`. `withSdp` sends the answer already provided,
    /// reliably when both sides can.
    virtual void provisional(int code = 180, bool withSdp = true) = 0;
    /// From now on. At first it is what the caller wishes, up to ten minutes, or three minutes.
    virtual void ringAtMost(std::uint64_t ms) = 0;
    /// Needs an answer, or an offer, provided before.
    virtual void accept(int code = 200) = 0;
    /// 300 to 399; `reason` goes into a Reason header.
    virtual void redirect(const ParserContainer<NameAddr>& contacts, int code = 302,
                          const Data& reason = {}) = 0;
};

/// What happens in calls. `H` is the same session as the client's or server's own handle.
class InviteSessionHandler {
public:
    enum TerminatedReason {
        Error = 0,         ///< of the stack or the transport, or the dialog was lost
        Timeout = 1,       ///< no final response, no ACK, or the session timer ran out
        Replaced = 2,      ///< by another call; the message is its INVITE
        LocalBye = 3,      ///< no message
        RemoteBye = 4,     ///< the BYE
        LocalCancel = 5,   ///< no message, or the 487
        RemoteCancel = 6,  ///< the CANCEL
        Rejected = 7,      ///< the peer's final response; without message we refused
        Referred = 8,
        Stale = 9,  ///< reserved
    };
    using OfferAnswerType = InviteSession::OfferAnswerType;

    explicit InviteSessionHandler(bool genericOfferAnswer = false)
        : mGenericOfferAnswer(genericOfferAnswer) {}
    virtual ~InviteSessionHandler() = default;
    bool isGenericOfferAnswer() const { return mGenericOfferAnswer; }

    // Outgoing calls; one session for each place that answers.
    virtual void onNewSession(ClientInviteSessionHandle, OfferAnswerType, const SipMessage&) {}
    // Incoming calls.
    virtual void onNewSession(ServerInviteSessionHandle, OfferAnswerType, const SipMessage&) {}

    virtual void onFailure(ClientInviteSessionHandle, const SipMessage&) {}
    /// SDP that came unreliably: it may change with the answer.
    virtual void onEarlyMedia(ClientInviteSessionHandle, const SipMessage&, const SdpContents&) {}
    virtual void onProvisional(ClientInviteSessionHandle, const SipMessage&) {}
    virtual void onConnected(ClientInviteSessionHandle, const SipMessage&) {}
    virtual void onConnected(InviteSessionHandle, const SipMessage&) {}  ///< incoming calls
    /// It rings and rings. By default the call is ended.
    virtual void onStaleCallTimeout(ClientInviteSessionHandle);
    /// The last word on a call.
    virtual void onTerminated(InviteSessionHandle, TerminatedReason, const SipMessage*) {}
    /// The last word on a place that rang while another answered.
    virtual void onForkDestroyed(ClientInviteSessionHandle) {}
    virtual void onRedirected(ClientInviteSessionHandle, const SipMessage&) {}

    virtual void onAnswer(InviteSessionHandle, const SipMessage&, const SdpContents&) {}
    virtual void onOffer(InviteSessionHandle, const SipMessage&, const SdpContents&) {}
    /// The peer offers once more what has been agreed on, to keep the session alive.
    virtual void onOfferRepeated(InviteSessionHandle, const SipMessage&, const SdpContents&);
    /// After the peer's INVITE or UPDATE that offers nothing new: it keeps the session alive, or
    /// says who is at the other end now.
    virtual void onRefreshed(InviteSessionHandle, const SipMessage&) {}
    virtual void onRemoteSdpChanged(InviteSessionHandle, const SipMessage&, const SdpContents&) {}
    /// The peer has taken back what it offered, or its wish for an offer; or nobody has answered it
    /// in time. What was agreed before stays.
    virtual void onOfferWithdrawn(InviteSessionHandle) {}
    virtual void onOfferRequestRejected(InviteSessionHandle, const SipMessage&) {}
    virtual void onOfferRequired(InviteSessionHandle, const SipMessage&) {}
    /// Null: no answer came, or glare did not resolve.
    virtual void onOfferRejected(InviteSessionHandle, const SipMessage*) {}

    virtual void onInfo(InviteSessionHandle, const SipMessage&) {}
    virtual void onInfoSuccess(InviteSessionHandle, const SipMessage&) {}
    virtual void onInfoFailure(InviteSessionHandle, const SipMessage&) {}
    virtual void onMessage(InviteSessionHandle, const SipMessage&) {}
    virtual void onMessageSuccess(InviteSessionHandle, const SipMessage&) {}
    virtual void onMessageFailure(InviteSessionHandle, const SipMessage&) {}

    virtual void onRefer(InviteSessionHandle, ServerSubscriptionHandle, const SipMessage&) {}
    /// Every response to our REFER, before the two below.
    virtual void onReferResponse(InviteSessionHandle, const SipMessage&) {}
    virtual void onReferNoSub(InviteSessionHandle, const SipMessage&) {}
    virtual void onReferRejected(InviteSessionHandle, const SipMessage&) {}
    virtual void onReferAccepted(InviteSessionHandle, ClientSubscriptionHandle, const SipMessage&) {
    }

    /// Every message of the session, just before it is sent and still changeable.
    virtual void onReadyToSend(InviteSessionHandle, SipMessage&) {}

private:
    const bool mGenericOfferAnswer;
};

}  // namespace resip
