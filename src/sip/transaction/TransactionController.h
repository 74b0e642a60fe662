#pragma once

#include <deque>
#include <memory>
#include <unordered_map>
#include <vector>

#include "ClientTransaction.h"
#include "ServerTransaction.h"
#include "TimerQueue.h"
#include "TupleMarkManager.h"
#include "sip/transport/TransportSelector.h"

namespace resip {

/// Finds the transaction for every message that comes in from the network or down from a user, and
/// makes new ones. All on the stack's thread.
class TransactionController final : public Transport::Listener, public TransportCapabilities {
public:
    TransactionController(SocketHooks hooks, std::shared_ptr<DnsStub> dns);
    ~TransactionController();

    void process();
    std::uint32_t getTimeTillNextProcessMS() const;

    void addUser(TransactionUser& user);
    void removeUser(TransactionUser& user);
    bool hasUser(const TransactionUser* user) const;

    /// From a user: a request opens a transaction, a response answers one.
    void send(std::unique_ptr<SipMessage> message, TransactionUser* user);
    void respond(SipMessage& response);
    void ignore(const SipMessage& request);

    TransportSelector& selector() noexcept { return mSelector; }
    TupleMarkManager& marks() noexcept { return mMarks; }
    const Data& hostName() const noexcept { return mHostName; }
    int rfc5626Version() const noexcept { return mRfc5626Version; }
    void setRfc5626Version(int version) noexcept { mRfc5626Version = version; }
    void setPreferIpv6(bool prefer) noexcept { mPreferIpv6 = prefer; }

    // ---- For transactions

    std::unique_ptr<DnsResult> makeDnsResult(DnsResult::Listener& listener);
    void startTimer(TransactionState& transaction, TransactionTimer timer, std::uint64_t ms);
    /// The request goes to another server, where it has another branch.
    void renameClient(ClientTransaction& transaction, const Data& branch);
    /// Lets go of a transaction that has ended, and deletes it.
    void sweep(TransactionState& transaction);

    // ---- TransportCapabilities

    bool has(TransportType type, IpVersion version) const override {
        return mSelector.has(type, version);
    }
    bool has(TransportType type) const {
        return has(type, IpVersion::V4) || has(type, IpVersion::V6);
    }
    bool preferIpv6() const override { return mPreferIpv6; }

private:
    /// By the key that each transaction has itself.
    using Transactions = std::unordered_map<std::string_view, std::shared_ptr<TransactionState>>;
    struct TimerEvent {
        std::weak_ptr<TransactionState> transaction;
        TransactionTimer timer;
    };

    // Transport::Listener
    void onMessage(std::unique_ptr<SipMessage> message) override;
    void onSendFailed(const Data& transactionId, TransportFailure reason, int detail) override;
    void onFlowFailed(const Tuple& flow, TransportFailure reason, int detail) override;
    void onConnectionTerminated(const Tuple& flow) override;
    void onPong(const Tuple& flow) override;

    void onRequest(std::unique_ptr<SipMessage> request);
    void onResponse(std::unique_ptr<SipMessage> response);
    void openServer(const Data& key, std::unique_ptr<SipMessage> request);
    void sendRequest(std::unique_ptr<SipMessage> request, TransactionUser* user);
    void keepAnswered(const std::shared_ptr<TransactionState>& transaction, std::size_t bytes);
    void respondStatelessly(const SipMessage& request, int statusCode, std::string_view reason);
    TransactionUser* userFor(const SipMessage& request) const;
    static Data clientKey(std::string_view branch, bool isCancel);
    static Data serverKey(const SipMessage& message);
    template <typename Transaction>
    Transaction& keep(Transactions& transactions, const Data& key,
                      std::unique_ptr<Transaction> transaction);

    TransportSelector mSelector;
    const std::shared_ptr<DnsStub> mDns;
    TupleMarkManager mMarks;
    const Data mHostName;
    int mRfc5626Version = 5;
    bool mPreferIpv6 = false;

    std::vector<TransactionUser*> mUsers;
    Transactions mClients;  ///< by the branch on the wire, and whether it is a CANCEL
    Transactions mServers;  ///< by branch, sent-by, and whether it is a CANCEL
    struct Answered {
        std::weak_ptr<TransactionState> transaction;
        std::size_t bytes;
    };
    std::deque<Answered> mAnswered;  ///< of mServers: they wait for copies, the oldest first
    std::size_t mAnsweredBytes = 0;
    std::unordered_map<Data, Data>
        mBranches;  ///< of INVITEs that went to another server: id to branch
    TimerQueue<TimerEvent> mTimers;
    /// By transaction; told in the next turn, not inside the sending.
    std::unordered_map<Data, SendFailure> mFailures;
};

/// Where RFC 3261 8.1.2 sends a request first: what was forced, the first route, or its own URI;
/// as a "sips:" one when the request is for TLS alone.
Uri nextHop(const SipMessage& request);

/// Who asks for a "sips:" address wants nobody to read the request on its way. A dialog that came
/// about in clear goes on so, whatever Contact the other side has given.
bool isForTlsAlone(const SipMessage& request);

}  // namespace resip
