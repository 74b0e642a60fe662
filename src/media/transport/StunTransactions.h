#pragma once

#include <map>
#include <memory>

#include "StunMessage.h"
#include "reactor/DeadlineTimer.h"

namespace reTurn {

/// A user name and what signs with it.
struct StunCredentials {
    resip::Data user, password;
    resip::Data key;           ///< the password itself, or what the server's challenge makes of it
    resip::Data realm, nonce;  ///< of that challenge
    bool isShortTerm = false;
};

/// A STUN request that waits for its answer.
struct StunTransaction {
    /// For a server with other addresses to go on with: it has two seconds.
    static constexpr unsigned kTransmissionsToOneOfMany = 4;

    StunMessage request;                     ///< without credentials
    StunCredentials* credentials = nullptr;  ///< what signs it; null: nothing
    StunTuple to;                            ///< whom it asks
    bool viaRelay = false;
    unsigned maxTransmissions = 7;
    unsigned intervalMs = 0;  ///< 0: doubling, from 100 ms
    unsigned challenges = 0;  ///< how often the server has asked for other credentials

    // Kept by StunTransactions.
    std::string bytes;  ///< as sent, each time the same
    resip::Data key;    ///< that signed them
    unsigned transmissions = 0;
    unsigned timeoutMs = 100;
};

/// The open requests of one socket: sends them again until an answer comes, or too long has passed.
/// Lives on the reactor.
class StunTransactions {
public:
    class Owner {
    public:
        virtual void transmit(const StunTransaction& transaction) = 0;
        /// It has been taken out.
        virtual void onTimeout(const StunTransaction& transaction) = 0;

    protected:
        ~Owner() = default;
    };

    StunTransactions(resip::Reactor& reactor, Owner& owner);
    ~StunTransactions();

    /// Signs and sends it. Gives back the name of the request.
    resip::Data start(StunTransaction transaction);
    /// Takes out the one that `response` answers; null when there is none, or when a response that
    /// must be signed is not signed with the key of its request. Checks of ICE go on after errors,
    /// but for a role conflict.
    std::unique_ptr<StunTransaction> finish(const StunMessage& response);
    /// RFC 8489 9.2.5: takes realm and nonce from a challenge and asks again. False when the
    /// response is no challenge, or asking again makes no sense.
    bool answerChallenge(StunTransaction& transaction, const StunMessage& response);
    /// Sends the request of that name again, now.
    void retrigger(const resip::Data& id);
    /// Forgets requests of these methods.
    void cancel(std::initializer_list<StunMessage::Method> methods);
    void clear();

private:
    class Entry;

    void onTimer(Entry& entry);

    resip::Reactor& mReactor;
    Owner& mOwner;
    std::map<StunMessage::TransactionId, std::unique_ptr<Entry>> mEntries;
};

}  // namespace reTurn
