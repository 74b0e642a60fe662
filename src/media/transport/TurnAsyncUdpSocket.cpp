/*
 * Runs one UDP socket that carries STUN, TURN and media together. onReadable takes datagrams in
 * and sorts them by their first byte: responses go to the open transactions and on to the
 * allocation or the handler, requests are answered as checks of the peer, and what the relay wraps
 * is unwrapped and sorted again. Outgoing requests start in mTransactions and come back through
 * transmit, which picks the direct or the relayed way. Media do not pass through here when sent;
 * describeRoute tells their sender the way. Closing may wait for the server to confirm that the
 * allocation is given back.
 */
#include "TurnAsyncUdpSocket.h"

#include "SendRoute.h"
#include "TransportLog.h"
#include "TurnAsyncSocketHandler.h"
#include "base/Socket.h"

namespace reTurn {
namespace {

// More than any datagram that a network carries whole.
constexpr std::size_t kLongestDatagram = 4096;
// Bounds one call of onReadable, so that a busy socket cannot keep the reactor to itself.
constexpr int kDatagramsPerTurn = 16;

// Each is waited for before the next one is asked, and a call waits for all of them.
constexpr std::size_t kMostAddresses = 3;

// How long a socket waits for the server to take its allocation back.
constexpr int kLongestGoodbyeMs = 2000;

// Only a view: the text has to outlive the result.
std::span<const std::uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

/// RFC 7983: by the first byte.
bool isStun(std::span<const std::uint8_t> data) {
    // Needs at least one byte. onReadable and handleRelayedData both turn back empty data before
    // they ask.
    return data[0] <= 3;
}

bool isChannelData(std::span<const std::uint8_t> data) {
    // 64 to 79 is 0x40 to 0x4F, the high byte of the channel numbers 0x4000 to 0x4FFF.
    return data[0] >= 64 && data[0] <= 79;
}

bool isDtlsOrMedia(std::span<const std::uint8_t> data) {
    // 20 to 63 is the range of DTLS, 128 to 191 that of RTP and RTCP, whose first two bits are the
    // version 2.
    return (data[0] >= 20 && data[0] <= 63) || (data[0] >= 128 && data[0] <= 191);
}

/// At a low level: anybody can send anything.
void logUnreadable(std::span<const std::uint8_t> data) {
    constexpr std::size_t kShown = 100;
    const auto begin = data.first(std::min(data.size(), kShown));
    LOG_AT(
        Debug, RETURN,
        "TurnAsyncSocket::handleReceivedData: failed to parse TurnAsyncPacketType_STUN: "
            << resip::Data(reinterpret_cast<const char*>(begin.data()), begin.size()).toBase64());
}

// If a request carries both role attributes, IceControlling wins. With neither, the role stays
// None and the tie-breaker 0, and it is for the handler to judge that.
IncomingCheck describe(const StunMessage& request, const StunTuple& source, bool viaRelay) {
    IncomingCheck check{.source = source, .viaRelay = viaRelay};
    check.priority = request.number(StunMessage::Priority).value_or(0);
    check.useCandidate = request.has(StunMessage::UseCandidate);
    if (const auto tieBreaker = request.number64(StunMessage::IceControlling)) {
        check.role = IncomingCheck::PeerRole::Controlling;
        check.tieBreaker = *tieBreaker;
    } else if (const auto other = request.number64(StunMessage::IceControlled)) {
        check.role = IncomingCheck::PeerRole::Controlled;
        check.tieBreaker = *other;
    }
    return check;
}

}  // namespace

std::shared_ptr<TurnAsyncUdpSocket> TurnAsyncUdpSocket::create(
    resip::Reactor& reactor, std::shared_ptr<resip::Resolver> resolver,
    TurnAsyncSocketHandler& handler, const StunTuple& local, const TurnPeriods& periods) {
    // Held by a shared_ptr from the start, since close and onReadable call shared_from_this.
    std::shared_ptr<TurnAsyncUdpSocket> socket(
        new TurnAsyncUdpSocket(reactor, std::move(resolver), handler, local, periods));
    // A socket that cannot be watched is given up like one that could not be bound: the object is
    // returned all the same, without a socket, and bindError tells why.
    if (socket->mSocket && !reactor.watch(socket->mSocket->descriptor(), socket.get())) {
        socket->mBindError = {-1, errno};
        socket->mSocket = nullptr;
    }
    return socket;
}

TurnAsyncUdpSocket::TurnAsyncUdpSocket(resip::Reactor& reactor,
                                       std::shared_ptr<resip::Resolver> resolver,
                                       TurnAsyncSocketHandler& handler, const StunTuple& local,
                                       const TurnPeriods& periods)
    : mReactor(reactor),
      mResolver(std::move(resolver)),
      mHandler(&handler),
      mLocal(local),
      mTransactions(reactor, *this),
      mAllocation(reactor, mTransactions, periods, handler) {
    // On success mLocal becomes the address that the bound socket reports; on failure it stays as
    // asked for, and the object lives on without a socket.
    mSocket = flowmanager::DatagramSocket::bind(local.getAddress(), mBindError);
    if (mSocket) {
        mLocal = StunTuple(StunTuple::UDP, mSocket->localAddress());
    } else {
        LOG_AT(Err, RETURN, "Error binding socket " << local.getAddress() << " - " << mBindError);
    }
}

TurnAsyncUdpSocket::~TurnAsyncUdpSocket() {
    // Does no harm after an earlier close: without mSocket, finishClose has nothing left to
    // unwatch.
    finishClose();
}

void TurnAsyncUdpSocket::disableTurnAsyncHandler() {
    // The allocation keeps a handler pointer of its own, so both have to be cleared.
    mHandler = nullptr;
    mAllocation.disableHandler();
}

void TurnAsyncUdpSocket::close() {
    // Set first, so that finishCloseIfIdle can end the wait as soon as the server has answered.
    mIsClosing = true;
    cancelPendingChecks();
    mAllocation.destroy();
    // Nothing is owed by the server, so there is nothing to wait for. Otherwise the socket stays
    // open to receive the answer or to repeat the request.
    if (!mAllocation.isBusy()) return finishClose();
    // The callback holds a reference, so the object lives until it has run, even if the answer
    // closes the socket earlier; the second finishClose then finds no socket.
    mReactor.postMS(
        resip::makeStaticReadCallback([self = shared_from_this()] { self->finishClose(); }),
        kLongestGoodbyeMs);
}

void TurnAsyncUdpSocket::finishCloseIfIdle() {
    // Called after each answer or timeout that went to the allocation, as those are what can end
    // its Asked or Ending state.
    if (mIsClosing && !mAllocation.isBusy()) finishClose();
}

void TurnAsyncUdpSocket::finishClose() {
    mTransactions.clear();
    mResolver->cancel(this);
    if (!mSocket) return;
    // Unwatching needs the descriptor, so it comes before the socket is let go. Routes may share
    // mSocket and keep it open; the null pointer only ends its use here, and with it the loop in
    // onReadable.
    mReactor.unwatch(mSocket->descriptor());
    mSocket = nullptr;
}

void TurnAsyncUdpSocket::setDscp(int dscp) {
    if (mSocket) resip::setDscp(mSocket->descriptor(), dscp);
}

// ---- Credentials

void TurnAsyncUdpSocket::setCredentials(const resip::Data& user, const resip::Data& password,
                                        bool shortTerm) {
    (shortTerm ? mIceCredentials : mServerCredentials) =
        StunCredentials{.user = user,
                        .password = password,
                        .key = shortTerm ? password : resip::Data(),
                        .isShortTerm = shortTerm};
}

void TurnAsyncUdpSocket::setTurnCredentials(const resip::Data& user, const resip::Data& password,
                                            bool shortTerm) {
    // A short-term password is the key at once. For a long-term one the key stays empty until the
    // server's challenge gives the realm and nonce to go with it.
    mAllocation.setCredentials({.user = user,
                                .password = password,
                                .key = shortTerm ? password : resip::Data(),
                                .isShortTerm = shortTerm});
}

// ---- The server

void TurnAsyncUdpSocket::setConnectedTuple(const StunTuple& peer) {
    mResolver->cancel(this);  // a former host's address would take this one's place
    mConnected = peer;
    // Media go straight to mConnected again, until doSetActiveDestination turns them to the relay.
    mUsesRelay = false;
}

void TurnAsyncUdpSocket::connect(const resip::Data& host, std::uint16_t port) {
    // Only one lookup may be open, or the answer for a former host could replace the servers of
    // this one.
    mResolver->cancel(this);
    const resip::Data portText(port);
    if (mResolver->lookupStaticCache(host, portText, this, 0, nullptr)) return;
    const bool isV6 = mLocal.getAddress().ipVersion() == resip::IpVersion::V6;
    mResolver->async_resolveImpl(host, true, isV6, portText, this, 0, nullptr);
}

void TurnAsyncUdpSocket::onResolved(unsigned short, const std::vector<resip::Tuple>& addresses,
                                    void*, int) {
    // A new answer replaces what was left of the old list. Addresses of the other IP version are
    // skipped before they count, as this socket cannot reach them: of one IPv6 and four IPv4
    // addresses, an IPv4 socket keeps the first three IPv4 ones.
    mServers.clear();
    for (const resip::Tuple& address : addresses) {
        if (address.ipVersion() != mLocal.getAddress().ipVersion()) continue;
        if (mServers.size() == kMostAddresses) break;
        mServers.push_back(StunTuple(StunTuple::UDP, address));
    }
    // Counted before useNextServerAddress takes the first one out: two addresses mean one to use
    // and one in reserve.
    mAllocation.setHasSubstitute(mServers.size() > 1);
    if (!mHandler) return;
    if (!useNextServerAddress()) return mHandler->onConnectFailure({asio_error_code::HostNotFound});
    mHandler->onConnectSuccess(mConnected);
}

bool TurnAsyncUdpSocket::useNextServerAddress() {
    // mConnected stays as it was when the list is used up. Each address is taken out as it is
    // used, so none comes up twice.
    if (mServers.empty()) return false;
    setConnectedTuple(mServers.front());
    mServers.pop_front();
    return true;
}

// ---- Requests

void TurnAsyncUdpSocket::sendBindRequest() {
    StunTransaction transaction{.request = StunMessage(StunMessage::Request, StunMessage::Binding),
                                .credentials = &mServerCredentials,
                                .to = mConnected};
    // With another server to turn to, or an owner that can do without, four transmissions replace
    // the default of seven.
    if (mAllocation.isHurried()) {
        transaction.maxTransmissions = StunTransaction::kTransmissionsToOneOfMany;
    }
    mTransactions.start(std::move(transaction));
}

// The id that this returns is the one that onBindSuccess or onBindFailure later gives to the
// handler, so a caller can match the result to its check.
resip::Data TurnAsyncUdpSocket::sendConnectivityCheck(const ConnectivityCheck& check) {
    StunMessage request(StunMessage::Request, StunMessage::Binding);
    request.addNumber(StunMessage::Priority, check.priority);
    request.addNumber64(
        check.controlling ? StunMessage::IceControlling : StunMessage::IceControlled,
        check.tieBreaker);
    if (check.useCandidate) request.add(StunMessage::UseCandidate, {});
    // The pointer to mIceCredentials does more than sign: transmit also knows a connectivity check
    // by it.
    return mTransactions.start({.request = std::move(request),
                                .credentials = &mIceCredentials,
                                .to = check.target,
                                .viaRelay = check.viaRelay,
                                .maxTransmissions = check.maxTransmissions,
                                .intervalMs = check.intervalMs});
}

void TurnAsyncUdpSocket::retriggerConnectivityCheck(const resip::Data& id) {
    mTransactions.retrigger(id);
}

void TurnAsyncUdpSocket::cancelPendingChecks() {
    // CreatePermission requests go too, while Allocate, Refresh and ChannelBind stay open.
    mTransactions.cancel({StunMessage::Binding, StunMessage::CreatePermission});
}

void TurnAsyncUdpSocket::transmit(const StunTransaction& transaction) {
    const auto bytes = bytesOf(transaction.bytes);
    LOG_AT(Debug, RETURN,
           "Sending STUN message: " << transaction.request
                                    << (transaction.viaRelay ? " via TURN server (1) to " : " to ")
                                    << transaction.to);
    if (transaction.viaRelay) return sendViaRelay(transaction.to, bytes);
    sendDirect(transaction.to, bytes);
    // A check opens a NAT, which may swallow the packet that does it.
    const bool opens =
        transaction.credentials == &mIceCredentials && transaction.transmissions == 1;
    // So a direct check leaves twice when its count of transmissions is 1; its repeats, relayed
    // checks and requests to a server leave once.
    if (opens) sendDirect(transaction.to, bytes);
}

void TurnAsyncUdpSocket::onTimeout(const StunTransaction& transaction) {
    // Besides Binding, requests come from the allocation. Its timeout may have been the last thing
    // that a closing socket waited for.
    if (transaction.request.getMethod() != StunMessage::Binding) {
        mAllocation.onTimeout(transaction);
        return finishCloseIfIdle();
    }
    if (!mHandler) return;
    // No one has answered, so the address reported is the one that was asked.
    mHandler->onBindFailure({asio_error_code::ResponseTimeout}, transaction.to,
                            transaction.viaRelay, transaction.request.idText());
}

// ---- Reading

void TurnAsyncUdpSocket::onReadable() {
    // The handler may close and drop this socket from inside a call.
    const auto self = shared_from_this();
    alignas(8) std::uint8_t buffer[kLongestDatagram];
    // mSocket is looked at again before each datagram, as the handler may have closed it during
    // the last one.
    for (int i = 0; i < kDatagramsPerTurn && mSocket; ++i) {
        resip::GenericIPAddress source;
        asio_error_code error;
        const auto data = mSocket->receive(buffer, source, error);
        if (data.empty()) {
            // Empty data without an error means that there is nothing more to read, which is no
            // failure.
            if (error != asio_error_code{} && mHandler) mHandler->onReceiveFailure(error);
            return;
        }
        handleReceivedData(StunTuple(StunTuple::UDP, source), data);
    }
}

void TurnAsyncUdpSocket::handleReceivedData(const StunTuple& source, std::span<std::uint8_t> data) {
    if (isStun(data)) {
        const auto message = StunMessage::parse(data);
        if (!message) return logUnreadable(data);
        const bool isData = message->getClass() == StunMessage::Indication &&
                            message->getMethod() == StunMessage::DataIndication;
        // Split off from other STUN messages because it needs the buffer itself, into which the
        // wrapped data are moved.
        if (isData) return handleDataIndication(*message, source, data);
        handleStunMessage(*message, source, false);
    } else if (isChannelData(data)) {
        handleChannelData(source, data);
    } else if (!isDtlsOrMedia(data)) {
        LOG_AT(Debug, RETURN,
               "TurnAsyncSocket::handleReceivedData: unsupported packet type ("
                   << int{data[0]} << ") - discarding!");
    } else if (mHandler) {
        mHandler->onReceiveSuccess(source, false, data);
    }
}

// ---- What the relay sends

void TurnAsyncUdpSocket::handleChannelData(const StunTuple& source, std::span<std::uint8_t> data) {
    // Only the server of the allocation may send channel data. The four bytes of the header must
    // be there, which also keeps data.size() - 4 below from wrapping around.
    if (source != mAllocation.server() || data.size() < 4) return;
    // Both numbers are big-endian: 40 01 00 64 in hex is channel 0x4001 with 100 bytes of data, so
    // the datagram must have at least 104.
    const auto channel = static_cast<std::uint16_t>(data[0] << 8 | data[1]);
    const std::size_t length = static_cast<std::size_t>(data[2] << 8 | data[3]);
    const auto peer = mAllocation.peerOf(channel);
    if (!peer) {
        LOG_AT(
            Warning, RETURN,
            "TurnAsyncSocket::handleReceivedData: receive channel data for non-existing channel! "
            "supposed channel: "
                << channel);
    }
    // The server may pad: what stands behind the length is no part of the packet.
    if (peer && length <= data.size() - 4) handleRelayedData(*peer, data.subspan(4, length));
}

void TurnAsyncUdpSocket::handleDataIndication(const StunMessage& message, const StunTuple& source,
                                              std::span<std::uint8_t> buffer) {
    const auto peer = message.address(StunMessage::XorPeerAddress);
    const auto data = message.find(StunMessage::TurnData);
    // An indication from anybody else could name any peer as the sender, so it is dropped.
    if (source != mAllocation.server()) return;
    if (!peer || !data) {
        LOG_AT(Warning, RETURN, "TurnAsyncSocket::handleDataInd: DataInd missing attributes.");
        return;
    }
    // The data are part of this datagram and therefore fit. They overwrite its front, so the
    // buffer no longer holds the message afterwards.
    std::copy(data->begin(), data->end(), buffer.begin());  // to where it may be changed
    handleRelayedData(StunTuple(StunTuple::UDP, *peer), buffer.first(data->size()));
}

void TurnAsyncUdpSocket::handleRelayedData(const StunTuple& peer, std::span<std::uint8_t> data) {
    if (data.empty()) return;
    // Any data through the relay show that the allocation still works, whatever they contain;
    // isLost goes by this time.
    mAllocation.onData();
    if (isStun(data)) {
        const auto message = StunMessage::parse(data);
        // From here on the source is the peer, not the server, and viaRelay makes the answer take
        // the same way back.
        if (message) handleStunMessage(*message, peer, true);
    } else if (isDtlsOrMedia(data) && mHandler) {
        mHandler->onReceiveSuccess(peer, true, data);
    }
}

// ---- STUN

void TurnAsyncUdpSocket::handleStunMessage(const StunMessage& message, const StunTuple& source,
                                           bool viaRelay) {
    LOG_AT(Debug, RETURN,
           "TurnAsyncSocket::handleReceivedData: handle incoming STUN message: "
               << message << " from: " << source);
    switch (message.getClass()) {
        case StunMessage::Success:
        case StunMessage::Error:
            return handleResponse(message, source, viaRelay);
        case StunMessage::Request:
            return handleRequest(message, source, viaRelay);
        case StunMessage::Indication:
            // Data indications from the server were taken out before. One that arrives through the
            // relay ends here and is not unwrapped a second time; other indications ask for no
            // answer.
            return;
    }
}

void TurnAsyncUdpSocket::handleResponse(const StunMessage& response, const StunTuple& source,
                                        bool viaRelay) {
    // Checked before finish, so the transaction stays open and a later, readable response can
    // still complete it.
    if (!response.unknownAttributes().empty()) {
        LOG_AT(Debug, RETURN, "Ignoring Response with unknown comprehension required attributes.");
        return;
    }
    const auto transaction = mTransactions.finish(response);
    // Null means that no open request fits or that the signature is wrong. After a challenge the
    // request is under way again, so nothing is reported yet.
    if (!transaction || mTransactions.answerChallenge(*transaction, response)) return;
    if (response.getMethod() != StunMessage::Binding) {
        mAllocation.onResponse(*transaction, response);
        // The answer may have been the confirmation that close waits for.
        finishCloseIfIdle();
    } else if (mHandler) {
        handleBindResponse(response, source, viaRelay);
    }
}

void TurnAsyncUdpSocket::handleBindResponse(const StunMessage& response, const StunTuple& source,
                                            bool viaRelay) {
    const resip::Data id = response.idText();
    // The XOR forms come first because some NATs rewrite plain addresses that they find in a
    // packet. A success without any of the three is reported as a failure with MissingAttributes.
    auto mapped = response.address(StunMessage::XorMappedAddress);
    if (!mapped) mapped = response.address(StunMessage::OldXorMappedAddress);
    if (!mapped) mapped = response.address(StunMessage::MappedAddress);
    if (response.getClass() == StunMessage::Success && mapped) {
        // Reports where the answer really came from, which need not be the address that was asked.
        return mHandler->onBindSuccess(StunTuple(StunTuple::UDP, *mapped), source, viaRelay, id);
    }
    const auto code = response.errorCode().value_or(asio_error_code::MissingAttributes);
    mHandler->onBindFailure({static_cast<int>(code)}, source, viaRelay, id);
}

// ---- Checks of the peer

bool TurnAsyncUdpSocket::isSignedForUs(const StunMessage& request) const {
    const auto user = request.find(StunMessage::Username);
    // Without a local password no request passes. An empty mLocalUsername accepts every name, but
    // the request must still carry one.
    return !mLocalPassword.empty() && user && request.isSignedWith(mLocalPassword) &&
           (mLocalUsername.empty() || mLocalUsername == *user);
}

void TurnAsyncUdpSocket::handleRequest(const StunMessage& request, const StunTuple& source,
                                       bool viaRelay) {
    if (!mHandler) return;
    // Such a request gets no answer at all, not even an error; the refusals below go only to those
    // who know the password.
    if (!isSignedForUs(request)) {
        LOG_AT(Debug, RETURN,
               "TurnAsyncSocket::handleStunMessage: Stun message integrity is bad! "
                   << request.idText());
        return;
    }
    // The first signed request that comes through the relay is dropped and only sets the flag;
    // later ones, such as its repeat, go on. Direct requests stop at viaRelay and leave the flag
    // alone.
    if (viaRelay && !std::exchange(mHasSkippedRelayedCheck, true)) return;
    StunMessage refusal(StunMessage::Error, request);
    if (request.getMethod() != StunMessage::Binding) {
        refusal.addError(400, "Invalid Request Method");
        return answer(std::move(refusal), source, viaRelay);
    }
    if (const auto unknown = request.unknownAttributes(); !unknown.empty()) {
        std::string types;
        for (const auto type : unknown) {
            LOG_AT(Warning, RETURN, "Unknown comprehension required attribute: " << type);
            // Each type goes in as two bytes, high one first: 0x0031 becomes 00 31.
            types += static_cast<char>(type >> 8);
            types += static_cast<char>(type);
        }
        refusal.addError(420, "Unknown Attribute");
        refusal.add(StunMessage::UnknownAttributes, types);
        return answer(std::move(refusal), source, viaRelay);
    }
    const IncomingCheck check = describe(request, source, viaRelay);
    // The handler settles a role conflict before any answer leaves, since success and 487 exclude
    // each other.
    if (!mHandler->acceptsRoleOf(check)) {
        refusal.addError(487, "Role Conflict");
        return answer(std::move(refusal), source, viaRelay);
    }
    LOG_AT(Debug, RETURN,
           "Sending response to BIND " << (viaRelay ? "via relay " : "") << "to " << source);
    StunMessage response(StunMessage::Success, request);
    // Tells the peer how its address looks from here. For a relayed check that is the address the
    // server named, not the server's own.
    response.addAddress(StunMessage::XorMappedAddress, source.getAddress());
    answer(std::move(response), source, viaRelay);
    mHandler->onIncomingBindRequestProcessed(check);
}

void TurnAsyncUdpSocket::answer(StunMessage response, const StunTuple& to, bool viaRelay) {
    // Added before encode, so that the signature covers it. The key is our own password, the same
    // that signed the request.
    response.add(StunMessage::Software, StunMessage::kSoftware);
    const std::string bytes = response.encode(mLocalPassword, true);
    if (viaRelay) {
        sendViaRelay(to, bytesOf(bytes));
    } else {
        sendDirect(to, bytesOf(bytes));
    }
}

// ---- The relay

void TurnAsyncUdpSocket::createAllocation(unsigned lifetime, unsigned bandwidth,
                                          std::uint8_t portProperties,
                                          std::uint64_t reservationToken) {
    // The server is whatever mConnected names now, so connect or setConnectedTuple has to come
    // first. An IPv6 socket makes the allocation ask for an IPv4 relay address.
    mAllocation.create(mConnected, !mLocal.getAddress().isV4(), lifetime, bandwidth, portProperties,
                       reservationToken);
}

void TurnAsyncUdpSocket::destroyAllocation() {
    mAllocation.destroy();
}

void TurnAsyncUdpSocket::doSetActiveDestination(const StunTuple& peer) {
    // A late answer would reach setConnectedTuple through onResolved and turn media away from the
    // relay again.
    mResolver->cancel(this);
    mAllocation.setActivePeer(peer);
    mUsesRelay = true;
}

void TurnAsyncUdpSocket::sendViaRelay(const StunTuple& peer, std::span<const std::uint8_t> data) {
    flowmanager::SendRoute route;
    route.socket = mSocket;
    // describe enters an unknown peer and asks for its permission, but the data do not wait for
    // the server's consent. Without an active allocation, or with too many peers, they are dropped
    // without a report.
    if (mSocket && mAllocation.describe(peer, route)) route.send(data);
}

// ---- Data

void TurnAsyncUdpSocket::sendDirect(const StunTuple& peer, std::span<const std::uint8_t> data) {
    if (mSocket) mSocket->send(data, peer.getAddress());
}

bool TurnAsyncUdpSocket::describeRoute(flowmanager::SendRoute& route) const {
    route.socket = mSocket;
    if (!mSocket) return false;
    // There is no falling back to the direct way: without an active peer this is false, even if
    // mConnected is set.
    if (mUsesRelay) return mAllocation.describe(route);
    // A default tuple means that neither connect nor setConnectedTuple has given an address yet.
    if (mConnected == StunTuple()) return false;
    route.to = mConnected.getAddress();
    return true;
}

}  // namespace reTurn
