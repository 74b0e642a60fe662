#pragma once

#include <optional>

#include "DnsResult.h"
#include "FailureResponses.h"
#include "TransactionState.h"

namespace resip {

/// A request of ours: finds where to send it, tries one address after the other when a transport
/// fails, and hands its responses up. The state machines are in the derived classes.
class ClientTransaction : public TransactionState, private DnsResult::Listener {
public:
    /// Asks for the destination, or takes the one that the request was given.
    void start();
    void onResponse(std::unique_ptr<SipMessage> response);
    void onSendFailed(TransportFailure reason, int detail) override;

    /// As the transaction user knows it. Each address gets a branch of its own on the wire.
    const Data& id() const noexcept { return mId; }
    const Tuple& target() const noexcept { return mTarget; }
    /// The flow that the request took last.
    std::uint64_t flowKey() const noexcept { return mFlowKey; }
    bool wasSent() const noexcept { return mSent != nullptr; }
    /// The request as it was sent last, with all its places filled.
    const SipMessage& sentRequest() const { return *mSent; }
    TransactionUser* user() const noexcept { return mUser; }

    /// A CANCEL carries the branch under which its INVITE went out.
    void setWireBranch(const Data& branch) { mWireBranch = branch; }

protected:
    ClientTransaction(TransactionController& controller, std::unique_ptr<SipMessage> request,
                      TransactionUser* user);
    ~ClientTransaction() override;

    /// The request is on its way to a new address.
    virtual void onSent() = 0;
    /// Every response; what it gives up to the user it passes to `respond`.
    virtual void dispatch(std::unique_ptr<SipMessage> response) = 0;
    /// No final response yet and none provisional either: another address may still be tried.
    virtual bool isTrying() const = 0;
    virtual void fail(std::unique_ptr<SipMessage> response) = 0;

    void startTimer(TransactionTimer timer, std::uint64_t ms);
    void sendAgain();
    /// Gives a response to the user, after what it says of the server has been noted.
    void respond(std::unique_ptr<SipMessage> response);
    /// No more responses will come.
    void tellEnd() const;
    // The answers that the stack gives in place of a server.
    std::unique_ptr<SipMessage> makeTimeout(int dnsWarning = 398) const;
    std::unique_ptr<SipMessage> makeFailure() const;
    void noteFailure(TransportFailure reason, int detail);
    bool hasFailed() const noexcept { return mFailure.reason != TransportFailure::None; }

    /// The addresses are known. By default one is tried after the other.
    virtual void useTargets() { tryNext(); }
    const std::deque<Tuple>& untriedTargets() const { return mTargets->untriedTuples(); }
    bool transmitTo(const Tuple& target);
    bool isReliable() const noexcept { return mTarget.getType() != TransportType::UDP; }

    /// It has its answer, and stays for a while to absorb what comes again.
    void forgetRequest();

    std::unique_ptr<SipMessage> mRequest;  ///< null once it is forgotten

private:
    void onDnsResult() override;
    void useDnsResult();
    void tryNext();
    bool send();
    bool sendOverTcp();
    bool isForTcp() const;
    bool transmit();

    TransactionUser* const mUser;
    const Data mId;
    Data mWireBranch;
    int mAttempts = 0;
    std::unique_ptr<DnsResult> mTargets;  ///< null: the request came with its one address
    Tuple mTarget;
    /// A large request went to mTarget over TCP in place of this one.
    std::optional<Tuple> mDatagramTarget;
    bool mIsAtLastResort = false;
    std::uint64_t mFlowKey = 0;
    bool mHasReconnected = false;
    std::unique_ptr<SipMessage> mSent;
    std::string mBytes;
    std::uint64_t mLastSentMicros = 0;
    SendFailure mFailure;  ///< the worst so far
    bool mResolved = false;
};

}  // namespace resip
