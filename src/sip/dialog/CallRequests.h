#pragma once

#include <deque>

#include "sip/message/Contents.h"
#include "sip/message/SipMessage.h"

namespace resip {

class InviteSessionUsage;

/// INFO and MESSAGE inside a call. Each side has one open at a time; more of ours wait for it.
class CallRequests {
public:
    explicit CallRequests(InviteSessionUsage& call) : mCall(call) {}

    void send(MethodTypes method, const Contents& body);
    void onResponse(const SipMessage& response);

    void onRequest(const SipMessage& request);
    /// Answers the peer's open request. Throws when there is none.
    void answer(int code);
    void onAnswerTooLate(const Data& transactionId);

private:
    struct Request {
        MethodTypes method;
        std::unique_ptr<Contents> body;
    };
    void sendNext();

    InviteSessionUsage& mCall;
    std::deque<Request> mOurs;  ///< the first is under way
    std::unique_ptr<SipMessage> mTheirs;
};

}  // namespace resip
