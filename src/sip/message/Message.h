#pragma once

#include <iosfwd>
#include <memory>

#include "base/Data.h"

namespace resip {

/// Whatever travels between the layers of the stack.
class Message {
public:
    virtual ~Message() = default;
    /// A deep copy, or null where a message cannot be copied.
    virtual std::unique_ptr<Message> clone() const = 0;
    virtual std::ostream& encode(std::ostream& out) const = 0;
    /// One line, for the log.
    virtual std::ostream& encodeBrief(std::ostream& out) const = 0;
};

inline std::ostream& operator<<(std::ostream& out, const Message& message) {
    return message.encodeBrief(out);
}

/// A message that belongs to a transaction.
class TransactionMessage : public Message {
public:
    /// Equal on a request and on its responses.
    virtual const Data& getTransactionId() const = 0;
    virtual bool isClientTransaction() const = 0;
};

/// Something that the application, or the stack itself, sends through a queue of the stack.
class ApplicationMessage : public Message {
public:
    const Data& getTransactionId() const {
        static const Data none;
        return none;
    }
};

/// Work for the dialog layer, posted from any thread and run in order on the stack's.
class DumCommand : public ApplicationMessage {
public:
    virtual void executeCommand() = 0;
    std::unique_ptr<Message> clone() const override { return nullptr; }
    std::ostream& encode(std::ostream& out) const override { return encodeBrief(out); }
};

}  // namespace resip
