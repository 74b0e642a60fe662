#pragma once

#include <memory>

#include "DialogUsage.h"

namespace resip {

/// A request of ours without a dialog: OPTIONS, or any method that has no usage of its own.
class ClientOutOfDialogReq : public DialogUsage {};

/// A peer's. Answered once; a second answer throws.
class ServerOutOfDialogReq : public DialogUsage {
public:
    virtual std::shared_ptr<SipMessage> accept(int code = 200) = 0;
    virtual std::shared_ptr<SipMessage> reject(int code) = 0;
    /// 200 with all that we can do.
    virtual std::shared_ptr<SipMessage> answerOptions() = 0;
};

/// Handlers of one method are asked in order; the first that returns true ends the round.
class OutOfDialogHandler {
public:
    virtual ~OutOfDialogHandler() = default;
    virtual bool onSuccess(ClientOutOfDialogReqHandle, const SipMessage& response) = 0;
    virtual bool onFailure(ClientOutOfDialogReqHandle, const SipMessage& response) = 0;
    virtual bool onReceivedRequest(ServerOutOfDialogReqHandle, const SipMessage& request) = 0;
};

}  // namespace resip
