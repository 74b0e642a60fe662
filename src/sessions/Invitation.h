#pragma once

#include "account/Account.h"
#include "account/ZMInviteHandlerSelector.h"
#include "sip/dialog/InviteSession.h"
#include "sip/message/SdpContents.h"

namespace Orvane::Sessions {

/// An invitation to something that goes over MSRP, from the first INVITE to the last BYE: what
/// chats and file transfers have in common. On the phone's worker.
///
/// Several places may answer one invitation. The first that does is the peer; the others end
/// without a word.
class Invitation : public SipAccount::ZMInviteHandlerSelectorDialogSet {
public:
    enum class State {
        Created,   ///< ours, not sent
        Calling,   ///< the peer has it
        Arriving,  ///< his: nobody knows yet whether it offers anything
        Offered,   ///< his waits for the application's answer
        Accepted,  ///< and has it; his ACK is still to come
        Connected,
        Ended,  ///< the application knows
    };
    using EndReason = resip::InviteSessionHandler::TerminatedReason;

    Invitation(SipAccount::Account& account, resip::DialogUsageManager& dum, unsigned int handle);

    const unsigned int handle;
    resip::NameAddr peer;
    State state() const { return mState; }
    bool isUnderway() const { return mState == State::Accepted || mState == State::Connected; }

    /// The dialog layer owns the object from here on, also when this throws. `service`: whom it is
    /// for at the peer's, when there is a choice.
    void invite(const resip::SdpContents& offer, const resip::NameAddr* service = nullptr);
    /// Nothing happens unless it waits for an answer.
    void ring();
    void accept();
    void reject(int status);
    /// Tells that it is over, once; the destructors of those who derive do so too, for what never
    /// came to a dialog. The dialog layer ends by itself.
    void finish(EndReason reason, const resip::SipMessage* message = nullptr);
    /// The connection broke, or is of no more use. The peer hangs up as well, perhaps a little
    /// later: only when he does not for so long do we.
    void lose(int patienceMs = 2000);
    /// The account was away, or has moved. Nothing comes over connections from an address that has
    /// gone, and nobody says so for a minute.
    void onAccountBack();
    /// Another connection takes its place.
    void recover() { mIsBroken = false; }

protected:
    /// Reads the peer's side. False when there is nothing in it that we can take.
    virtual bool follow(const resip::SdpContents& description) = 0;
    /// Our side of `offer`, with a line for each of its lines.
    virtual resip::SdpContents answerTo(const resip::SdpContents& offer) = 0;
    /// Begins the sessions in which we make the connection, or those in which the peer does.
    virtual void connect(bool isActive) = 0;

    /// Somebody has got our invitation.
    virtual void onReached() {}
    /// The peer offers something, or a change of what there is.
    virtual void onOffered() = 0;
    /// The peer has accepted; later, what we have repeated or changed.
    virtual void onAnswered(bool isFirst) = 0;
    /// `isLost`: because the connection broke.
    virtual void onEnded(EndReason reason, bool isLost, const resip::SipMessage* message) = 0;

    /// Our address for the connections to come: that on the way to the account's server or, without
    /// one, to the peer; or one of the IP version that the peer's offer names.
    std::string localAddress();
    SipAccount::Account& account() const { return mAccount; }

private:
    class Dialogs;

    SipAccount::Account& mAccount;
    State mState = State::Created;
    resip::InviteSessionHandle mSession;         ///< with the place that answered first
    resip::ServerInviteSessionHandle mToAnswer;  ///< the peer's invitation
    resip::SdpContents mOffer;                   ///< the peer's latest
    std::string mLocalAddress;                   ///< "": there are no connections
    bool mIsReached = false;
    bool mIsBroken = false;
    bool mIsLost = false;
};

}  // namespace Orvane::Sessions
