/*
 * Runs one media flow on its reactor: opens a socket, learns the flow's addresses, settles on a
 * way to the peer and carries media and DTLS over it. mState leads through asking a server to
 * Ready or Failed, and a destination set earlier waits in mPending until becomeReady(). Directly
 * or through ICE, a destination ends in setPath(), on which the published route, the peer watch
 * and DTLS depend. Senders see the flow only as a SendRoute snapshot, so a change to path, keys,
 * copies or further destinations needs publishRoute(). Setters such as setActiveDestination() hop
 * to the reactor through post(), and shutdown() clears mStream, which delayed work tests before it
 * runs.
 */
#include "FlowImpl.h"

#include "DatagramSocket.h"
#include "MediaStreamImpl.h"
#include "SrtpSession.h"
#include "StunMessage.h"
#include "TransportLog.h"
#include "base/Clock.h"

namespace flowmanager {

using reTurn::asio_error_code;
using reTurn::StunTuple;
using reTurn::TurnAsyncSocket;

namespace {

// How much later than its address the server may tell the relay, besides its way there and back.
constexpr int kRelayPatienceMs = 500;

// Some peers send nothing before they have checked each of our addresses, and try a silent one for
// five seconds.
constexpr int kRelayFarewellMs = 3000;

/// RFC 5761 4: the packet types 192 to 223 are RTCP.
bool looksLikeRtcp(std::span<const std::uint8_t> packet) {
    // The second byte of an RTP packet is its marker bit and payload type, so payload type 96 with
    // the marker gives 128 + 96 = 224, just outside the range, while an RTCP sender report has 200
    // and falls inside. The size test comes first to keep the read within the packet.
    return packet.size() > 1 && packet[1] >= 192 && packet[1] <= 223;
}

// Port 0 and the wildcard address can both stand in a description, but nothing can be sent to
// either, so callers treat such a peer as no peer.
bool isUsable(const StunTuple& peer) {
    return peer.getPort() != 0 && !peer.getAddress().isAnyAddress();
}

// A host name does not parse as a number and so counts as somewhere; connectDirectly() has it
// resolved later.
bool isNowhere(const resip::Data& address) {
    const auto numeric = resip::GenericIPAddress::parse(address);
    return numeric && numeric->isAnyAddress();
}

StunTuple tupleOf(const resip::Data& address, std::uint16_t port) {
    return StunTuple(StunTuple::UDP, address, port);
}

}  // namespace

FlowImpl::FlowImpl(MediaStreamImpl& stream, unsigned component, const StunTuple& local)
    : mReactor(stream.reactor()),
      mComponent(component),
      mLocal(local),
      mStream(&stream),
      mReceiver(*this, component) {
    LOG_AT(Debug, FLOWMANAGER, "Flow(): " << this);
    // mPath is still unset here, so beginDtls() returns before it reaches letPeerIn(). That
    // matters because shared_from_this() does not work inside a constructor.
    resetDtls();
}

// Queues work for the reactor thread. The captured self keeps the flow alive, which is why the
// work passed in may hold a bare this. mStream is tested when the work runs and not when it is
// queued, so whatever is still waiting at shutdown() is dropped, and work may use mStream without
// a test of its own.
template <typename Work>
void FlowImpl::post(Work work) {
    mReactor->post(resip::makeStaticReadCallback(
        [self = shared_from_this(), work = std::move(work)]() mutable {
            if (self->mStream) work();
        }));
}

const char* FlowImpl::nameOf(State state) {
    // Indexed by the value of the state, so the names must stand in the order of the enumeration,
    // and a new state needs its name at the same place.
    static constexpr const char* kNames[] = {
        "Unconnected", "ConnectingServer", "Binding", "Allocating", "Ready", "Failed"};
    return kNames[static_cast<int>(state)];
}

// Only records and logs the change. Whether a step is allowed from the present state is for the
// caller to test first.
void FlowImpl::enter(State next) {
    const auto old = std::exchange(mState, next);
    LOG_AT(Info, FLOWMANAGER,
           "Flow::changeFlowState: " << this << ", oldState=" << nameOf(old) << ", newState="
                                     << nameOf(next) << ", componentId=" << mComponent);
}

// Reads mSocket without a test, so it may be called only while there is a socket.
void FlowImpl::logFailure(const char* step, const asio_error_code& error) const {
    LOG_AT(Warning, FLOWMANAGER,
           "Flow::" << step << ": " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                    << " error=" << error.value << '(' << error << "), componentId=" << mComponent);
}

// ---- Gathering addresses

void FlowImpl::initialize() {
    mSocket = mStream->sockets().createSocket(*mReactor, mStream->resolver(), *this, mLocal,
                                              mStream->settings().mediaKind);
    LOG_AT(Info, FLOWMANAGER,
           "Flow(): " << this << " flow created for " << mLocal << "  ComponentId=" << mComponent);
    // Without a socket the flow does nothing more: activate() returns at once and connectTo()
    // drops its destination.
    if (!mSocket) return;
    // The bound address replaces the one asked for, since the system picks the port if 0 was
    // asked. A bind error is only kept here; activate() reports it through fail().
    if (mSocket->bindError() == asio_error_code{}) {
        std::lock_guard lock(mAddressMutex);
        mLocal = mSocket->getLocalTuple();
    }
    const auto& settings = mStream->settings();
    mSocket->setLocalPassword(settings.icePassword);
    // Behind some firewalls no server answers, and the caller waits as well as who is called.
    if (mStream->mayLackServer()) mSocket->hurryServer();
    if (settings.mode == MediaStream::NoNatTraversal || settings.user.empty() ||
        settings.password.empty()) {
        return;
    }
    mSocket->setCredentials(settings.user, settings.password, false);
    mSocket->setTurnCredentials(settings.user, settings.password, false);
}

void FlowImpl::activate(std::uint8_t portProperties, std::uint64_t reservationToken) {
    if (!mSocket) return;
    // Both wishes are kept in members because askServer() can run several times, for another
    // server address or after a refusal, and sends them each time.
    mPortProperties = portProperties;
    mReservationToken = reservationToken;
    if (const auto error = mSocket->bindError(); error != asio_error_code{}) {
        logFailure("activate", error);
        return fail(error);
    }
    const auto& settings = mStream->settings();
    // With a server the flow goes on in onConnectSuccess() or onConnectFailure(). Without one it
    // is Ready before this method returns.
    if (settings.mode != MediaStream::NoNatTraversal && !settings.serverHost.empty()) {
        enter(State::ConnectingServer);
        mSocket->connect(settings.serverHost, settings.serverPort);
        return;
    }
    if (settings.mode != MediaStream::NoNatTraversal) {
        std::lock_guard lock(mAddressMutex);
        // No server can tell how the flow looks from outside, so the local address has to serve as
        // the reflexive one too.
        mReflexive = mLocal;
    }
    becomeReady();
}

void FlowImpl::onConnectSuccess(const StunTuple& server) {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onConnectSuccess: " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                                      << ", address=" << server.getAddress().addressText()
                                      << ", port=" << server.getPort() << ", componentId="
                                      << mComponent << ", flowState=" << nameOf(mState));
    if (mMuxed) return;
    // Two kinds of connect end here. In ConnectingServer it is the server that was reached; later
    // it is a peer given by host name, marked by mLooksForPeer. The exchange clears the mark, so a
    // second report changes nothing.
    if (mState == State::ConnectingServer) {
        askServer();
    } else if (std::exchange(mLooksForPeer, false)) {
        setPath(DtlsAssociations::Peer{server});
    }
}

void FlowImpl::askServer() {
    const auto& settings = mStream->settings();
    // TurnAllocation sends an Allocate alone, and ICE with TURN sends both an Allocate and a
    // Binding request while the state is Allocating. In the other cases a Binding request alone
    // goes out in state Binding.
    const bool allocates = settings.mode == MediaStream::TurnAllocation ||
                           (settings.mode == MediaStream::Ice && settings.turnInIce);
    enter(allocates ? State::Allocating : State::Binding);
    // Start of the round trip that waitForRelay() measures.
    mAskedMs = resip::Clock::monoMs();
    if (allocates) {
        mSocket->createAllocation(TurnAsyncSocket::kUnspecified, TurnAsyncSocket::kUnspecified,
                                  mPortProperties, mReservationToken);
    }
    // A server that knows no TURN may say nothing to an Allocate.
    if (settings.mode != MediaStream::TurnAllocation) mSocket->sendBindRequest();
}

void FlowImpl::waitForRelay() {
    // The server asks for the password first.
    const int wayMs = static_cast<int>(resip::Clock::monoMs() - mAskedMs);
    // If the Binding answer took 80 ms, the relay gets another 80 + 500 = 580 ms. The timer is not
    // cancelled when the allocation comes in time; it then finds the state changed and does
    // nothing.
    mReactor->postMS(resip::makeStaticReadCallback([self = shared_from_this()] {
                         if (self->mStream && self->mState == State::Allocating) {
                             self->becomeReady();
                         }
                     }),
                     wayMs + kRelayPatienceMs);
}

void FlowImpl::onConnectFailure(const asio_error_code& error) {
    logFailure("onConnectFailure", error);
    // Losing the server ends the flow in Failed. A peer's name that does not resolve only clears
    // the path, so the flow stays Ready and can take another destination.
    if (mState == State::ConnectingServer) return fail(error);
    if (!std::exchange(mLooksForPeer, false)) return;
    setPath(std::nullopt);
    mStream->onFlowError(mComponent, static_cast<unsigned>(error.value));
}

void FlowImpl::onBindSuccess(const StunTuple& reflexive, const StunTuple& from, bool viaRelay,
                             const resip::Data& id) {
    // Once Ready, no server is being asked any more, so the answer belongs to a connectivity
    // check, which ICE finds again by its transaction id.
    if (mState == State::Ready) {
        return mStream->ice().onCheckSuccess(mComponent, id, reflexive, from, viaRelay);
    }
    // An answer that comes after the flow has failed, or before it has asked, must not move the
    // state.
    if (mState != State::Binding && mState != State::Allocating) return;
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onBindSuccess: " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                                   << ", reflexive=" << reflexive << ", componentId=" << mComponent
                                   << ", stunServer=" << from << ", fromRelay=" << viaRelay
                                   << ", flowState=" << nameOf(mState));
    {
        std::lock_guard lock(mAddressMutex);
        mReflexive = reflexive;
    }
    // The peer may turn out not to speak ICE, and then there is no use for a relay.
    const bool needsRelay = mState == State::Allocating && mStream->usesIce();
    // In Allocating the Binding answer may overtake the relay. Becoming Ready at once would leave
    // the relayed address out, so with ICE the flow waits a limited time for it.
    needsRelay ? waitForRelay() : becomeReady();
}

void FlowImpl::onBindFailure(const asio_error_code& error, const StunTuple& from, bool viaRelay,
                             const resip::Data& id) {
    LOG_AT(Warning, FLOWMANAGER,
           "Flow::onBindFailure: " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                                   << " error=" << error.value << '(' << error
                                   << "), remote STUN-capable address=" << from
                                   << ", fromRelay=" << viaRelay << "  tid=" << id);
    if (mState == State::Ready) return mStream->ice().onCheckFailure(mComponent, id, error.value);
    // While Allocating, a lost Binding request decides nothing: the Allocate sent beside it has
    // its own answer or failure.
    if (mState != State::Binding) return;
    if (mSocket->useNextServerAddress()) {
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::onBindFailure: " << this << " trying next A record: "
                                       << mSocket->getConnectedTuple());
        return askServer();
    }
    becomeReady();  // with the local address alone
}

void FlowImpl::onAllocationSuccess(const StunTuple& reflexive, const StunTuple& relayed,
                                   unsigned lifetime, unsigned bandwidth,
                                   std::uint64_t reservationToken) {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onAllocationSuccess: " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                                         << ", reflexive=" << reflexive << ", relay=" << relayed
                                         << ", lifetime=" << lifetime << ", bandwidth=" << bandwidth
                                         << ", reservationToken=" << reservationToken
                                         << ", componentId=" << mComponent);
    // It may have been given up while the server was busy.
    const bool isWanted = mState == State::Allocating && !mMuxed &&
                          mStream->settings().mode != MediaStream::StunBindDiscovery;
    // An allocation that arrives after the timer of waitForRelay() has already made the flow Ready
    // is handed back, or the server would hold it for nobody.
    if (!isWanted) mSocket->destroyAllocation();
    if (mState != State::Allocating) return;
    {
        std::lock_guard lock(mAddressMutex);
        // The reflexive address is good even if the relay is not wanted, so only mRelay depends on
        // isWanted.
        mReflexive = reflexive;
        if (isWanted) mRelay = relayed;
    }
    mReservationToken = reservationToken;
    becomeReady();
}

// Falls back step by step: the next server address if this one is silent, the same server without
// port wishes, then whatever reflexive address is known, and last a plain Binding request.
// TurnAllocation cannot do without a relay and fails before the last two.
void FlowImpl::onAllocationFailure(const asio_error_code& error) {
    if (mState != State::Allocating) return;
    logFailure("onAllocationFailure", error);
    const bool isSilent = error.value == asio_error_code::ResponseTimeout;
    if (isSilent && mSocket->useNextServerAddress()) return askServer();
    // Not every server lends neighbouring ports, and a description can name any.
    const bool isChoosy =
        mPortProperties != TurnAsyncSocket::kNoPortProperties || mReservationToken != 0;
    if (isChoosy && (error.value == 420 || error.value == 508)) {
        // Clearing both wishes makes isChoosy false the next time, so this retry happens once and
        // cannot go round in a circle.
        mPortProperties = TurnAsyncSocket::kNoPortProperties;
        mReservationToken = 0;
        return askServer();
    }
    if (mStream->settings().mode == MediaStream::TurnAllocation) return fail(error);
    // A Binding request went out beside the Allocate, and its answer may have come first. A
    // default tuple means that none has.
    if (mReflexive != StunTuple()) return becomeReady();
    if (isSilent) return fail(error);
    enter(State::Binding);
    mSocket->sendBindRequest();
}

void FlowImpl::onRefreshSuccess(unsigned lifetime) {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::onRefreshSuccess: " << this << " socketDesc=" << mSocket->getSocketDescriptor()
                                      << ", lifetime=" << lifetime
                                      << ", componentId=" << mComponent);
    // Lifetime 0 confirms that the allocation has been given up, so a route that led through it
    // has to be built again.
    if (lifetime == 0) publishRoute();
}

void FlowImpl::onRefreshFailure(const asio_error_code& error) {
    logFailure("onRefreshFailure", error);
    if (mSocket->hasAllocation()) return;
    // The stream hears of the loss only if the relay mattered: the path leads through it, or no
    // path is chosen yet and it might have. A flow with a direct path goes on without it.
    const bool isNeeded = !mMuxed && (!mPath || mPath->viaRelay);
    publishRoute();
    if (isNeeded) mStream->onRelayLost();
}

void FlowImpl::onChannelBindSuccess(std::uint16_t) {
    // The published route is a snapshot, so it is built again to take in what the socket now says
    // about the way through the relay.
    publishRoute();
}

void FlowImpl::onChannelBindFailure(const asio_error_code&) {
    publishRoute();
}

void FlowImpl::becomeReady() {
    // The state must be Ready before connectTo() runs, or the destination would go straight back
    // into mPending.
    enter(State::Ready);
    const auto pending = std::exchange(mPending, std::nullopt);
    mStream->onFlowReady(mComponent);
    if (pending) connectTo(*pending);
}

void FlowImpl::fail(const asio_error_code& error) {
    enter(State::Failed);
    // A negative value is no STUN code and would turn into a huge number as unsigned, -1 into
    // 4294967295, so the socket's own error is passed on instead.
    mStream->onFlowError(mComponent,
                         static_cast<unsigned>(error.value < 0 ? error.socketError : error.value));
}

// ---- Addresses

StunTuple FlowImpl::getLocalTuple() const {
    // The reactor thread writes the addresses under this mutex. The caller gets a copy, which
    // later changes do not touch.
    std::lock_guard lock(mAddressMutex);
    return mLocal;
}

StunTuple FlowImpl::getReflexiveTuple() const {
    std::lock_guard lock(mAddressMutex);
    return mReflexive;
}

StunTuple FlowImpl::getRelayTuple() const {
    std::lock_guard lock(mAddressMutex);
    return mRelay;
}

StunTuple FlowImpl::getSessionTuple() const {
    // TurnAllocation answers with the relayed address even while that is still empty.
    // NoNatTraversal gives the local one, and the other modes give the reflexive one once it is
    // known and the local one until then.
    const auto mode = mStream->settings().mode;
    if (mode == MediaStream::TurnAllocation) return mRelay;
    const bool knowsReflexive = mReflexive != StunTuple();
    return mode != MediaStream::NoNatTraversal && knowsReflexive ? mReflexive : mLocal;
}

void FlowImpl::releaseAllocation() {
    if (mSocket && mSocket->hasAllocation()) mSocket->destroyAllocation();
}

void FlowImpl::releaseAllocationSoon() {
    if (!mSocket || !mSocket->hasAllocation()) return;
    // For as long as the relay lives on, the peer's candidates have to be let in through it, or
    // the checks he still sends there would be lost.
    openRelay();
    mReactor->postMS(resip::makeStaticReadCallback([self = shared_from_this()] {
                         // Much can change in those 3000 ms. If the path has gone back to the
                         // relay, or ICE no longer has a nominated pair, the allocation is kept.
                         const bool isIdle = self->mStream && self->mPath &&
                                             !self->mPath->viaRelay &&
                                             self->mStream->ice().nominated(self->mComponent);
                         if (isIdle) self->releaseAllocation();
                     }),
                     kRelayFarewellMs);
}

void FlowImpl::openRelay() {
    if (!mSocket || !mSocket->hasAllocation()) return;
    const auto relaysVersion = getRelayTuple().getAddress().ipVersion();
    for (const IceCandidatePair& pair : mStream->ice().pairs(mComponent)) {
        const StunTuple& peer = pair.remote.address;
        // Peers whose IP version differs from that of the relayed address are passed over: an IPv4
        // relay address is no way to an IPv6 candidate.
        if (peer.getAddress().ipVersion() == relaysVersion) mSocket->admitToRelay(peer);
    }
}

void FlowImpl::setRtcpMuxed() {
    mMuxed = true;
    // Nobody will answer. One that has keys stays: its goodbye would mean the whole medium.
    if (mDtls && !mDtls->isEstablished()) mDtls = nullptr;
    // With mMuxed set, makeRoute() gives nothing, so this withdraws the route. It comes before the
    // release so that no sender is left with a route through a relay that is gone.
    publishRoute();
    releaseAllocation();
}

// ---- The way out

void FlowImpl::setActiveDestination(const resip::Data& address, std::uint16_t port,
                                    std::vector<reTurn::IceCandidate> remote,
                                    std::vector<reTurn::IceCandidate> remoteCandidatesAttribute,
                                    bool credentialsChanged) {
    post([this, destination = Destination{
                    address, port, std::move(remote), std::move(remoteCandidatesAttribute),
                    credentialsChanged}]() mutable { connectTo(std::move(destination)); });
}

void FlowImpl::connectTo(Destination destination) {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::setActiveDestinationImpl(): "
               << this << ' ' << destination.address << ':' << destination.port
               << " Candidates: " << destination.remote.size()
               << " Remote Candidates: " << destination.remoteCandidatesAttribute.size());
    if (!mSocket || mState == State::Failed) return;
    if (mState != State::Ready) {
        // There is room for one destination only: a newer one replaces the one that waits, and
        // becomeReady() uses the last.
        mPending = std::move(destination);
        return;
    }
    // A peer that names no address brings it with his checks.
    if (mStream->usesIce() && (!destination.remote.empty() || isNowhere(destination.address))) {
        connectByIce(destination);
    } else {
        connectDirectly(destination);
    }
}

void FlowImpl::connectByIce(const Destination& destination) {
    // Kept for goByDescription() and isDescribed(), which need the plain address after ICE has
    // taken over.
    mWithoutIce = {.address = destination.address, .port = destination.port};
    IceAgent& ice = mStream->ice();
    const IceCandidatePair* const found = ice.nominated(mComponent);
    if (found && !destination.credentialsChanged) {
        // The controlling side tells which pair is in use, if not always the one that we know.
        const auto told = tupleOf(destination.address, destination.port);
        // A relayed pair is compared with the address as told, since the relay does the sending.
        // For a direct pair the address first takes the form that can be reached from here, or
        // equal peers would look different.
        const auto peer = found->isRelayed() ? told : reachableForm(told, getLocalTuple());
        // Nothing is to be done if the other side names no pair in use, names the one already
        // nominated, or names an address that cannot be sent to.
        if (destination.remoteCandidatesAttribute.empty() || peer == found->remote.address ||
            !isUsable(peer)) {
            return;
        }
        // The peer may not know that his router has given him another port since then.
        const bool canBeChecked =
            std::any_of(destination.remote.begin(), destination.remote.end(),
                        [&](const auto& candidate) { return candidate.address == told; });
        // The address told is among the peer's candidates, so ICE can move to it by itself. Only
        // one that no candidate names falls through to the plain address.
        if (canBeChecked) return ice.follow(mComponent, peer, found->isRelayed());
        LOG_AT(Info, FLOWMANAGER,
               "Flow::setActiveDestinationImpl(): "
                   << this << " ICE mismatch detected; fall back to using c= line");
        return connectDirectly(destination);
    }
    // A nominated pair gets this far only if the credentials have changed. The old session must
    // end before the new candidates are set.
    if (found) ice.restart();
    ice.setRemoteCandidates(mComponent, destination.remote);
}

void FlowImpl::connectDirectly(const Destination& destination) {
    const auto numeric = resip::GenericIPAddress::parse(destination.address, destination.port);
    // Set for a host name, which onConnectSuccess() or onConnectFailure() finishes later. A
    // numeric address clears it, so a late answer for an earlier name cannot overwrite the newer
    // path.
    mLooksForPeer = !numeric;
    if (!numeric) return mSocket->connect(destination.address, destination.port);
    const auto peer = peerAt(*numeric);
    if (!peer) {
        // What ICE has found before it failed may still do.
        if (mStream->settings().mode != MediaStream::Ice) setPath(std::nullopt);
        return;
    }
    // The socket is aimed before setPath(), because watchPeer() in there asks the socket where it
    // sends.
    if (peer->viaRelay) {
        mSocket->doSetActiveDestination(peer->address);
    } else {
        mSocket->setConnectedTuple(peer->address);
    }
    setPath(peer);
}

std::optional<DtlsAssociations::Peer> FlowImpl::peerAt(const resip::GenericIPAddress& told) const {
    // Only TurnAllocation reaches the described address through the relay. The relay sends to it
    // from its own place, so the address is not changed to suit this host.
    const bool viaRelay = mStream->settings().mode == MediaStream::TurnAllocation;
    const StunTuple tuple(StunTuple::UDP, told);
    const StunTuple peer = viaRelay ? tuple : reachableForm(tuple, getLocalTuple());
    if (!isUsable(peer)) return std::nullopt;
    return DtlsAssociations::Peer{peer, viaRelay};
}

void FlowImpl::usePath(const IceCandidatePair& pair) {
    const StunTuple& peer = pair.remote.address;
    // As in connectDirectly(), the socket is aimed before the path is set. The allocation is
    // released only after that, when the new route no longer needs it.
    if (pair.isRelayed()) {
        mSocket->doSetActiveDestination(peer);
    } else {
        mSocket->setConnectedTuple(peer);
    }
    setPath(DtlsAssociations::Peer{peer, pair.isRelayed()});
    if (!pair.isRelayed()) releaseAllocationSoon();  // the old route may have led there until now
}

bool FlowImpl::isDescribed(const StunTuple& peer) const {
    if (!mWithoutIce) return false;
    const auto told = resip::GenericIPAddress::parse(mWithoutIce->address, mWithoutIce->port);
    // Going through peerAt() gives the described address the same form as a path in use; compared
    // raw, the two could differ. A description with a host name matches nobody.
    const auto described = told ? peerAt(*told) : std::nullopt;
    return described && described->address == peer;
}

void FlowImpl::goByDescription() {
    if (!mMuxed && mWithoutIce) connectDirectly(*mWithoutIce);
}

void FlowImpl::setPath(const std::optional<DtlsAssociations::Peer>& path) {
    // mPath has to change first, since the steps below read it. Without a path the watch ends and
    // DTLS does not begin, though mDtls itself stays.
    mPath = path;
    mReceiver.setPeer(path ? std::optional(path->address) : std::nullopt);
    mStream->publishRoutes();
    watchPeer();
    beginDtls();
}

void FlowImpl::watchPeer() {
    mWatch = nullptr;
    SendRoute route;
    // Only the RTP flow watches, and only on a direct path without ICE. The watch is tied to one
    // socket and address, so it must be made anew whenever the destination moves, as answer()
    // does.
    const bool isWanted = mComponent == kRtp && mPath && !mPath->viaRelay && !mStream->usesIce();
    if (!isWanted || !mSocket->describeRoute(route)) return;
    // The callback holds a bare this, which holds good because the flow owns the watch and
    // shutdown() drops it before mStream.
    mWatch = std::make_unique<PeerWatch>(*mReactor, route.socket, route.to,
                                         [this] { mStream->onRelayLost(); });
}

void FlowImpl::publishRoute() {
    const bool opens = mSender->publish(makeRoute());
    // The handler hears only of a publish that opens the way, not of each new route.
    if (const auto handler = mReceiver.handler(); handler && opens) handler->onWayOpened(*this);
}

std::shared_ptr<const SendRoute> FlowImpl::makeRoute() const {
    // While ICE has no path yet, mPath may still be the one from before, so nothing is published
    // on the strength of it.
    const bool isLooking = mStream->usesIce() && !mStream->ice().hasPaths();
    if (!mPath || mMuxed || isLooking) return nullptr;
    // Keys of the stream go before those of this flow's DTLS, the same order as in receiveMedia().
    // With neither, there is a route only if clear media is allowed, and otherwise nothing leaves.
    auto srtp = mStream->outboundSession();
    if (!srtp && mDtls) srtp = mDtls->outboundSession();
    if (!srtp && !mayBeClear()) return nullptr;
    auto route = std::make_shared<SendRoute>();
    if (!mSocket->describeRoute(*route)) return nullptr;
    route->srtp = srtp;
    // A paused path stays in the route with 0 copies, so the further destinations go on getting
    // theirs.
    route->copies = mIsPaused ? 0 : mCopies;
    route->further = mFurther.destinations(mCopies);
    return route;
}

void FlowImpl::setDscp(int dscp) {
    post([this, dscp] {
        if (mSocket) mSocket->setDscp(dscp);
    });
}

void FlowImpl::setRedundancyFactor(unsigned factor) {
    post([this, factor] {
        // A factor of 0 counts as 1, since 0 copies would silence the flow; pausing has its own
        // flag.
        mCopies = std::max(factor, 1U);
        publishRoute();
    });
}

void FlowImpl::addAdditionalDestinationWithQos(const resip::Data& address, std::uint16_t port,
                                               int dscp) {
    // The address is converted in the capture, on the caller's thread, which is why it goes
    // through the locking getLocalTuple().
    post([this, peer = reachableForm(tupleOf(address, port), getLocalTuple()), dscp] {
        if (!mSocket || !isUsable(peer)) return;
        auto any = mLocal.getAddress();
        // Port 0 lets the system choose, as the flow's own port is already taken on this address.
        // A socket of its own gives the destination its own DSCP.
        any.setPort(0);
        auto socket = mStream->sockets().createSocket(*mReactor, mStream->resolver(), *this,
                                                      StunTuple(StunTuple::UDP, any),
                                                      mStream->settings().mediaKind);
        if (!socket) return;
        socket->setConnectedTuple(peer);
        socket->setDscp(dscp);
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::addAdditionalDestinationWithQosImpl(): fd: "
                   << mSocket->getSocketDescriptor() << " additional dest-address: " << peer
                   << " additional fd: " << socket->getSocketDescriptor() << " dscp: " << dscp);
        mFurther.add(std::move(socket));
        publishRoute();
    });
}

void FlowImpl::removeAdditionalDestination(const resip::Data& address, std::uint16_t port) {
    // The same conversion as when the destination was added; a raw address might not match the one
    // stored.
    post([this, peer = reachableForm(tupleOf(address, port), getLocalTuple())] {
        const auto removed = mFurther.remove(peer);
        LOG_AT(Debug, FLOWMANAGER,
               "Flow::removeAdditionalDestinationImpl(): " << this << " address: " << peer
                                                           << " removed: " << removed);
        publishRoute();
    });
}

void FlowImpl::pauseTxMedia(const resip::Data& address, std::uint16_t port) {
    post([this, peer = reachableForm(tupleOf(address, port), getLocalTuple())] {
        LOG_AT(Debug, FLOWMANAGER, "Flow::pauseTxMediaImpl(): " << this << " address: " << peer);
        // The address may be that of the main path, of a further destination or of both, so both
        // are tried.
        if (mPath && mPath->address == peer) mIsPaused = true;
        mFurther.pause(peer);
        publishRoute();
    });
}

// ---- ICE

void FlowImpl::setIceRole(bool controlling) {
    post([=, this] { mStream->ice().setRole(controlling); });
}

void FlowImpl::setPriority(std::uint32_t priority) {
    post([=, this] { mStream->ice().setPriority(mComponent, priority); });
}

void FlowImpl::setIceCredentials(const resip::Data& user, const resip::Data& password) {
    if (!mSocket) return;
    mSocket->setCredentials(user, password, true);
    // A user name "peer:own" splits at position 4 and makes the local name "own:peer", because
    // checks that arrive carry the two halves the other way round. Without a colon the local name
    // stays as it was.
    if (const auto colon = user.find(":"); colon != resip::Data::npos) {
        mSocket->setLocalUsername(user.substr(colon + 1) + ":" + user.substr(0, colon));
    }
}

void FlowImpl::setLocalIcePassword(const resip::Data& password) {
    if (mSocket) mSocket->setLocalPassword(password);
}

bool FlowImpl::acceptsRoleOf(const reTurn::IncomingCheck& check) {
    return mStream->ice().acceptsRoleOf(check);
}

void FlowImpl::onIncomingBindRequestProcessed(const reTurn::IncomingCheck& check) {
    if (mStream->usesIce()) mStream->ice().onIncomingCheck(mComponent, check);
}

// ---- DTLS

void FlowImpl::setRemoteSDPFingerprint(const resip::Data& fingerprint) {
    if (fingerprint.empty()) return;
    post([=, this] {
        // Called even if this flow has no DTLS, for the fingerprint binds the whole stream.
        mStream->requireSecurity();
        if (mDtls) mDtls->setRemoteFingerprint(fingerprint);
    });
}

void FlowImpl::createDtlsClient(const resip::Data& address, std::uint16_t port) {
    post([=, this] {
        if (!mDtls) return;
        // RFC 5763 6.6: without ICE, whoever names another address waits for another handshake.
        const auto numeric = resip::GenericIPAddress::parse(address, port);
        const auto peer = numeric && !mStream->usesIce() ? peerAt(*numeric) : std::nullopt;
        mDtls->createClient(peer);
        mStream->onDtlsBegun();
        const bool isLooking = mStream->usesIce() && !mStream->ice().nominated(mComponent);
        // A named peer begins now only if the path already leads to him. Without a name it is
        // enough that ICE has nominated a pair or is not in use. In the other cases setPath()
        // calls beginDtls() later.
        const bool isThere = peer ? peer == mPath : !isLooking;
        if (isThere) beginDtls();  // or else the way there comes next
    });
}

void FlowImpl::leaveDtlsToPeer() {
    post([this] {
        if (mDtls) mDtls->endClient();
    });
}

void FlowImpl::startDtlsClient() {
    post([this] { beginDtls(); });
}

void FlowImpl::resetDtls() {
    DtlsAssociations::Owner& owner = *this;
    // An empty one has no association to forget and is kept. Otherwise the old one is replaced,
    // and the handshake begins again at once if there is a path.
    if (mMuxed || !mStream->dtls() || (mDtls && mDtls->isEmpty())) return;
    mDtls = std::make_unique<DtlsAssociations>(*mReactor, mStream->dtls(), mComponent, owner);
    beginDtls();
}

DtlsAssociations::Keys FlowImpl::handOverDtls() {
    return mDtls ? mDtls->handOver() : DtlsAssociations::Keys();
}

void FlowImpl::inheritDtls(DtlsAssociations::Keys former) {
    // Keys handed to a flow without DTLS are dropped, so mDtls has to exist before this call.
    if (mDtls) mDtls->inherit(std::move(former));
}

void FlowImpl::beginDtls() {
    // Path and DTLS can come in either order. Both sides call this, and whichever comes last sets
    // things going.
    if (!mDtls || !mPath) return;
    mDtls->setPeer(*mPath);
    letPeerIn(0);
}

// Sends STUN requests towards the peer so that a NAT or firewall on this side lets his handshake
// in. Numbers 0 to 19 go out 500 ms apart, the last 19 x 500 = 9500 ms after the first. The
// conditions are tested anew each time, so it stops early once an association exists, the stream
// has outbound keys or ICE takes over.
void FlowImpl::letPeerIn(int sent) {
    constexpr int kChecks = 20;  // his side may get our description late
    const bool isWaitedFor = mPath && mDtls && mDtls->isEmpty() && mStream->isSecure() &&
                             !mStream->outboundSession() && !mStream->usesIce();
    if (sent == kChecks || !isWaitedFor) return;
    const std::string check =
        reTurn::StunMessage(reTurn::StunMessage::Request, reTurn::StunMessage::Binding)
            .encode({}, true);
    sendRecord(*mPath, {reinterpret_cast<const std::uint8_t*>(check.data()), check.size()});
    // Media relays begin at the address of our description, which a router has made useless, and
    // learn the right one from DTLS alone.
    if (sent > 0) mDtls->askToBeginAnew();
    constexpr int kPeriodMs = 500;
    mReactor->postMS(resip::makeStaticReadCallback([self = shared_from_this(), sent] {
                         if (self->mStream) self->letPeerIn(sent + 1);
                     }),
                     kPeriodMs);
}

void FlowImpl::sendRecord(const DtlsAssociations::Peer& peer, std::span<const std::uint8_t> bytes) {
    if (!mSocket) return;
    LOG_AT(Debug, FLOWMANAGER, "Dtls write to connected flow.  ComponentId=" << mComponent);
    // The peer comes with the record and need not be the one in mPath, so the way is chosen by his
    // own viaRelay.
    if (peer.viaRelay) {
        mSocket->sendViaRelay(peer.address, bytes);
    } else {
        mSocket->sendDirect(peer.address, bytes);
    }
}

void FlowImpl::onDtlsEstablished() {
    LOG_AT(Info, FLOWMANAGER,
           "Flow Dtls Handshake Completed! ComponentId=" << mComponent << ", Flow=" << this);
    mStream->onDtlsEstablished();
}

void FlowImpl::onDtlsFailed(const DtlsAssociations::Peer& peer, DtlsFailure why) {
    if (mMuxed) return;
    // A plain close is no failed handshake and is not logged as one, but the stream still hears of
    // it below.
    if (why != DtlsFailure::Closed) {
        LOG_AT(Err, FLOWMANAGER, "Flow Dtls Handshake failed!  ComponentId=" << mComponent);
    }
    // What somebody else has tried is of no account. The peer may be faster than its description.
    if (!mPath || *mPath == peer) mStream->onDtlsFailed(why);
}

bool FlowImpl::mayBeClear() const {
    // Used for both directions: once DTLS has begun, clear media is neither sent nor taken, even
    // if the stream itself does not demand security.
    return !mStream->isSecure() && (!mDtls || !mDtls->hasBegun());
}

// ---- What arrives

void FlowImpl::setHandler(std::shared_ptr<FlowHandler> handler) {
    if (handler) {
        post([this, handler = std::move(handler)]() mutable {
            mReceiver.setHandler(std::move(handler));
        });
    } else {
        // Removal does not go through post(), which would drop it once mStream is gone and leave
        // the handler set.
        mReactor->execute(resip::makeStaticReadCallback([this] { mReceiver.setHandler(nullptr); }));
    }
}

void FlowImpl::beginReceiving() {
    post([this] { mReceiver.begin(); });
}

void FlowImpl::onReceiveSuccess(const StunTuple& source, bool viaRelay,
                                std::span<std::uint8_t> data) {
    if (!dtls::DtlsSocket::isDtls(data)) return receiveMedia({source, viaRelay}, data);
    if (!mDtls) return;
    using Whose = DtlsAssociations::Whose;
    // Without ICE nothing tells whose address this is. With ICE, a source that the agent does not
    // know is marked as a stranger, and DTLS decides what to do with his record.
    const Whose whose = !mStream->usesIce()                        ? Whose::Unknown
                        : mStream->ice().knows(mComponent, source) ? Whose::Peers
                                                                   : Whose::Stranger;
    mDtls->handleRecord({source, viaRelay}, data, whose);
    // Handling the record calls back into the flow and the stream, which may shut it down. mStream
    // is tested first because mDtls is null as well after that.
    if (mStream && mDtls->hasBegun()) mStream->onDtlsBegun();
}

void FlowImpl::receiveMedia(const DtlsAssociations::Peer& source, std::span<std::uint8_t> data) {
    // On the RTCP component everything is RTCP. On the RTP component the packet type is looked at
    // only if the two are muxed, so that unusual payload types are not mistaken otherwise.
    const bool isRtcp = mComponent == kRtcp || (mStream->isRtcpMuxed() && looksLikeRtcp(data));
    const MediaReceiver::Packet packet{source.address, data, isRtcp};
    if (mWatch) mWatch->onHeard();
    auto srtp = mStream->inboundSession();
    if (!srtp && mDtls) srtp = mDtls->inboundSession();
    bool isPeers = false;
    if (srtp) {
        isPeers = mReceiver.takeProtected(packet, *srtp);
        // mStream is tested again because delivering the packet may have led to shutdown().
        if (mStream && isRtcp && srtp->hasShortRtcpTags()) mStream->useShortRtcpTags();
    } else if (mayBeClear()) {
        isPeers = mReceiver.takeClear(packet, mFurther);
    } else {
        mReceiver.refuseForSecurity();
    }
    // Only a packet that the receiver credits to the peer may count as a sign of life or move the
    // destination.
    if (!mStream || !isPeers) return;
    mStream->onHeard();
    mStream->ice().onHeard(mComponent, source.address, source.viaRelay);
    if (!source.viaRelay) answer(source.address);
}

void FlowImpl::answer(const StunTuple& source) {
    if (!mPath || mPath->viaRelay || mStream->usesIce()) return;
    const auto& host = mStream->peerHost();
    // Covers a peer who described a private address while his packets come from the public host
    // that the stream knows. If he names port 5000 on his private network and is heard from port
    // 62000 of that host, media goes to 62000 from then on.
    const bool isBehindNat = host && !host->isPrivate() && host->isSameHost(source.getAddress()) &&
                             mPath->address.getAddress().isPrivate();
    // mPath keeps the described address even after the socket has moved, so a packet from there
    // turns the socket back.
    const bool isWay = isBehindNat || source == mPath->address;
    if (!isWay || source == mSocket->getConnectedTuple()) return;
    mSocket->setConnectedTuple(source);
    publishRoute();
    watchPeer();
}

void FlowImpl::onReceiveFailure(const asio_error_code& error) {
    logFailure("onReceiveFailure", error);
    if (const auto handler = mReceiver.handler()) handler->onReceiveFailure(*this, error);
}

// ---- The end

void FlowImpl::shutdown() {
    LOG_AT(Info, FLOWMANAGER,
           "Flow::shutdown(): " << this << ", packets without a way: " << mSender->dropped());
    // Senders lose their route first, before anything it refers to is closed.
    mSender->publish(nullptr);
    // The goodbye leaves through sendRecord(), which needs mSocket, so this must come before the
    // socket is closed.
    mDtls = nullptr;  // says goodbye
    mFurther.clear();
    mWatch = nullptr;
    if (mSocket) {
        // Callbacks are turned off before close(), and mSocket is already null while close() runs,
        // so nothing that comes back from it finds a socket half closed.
        mSocket->disableTurnAsyncHandler();
        std::exchange(mSocket, nullptr)->close();
    }
    // From here on, work queued by post() and the running timers do nothing.
    mStream = nullptr;
    LOG_AT(
        Info, FLOWMANAGER,
        "Flow(): " << this << " flow destroyed for " << mLocal << "  ComponentId=" << mComponent);
    const auto handler = mReceiver.handler();
    // The handler is taken out before it is told, so that onFlowDestroyed() is the last it hears
    // of this flow.
    mReceiver.setHandler(nullptr);
    if (handler) handler->onFlowDestroyed(*this);
}

}  // namespace flowmanager
