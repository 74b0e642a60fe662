#pragma once

#include "TransactionState.h"

namespace resip {

/// A request of a peer: absorbs its copies and sends the user's responses, as often as the network
/// needs them. What is kept of the request is where its responses go.
class ServerTransaction : public TransactionState {
public:
    /// Once, when the controller has taken it in.
    virtual void start() = 0;
    /// A copy of the request, or, for an INVITE, an ACK with its branch.
    virtual void onRequestAgain(const SipMessage& request) = 0;
    /// The user's response. What is kept of it are the bytes that went out.
    virtual void onResponse(SipMessage& response) = 0;
    void onSendFailed(TransportFailure reason, int detail) final;

    const Data& id() const noexcept { return mId; }
    TransactionUser* user() const noexcept { return mUser; }
    /// About so many bytes of memory.
    std::size_t size() const noexcept {
        return sizeof(*this) + 1000 + mId.size() + mKey.size() + mBytes.size();
    }

    /// Where a response goes: over the connection of its request, else by what the top Via says
    /// (RFC 3261 18.2.2, RFC 3581).
    static Tuple responseTarget(const SipMessage& request);

protected:
    ServerTransaction(TransactionController& controller, const SipMessage& request,
                      TransactionUser* user);

    void send(SipMessage& response);
    void sendAgain();
    /// The copy of a request may come over another connection, when the first one is gone.
    void follow(const SipMessage& copy);
    /// The user repeats its responses itself.
    void forgetSent();
    void startTimer(TransactionTimer timer, std::uint64_t ms);
    /// The user hears that there is nothing left to answer.
    void endUnanswered();
    bool isReliable() const noexcept { return mTarget.getType() != TransportType::UDP; }
    bool hasSent() const noexcept { return !mBytes.empty(); }

private:
    TransactionUser* const mUser;
    const Data mId;
    Tuple mTarget;
    std::unique_ptr<Tuple> mTargetWithoutFlow;  ///< for when the connection is gone
    std::string mBytes;
};

/// RFC 3261 figure 7, with the Accepted state of RFC 6026.
class InviteServerTransaction final : public ServerTransaction {
public:
    InviteServerTransaction(TransactionController& controller, const SipMessage& request,
                            TransactionUser* user);
    void start() override;
    void onRequestAgain(const SipMessage& request) override;
    void onResponse(SipMessage& response) override;
    void onTimer(TransactionTimer timer) override;

private:
    enum class State { Proceeding, Completed, Confirmed, Accepted, Terminated };
    void answer(SipMessage& response);
    void enter(State next);

    State mState = State::Proceeding;
    std::uint64_t mRetransmitMs = 0;
    std::unique_ptr<SipMessage> mRequest;  ///< to send 100 when the user takes its time
};

/// RFC 3261 figure 8. No provisional response of its own and no 408: RFC 4320.
class NonInviteServerTransaction final : public ServerTransaction {
public:
    NonInviteServerTransaction(TransactionController& controller, const SipMessage& request,
                               TransactionUser* user);
    void start() override;
    void onRequestAgain(const SipMessage& request) override;
    void onResponse(SipMessage& response) override;
    void onTimer(TransactionTimer timer) override;

private:
    enum class State { Trying, Proceeding, Completed, Terminated };
    void enter(State next);

    State mState = State::Trying;
};

}  // namespace resip
