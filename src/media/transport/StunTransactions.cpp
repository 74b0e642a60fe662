/*
 * Keeps STUN requests until they are answered, time out or are cancelled, and sends them again by
 * timer. start signs a request, files it under its transaction id and sends it through the owner;
 * from then on its timer either sends again or reports the timeout. finish matches a response and
 * takes the transaction out of the table. If the response asks for a login, answerChallenge fills
 * in the credentials and starts the transaction anew.
 */
#include "StunTransactions.h"

#include "TransportLog.h"
#include "base/Md5.h"

namespace reTurn {
namespace {

constexpr unsigned kLastWaitMs = 1600;
constexpr unsigned kMostChallenges = 3;
constexpr unsigned kRoleConflict = 487;

/// A peer refuses our checks as long as our description is on its way to him, and anybody can send
/// a refusal.
bool isEarlyRefusal(const StunTransaction& transaction, const StunMessage& response) {
    // A role conflict passes, and so does any error under long-term credentials, where it may be a
    // challenge.
    return response.getClass() == StunMessage::Error && transaction.credentials &&
           transaction.credentials->isShortTerm && response.errorCode() != kRoleConflict;
}

// Works on a copy, so `request` stays free of credentials and can be signed again after a
// challenge. An empty `key` afterwards means that the request went out unsigned, which finish and
// answerChallenge rely on.
void sign(StunTransaction& transaction) {
    StunMessage message = transaction.request;
    message.add(StunMessage::Software, StunMessage::kSoftware);
    transaction.key.clear();
    if (const StunCredentials* const by = transaction.credentials; by && !by->key.empty()) {
        message.add(StunMessage::Username, by->user);
        if (!by->realm.empty()) message.add(StunMessage::Realm, by->realm);
        if (!by->nonce.empty()) message.add(StunMessage::Nonce, by->nonce);
        transaction.key = by->key;
    }
    // RFC 8445 7.1.1 wants a fingerprint in checks; nobody minds one elsewhere.
    transaction.bytes = message.encode(transaction.key, true);
}

}  // namespace

// Held by pointer in the table, because the timer keeps the address of its handler.
class StunTransactions::Entry final : private resip::DeadlineTimerHandler {
public:
    Entry(StunTransactions& all, StunTransaction given)
        : transaction(std::move(given)), mAll(all), mTimer(&all.mReactor) {}

    void transmit() {
        ++transaction.transmissions;
        const auto waitMs = transaction.timeoutMs;
        // True when the next transmission is the last; the wait set here is the one after it. With
        // 100 ms, three transmissions and no interval, the waits are 100, 200 and 1600 ms.
        const bool isLast = transaction.transmissions + 1 >= transaction.maxTransmissions;
        transaction.timeoutMs = transaction.intervalMs != 0 ? transaction.intervalMs
                                : isLast                    ? kLastWaitMs
                                                            : 2 * waitMs;
        mTimer.expires_from_now(waitMs);
        mTimer.async_wait(this, 0, nullptr);
        // Comes last: should the owner drop this entry during the call, nothing here touches it
        // afterwards.
        mAll.mOwner.transmit(transaction);
    }

    StunTransaction transaction;

private:
    void onTimer(unsigned short, void*) override { mAll.onTimer(*this); }

    StunTransactions& mAll;
    resip::DeadlineTimer mTimer;
};

StunTransactions::StunTransactions(resip::Reactor& reactor, Owner& owner)
    : mReactor(reactor), mOwner(owner) {}

// Stands here because deleting the entries needs the complete Entry.
StunTransactions::~StunTransactions() = default;

resip::Data StunTransactions::start(StunTransaction transaction) {
    sign(transaction);
    // Id and name must be read before the transaction is moved into its entry.
    const auto id = transaction.request.id();
    resip::Data name = transaction.request.idText();
    auto& entry = mEntries[id];
    entry = std::make_unique<Entry>(*this, std::move(transaction));
    entry->transmit();
    return name;
}

void StunTransactions::onTimer(Entry& entry) {
    if (entry.transaction.transmissions < entry.transaction.maxTransmissions) {
        LOG_AT(Debug, RETURN, "RequestEntry::requestTimerExpired: retransmitting...");
        return entry.transmit();
    }
    // Out of the table before the owner hears of it, so he may start or clear transactions in the
    // call. `ended` keeps the entry alive until he returns.
    const auto ended = mEntries.extract(entry.transaction.request.id());
    mOwner.onTimeout(ended.mapped()->transaction);
}

// Null leaves the transaction waiting and its timer running, so a forged or stray response cannot
// end it. Otherwise the caller owns the result.
std::unique_ptr<StunTransaction> StunTransactions::finish(const StunMessage& response) {
    const auto place = mEntries.find(response.id());
    if (place == mEntries.end()) return nullptr;
    StunTransaction& transaction = place->second->transaction;
    if (transaction.request.getMethod() != response.getMethod()) return nullptr;
    if (isEarlyRefusal(transaction, response)) return nullptr;
    // Errors may come unsigned: those that ask for credentials do.
    const bool mustBeSigned =
        response.getClass() == StunMessage::Success || response.has(StunMessage::MessageIntegrity);
    // A request sent without a key has nothing to check against, so its response is taken as it
    // is.
    if (mustBeSigned && !transaction.key.empty() && !response.isSignedWith(transaction.key)) {
        LOG_AT(Warning, RETURN,
               "TurnAsyncSocket::handleStunMessage: Stun message integrity is bad! " << response);
        return nullptr;
    }
    auto finished = std::make_unique<StunTransaction>(std::move(transaction));
    mEntries.erase(place);
    return finished;
}

// True when the transaction has been started again; it is moved from then. On false it still
// belongs to the caller.
bool StunTransactions::answerChallenge(StunTransaction& transaction, const StunMessage& response) {
    StunCredentials* const by = transaction.credentials;
    const auto code = response.errorCode();
    const auto realm = response.find(StunMessage::Realm);
    const auto nonce = response.find(StunMessage::Nonce);
    if (!by || by->isShortTerm || by->user.empty() || !realm || !nonce) return false;
    // A 401 to a signed request means that the login itself was refused, and trying again would
    // not help. 438 asks for a fresh nonce and may come to a signed one.
    const bool isChallenge = (code == 401U && transaction.key.empty()) || code == 438U;
    // Counts challenges only, and across restarts, as the number travels with the transaction. The
    // fourth gives up.
    if (!isChallenge || ++transaction.challenges > kMostChallenges) return false;
    if (!resip::hasMd5()) {
        LOG_AT(Err, RETURN, "no login at the TURN server: OpenSSL's settings forbid MD5");
        return false;
    }
    by->realm = *realm;
    by->nonce = *nonce;
    by->key = StunMessage::computeLongTermKey(by->user, by->realm, by->password);
    // A late response to the former request no longer matches. `start` then signs with the new
    // key.
    transaction.request.renewId();
    transaction.transmissions = 0;
    transaction.timeoutMs = 100;
    start(std::move(transaction));
    return true;
}

void StunTransactions::retrigger(const resip::Data& id) {
    for (const auto& [key, entry] : mEntries) {
        // Counts as a transmission and sets the timer anew. The limit is not asked here, so the
        // count may pass it; the next expiry then ends the transaction.
        if (entry->transaction.request.idText() == id) return entry->transmit();
    }
}

// The owner hears nothing of the dropped ones, and later responses to them find no entry.
void StunTransactions::cancel(std::initializer_list<StunMessage::Method> methods) {
    std::erase_if(mEntries, [&](const auto& entry) {
        const auto method = entry.second->transaction.request.getMethod();
        return std::find(methods.begin(), methods.end(), method) != methods.end();
    });
}

void StunTransactions::clear() {
    mEntries.clear();
}

}  // namespace reTurn
