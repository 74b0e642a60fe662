#pragma once

#include "Handles.h"
#include "sip/message/DialogId.h"
#include "sip/message/SipMessage.h"

namespace resip {

class InviteSessionUsage;

/// REFER inside a call (RFC 3515): asks the peer to call somebody else, and hears the same from it.
/// What becomes of it is told by a subscription, which outlives the call.
class CallTransfer {
public:
    explicit CallTransfer(InviteSessionUsage& call) : mCall(call) {}

    void refer(const NameAddr& target, bool wantsReports);
    /// Somebody who takes the place of the other end of `toReplace`.
    void refer(const NameAddr& target, const DialogId& toReplace);
    void onResponse(const SipMessage& response);
    void onRequestRepeated(const std::shared_ptr<SipMessage>& request);

    void onRequest(const SipMessage& request);
    /// Answers the peer's open REFER that wants no reports. Throws when there is none.
    void answer(int code);
    void onAnswerTooLate(const Data& transactionId);

private:
    InviteSessionUsage& mCall;
    std::shared_ptr<SipMessage> mOurs;  ///< under way
    ClientSubscriptionHandle mReports;  ///< on ours
    std::unique_ptr<SipMessage> mTheirs;
};

}  // namespace resip
