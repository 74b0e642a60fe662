/*
 * Looks for a working path for RTP and, where it has a flow of its own, for RTCP, and then watches
 * over the paths found. A component becomes Wanted when it gets candidates, Checking once the
 * stream's flows are ready, and Complete when take() settles on a pair. While the stage is
 * Looking, a timer runs tick() every 20 ms; afterwards watch() goes by the same timer every 3 s.
 * Answers and the peer's own checks arrive in between and work on the same lists. Nothing here
 * locks, so calls must not overlap.
 */
#include "IceAgent.h"

#include <sstream>

#include "MediaStreamImpl.h"
#include "TransportLog.h"
#include "base/Clock.h"
#include "base/Random.h"

namespace flowmanager {

using reTurn::IncomingCheck;
using reTurn::StunTuple;

namespace {

// The pace of the search: a component begins at most one check from its list per tick. The relay's
// turn comes after 12 ticks, that is 240 ms.
constexpr std::uint32_t kTickMs = 20;
constexpr unsigned kRelayDelayTicks = 12;
constexpr unsigned kIntervalMs = 100;
// At 100 ms apart, 20 transmissions take 2 s, and the 60 of the controlled side take 6 s.
// isHopeless() waits just as long before it gives up a list.
constexpr unsigned kTransmissions = 20;
// The peer may still be looking for its own addresses.
constexpr unsigned kTransmissionsAsControlled = 60;
// How long a peer that names no address which we can check has to check ours.
constexpr std::uint64_t kEmptyListMs = 6000;
// How long a peer that controls has to choose one of the paths that work. Some never do: a server
// on the way may have lost the word that they leave it to us.
constexpr std::uint64_t kPeersChoiceMs = 6000;

// How long RTCP looks for the way of RTP before another will do. Routers and relays may leave it
// none, and no sound leaves before both have one.
constexpr std::uint64_t kLikeRtpMs = 200;

// How long the owner may take to name the peer's candidates for RTCP after those for RTP.
constexpr std::uint64_t kOwnerMs = 200;

// Who is silent for so long, and speaks elsewhere, has moved. Browsers check their path more often.
constexpr std::uint32_t kGoneMs = 3000;
// Five at 100 ms apart are over after half a second, well before watch() comes round again in 3 s.
constexpr unsigned kTransmissionsInSilence = 5;
// RFC 8445 11: routers forget who only listens.
constexpr std::uint64_t kKeepOpenMs = 15'000;

// Some servers answer each word of our choice with a check of their own.
constexpr std::uint64_t kBetweenTellingsMs = 500;

constexpr int kRoleConflict = 487;

const char* nameOf(unsigned component) {
    return component == kRtp ? "RTP" : "RTCP";
}

/// For the log: where a pair begins and ends.
std::string ends(const IceCandidatePair& pair) {
    std::ostringstream out;
    out << "[local=" << pair.local.address << "] - [remote=" << pair.remote.address << ']';
    return out.str();
}

}  // namespace

// RTCP's list gets no relay delay: tick() does not begin with it before RTP has its pair.
IceAgent::IceAgent(MediaStreamImpl& stream)
    : mStream(stream),
      mTieBreaker(resip::Random::getCryptoRandom()),
      mComponents{Component{IceCheckList(kRtp, kRelayDelayTicks)},
                  Component{IceCheckList(kRtcp, 0)}},
      mTimer(stream.reactor().get()) {}

// May be null for RTCP. Code that has not tested for it relies on the state: start() lets no
// component without a flow become Checking, and dropRtcp() takes RTCP back to Idle.
FlowImpl* IceAgent::flow(unsigned component) const {
    return component == kRtp ? mStream.rtp() : mStream.separateRtcp();
}

std::string IceAgent::describe(unsigned component) const {
    std::ostringstream out;
    out << flow(component) << " {{ICE}} (" << flow(kRtp) << '/' << flow(kRtcp) << ") ("
        << nameOf(component) << ')';
    return out.str();
}

std::string IceAgent::report(unsigned component) const {
    const Component& one = at(component);
    std::ostringstream out;
    out << "Component-ID: " << component << ", Local Binding: " << flow(component)->getLocalTuple()
        << ", Role: " << (isControlling() ? "Controlling" : "Controlled")
        << ", Reflexive: " << flow(component)->getReflexiveTuple()
        << ", Relay: " << flow(component)->getRelayTuple()
        << ", Ice-Complete: " << (one.state == State::Complete ? "yes" : "no")
        << ", Username: " << mUser;
    if (one.nominated) out << "\n\t\tNominated:\n\t\t   " << *one.nominated;
    if (!one.list.pairs().empty()) out << "\n\t\tCandidates:";
    for (const IceCandidatePair& pair : one.list.pairs()) out << "\n\t\t   " << pair;
    return out.str();
}

// ---- What the owner says

void IceAgent::setPriority(unsigned component, std::uint32_t priority) {
    at(component).priority = priority;
}

void IceAgent::setCredentials(const resip::Data& user, const resip::Data& password) {
    // The same credentials again change nothing. Different ones restart ICE, except for the first,
    // when there is nothing yet to throw away.
    if (user.empty() || password.empty() || (user == mUser && password == mPassword)) return;
    const bool isRestart = !mUser.empty();
    mUser = user;
    mPassword = password;
    if (isRestart) restart();
    for (const unsigned component : {kRtp, kRtcp}) {
        if (FlowImpl* const one = flow(component)) one->setIceCredentials(user, password);
    }
}

// Forgets candidates, choices and progress, but keeps the role, the tie-breaker, the credentials
// and the priorities. The stage is Idle afterwards, so a caller that wants another one sets it
// after this call.
void IceAgent::restart() {
    mTimer.cancel();
    mStage = Stage::Idle;
    for (Component& one : mComponents) {
        one.list.clear();
        one.nominated.reset();
        one.state = State::Idle;
        one.packetsLeft = kMostPackets;
    }
}

// RTCP may have been the one thing that held RTP up, either before the checks or at their end;
// hence both calls.
void IceAgent::dropRtcp() {
    at(kRtcp).state = State::Idle;
    start();
    finishIfComplete();
}

void IceAgent::stop() {
    restart();
    mHasPaths = mPeerChecks = false;
    mUser.clear();  // new flows must hear of it again
}

void IceAgent::setRemoteCandidates(unsigned component,
                                   const std::vector<reTurn::IceCandidate>& remote) {
    FlowImpl* const one = flow(component);
    // A component that has its path takes no more candidates until restart() has reset it.
    if (!one || at(component).state == State::Complete) return;
    at(component).list.setLocal(one->getLocalTuple(), one->getRelayTuple());
    at(component).list.add(remote);
    // One that is being checked already stays so, and tick() goes on with the longer list.
    if (at(component).state == State::Idle) at(component).state = State::Wanted;
    start();
}

void IceAgent::onFlowReady() {
    start();
}

void IceAgent::start() {
    // Candidates and ready flows may come in either order. Both call this method, and whichever is
    // last gets the checks going.
    if (!mStream.areFlowsReady()) return;
    bool begins = false;
    for (const unsigned component : {kRtp, kRtcp}) {
        if (!flow(component) || at(component).state != State::Wanted) continue;
        at(component).state = State::Checking;
        begins = true;
        LOG_AT(Info, FLOWMANAGER,
               "Flow::scheduleConnectivityChecks(): " << flow(component)
                                                      << " Schedule ICE connectivity checks for "
                                                      << nameOf(component) << " Flow");
    }
    // Without a newcomer the running search keeps its clock and its timer. With one, mStartedMs
    // begins anew for both components.
    if (!begins) return;
    mStage = Stage::Looking;
    mStartedMs = resip::Clock::monoMs();
    tick();
}

// ---- Checking

void IceAgent::tick() {
    for (const unsigned component : {kRtp, kRtcp}) {
        Component& one = at(component);
        // RTCP waits for RTP's pair, so that it can try the same way first. No check leaves before
        // the role is known, since each has to name it.
        const bool isItsTurn = component == kRtp || at(kRtp).nominated;
        if (one.state != State::Checking || !isItsTurn || !mIsControlling) continue;
        if (IceCandidatePair* const pair = one.list.next()) check(component, *pair);
    }
    const std::uint64_t passedMs = resip::Clock::monoMs() - mStartedMs;
    for (const unsigned component : {kRtp, kRtcp}) {
        const Component& one = at(component);
        if (one.state != State::Checking) continue;
        // The peer may want an answer on all ways before it decides.
        const bool isRelaysTurn = passedMs > kRelayDelayTicks * kTickMs;
        if (isRelaysTurn) flow(component)->openRelay();
        nominate(component);  // what was not good enough a moment ago may do now
        if (!isHopeless(one, passedMs)) continue;
        // RTCP may fail alone only when RTP has its pair. Otherwise the whole search ends, and the
        // return is needed because fail() has cancelled the timer and emptied the lists.
        if (component == kRtp || !at(kRtp).nominated) return fail(component);
        doWithoutRtcp();
    }
    finishIfComplete();
    // finishIfComplete() may have changed the stage and set the timer to 3 s; setting it to 20 ms
    // here would undo that.
    if (mStage == Stage::Looking) wait(kTickMs);
}

void IceAgent::wait(std::uint32_t ms) {
    mTimer.expires_from_now(ms);
    mTimer.async_wait(this, 0, nullptr);
}

// Sends a check on a chosen path when nothing has come from it for 3 s, or when our last check
// there is 15 s old. A peer that keeps talking is therefore checked on about every fifth round.
// The answer renews heardMs by way of onCheckSuccess().
void IceAgent::watch() {
    for (const unsigned component : {kRtp, kRtcp}) {
        Component& one = at(component);
        if (one.state != State::Complete) continue;
        const std::uint64_t now = resip::Clock::monoMs();
        // Our own router may have given us another port. Browsers learn of it from checks alone.
        const bool isSilent = now >= one.heardMs + kGoneMs;
        const bool isDue = now >= one.checkedMs + kKeepOpenMs;
        if (!isSilent && !isDue) continue;
        send(component, *one.nominated, isControlling(), kTransmissionsInSilence);
    }
    wait(kGoneMs);
}

void IceAgent::check(unsigned component, IceCandidatePair& pair) {
    pair.enter(IceCandidatePair::State::InProgress);
    if (pair.remote.address == flow(component)->getLocalTuple()) {
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::onTimer(): " << flow(component)
                                   << " remote candidate has the same ip:port as our local "
                                      "binding; skip this one "
                                   << pair.remote.address.getAddress());
        return pair.enter(IceCandidatePair::State::Failed);
    }
    // 0 means that the packets of this component are used up; the pair then fails at once instead
    // of staying in progress without a check.
    const unsigned transmissions = takeTransmissions(at(component));
    if (transmissions != 0) return send(component, pair, false, transmissions);
    pair.enter(IceCandidatePair::State::Failed);
}

// Shares a limited number of packets among the pairs, so that a long list cannot flood the
// network. If the share is 8, a pair that wants 20 transmissions takes 8 packets and gets 7, as
// the first is sent twice. A single packet left is not enough and gives 0. The list must not be
// empty, or the division fails; callers pass a pair from it.
unsigned IceAgent::takeTransmissions(Component& one) const {
    const unsigned wanted = isControlling() ? kTransmissions : kTransmissionsAsControlled;
    const auto share = kMostPackets / static_cast<unsigned>(one.list.pairs().size());
    const unsigned packets =
        std::min({wanted + 1, share, one.packetsLeft});  // the first goes twice
    one.packetsLeft -= packets;
    return packets == 0 ? 0 : packets - 1;
}

void IceAgent::send(unsigned component, IceCandidatePair& pair, bool useCandidate,
                    unsigned maxTransmissions) {
    // RFC 8445 7.1.1: as if the candidate had been learned from this check.
    const std::uint32_t prflx = reTurn::computeCandidatePriority(110, 65535, component);
    // 0 stands for a priority that has not been set, and the computed one is used.
    const std::uint32_t priority = at(component).priority;
    at(component).checkedMs = resip::Clock::monoMs();
    // Remembers the role that this check claims. Ours may change before the answer comes, and
    // onCheckFailure() compares the two.
    pair.asControlling = isControlling();
    // The new id replaces the former one in the pair, and answers are matched by it.
    pair.transactionId = flow(component)->socket().sendConnectivityCheck(
        {.target = pair.remote.address,
         .viaRelay = pair.isRelayed(),
         .priority = priority != 0 ? priority : prflx,
         .controlling = pair.asControlling,
         .tieBreaker = mTieBreaker,
         .useCandidate = useCandidate,
         .maxTransmissions = maxTransmissions,
         .intervalMs = kIntervalMs});
    LOG_AT(Debug, FLOWMANAGER,
           "Flow::onTimer(): " << describe(component) << " (connchk) (tid=" << pair.transactionId
                               << ") [usingRelay=" << pair.isRelayed()
                               << "]) for candidate-pair:\n\t\t" << pair);
}

void IceAgent::onCheckSuccess(unsigned component, const resip::Data& id, const StunTuple& mapped,
                              const StunTuple& from, bool viaRelay) {
    Component& one = at(component);
    // An answer on the chosen path is only a sign of life; the choice stands.
    if (one.nominated && one.nominated->transactionId == id) {
        one.heardMs = resip::Clock::monoMs();
        return;
    }
    LOG_AT(Info, FLOWMANAGER,
           "Flow::processCandidate(): " << flow(component) << " (" << nameOf(component)
                                        << ") Reflexive: " << mapped << " Server-Tuple: " << from
                                        << " Relay: " << (viaRelay ? "yes" : "no")
                                        << " TID: " << id);
    const IceCandidatePair* const pair = one.list.onSuccess(id, mapped, from, viaRelay);
    if (!pair) return;
    // Once complete, a success can come from the check that follow() has sent to a new address of
    // the peer. nominate() would ignore it, as it acts only while checking, so the pair is taken
    // directly.
    one.state == State::Complete ? take(component, *pair) : nominate(component);
}

void IceAgent::onCheckFailure(unsigned component, const resip::Data& id, int error) {
    IceCandidatePair* const pair = at(component).list.onFailure(id);
    if (!pair) return;
    if (error == kRoleConflict) {
        // RFC 8445 7.2.5.1. Of several such answers only the first changes the role.
        if (pair->asControlling == isControlling()) mIsControlling = !isControlling();
        return check(component, *pair);
    }
    nominate(component);  // what was waiting for this pair
}

// ---- Checks of the peer

bool IceAgent::acceptsRoleOf(const IncomingCheck& check) {
    // There is a conflict only if both sides claim the same role. With tie-breakers 9 for us and 5
    // for the peer, we refuse if both control, and take over control if neither does. With 5 and 9
    // we yield in the first case and refuse in the second. On a tie we control.
    const auto same = isControlling() ? IncomingCheck::PeerRole::Controlling
                                      : IncomingCheck::PeerRole::Controlled;
    if (!mIsControlling || check.role != same) return true;
    // RFC 8445 7.3.1.1: the larger tie-breaker controls.
    const bool weControl = mTieBreaker >= check.tieBreaker;
    if (weControl == isControlling()) return false;
    LOG_AT(Info, FLOWMANAGER,
           "{{ICE}} role conflict: we are " << (weControl ? "controlling" : "controlled")
                                            << " from now on");
    mIsControlling = weControl;
    return true;
}

void IceAgent::onIncomingCheck(unsigned component, const IncomingCheck& incoming) {
    Component& one = at(component);
    FlowImpl* const receiver = flow(component);
    if (!receiver) return;
    // Proof that the peer speaks ICE. From now on onHeard() no longer takes media from an unknown
    // address as a sign that it does not.
    mPeerChecks = true;
    // With the path chosen, a check starts no new search: it may get our choice repeated, and it
    // counts as hearing from the peer.
    if (one.state == State::Complete) {
        nominateAgain(component, incoming);
        return onHeard(component, incoming.source, incoming.viaRelay);
    }
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onIncomingBindRequestProcessed(): " << receiver << " , sourceTupleFromWire="
                                                      << incoming.source
                                                      << ", fromRelay=" << incoming.viaRelay);
    one.list.setLocal(receiver->getLocalTuple(), receiver->getRelayTuple());
    // The list notes the check even if our own search has not begun, so that a peer who is early
    // is not forgotten.
    IceCandidatePair* const pair = one.list.onIncomingCheck(incoming);
    if (!pair || one.state != State::Checking || !mIsControlling) return;
    if (incoming.useCandidate) {
        const bool works = pair->state == IceCandidatePair::State::Succeeded;
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::onIncomingBindRequestProcessed(): "
                   << receiver << " {{ICE}} " << (works ? "succeeded" : "in progress")
                   << " candidate nominated by peer: local=" << pair->local.address
                   << ", remote=" << pair->remote.address);
    }
    // A check from the peer shows that this way may work, so it is tried at once, without waiting
    // for its tick and even if it has failed before. A check under way is hurried along rather
    // than doubled. For a pair that has succeeded, the peer's word may have been all that was
    // lacking.
    switch (pair->state) {
        case IceCandidatePair::State::Waiting:
        case IceCandidatePair::State::Failed:
            return check(component, *pair);
        case IceCandidatePair::State::InProgress:
            return receiver->socket().retriggerConnectivityCheck(pair->transactionId);
        case IceCandidatePair::State::Succeeded:
            return nominate(component);
    }
}

// The controlled side leaves the choice to the peer for 6 s from the start of the search and then
// chooses by itself. tick() calls nominate() each time, so no event is needed for that.
bool IceAgent::isLeftToUs() const {
    return !isControlling() && resip::Clock::monoMs() >= mStartedMs + kPeersChoiceMs;
}

/// A peer that has heard of our choice before it had our description knows nothing of it any more,
/// and goes on checking.
void IceAgent::nominateAgain(unsigned component, const IncomingCheck& incoming) {
    Component& one = at(component);
    const bool isOurs = one.nominated->leadsTo(incoming.source, incoming.viaRelay);
    const std::uint64_t now = resip::Clock::monoMs();
    // At most one telling in 500 ms. take() sets toldAgainMs to 0, so the first is not held back.
    if (!isControlling() || !isOurs || now < one.toldAgainMs + kBetweenTellingsMs) return;
    one.toldAgainMs = now;
    send(component, *one.nominated, true, kTransmissions);
}

void IceAgent::onHeard(unsigned component, const StunTuple& source, bool viaRelay) {
    Component& one = at(component);
    const std::uint64_t now = resip::Clock::monoMs();
    if (one.nominated && one.nominated->leadsTo(source, viaRelay)) {
        one.heardMs = now;
        return;
    }
    // Some answer checks at the candidates they name, but have their media elsewhere.
    const bool isLed = one.state == State::Checking || one.state == State::Complete;
    // Media from the address in the description, which is no candidate, by a peer that has never
    // checked us: ICE leads nowhere, and even a path already chosen is given up.
    if (isLed && !mPeerChecks && !knows(component, source) &&
        flow(component)->isDescribed(source)) {
        return fail(component);
    }
    // While the chosen path has been heard within 3 s, packets from elsewhere do not move it.
    if (one.state == State::Complete && now >= one.heardMs + kGoneMs) {
        // His router has given him another port, or he has unplugged a cable. He may not know it.
        follow(component, source, viaRelay);
    }
}

// Treats the source as if a check had come from there, and checks it in return. Media move only
// when that check succeeds and onCheckSuccess() takes the pair. While it is in progress, further
// packets from there start no other.
void IceAgent::follow(unsigned component, const StunTuple& peer, bool viaRelay) {
    IceCandidatePair* const pair =
        at(component).list.onIncomingCheck({.source = peer, .viaRelay = viaRelay});
    const bool isOpen = pair && pair->state == IceCandidatePair::State::InProgress;
    if (pair && !isOpen) check(component, *pair);
}

// ---- The choice

void IceAgent::nominate(unsigned component) {
    Component& one = at(component);
    Component& rtp = at(kRtp);
    FlowImpl* const receiver = flow(component);
    if (one.state != State::Checking || !receiver) return;
    const bool isRtcp = component == kRtcp;
    // When we control, RTCP waits for RTP's pair. When the peer controls, it may choose for RTCP
    // first, and that is accepted.
    if (isRtcp && isControlling() && !rtp.nominated) return;
    const IceCandidatePair* pair = isControlling() ? nullptr : one.list.chosenByPeer();
    if (!pair && (isControlling() || isLeftToUs())) {
        // If RTP has chosen at 5000 ms, RTCP is held to a similar way until 5199 ms; from 5200 ms
        // on it may take another. Until a pair is found, each tick tries again.
        const bool shallBeLikeRtp =
            isRtcp && rtp.nominated && resip::Clock::monoMs() < rtp.chosenMs + kLikeRtpMs;
        pair = one.list.choose(shallBeLikeRtp ? &*rtp.nominated : nullptr);
    }
    if (!pair) return;

    take(component, *pair);
    if (isRtcp || at(kRtcp).state != State::Checking) return finishIfComplete();
    // Only RTP gets here, so the call below goes one level deep and no further.
    at(kRtcp).list.prefer(*one.nominated);
    nominate(kRtcp);  // the peer's checks may have found one already
}

// Settles the component on a pair, both at the end of the search and later, when the peer has
// moved.
void IceAgent::take(unsigned component, const IceCandidatePair& pair) {
    Component& one = at(component);
    FlowImpl* const receiver = flow(component);
    // A copy, which keeps its own transaction id and does not change with the pair in the list.
    one.nominated = pair;
    one.chosenMs = one.heardMs = resip::Clock::monoMs();
    one.toldAgainMs = 0;
    // A fresh allowance, so that follow() can still check a new address after a search that has
    // used up its packets.
    one.packetsLeft = kMostPackets;
    one.state = State::Complete;
    LOG_AT(Info, FLOWMANAGER,
           "Flow::processCandidate(): " << receiver << " {{ICE}} nominating ICE candidate pair ("
                                        << nameOf(component) << ") " << ends(pair));
    // Has to come before the check below, which would otherwise be cancelled with the rest. The
    // list is told as well, so that it does not go on counting those checks as pending.
    receiver->socket().cancelPendingChecks();
    one.list.onChecksCancelled();
    if (isControlling()) {
        send(component, *one.nominated, true, kTransmissions);
        LOG_AT(Info, FLOWMANAGER,
               "Flow::processCandidate(): "
                   << receiver
                   << " {{ICE}} nominated ICE candidate pair and sent conn chk (with "
                      "USE-CANDIDATE) ("
                   << nameOf(component) << ") " << ends(*one.nominated));
    }
    LOG_AT(Info, FLOWMANAGER,
           "Flow::connectToNominatedCandidate(): " << describe(component) << ' '
                                                   << ends(*one.nominated));
    receiver->usePath(*one.nominated);
    LOG_AT(Debug, FLOWMANAGER,
           "Flow::connectToNominatedCandidate(): ICE complete: " << report(component));
}

// RTCP holds up the end while it is wanted or being checked. If it is still Idle, that lasts only
// 200 ms: RTP complete after 60 ms waits for the rest, and then finishes alone. Without a flow of
// its own, or given up, RTCP is not missed.
bool IceAgent::lacksRtcp() const {
    const State state = at(kRtcp).state;
    if (!flow(kRtcp) || state == State::Complete || state == State::Without) return false;
    // The owner speaks of one flow after the other, or of RTP alone.
    return state != State::Idle || resip::Clock::monoMs() < mStartedMs + kOwnerMs;
}

void IceAgent::finishIfComplete() {
    // The stage lets each search report its success once. A path that changes later goes through
    // take() alone.
    if (mStage != Stage::Looking || at(kRtp).state != State::Complete || lacksRtcp()) return;
    mStage = Stage::Found;
    wait(kGoneMs);
    mHasPaths = true;
    // The routes are published before the stream is told that ICE is complete.
    mStream.publishRoutes();
    mStream.onIceComplete(isControlling());
}

void IceAgent::doWithoutRtcp() {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onBindFailure: " << flow(kRtcp) << " RTCP finds no way, and RTP does without it. "
                                   << report(kRtcp));
    // Without counts as settled in lacksRtcp(), so the caller can finish with RTP alone.
    at(kRtcp).state = State::Without;
    flow(kRtcp)->goByDescription();
}

// An empty list has 6 s, in which the peer's checks may still fill it. One whose pairs have all
// failed is kept for 2 s if we control and for 6 s if not, counted from the start of the search.
bool IceAgent::isHopeless(const Component& one, std::uint64_t passedMs) const {
    if (one.list.pairs().empty()) return passedMs > kEmptyListMs;
    // A peer with several addresses may answer from another one than it has named: our check fails
    // at once, and its own tells the way (RFC 8863).
    const unsigned transmissions = isControlling() ? kTransmissions : kTransmissionsAsControlled;
    return one.list.hasFailed() && passedMs >= transmissions * kIntervalMs;
}

// Ends the search for both components, even if one of them has a path.
void IceAgent::fail(unsigned component) {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onBindFailure: "
               << flow(component) << ' ' << nameOf(component) << ": all "
               << at(component).list.pairs().size()
               << " remote candidates have failed; no more remote candidates to try. "
               << report(component));
    // Comes after the log, which still needs the lists, and before the stage, which it would set
    // back to Idle.
    restart();
    mStage = Stage::Failed;
    mHasPaths = true;
    mStream.onIceFailed(isControlling());
}

// Null before the choice. The pointer leads into the component: a later take() changes what it
// shows, and restart() ends it.
const IceCandidatePair* IceAgent::nominated(unsigned component) const {
    const auto& pair = at(component).nominated;
    return pair ? &*pair : nullptr;
}

bool IceAgent::knows(unsigned component, const StunTuple& remote) const {
    return at(component).list.knows(remote);
}

}  // namespace flowmanager
