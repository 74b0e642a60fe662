#pragma once

#include <memory>

#include "base/Data.h"
#include "base/Tuple.h"

namespace resip {

class SipMessage;

/// Changes a message in the moment it is sent, when its addresses are known. The stack gives every
/// message a clone of its own.
class MessageDecorator {
public:
    virtual ~MessageDecorator() = default;
    virtual void decorateMessage(SipMessage& message, const Tuple& source, const Tuple& destination,
                                 const Data& sigcompId) = 0;
    /// Takes the changes back before the message goes to another address.
    virtual void rollbackMessage(SipMessage& message) = 0;
    virtual std::unique_ptr<MessageDecorator> clone() const = 0;
    /// Whether the CANCELs, and the ACKs for failures, that the stack makes are decorated too.
    virtual bool copyToStackCancels() const = 0;
    virtual bool copyToStackFailureAcks() const = 0;
};

}  // namespace resip
