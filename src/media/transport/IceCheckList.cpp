/*
 * Keeps one component's candidate pairs in a vector whose order is the order of checking. Pairs
 * come from the peer's description through add or from its checks through onIncomingCheck; both
 * use append, which caps their number. The answers to our checks find their pair by transaction id
 * and settle its state, from which choose and chosenByPeer pick a path. Our addresses must be set
 * first, since each pair copies one. Appending and reordering move pairs in memory, so pointers
 * handed out earlier go stale.
 */
#include "IceCheckList.h"

#include <algorithm>
#include <ostream>

#include "TransportLog.h"

namespace flowmanager {

using reTurn::IceCandidate;
using reTurn::StunTuple;
using State = IceCandidatePair::State;

namespace {

// A description may name any number of addresses, and we send to each.
constexpr std::size_t kMostPairs = 100;

// Foundations of our own candidates.
constexpr const char* kHostFoundation = "1";
constexpr const char* kReflexiveFoundation = "2";
constexpr const char* kRelayFoundation = "3";

const char* nameOf(State state) {
    static constexpr const char* kNames[] = {"Waiting", "InProgress", "Succeeded", "Failed"};
    return kNames[static_cast<int>(state)];
}

bool canBeChecked(const StunTuple& address) {
    return address.getTransportType() == StunTuple::UDP && address.getPort() != 0 &&
           !address.getAddress().isAnyAddress();
}

bool canReach(const StunTuple& local, const StunTuple& remote) {
    return local != StunTuple() &&
           local.getAddress().ipVersion() == remote.getAddress().ipVersion();
}

bool haveSameFoundations(const IceCandidatePair& a, const IceCandidatePair& b) {
    return a.local.foundation == b.local.foundation && a.remote.foundation == b.remote.foundation;
}

}  // namespace

void IceCandidatePair::enter(State next) {
    const State old = std::exchange(state, next);
    LOG_AT(Info, FLOWMANAGER,
           "Flow::changeCandidateState: " << this << ", oldState=" << nameOf(old)
                                          << ", newState=" << nameOf(next) << " {" << local.address
                                          << "-->" << remote.address << '}');
}

std::ostream& operator<<(std::ostream& out, const IceCandidatePair& pair) {
    return out << "{Pair: " << &pair << " State: " << nameOf(pair.state)
               << "\n\t\t      Local: " << pair.local << "\n\t\t      Remote: " << pair.remote
               << '}';
}

void IceCheckList::setLocal(const StunTuple& host, const StunTuple& relay) {
    mHost = host;
    mRelay = relay;
}

// An empty result means that we have no address of that kind, or one of another IP version than
// the peer's; append drops it.
IceCandidate IceCheckList::localFor(const StunTuple& remote, bool viaRelay) const {
    const StunTuple& address = viaRelay ? mRelay : mHost;
    if (!canReach(address, remote)) return {};
    return {.address = address,
            .type = viaRelay ? IceCandidate::Relay : IceCandidate::Host,
            .priority = viaRelay ? 2U : 0U,
            .foundation = viaRelay ? kRelayFoundation : kHostFoundation,
            .component = mComponent};
}

void IceCheckList::append(IceCandidate local, const IceCandidate& remote) {
    if (local.address == StunTuple() || mPairs.size() >= kMostPairs) return;
    // Read here because the next statement moves from local.
    const unsigned delay = local.type == IceCandidate::Relay ? mRelayDelay : 0;
    mPairs.push_back({.local = std::move(local), .remote = remote, .delay = delay});
    LOG_AT(Debug, FLOWMANAGER,
           "Flow::setActiveDestinationImpl(): added ice candidate pair to ICE check list for local "
               << (mPairs.back().isRelayed() ? "relay" : "host")
               << " candidate: " << mPairs.back());
}

// One match, on a host or a relayed pair, keeps add from appending for this candidate, so an
// address listed twice updates its pairs instead of doubling them.
bool IceCheckList::update(const IceCandidate& forHost, const IceCandidate& forRelay) {
    bool isKnown = false;
    for (IceCandidatePair& pair : mPairs) {
        const IceCandidate& remote = pair.isRelayed() ? forRelay : forHost;
        if (pair.remote.address != remote.address) continue;
        // The peer's check was faster than its description.
        pair.remote = remote;
        // A failed pair gets another try; one in progress or succeeded keeps its state.
        if (pair.state == State::Failed) pair.enter(State::Waiting);
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::setActiveDestinationImpl(): Updating existing candidates inserted due to "
               "receiving BIND requests before the SDP answer: "
                   << pair);
        isKnown = true;
    }
    return isKnown;
}

void IceCheckList::add(const std::vector<IceCandidate>& remote) {
    for (const IceCandidate& candidate : remote) {
        if (!canBeChecked(candidate.address)) continue;
        IceCandidate forHost = candidate;
        // Our own socket may need another form of the address than the relay, which gets it as the
        // peer wrote it.
        forHost.address = reachableForm(candidate.address, mHost);
        if (update(forHost, candidate)) continue;
        append(localFor(forHost.address, false), forHost);
        append(localFor(candidate.address, true), candidate);
    }
}

IceCandidatePair* IceCheckList::onIncomingCheck(const reTurn::IncomingCheck& check) {
    const auto isPath = [&](const IceCandidatePair& pair) {
        return pair.leadsTo(check.source, check.viaRelay);
    };
    auto pair = std::find_if(mPairs.begin(), mPairs.end(), isPath);
    if (pair == mPairs.end()) {
        append(localFor(check.source, check.viaRelay), {.address = check.source,
                                                        .type = IceCandidate::Prflx,
                                                        .priority = check.priority,
                                                        .foundation = kHostFoundation,
                                                        .component = mComponent});
        // Looked up again because append adds nothing when the list is full or no address of ours
        // reaches the source.
        pair = std::find_if(mPairs.begin(), mPairs.end(), isPath);
        if (pair == mPairs.end()) return nullptr;
        // The peer already sends this way, so even a relayed pair need not wait. A pair known
        // before keeps what is left of its delay.
        pair->delay = 0;
    }
    // RFC 8445 7.3.1.5: it counts once the pair works. Some peers send it a single time.
    if (check.useCandidate) pair->isNominatedByPeer = true;
    return &*pair;
}

IceCandidatePair* IceCheckList::onSuccess(const resip::Data& id, const StunTuple& mapped,
                                          const StunTuple& from, bool viaRelay) {
    for (IceCandidatePair& pair : mPairs) {
        // Unlike onFailure, this does not ask for the state: an answer to a check that
        // onChecksCancelled has put back to Waiting still counts.
        if (pair.transactionId != id) continue;
        if (!pair.leadsTo(from, viaRelay)) {
            pair.enter(State::Failed);  // RFC 8445 7.2.5.2.1: the way back is another
            return nullptr;
        }
        pair.enter(State::Succeeded);
        // The peer saw another address than our socket's, as behind a NAT. The pair becomes
        // reflexive and keeps the socket's address in related; isRelayed stays false, so leadsTo
        // still matches.
        if (pair.local.type == IceCandidate::Host && pair.local.address != mapped) {
            pair.local.related = pair.local.address;
            pair.local.address = mapped;
            pair.local.type = IceCandidate::Srflx;
            pair.local.priority = 1;
            pair.local.foundation = kReflexiveFoundation;
        }
        return &pair;
    }
    return nullptr;
}

IceCandidatePair* IceCheckList::onFailure(const resip::Data& id) {
    for (IceCandidatePair& pair : mPairs) {
        if (pair.transactionId != id || pair.state != State::InProgress) continue;
        pair.enter(State::Failed);
        return &pair;
    }
    return nullptr;
}

void IceCheckList::onChecksCancelled() {
    for (IceCandidatePair& pair : mPairs) {
        if (pair.state == State::InProgress) pair.enter(State::Waiting);
    }
}

// Each call takes one tick from the waiting pairs it passes over, none from those behind the pair
// it returns. A lone pair with delay 2 gives null twice and is returned by the third call. The
// state is left alone, so the caller must change it or get the same pair again.
IceCandidatePair* IceCheckList::next() {
    for (IceCandidatePair& pair : mPairs) {
        if (pair.state != State::Waiting) continue;
        if (pair.delay == 0) return &pair;
        --pair.delay;
    }
    return nullptr;
}

bool IceCheckList::hasFailed() const {
    return !mPairs.empty() && std::all_of(mPairs.begin(), mPairs.end(), [](const auto& pair) {
        return pair.state == State::Failed;
    });
}

bool IceCheckList::knows(const StunTuple& remote) const {
    return std::any_of(mPairs.begin(), mPairs.end(),
                       [&](const auto& pair) { return pair.remote.address == remote; });
}

// Without rtp the first success in list order wins. With it, a success with other foundations is
// held back while any pair is Waiting or InProgress: beside one waiting pair it gives null, and it
// is returned once that pair has failed.
const IceCandidatePair* IceCheckList::choose(const IceCandidatePair* rtp) const {
    const IceCandidatePair* other = nullptr;
    bool isAnyOpen = false;
    for (const IceCandidatePair& pair : mPairs) {
        if (pair.state == State::Succeeded) {
            if (!rtp || haveSameFoundations(pair, *rtp)) return &pair;
            if (!other) other = &pair;
        } else if (pair.state != State::Failed) {
            isAnyOpen = true;
        }
    }
    return isAnyOpen ? nullptr : other;
}

const IceCandidatePair* IceCheckList::chosenByPeer() const {
    const auto pair = std::find_if(mPairs.begin(), mPairs.end(), [](const auto& one) {
        // Both are needed, since the peer may name a pair before our own check of it is answered.
        return one.state == State::Succeeded && one.isNominatedByPeer;
    });
    return pair == mPairs.end() ? nullptr : &*pair;
}

void IceCheckList::prefer(const IceCandidatePair& rtp) {
    const auto isAlike = [&](const IceCandidatePair& pair) {
        // Ours is a host address as long as no answer has come.
        return pair.remote.foundation == rtp.remote.foundation &&
               pair.isRelayed() == rtp.isRelayed();
    };
    const auto pair = std::find_if(mPairs.begin(), mPairs.end(), isAlike);
    if (pair == mPairs.end()) return;
    pair->delay = 0;
    // Moves the pair to the front and keeps the order of the rest: A, B, C with C preferred
    // becomes C, A, B.
    std::rotate(mPairs.begin(), pair, pair + 1);
}

}  // namespace flowmanager
