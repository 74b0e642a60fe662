/*
 * Holds the client's side of a TURN allocation: it asks for a relay address, renews it with the
 * permissions and channels of its peers, and gives it back. Requests leave through ask and come
 * back through onResponse or onTimeout, where the method of the request decides what happens next.
 * mState runs from None over Asked and Active to Ending and decides which steps still apply. One
 * timer for the allocation and one for each peer share onTimer. Whether a failed renewal ends an
 * active allocation depends on the error and on how recently the relay brought data.
 */
#include "TurnAllocation.h"

#include "SendRoute.h"
#include "TransportLog.h"
#include "TurnAsyncSocket.h"
#include "TurnAsyncSocketHandler.h"
#include "base/Clock.h"
#include "base/Random.h"

namespace reTurn {
namespace {

// RFC 8656 12
constexpr std::uint16_t kFirstChannel = 0x4000;
constexpr std::uint16_t kLastChannel = 0x4FFF;

constexpr unsigned kUdp = 17;
constexpr std::size_t kMostPeers = 500;  ///< one that checks us can do so from any number of ports
constexpr int kAllocationMismatch = 437;
// While relayed data came less than this long ago, isLost keeps the allocation, whatever the
// server answers.
constexpr std::uint64_t kSilenceMs = 1000;

constexpr unsigned short kAllocationTimer = 0;
constexpr unsigned short kPeerTimer = 1;

}  // namespace

/// Somebody who may send to the relay address, and get data from it.
struct TurnAllocation::Peer {
    // The Send indication is encoded once, with the peer's address and empty data; fill hands it
    // to routes as long as no channel is bound.
    Peer(resip::Reactor& reactor, const StunTuple& address) : address(address), timer(&reactor) {
        StunMessage message(StunMessage::Indication, StunMessage::Send);
        message.addAddress(StunMessage::XorPeerAddress, address.getAddress());
        message.add(StunMessage::TurnData, {});
        indication = message.encode({}, false);
    }

    const StunTuple address;
    std::string indication;     ///< see SendRoute
    std::uint16_t channel = 0;  ///< 0: it has none
    bool isBound = false;       ///< the server has confirmed the channel
    resip::DeadlineTimer timer;
};

// mLastChannel starts at random between 0x4000 and 0x4FFE, as the remainder is at most 0xFFE.
// setActivePeer adds one before use, so the first channel given out lies between 0x4001 and
// 0x4FFF.
TurnAllocation::TurnAllocation(resip::Reactor& reactor, StunTransactions& transactions,
                               const TurnPeriods& periods, TurnAsyncSocketHandler& handler)
    : mReactor(reactor),
      mTransactions(transactions),
      mPeriods(periods),
      mHandler(&handler),
      mLastChannel(static_cast<std::uint16_t>(kFirstChannel + resip::Random::getCryptoRandom() %
                                                                  (kLastChannel - kFirstChannel))),
      mTimer(&reactor) {}

TurnAllocation::~TurnAllocation() = default;

void TurnAllocation::ask(StunMessage request) {
    // The transaction points at mCredentials instead of copying them, so an open request sees what
    // setCredentials changes.
    StunTransaction transaction{
        .request = std::move(request), .credentials = &mCredentials, .to = mServer};
    // create sets Asked before it calls this, so the Allocate request is cut short, while a
    // Refresh or ChannelBind sent in Active keeps its seven transmissions.
    if (isHurried() && mState == State::Asked) {
        transaction.maxTransmissions = StunTransaction::kTransmissionsToOneOfMany;
    }
    mTransactions.start(std::move(transaction));
}

void TurnAllocation::startTimer(std::uint32_t ms) {
    mTimer.expires_from_now(ms);
    mTimer.async_wait(this, kAllocationTimer, nullptr);
}

void TurnAllocation::onTimer(unsigned short timerId, void* peer) {
    if (timerId == kPeerTimer) return renew(*static_cast<Peer*>(peer));
    // The granted time is checked before another try, so failed renewals cannot go on for ever.
    // The handler then hears 437, as if the server had said it.
    if (resip::Clock::monoMs() >= mExpiryMs) return end(kAllocationMismatch);
    refresh(mLifetime);
}

// ---- The allocation

void TurnAllocation::create(const StunTuple& server, bool isOverIpv6, unsigned lifetime,
                            unsigned bandwidth, std::uint8_t portProperties,
                            std::uint64_t reservationToken) {
    mServer = server;
    mState = State::Asked;
    StunMessage request(StunMessage::Request, StunMessage::Allocate);
    if (lifetime != TurnAsyncSocket::kUnspecified) {
        request.addNumber(StunMessage::Lifetime, lifetime);
    }
    if (bandwidth != TurnAsyncSocket::kUnspecified) {
        request.addNumber(StunMessage::Bandwidth, bandwidth);
    }
    // The protocol stands in the top byte and the rest is zero: 17 << 24 is 0x11000000.
    request.addNumber(StunMessage::RequestedTransport, kUdp << 24);
    if (portProperties != TurnAsyncSocket::kNoPortProperties) {
        request.add(StunMessage::EvenPort, std::string(1, static_cast<char>(portProperties)));
    }
    // TURN forbids a reservation token together with EVEN-PORT or with an address family. So the
    // token goes only without port properties, and the family only when no token is sent.
    if (reservationToken != 0 && portProperties == TurnAsyncSocket::kNoPortProperties) {
        request.addNumber64(StunMessage::ReservationToken, reservationToken);
    } else if (isOverIpv6) {
        request.addNumber(StunMessage::RequestedAddressFamily, 1U << 24);  // IPv4, like most peers
    }
    ask(std::move(request));
}

void TurnAllocation::refresh(unsigned lifetime) {
    StunMessage request(StunMessage::Request, StunMessage::Refresh);
    request.addNumber(StunMessage::Lifetime, lifetime);
    ask(std::move(request));
}

void TurnAllocation::destroy() {
    // While the Allocate request is still open, nothing is sent. If the handler is gone by the
    // time the answer comes, onAllocated calls this again.
    if (mState != State::Active) return;
    mState = State::Ending;
    mTimer.cancel();
    // It points into mPeers, so the two are always cleared together; the peers take their timers
    // along.
    mActivePeer = nullptr;
    mPeers.clear();
    // Must come before refresh(0), which would otherwise be cancelled with the older Refresh
    // requests.
    mTransactions.cancel(
        {StunMessage::Refresh, StunMessage::CreatePermission, StunMessage::ChannelBind});
    refresh(0);
}

void TurnAllocation::end(int error) {
    // State and peers are cleared before the handler is called, because it may call back into the
    // socket. Only a loss from Active is reported; a failed goodbye in Ending stays silent.
    const auto before = std::exchange(mState, State::None);
    mTimer.cancel();
    mActivePeer = nullptr;
    mPeers.clear();
    if (before == State::Active && mHandler) mHandler->onRefreshFailure({error});
}

// ---- Peers

TurnAllocation::Peer& TurnAllocation::peer(const StunTuple& address) {
    // A new address gets an empty slot here, and renew asks for its permission at once. The Peer
    // itself never moves, which mActivePeer and the pointer given to its timer rely on.
    auto& found = mPeers[address];
    if (!found) {
        found = std::make_unique<Peer>(mReactor, address);
        renew(*found);
    }
    return *found;
}

void TurnAllocation::renew(Peer& peer) {
    const auto request = [&](StunMessage::Method method) {
        StunMessage message(StunMessage::Request, method);
        if (method == StunMessage::ChannelBind) {
            // The number takes the upper 16 bits: channel 0x4001 is sent as 0x40010000.
            message.addNumber(StunMessage::ChannelNumber, std::uint32_t{peer.channel} << 16);
        }
        message.addAddress(StunMessage::XorPeerAddress, peer.address.getAddress());
        ask(std::move(message));
    };
    // A channel brings a permission along.
    if (!peer.isBound) {
        LOG_AT(Info, RETURN, "CreatePermission with TurnXorPeerAddress: " << peer.address);
        request(StunMessage::CreatePermission);
    }
    // Until the channel is confirmed both requests go out, so that indications can get through in
    // the meantime.
    if (peer.channel != 0) request(StunMessage::ChannelBind);
}

void TurnAllocation::setActivePeer(const StunTuple& address) {
    if (!isActive()) return;
    LOG_AT(Debug, RETURN,
           "TurnAsyncSocket::doSetActiveDestination: Active Destination set to: " << address);
    mActivePeer = &peer(address);
    // The answer restarts the timer in onRefreshed, which goes by mPeriods.inUseMs now that
    // mActivePeer is set.
    refresh(mLifetime);                     // from now on it matters more
    if (mActivePeer->channel != 0) return;  // a peer has one number for all its time
    // After 0x4FFF comes 0x4000 again, so the number stays in the channel range.
    mLastChannel = mLastChannel == kLastChannel ? kFirstChannel : mLastChannel + 1;
    mActivePeer->channel = mLastChannel;
    renew(*mActivePeer);
}

void TurnAllocation::fill(flowmanager::SendRoute& route, const Peer& peer) const {
    route.to = mServer.getAddress();
    // A channel is used only after the server has confirmed it; until then data go out wrapped in
    // the peer's Send indication.
    if (peer.isBound) {
        route.channel = peer.channel;
    } else {
        route.indication = peer.indication;
    }
}

bool TurnAllocation::describe(flowmanager::SendRoute& route) const {
    if (mActivePeer) fill(route, *mActivePeer);
    return mActivePeer != nullptr;
}

bool TurnAllocation::describe(const StunTuple& address, flowmanager::SendRoute& route) {
    // At the limit of 500 a known peer still passes and only a new one is refused. Below the
    // limit, peer() enters a new address and sends its CreatePermission.
    if (!isActive() || (mPeers.size() >= kMostPeers && !mPeers.contains(address))) return false;
    fill(route, peer(address));
    return true;
}

void TurnAllocation::onData() {
    mDataMs = resip::Clock::monoMs();
}

std::optional<StunTuple> TurnAllocation::peerOf(std::uint16_t channel) const {
    for (const auto& [address, peer] : mPeers) {
        // isBound is not asked for, so data that overtake the server's confirmation still find
        // their peer.
        if (peer->channel == channel) return address;
    }
    return std::nullopt;
}

TurnAllocation::Peer* TurnAllocation::peerOf(const StunMessage& request) {
    const auto address = request.address(StunMessage::XorPeerAddress);
    // The transport is part of the key, so this finds only peers that were entered as UDP. After
    // destroy or end there are none, and a late answer gets null.
    const auto found = address ? mPeers.find(StunTuple(StunTuple::UDP, *address)) : mPeers.end();
    return found == mPeers.end() ? nullptr : found->second.get();
}

// ---- Answers

void TurnAllocation::onResponse(const StunTransaction& transaction, const StunMessage& response) {
    const StunMessage& request = transaction.request;
    if (response.getClass() != StunMessage::Success) {
        // An error response without a code still counts as a failure, as MissingAttributes.
        const auto code = response.errorCode().value_or(asio_error_code::MissingAttributes);
        return onFailed(request, static_cast<int>(code));
    }
    switch (request.getMethod()) {
        case StunMessage::Allocate:
            return onAllocated(response);
        case StunMessage::Refresh:
            return onRefreshed(response);
        default:
            return onPeerAnswered(request, 0);
    }
}

void TurnAllocation::onTimeout(const StunTransaction& transaction) {
    onFailed(transaction.request, asio_error_code::ResponseTimeout);
}

void TurnAllocation::onAllocated(const StunMessage& response) {
    const auto relayed = response.address(StunMessage::XorRelayedAddress);
    const auto reflexive = response.address(StunMessage::XorMappedAddress);
    const unsigned lifetime = response.number(StunMessage::Lifetime).value_or(0);
    mState = State::None;
    if (!relayed || !reflexive || lifetime == 0) {
        if (mHandler) mHandler->onAllocationFailure({asio_error_code::MissingAttributes});
        return;
    }
    mState = State::Active;
    // Stores the lifetime and starts the renewal timer. Active has to be set by now, as destroy
    // below does nothing in another state.
    onRefreshed(response);
    if (!mHandler) return destroy();  // nobody waits for it any more
    mHandler->onAllocationSuccess(StunTuple(StunTuple::UDP, *reflexive),
                                  StunTuple(StunTuple::UDP, *relayed), lifetime,
                                  response.number(StunMessage::Bandwidth).value_or(0),
                                  response.number64(StunMessage::ReservationToken).value_or(0));
}

void TurnAllocation::onRefreshed(const StunMessage& response) {
    mLifetime = response.number(StunMessage::Lifetime).value_or(0);
    if (mState == State::Ending || mLifetime == 0) {
        // The exchange comes first in the condition, so the state is reset even when there is no
        // handler to tell.
        const bool isReported = std::exchange(mState, State::None) != State::None && mHandler;
        if (isReported) mHandler->onRefreshSuccess(0);
        return;
    }
    mExpiryMs = resip::Clock::monoMs() + std::uint64_t{mLifetime} * 1000;
    // Renews after five eighths of the lifetime or after the set period, whichever is shorter: 600
    // s gives at most 375000 ms. The product is taken in 64 bits, since a long lifetime in
    // milliseconds does not fit 32.
    startTimer(static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{mLifetime} * 1000 * 5 / 8,
                                mActivePeer ? mPeriods.inUseMs : mPeriods.allocationMs)));
}

void TurnAllocation::onFailed(const StunMessage& request, int error) {
    switch (request.getMethod()) {
        case StunMessage::Allocate:
            mState = State::None;
            if (mHandler) mHandler->onAllocationFailure({error});
            return;
        case StunMessage::Refresh:
            // In Ending every error leads to end. An active allocation that is not lost is tried
            // again later, until onTimer finds mExpiryMs passed.
            if (mState != State::Active || isLost(error)) return end(error);
            LOG_AT(Warning, RETURN,
                   "TURN server " << mServer << ": " << request << ", error " << error);
            return startTimer(mActivePeer ? mPeriods.inUseMs : mPeriods.retryMs);
        default:
            return onPeerAnswered(request, error);
    }
}

// A 437 while data came 300 ms ago keeps the allocation, as silence takes 1000 ms. Another refusal
// after two silent seconds ends it only when there is an active peer. A timeout counts only if
// another server could take over.
bool TurnAllocation::isLost(int error) const {
    // One that is silent may come back, with all that it knew. And some refuse to renew what still
    // works: credentials may run out during a long call.
    const bool isOver = error != asio_error_code::ResponseTimeout || mHasSubstitute;
    const bool isSilent = resip::Clock::monoMs() >= mDataMs + kSilenceMs;
    return isOver && isSilent && (mActivePeer || error == kAllocationMismatch);
}

void TurnAllocation::onPeerAnswered(const StunMessage& request, int error) {
    // The peer's request alone does not end the allocation: the answer to this Refresh does, by
    // way of isLost.
    if (error == kAllocationMismatch && isActive()) refresh(mLifetime);  // it says so there, too
    Peer* const one = peerOf(request);
    if (!one) return;
    const bool isChannel = request.getMethod() == StunMessage::ChannelBind;
    // Good or bad, the answer sets the time of the peer's next renewal, so a refused peer is tried
    // again after retryMs.
    one->timer.expires_from_now(error == 0 ? mPeriods.peerMs : mPeriods.retryMs);
    one->timer.async_wait(this, kPeerTimer, one);
    if (!isChannel) {
        if (error == 0) return;
        LOG_AT(Warning, RETURN,
               "TURN server " << mServer << ": " << request << ", error " << error);
        return;
    }
    if (error != 0) {
        LOG_AT(Err, RETURN,
               "TurnAsyncSocket::handleChannelBindResponse: Received ChannelBindResponse error: "
                   << error);
        if (mHandler) mHandler->onChannelBindFailure({error});
        return;
    }
    LOG_AT(Debug, RETURN,
           "TurnAsyncSocket::handleChannelBindResponse: Channel "
               << one->channel << " is now bound to " << one->address);
    if (!mHandler) return;
    one->isBound = true;
    mHandler->onChannelBindSuccess(one->channel);
}

}  // namespace reTurn
