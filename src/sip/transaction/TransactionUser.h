#pragma once

#include <memory>

#include "base/Data.h"
#include "base/Fifo.h"
#include "base/Tuple.h"
#include "sip/message/Message.h"

namespace resip {

class SipMessage;

/// Whoever sends requests through a stack and answers those that arrive: the dialog layer, a test.
///
/// The stack posts into `fifo` responses, requests that `isForMe`, DnsResultDataMessage and the two
/// notes below; a user deletes what it does not know. Register it with the stack while it lives:
/// messages for one that has gone are deleted.
class TransactionUser {
public:
    virtual ~TransactionUser() = default;

    /// Any thread.
    void post(std::unique_ptr<Message> message) {
        mFifo.add(message.release());
        onPosted();
    }
    /// Something was posted and not taken yet. Any thread.
    bool hasMessages() const { return !mFifo.empty(); }
    virtual const Data& name() const = 0;

    /// Whether a request that belongs to no transaction is for this user.
    virtual bool isForMe(const SipMessage&) const { return true; }
    /// Whether it hears of the end of its transactions and of its connections.
    virtual bool wantsTerminations() const { return false; }
    /// The stack is being destroyed. Nothing can be sent any more.
    virtual void onStackGone() {}

protected:
    /// Something was posted; wakes the loop that reads the queue.
    virtual void onPosted() {}

    Fifo<Message> mFifo;
};

/// Nobody waits for an answer to this request any more.
class TransactionTerminated final : public TransactionMessage {
public:
    TransactionTerminated(Data transactionId, bool isClient)
        : mTransactionId(std::move(transactionId)), mIsClient(isClient) {}
    const Data& getTransactionId() const override { return mTransactionId; }
    bool isClientTransaction() const override { return mIsClient; }
    std::unique_ptr<Message> clone() const override {
        return std::make_unique<TransactionTerminated>(*this);
    }
    std::ostream& encode(std::ostream& out) const override { return encodeBrief(out); }
    std::ostream& encodeBrief(std::ostream& out) const override;

private:
    Data mTransactionId;
    bool mIsClient;
};

/// News of a flow, for those who want terminations.
class FlowMessage : public Message {
public:
    explicit FlowMessage(const Tuple& flow) : mFlow(flow) {}
    const Tuple& flow() const noexcept { return mFlow; }
    std::ostream& encode(std::ostream& out) const override { return encodeBrief(out); }
    std::ostream& encodeBrief(std::ostream& out) const override;

private:
    Tuple mFlow;
};

/// The peer, or the network, has closed a connection.
class ConnectionTerminated final : public FlowMessage {
public:
    using FlowMessage::FlowMessage;
    std::unique_ptr<Message> clone() const override {
        return std::make_unique<ConnectionTerminated>(*this);
    }
};

/// The other end of a flow has answered a keep-alive.
class KeepAlivePong final : public FlowMessage {
public:
    using FlowMessage::FlowMessage;
    std::unique_ptr<Message> clone() const override {
        return std::make_unique<KeepAlivePong>(*this);
    }
};

}  // namespace resip
