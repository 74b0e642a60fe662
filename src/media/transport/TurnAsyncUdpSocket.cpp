#include "TurnAsyncUdpSocket.h"

#include "SendRoute.h"
#include "TransportLog.h"
#include "TurnAsyncSocketHandler.h"
#include "base/Socket.h"

namespace reTurn {
namespace {

// More than any datagram that a network carries whole.
constexpr std::size_t kLongestDatagram = 4096;
constexpr int kDatagramsPerTurn = 16;

constexpr std::string_view kSoftware = "Orvane Async Client 0.3 - RFC5389/turn-12   ";

std::span<const std::uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

/// RFC 7983: by the first byte.
bool isStun(std::span<const std::uint8_t> data) {
    return data[0] <= 3;
}

bool isDtlsOrMedia(std::span<const std::uint8_t> data) {
    return (data[0] >= 20 && data[0] <= 63) || (data[0] >= 128 && data[0] <= 191);
}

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

std::shared_ptr<TurnAsyncUdpSocket> TurnAsyncUdpSocket::create(resip::Reactor& reactor,
                                                               std::shared_ptr<resip::Resolver>,
                                                               TurnAsyncSocketHandler& handler,
                                                               const StunTuple& local) {
    std::shared_ptr<TurnAsyncUdpSocket> socket(new TurnAsyncUdpSocket(reactor, handler, local));
    if (socket->mSocket && !reactor.watch(socket->mSocket->descriptor(), socket.get())) {
        socket->mBindError = {-1, errno};
        socket->mSocket = nullptr;
    }
    return socket;
}

TurnAsyncUdpSocket::TurnAsyncUdpSocket(resip::Reactor& reactor, TurnAsyncSocketHandler& handler,
                                       const StunTuple& local)
    : mReactor(reactor), mHandler(&handler), mLocal(local), mTransactions(reactor, *this) {
    mSocket = flowmanager::DatagramSocket::bind(local.getAddress(), mBindError);
    if (mSocket) {
        mLocal = StunTuple(StunTuple::UDP, mSocket->localAddress());
    } else {
        LOG_AT(Err, RETURN, "Error binding socket " << local << " - " << mBindError);
    }
}

TurnAsyncUdpSocket::~TurnAsyncUdpSocket() {
    close();
}

void TurnAsyncUdpSocket::close() {
    mTransactions.clear();
    if (!mSocket) return;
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
    mTurnCredentials = StunCredentials{.user = user,
                                       .password = password,
                                       .key = shortTerm ? password : resip::Data(),
                                       .isShortTerm = shortTerm};
}

// ---- The server

void TurnAsyncUdpSocket::connect(const resip::Data& host, std::uint16_t port) {
    const auto address = resip::GenericIPAddress::parse(host, port);
    mReactor.post(resip::makeStaticReadCallback([self = shared_from_this(), address] {
        if (!self->mHandler) return;
        if (!address) return self->mHandler->onConnectFailure({asio_error_code::HostNotFound});
        self->mConnected = StunTuple(StunTuple::UDP, *address);
        self->mHandler->onConnectSuccess(self->mConnected);
    }));
}

bool TurnAsyncUdpSocket::useNextServerAddress() {
    if (mServers.empty()) return false;
    mConnected = mServers.front();
    mServers.pop_front();
    return true;
}

// ---- Requests

void TurnAsyncUdpSocket::sendBindRequest() {
    StunMessage request(StunMessage::Request, StunMessage::Binding);
    request.add(StunMessage::Software, kSoftware);
    mTransactions.start(
        {.request = std::move(request), .credentials = &mServerCredentials, .to = mConnected});
}

resip::Data TurnAsyncUdpSocket::sendConnectivityCheck(const ConnectivityCheck& check) {
    StunMessage request(StunMessage::Request, StunMessage::Binding);
    request.addNumber(StunMessage::Priority, check.priority);
    request.addNumber64(
        check.controlling ? StunMessage::IceControlling : StunMessage::IceControlled,
        check.tieBreaker);
    if (check.useCandidate) request.add(StunMessage::UseCandidate, {});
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
    mTransactions.cancel({StunMessage::Binding, StunMessage::CreatePermission});
}

void TurnAsyncUdpSocket::transmit(const StunTransaction& transaction) {
    const auto bytes = bytesOf(transaction.bytes);
    LOG_AT(Debug, RETURN,
           "Sending STUN message: " << transaction.request << " to " << transaction.to);
    if (transaction.viaRelay) return sendViaRelay(transaction.to, bytes);
    sendDirect(transaction.to, bytes);
    // A check opens a NAT, which may swallow the packet that does it.
    if (transaction.credentials == &mIceCredentials) sendDirect(transaction.to, bytes);
}

void TurnAsyncUdpSocket::onTimeout(const StunTransaction& transaction) {
    if (!mHandler) return;
    if (transaction.request.getMethod() == StunMessage::Binding) {
        mHandler->onBindFailure({asio_error_code::ResponseTimeout}, transaction.to,
                                transaction.viaRelay, transaction.request.idText());
    }
}

// ---- Reading

void TurnAsyncUdpSocket::onReadable() {
    // The handler may close and drop this socket from inside a call.
    const auto self = shared_from_this();
    alignas(8) std::uint8_t buffer[kLongestDatagram];
    for (int i = 0; i < kDatagramsPerTurn && mSocket; ++i) {
        resip::GenericIPAddress source;
        asio_error_code error;
        const auto data = mSocket->receive(buffer, source, error);
        if (data.empty()) {
            if (error != asio_error_code{} && mHandler) mHandler->onReceiveFailure(error);
            return;
        }
        handleReceivedData(StunTuple(StunTuple::UDP, source), data);
    }
}

void TurnAsyncUdpSocket::handleReceivedData(const StunTuple& source, std::span<std::uint8_t> data) {
    if (isStun(data)) {
        const auto message = StunMessage::parse(data);
        if (message) handleStunMessage(*message, source, false);
    } else if (isDtlsOrMedia(data) && mHandler) {
        mHandler->onReceiveSuccess(source, false, data);
    }
}

void TurnAsyncUdpSocket::handleStunMessage(const StunMessage& message, const StunTuple& source,
                                           bool viaRelay) {
    LOG_AT(Debug, RETURN, "handle incoming STUN message: " << message << " from: " << source);
    switch (message.getClass()) {
        case StunMessage::Success:
        case StunMessage::Error:
            return handleResponse(message, source, viaRelay);
        case StunMessage::Request:
            return handleRequest(message, source, viaRelay);
        case StunMessage::Indication:
            return;
    }
}

void TurnAsyncUdpSocket::handleResponse(const StunMessage& response, const StunTuple& source,
                                        bool viaRelay) {
    if (!response.unknownAttributes().empty()) return;
    const auto transaction = mTransactions.finish(response);
    if (!transaction || mTransactions.answerChallenge(*transaction, response)) return;
    if (mHandler && response.getMethod() == StunMessage::Binding) {
        handleBindResponse(response, source, viaRelay);
    }
}

void TurnAsyncUdpSocket::handleBindResponse(const StunMessage& response, const StunTuple& source,
                                            bool viaRelay) {
    const resip::Data id = response.idText();
    auto mapped = response.address(StunMessage::XorMappedAddress);
    if (!mapped) mapped = response.address(StunMessage::MappedAddress);
    if (response.getClass() == StunMessage::Success && mapped) {
        return mHandler->onBindSuccess(StunTuple(StunTuple::UDP, *mapped), source, viaRelay, id);
    }
    const auto code = response.errorCode().value_or(asio_error_code::MissingAttributes);
    mHandler->onBindFailure({static_cast<int>(code)}, source, viaRelay, id);
}

// ---- Checks of the peer

bool TurnAsyncUdpSocket::isSignedForUs(const StunMessage& request) const {
    const auto user = request.find(StunMessage::Username);
    return !mLocalPassword.empty() && user && request.isSignedWith(mLocalPassword) &&
           (mLocalFragment.empty() || user->starts_with((mLocalFragment + ":").toString()));
}

void TurnAsyncUdpSocket::handleRequest(const StunMessage& request, const StunTuple& source,
                                       bool viaRelay) {
    if (!mHandler || !isSignedForUs(request)) return;
    if (viaRelay && !std::exchange(mHasSkippedRelayedCheck, true)) return;
    StunMessage refusal(StunMessage::Error, request);
    if (request.getMethod() != StunMessage::Binding) {
        refusal.addError(400, "Invalid Request Method");
        return answer(std::move(refusal), source, viaRelay);
    }
    if (const auto unknown = request.unknownAttributes(); !unknown.empty()) {
        std::string types;
        for (const auto type : unknown) {
            types += static_cast<char>(type >> 8);
            types += static_cast<char>(type);
        }
        refusal.addError(420, "Unknown Attribute");
        refusal.add(StunMessage::UnknownAttributes, types);
        return answer(std::move(refusal), source, viaRelay);
    }
    const IncomingCheck check = describe(request, source, viaRelay);
    if (!mHandler->acceptsRoleOf(check)) {
        refusal.addError(487, "Role Conflict");
        return answer(std::move(refusal), source, viaRelay);
    }
    StunMessage response(StunMessage::Success, request);
    response.addAddress(StunMessage::XorMappedAddress, source.getAddress());
    answer(std::move(response), source, viaRelay);
    mHandler->onIncomingBindRequestProcessed(check);
}

void TurnAsyncUdpSocket::answer(StunMessage response, const StunTuple& to, bool viaRelay) {
    response.add(StunMessage::Software, kSoftware);
    const std::string bytes = response.encode(mLocalPassword, true);
    if (viaRelay) {
        sendViaRelay(to, bytesOf(bytes));
    } else {
        sendDirect(to, bytesOf(bytes));
    }
}

// ---- The relay

void TurnAsyncUdpSocket::createAllocation(unsigned, unsigned, std::uint8_t, std::uint64_t) {}
void TurnAsyncUdpSocket::destroyAllocation() {}
bool TurnAsyncUdpSocket::hasAllocation() const {
    return false;
}
void TurnAsyncUdpSocket::doSetActiveDestination(const StunTuple&) {}
void TurnAsyncUdpSocket::sendViaRelay(const StunTuple&, std::span<const std::uint8_t>) {}

// ---- Data

void TurnAsyncUdpSocket::sendDirect(const StunTuple& peer, std::span<const std::uint8_t> data) {
    if (mSocket) mSocket->send(data, peer.getAddress());
}

bool TurnAsyncUdpSocket::describeRoute(flowmanager::SendRoute& route) const {
    if (!mSocket || mConnected == StunTuple()) return false;
    route.socket = mSocket;
    route.to = mConnected.getAddress();
    return true;
}

}  // namespace reTurn
