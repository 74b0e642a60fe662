/*
 * Owns the client and server transactions and brings each message to the right one. A message from
 * the network is checked and looked up by a key made from its top Via; a new request goes to the
 * first user that claims it, with a transaction opened for it unless it is an ACK. A user's
 * request opens a client transaction chosen by method, and its response finds the server
 * transaction by the request's key. Send failures and timers wait for process. Ended transactions
 * leave their table through sweep, after their handler has returned.
 */
#include "TransactionController.h"

#include <algorithm>

#include "AckTransaction.h"
#include "InviteClientTransaction.h"
#include "NonInviteClientTransaction.h"
#include "ProbeTransactionState.h"
#include "base/DnsUtil.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

constexpr std::string_view kMagicCookie = "z9hG4bK";
// Compared with the estimates of size(), which add 1000 bytes for each transaction, not with
// measured memory.
constexpr std::size_t kMostAnsweredBytes = 100'000'000;

/// RFC 3261 18.2.1 and RFC 3581 4: tells the sender where its request came from.
void noteSource(SipMessage& request) {
    Via& via = request.header(h_Vias).front();
    const Data address = request.getSource().addressText();
    if (via.hasRport()) {
        // responseTarget reads this value back: once it is set, a UDP response goes to the source
        // port and not to the port in the Via.
        via.setParam("rport", std::to_string(request.getSource().getPort()));
        via.setReceived(address);
    } else if (via.sentByHost() != address) {
        // A host name differs from the address text as well, so it also gets the received address.
        via.setReceived(address);
    }
}

}  // namespace

bool isForTlsAlone(const SipMessage& request) {
    // A To tag marks a request inside a dialog, and those are not forced onto TLS here.
    return request.header(h_RequestLine).uri().scheme() == "sips" &&
           !request.header(h_To).hasParam("tag");
}

Uri nextHop(const SipMessage& request) {
    Uri hop = request.header(h_RequestLine).uri();
    // A forced target beats the first Route, and a Route beats the request URI. A CANCEL depends
    // on this to follow its INVITE.
    if (request.forceTarget()) {
        hop = *request.forceTarget();
    } else if (request.exists(h_Routes) && !request.header(h_Routes).empty()) {
        hop = request.header(h_Routes).front().uri();
    }
    // Comes last so that it covers all three sources: a sip Route cannot take a new sips request
    // off TLS.
    if (isForTlsAlone(request)) hop.setScheme("sips");
    return hop;
}

TransactionController::TransactionController(SocketHooks hooks, std::shared_ptr<DnsStub> dns)
    : mSelector(std::move(hooks)), mDns(std::move(dns)), mHostName(DnsUtil::getHostName()) {
    // Most requests are new. In a sparse table that is seen without a look at old transactions,
    // which no cache holds any more.
    mServers.max_load_factor(0.25f);
}

TransactionController::~TransactionController() {
    // The list is emptied first, so a user that unregisters from within onStackGone does not
    // change the list being walked.
    for (TransactionUser* user : std::exchange(mUsers, {})) user->onStackGone();
}

void TransactionController::process() {
    // Taken out as a whole: a failure noted while these are handled goes into the fresh container
    // and waits for the next round.
    for (const auto& [key, failure] : std::exchange(mFailures, {})) {
        // A failure carries only a key, not its side, so both tables are searched. The transaction
        // may also have gone since.
        for (Transactions* transactions : {&mClients, &mServers}) {
            const auto entry = transactions->find(key);
            if (entry == transactions->end()) continue;
            // Holds the transaction while sweep removes its entry, which would otherwise destroy
            // it during the call.
            const auto transaction = entry->second;
            transaction->onSendFailed(failure.reason, failure.detail);
            sweep(*transaction);
            break;
        }
    }
    mTimers.process([this](const TimerEvent& event) {
        // Timers hold no ownership: after a transaction has been swept, lock gives null and the
        // timer lapses.
        const auto transaction = event.transaction.lock();
        if (!transaction || transaction->isEnded()) return;
        transaction->onTimer(event.timer);
        sweep(*transaction);
    });
}

std::uint32_t TransactionController::getTimeTillNextProcessMS() const {
    // Noted failures are due at once, so the owner must not wait on their account.
    return mFailures.empty() ? mTimers.untilNext() : 0;
}

// ---- Users

void TransactionController::addUser(TransactionUser& user) {
    mUsers.push_back(&user);
}
void TransactionController::removeUser(TransactionUser& user) {
    std::erase(mUsers, &user);
}
bool TransactionController::hasUser(const TransactionUser* user) const {
    return std::find(mUsers.begin(), mUsers.end(), user) != mUsers.end();
}

TransactionUser* TransactionController::userFor(const SipMessage& request) const {
    // Users are asked in the order in which they registered, and the first that claims the request
    // gets it.
    const auto user = std::find_if(mUsers.begin(), mUsers.end(), [&](const TransactionUser* user) {
        return user->isForMe(request);
    });
    return user == mUsers.end() ? nullptr : *user;
}

// ---- Keeping transactions

Data TransactionController::clientKey(std::string_view branch, bool isCancel) {
    // A CANCEL has the branch of its INVITE; without the prefix each would displace the other in
    // the table.
    return isCancel ? "CANCEL " + Data(branch) : Data(branch);
}

Data TransactionController::serverKey(const SipMessage& message) {
    const Via& via = message.header(h_Vias).front();
    const std::string_view branch = via.branch();
    // Branch z9hG4bK7 from host a, port 5070, gives "z9hG4bK7|a:5070", and its CANCEL "CANCEL
    // z9hG4bK7|a:5070". An ACK gets no prefix, so the ACK for a refused INVITE reaches the
    // INVITE's transaction.
    std::string key = message.method() == CANCEL ? "CANCEL " : "";
    key.reserve(branch.size() + via.sentByHost().size() + 20);
    key.append(branch).append("|").append(via.sentByHost());
    key.append(":").append(std::to_string(via.sentByPort()));
    if (!branch.starts_with(kMagicCookie)) {
        // A branch of RFC 2543 names nothing: 17.2.3.
        key.append(message.header(h_CallID).value()).append("|");
        key.append(message.header(h_From).rawParam("tag")).append("|");
        // The number goes in without the method, so an ACK still has the key of its INVITE.
        key.append(std::to_string(message.header(h_CSeq).sequence()));
    }
    return key;
}

template <typename Transaction>
Transaction& TransactionController::keep(Transactions& transactions, const Data& key,
                                         std::unique_ptr<Transaction> transaction) {
    Transaction& kept = *transaction;
    kept.mKey = key;
    // emplace does not replace: with an old entry in place, the new transaction would not be
    // stored and the reference returned here could dangle.
    transactions.erase(key);
    transactions.emplace(kept.mKey, std::move(transaction));
    return kept;
}

void TransactionController::sweep(TransactionState& transaction) {
    if (!transaction.isEnded()) return;
    for (Transactions* transactions : {&mClients, &mServers}) {
        const auto entry = transactions->find(transaction.mKey);
        // The key alone is not enough, as keep may have put a successor under it. That one must
        // stay.
        if (entry == transactions->end() || entry->second.get() != &transaction) continue;
        // Only renamed clients have an entry here, so the cast is spared while there are none.
        if (!mBranches.empty()) {
            if (auto* client = dynamic_cast<ClientTransaction*>(&transaction)) {
                mBranches.erase(client->id());
            }
        }
        // This may drop the last owner. A caller that uses the transaction afterwards has to hold
        // a shared_ptr to it.
        transactions->erase(entry);
        return;
    }
}

void TransactionController::renameClient(ClientTransaction& transaction, const Data& branch) {
    const bool isCancel = transaction.mKey.startsWith("CANCEL ");
    // Moves the node out, so the transaction stays alive and its entry can be given another key.
    auto entry = mClients.extract(transaction.mKey);
    if (entry.empty()) return;
    transaction.mKey = clientKey(branch, isCancel);
    entry.key() = transaction.mKey;
    mClients.insert(std::move(entry));
    // The user knows only the first branch. sendRequest uses this to find the INVITE when a CANCEL
    // names it.
    mBranches[transaction.id()] = branch;
}

void TransactionController::startTimer(TransactionState& transaction, TransactionTimer timer,
                                       std::uint64_t ms) {
    mTimers.add(ms, {transaction.weak_from_this(), timer});
}

std::unique_ptr<DnsResult> TransactionController::makeDnsResult(DnsResult::Listener& listener) {
    return std::make_unique<DnsResult>(mDns, mMarks, *this, listener);
}

// ---- From the network

void TransactionController::onMessage(std::unique_ptr<SipMessage> message) {
    LOG_AT(Stack, Subsystem::RESIP, "from " << message->getSource() << "\n" << ForLog(*message));
    // Ours to set, whatever a peer writes.
    message->remove(h_XResponseTime);
    message->remove(h_XAlternativesAvailable);
    if (const auto problem = message->check()) {
        LOG_AT(Info, Subsystem::RESIP, "refused " << *message << ": " << problem->text);
        // A response and an ACK are never answered, and without a readable top Via there is no
        // telling where an answer should go.
        const bool answerable = message->isRequest() && message->method() != ACK &&
                                message->isWellFormed(h_Vias) && !message->header(h_Vias).empty();
        if (!answerable) return;
        // Has to come before the answer, whose target depends on the rport set here.
        noteSource(*message);
        return respondStatelessly(*message, problem->statusCode, problem->text);
    }
    if (message->isRequest()) {
        TransactionState::correctTransportMismatch(message.get());
        onRequest(std::move(message));
    } else {
        onResponse(std::move(message));
    }
}

void TransactionController::onResponse(std::unique_ptr<SipMessage> response) {
    const Via& via = response->header(h_Vias).front();
    // The method tells a response to a CANCEL from one to the INVITE, since both have the same
    // branch.
    const auto entry = mClients.find(clientKey(via.branch(), response->method() == CANCEL));
    if (entry == mClients.end()) {
        LOG_AT(Debug, Subsystem::RESIP, "an answer to nothing that was asked: " << *response);
        return;
    }
    // The cast is unchecked, so mClients must hold nothing but client transactions. The copied
    // pointer keeps this one alive through sweep.
    const auto transaction = std::static_pointer_cast<ClientTransaction>(entry->second);
    transaction->onResponse(std::move(response));
    sweep(*transaction);
}

void TransactionController::onRequest(std::unique_ptr<SipMessage> request) {
    // Done before the transaction is made, because it takes its target from the Via and an INVITE
    // is copied for a later 100.
    noteSource(*request);
    const Data key = serverKey(*request);
    const auto entry = mServers.find(key);
    if (entry != mServers.end()) {
        const auto transaction = std::static_pointer_cast<ServerTransaction>(entry->second);
        transaction->onRequestAgain(*request);
        return sweep(*transaction);
    }
    openServer(key, std::move(request));
}

void TransactionController::openServer(const Data& key, std::unique_ptr<SipMessage> request) {
    TransactionUser* const user = userFor(*request);
    // An ACK without a transaction, such as one for a 2xx under a new branch, opens none, since
    // nothing may answer it. If no user claims it, it is dropped.
    if (request->method() == ACK) {
        if (user) user->post(std::move(request));
        return;
    }
    // Nothing is kept, so a copy of the request comes through here again and gets its own 404.
    if (!user) return respondStatelessly(*request, 404, {});
    // Timers know a transaction only once it is kept, so that comes before it begins.
    if (request->method() == INVITE) {
        auto& transaction =
            keep(mServers, key, std::make_unique<InviteServerTransaction>(*this, *request, user));
        // We were frozen, and the caller's Timer B has ended the call: nobody shall ring for it.
        // The transaction also takes the copies that he sent meanwhile.
        if (request->waitedMs() > 64 * Timer::T1) {
            // The 408 takes the transaction to Completed, where it is repeated over UDP and waits
            // for the ACK like any other refusal.
            return transaction.onResponse(*makeResponse(*request, 408));
        }
        transaction.start();
    } else {
        keep(mServers, key, std::make_unique<NonInviteServerTransaction>(*this, *request, user))
            .start();
    }
    // Comes last: by now the transaction is in the table for the user's response to find, and it
    // has taken what it needs, so the request can be given away.
    user->post(std::move(request));
}

void TransactionController::respondStatelessly(const SipMessage& request, int statusCode,
                                               std::string_view reason) {
    auto response = makeResponse(request, statusCode, reason);
    Tuple target = ServerTransaction::responseTarget(request);
    // The key is empty because no transaction is there to hear of a failure.
    mSelector.transmit(*response, target, {});
}

void TransactionController::onSendFailed(const Data& transactionId, TransportFailure reason,
                                         int detail) {
    // Only noted, so no transaction is changed or removed while its own call to the transport is
    // still running.
    if (!transactionId.empty()) mFailures.insert({transactionId, {reason, detail}});
}

void TransactionController::onFlowFailed(const Tuple& flow, TransportFailure reason, int detail) {
    // Server transactions are left out: one of them learns of the loss when it next sends, and
    // then tries a new connection. Noting the failures also leaves the table unchanged during this
    // walk.
    for (const auto& [key, transaction] : mClients) {
        if (static_cast<const ClientTransaction&>(*transaction).flowKey() == flow.flowKey()) {
            mFailures.insert({key, {reason, detail}});
        }
    }
}

void TransactionController::onConnectionTerminated(const Tuple& flow) {
    for (TransactionUser* user : mUsers) {
        // Each user gets a message of its own, since post takes ownership.
        if (user->wantsTerminations()) user->post(std::make_unique<ConnectionTerminated>(flow));
    }
}

void TransactionController::onPong(const Tuple& flow) {
    for (TransactionUser* user : mUsers) {
        if (user->wantsTerminations()) user->post(std::make_unique<KeepAlivePong>(flow));
    }
}

// ---- From users

void TransactionController::send(std::unique_ptr<SipMessage> message, TransactionUser* user) {
    if (message->isRequest()) {
        sendRequest(std::move(message), user);
    } else {
        respond(*message);
    }
}

void TransactionController::sendRequest(std::unique_ptr<SipMessage> request,
                                        TransactionUser* user) {
    const MethodTypes method = request->method();
    Data branch = request->getTransactionId();
    // Refused before anything is kept, as the branch is what the key is made of.
    if (branch.empty()) throw ParseException("a request without a branch");
    const auto begin = [&](auto transaction, const Data& key) {
        auto& kept = keep(mClients, key, std::move(transaction));
        kept.start();
        // start may already have ended the transaction, for example when sending fails, so it is
        // swept right away.
        sweep(kept);
    };
    switch (method) {
        case ACK:
            return begin(std::make_unique<AckTransaction>(*this, std::move(request)),
                         "ACK " + branch);
        case INVITE:
            return begin(std::make_unique<InviteClientTransaction>(*this, std::move(request), user),
                         branch);
        case CANCEL: {
            // It goes where its INVITE went, under the same branch.
            if (const auto renamed = mBranches.find(branch); renamed != mBranches.end()) {
                branch = renamed->second;
            }
            if (const auto invite = mClients.find(branch); invite != mClients.end()) {
                // Runs on the INVITE and not on the CANCEL: a peer may accept the CANCEL and still
                // never send a final response to the INVITE.
                startTimer(*invite->second, TransactionTimer::Cancelled, 64 * Timer::T1);  // 9.1
                const auto& cancelled = static_cast<const ClientTransaction&>(*invite->second);
                request->setForceTarget(cancelled.target());
                // Before it is sent, an INVITE has no Via that the peer could know, so the CANCEL
                // keeps its own.
                if (cancelled.wasSent()) {
                    // RFC 3261 9.1: the same also when our address is another one by now.
                    const Via& via = cancelled.sentRequest().header(h_Vias).front();
                    request->header(h_Vias).front().setSentBy(via.sentByHost(), via.sentByPort());
                }
            }
            auto cancel =
                std::make_unique<NonInviteClientTransaction>(*this, std::move(request), user);
            // The request may still have the first branch. Wire and key both use the one looked
            // up, so the peer can match the CANCEL and its response is found here.
            cancel->setWireBranch(branch);
            return begin(std::move(cancel), clientKey(branch, true));
        }
        default:
            // Has to be asked before the general case, which would treat a probe as an ordinary
            // OPTIONS.
            if (ProbeTransactionState::isProbeRequest(*request)) {
                return begin(
                    std::make_unique<ProbeTransactionState>(*this, std::move(request), user),
                    branch);
            }
            begin(std::make_unique<NonInviteClientTransaction>(*this, std::move(request), user),
                  branch);
    }
}

void TransactionController::ignore(const SipMessage& request) {
    // The entry goes without a call to end: timers that are still pending find their weak pointer
    // empty.
    mServers.erase(serverKey(request));
}

void TransactionController::respond(SipMessage& response) {
    // This works because a response repeats the top Via, From, Call-ID and CSeq of its request.
    const auto entry = mServers.find(serverKey(response));
    if (entry == mServers.end()) {
        LOG_AT(Info, Subsystem::RESIP, "too late, or to nobody: " << response);
        return;
    }
    const auto transaction = std::static_pointer_cast<ServerTransaction>(entry->second);
    transaction->onResponse(response);
    sweep(*transaction);
    const bool isLast = response.header(h_StatusLine).statusCode() >= 200;
    // A 2xx or a refusal normally leaves the transaction waiting for copies or an ACK, and only
    // such waiting ones count against the limit.
    if (isLast && !transaction->isEnded()) keepAnswered(transaction, transaction->size());
}

/// For half a minute each, unless strangers ask so much that the memory would be full by then.
void TransactionController::keepAnswered(const std::shared_ptr<TransactionState>& transaction,
                                         std::size_t bytes) {
    mAnswered.push_back({transaction, bytes});
    // The estimate is stored with the entry, so exactly the same amount is taken off later even if
    // the size has changed by then.
    mAnsweredBytes += bytes;
    // The caller still holds the newest transaction, so the expiry test stops at its entry at the
    // latest. Expired entries leave from the front only; one behind a live entry is counted until
    // that entry goes.
    while (mAnsweredBytes > kMostAnsweredBytes || mAnswered.front().transaction.expired()) {
        if (const auto oldest = mAnswered.front().transaction.lock()) {
            // Ended before its time: a later copy of its request finds no transaction and is
            // handled as a new one.
            oldest->end();
            sweep(*oldest);
        }
        mAnsweredBytes -= mAnswered.front().bytes;
        mAnswered.pop_front();
    }
}

}  // namespace resip
