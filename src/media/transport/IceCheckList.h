#pragma once

#include <vector>

#include "IceCandidate.h"
#include "TurnAsyncSocketHandler.h"

namespace flowmanager {

/// An address of ours and one of the peer's, and what is known of the path between them.
struct IceCandidatePair {
    enum class State { Waiting, InProgress, Succeeded, Failed };

    reTurn::IceCandidate local, remote;
    State state = State::Waiting;
    bool isNominatedByPeer = false;
    unsigned delay = 0;          ///< ticks that it lets others go first
    resip::Data transactionId;   ///< of its last check
    bool asControlling = false;  ///< our role in that check

    bool isRelayed() const { return local.type == reTurn::IceCandidate::Relay; }
    bool leadsTo(const reTurn::StunTuple& peer, bool viaRelay) const {
        return remote.address == peer && isRelayed() == viaRelay;
    }
    void enter(State next);
};

std::ostream& operator<<(std::ostream& out, const IceCandidatePair& pair);

/// The pairs of one component, in the order in which they are checked (RFC 8445 6.1.2, simplified:
/// the first that works wins). Knows no socket: it hears what has come, and says what to check.
///
/// A pointer to a pair is good until the list changes.
class IceCheckList {
public:
    IceCheckList(unsigned component, unsigned relayDelay)
        : mComponent(component), mRelayDelay(relayDelay) {}

    /// Our addresses, for pairs made from then on. An empty relay is none.
    void setLocal(const reTurn::StunTuple& host, const reTurn::StunTuple& relay);
    void clear() { mPairs.clear(); }

    /// Pairs each candidate with those of our addresses that can reach it. What cannot be checked
    /// is left out: names, other transports than UDP, port 0.
    void add(const std::vector<reTurn::IceCandidate>& remote);
    /// The pair that a check of the peer has come by; a new one when the address is unknown.
    /// Null when the list is full.
    IceCandidatePair* onIncomingCheck(const reTurn::IncomingCheck& check);
    /// Null when no open check has this id, or the answer came from elsewhere. `mapped`: how the
    /// peer sees us.
    IceCandidatePair* onSuccess(const resip::Data& id, const reTurn::StunTuple& mapped,
                                const reTurn::StunTuple& from, bool viaRelay);
    IceCandidatePair* onFailure(const resip::Data& id);
    /// Pairs whose answer nobody waits for any more can be checked anew.
    void onChecksCancelled();

    /// The pair whose turn it is. Null: none is waiting, or it lets others go first.
    IceCandidatePair* next();
    /// Whether nothing is left to hope for. Not so while the list is empty.
    bool hasFailed() const;
    const std::vector<IceCandidatePair>& pairs() const { return mPairs; }
    bool knows(const reTurn::StunTuple& remote) const;

    /// A pair that works, for the controlling side. Best with the foundations of `rtp`, which may
    /// be null; another one only when nothing is left to check.
    const IceCandidatePair* choose(const IceCandidatePair* rtp) const;
    /// A pair that works and that the peer has chosen.
    const IceCandidatePair* chosenByPeer() const;
    /// Lets the pair with the same foundations go first.
    void prefer(const IceCandidatePair& rtp);

private:
    /// Takes over what the peer says of an address that its checks have told before. False: they
    /// have not. Its forms are those that our own socket and the relay reach.
    bool update(const reTurn::IceCandidate& forHost, const reTurn::IceCandidate& forRelay);
    reTurn::IceCandidate localFor(const reTurn::StunTuple& remote, bool viaRelay) const;
    void append(reTurn::IceCandidate local, const reTurn::IceCandidate& remote);

    const unsigned mComponent;
    const unsigned mRelayDelay;
    reTurn::StunTuple mHost, mRelay;
    std::vector<IceCandidatePair> mPairs;
};

}  // namespace flowmanager
