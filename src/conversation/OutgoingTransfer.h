#pragma once

#include <optional>

#include "sip/dialog/Handles.h"
#include "sip/message/NameAddr.h"
#include "sip/message/SipMessage.h"

namespace recon {

class RemoteParticipant;

/// Sends the peer of a call to somebody else, and follows what becomes of it. That has one outcome,
/// unless the peer hangs up before. While he only tries, he can be sent on to the next one.
class OutgoingTransfer {
public:
    struct Target {
        resip::NameAddr address;
        resip::InviteSessionHandle session;  ///< the call that the peer shall take over, if valid
        resip::Data reason;                  ///< of a 302
    };

    explicit OutgoingTransfer(RemoteParticipant& leg) : mLeg(leg) {}

    /// 302 to a call that is not answered yet. Else a REFER, as soon as the leg is free.
    void begin(Target target);
    /// The leg is free. True when a REFER went out.
    bool proceed();
    bool isWaiting() const noexcept { return mWaiting.has_value(); }
    /// The call has ended: nobody waits for the outcome any more.
    void abandon();
    /// The outcome is missing.
    bool isOpen() const noexcept { return mIsOpen; }
    /// The peer has not even said yet whether he will try.
    bool isUnanswered() const noexcept { return mIsUnanswered; }

    // ---- What the peer says

    void onAccepted(const resip::SipMessage& response);
    void onRejected(const resip::SipMessage& response);
    void onNotify(const resip::ClientSubscriptionHandle& reports, const resip::SipMessage& notify);
    /// Null: no NOTIFY came.
    void onSubscriptionEnded(const resip::ClientSubscriptionHandle& reports,
                             const resip::SipMessage* message);

private:
    void answerInvite(resip::ServerInviteSession& call, const Target& target);
    void close();
    void succeed(const resip::SipMessage* message);
    void fail(unsigned code, const resip::Data& reason, const resip::SipMessage* message);
    void reportFailure(unsigned code, const resip::Data& reason, const resip::SipMessage* message);

    RemoteParticipant& mLeg;
    std::optional<Target> mWaiting;            ///< until the leg is free
    resip::ClientSubscriptionHandle mReports;  ///< of the latest REFER
    bool mIsOpen = false;
    bool mIsUnanswered = false;
};

}  // namespace recon
