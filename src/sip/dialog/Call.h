#pragma once

#include <functional>
#include <memory>

#include "InviteSession.h"

namespace resip {

class Dialog;

/// A call, for those inside the dialog layer who need not know which side began it.
class Call {
public:
    using Event = std::function<void(InviteSessionHandler&)>;

    virtual ~Call() = default;
    virtual InviteSessionHandle session() = 0;
    virtual Dialog& dialog() const = 0;
    virtual bool isTerminated() const = 0;
    /// Shows a message to the application and sends it.
    virtual void transmit(const std::shared_ptr<SipMessage>& message) = 0;
    /// Calls the handler of this call, if it has one.
    virtual void tell(const Event& event) = 0;
    /// Another call takes its place (RFC 3891).
    virtual void endReplaced(const SipMessage& invite) = 0;
};

}  // namespace resip
