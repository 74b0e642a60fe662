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
    : mReactor(reactor), mHandler(&handler), mLocal(local) {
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
    if (!mSocket) return;
    mReactor.unwatch(mSocket->descriptor());
    mSocket = nullptr;
}

void TurnAsyncUdpSocket::setDscp(int dscp) {
    if (mSocket) resip::setDscp(mSocket->descriptor(), dscp);
}

void TurnAsyncUdpSocket::setCredentials(const resip::Data&, const resip::Data&, bool) {}
void TurnAsyncUdpSocket::setTurnCredentials(const resip::Data&, const resip::Data&, bool) {}
void TurnAsyncUdpSocket::setLocalPassword(const resip::Data&) {}
void TurnAsyncUdpSocket::setLocalUsernameFragment(const resip::Data&) {}
void TurnAsyncUdpSocket::connect(const resip::Data&, std::uint16_t) {
    mReactor.post(resip::makeStaticReadCallback([self = shared_from_this()] {
        if (self->mHandler) self->mHandler->onConnectFailure({asio_error_code::HostNotFound});
    }));
}
bool TurnAsyncUdpSocket::useNextServerAddress() {
    return false;
}
void TurnAsyncUdpSocket::sendBindRequest() {}
resip::Data TurnAsyncUdpSocket::sendConnectivityCheck(const ConnectivityCheck&) {
    return {};
}
void TurnAsyncUdpSocket::retriggerConnectivityCheck(const resip::Data&) {}
void TurnAsyncUdpSocket::cancelPendingChecks() {}
void TurnAsyncUdpSocket::createAllocation(unsigned, unsigned, std::uint8_t, std::uint64_t) {}
void TurnAsyncUdpSocket::destroyAllocation() {}
bool TurnAsyncUdpSocket::hasAllocation() const {
    return false;
}
void TurnAsyncUdpSocket::doSetActiveDestination(const StunTuple&) {}
void TurnAsyncUdpSocket::sendViaRelay(const StunTuple&, std::span<const std::uint8_t>) {}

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
        handleReceivedData(source, data);
    }
}

void TurnAsyncUdpSocket::handleReceivedData(const resip::GenericIPAddress& source,
                                            std::span<std::uint8_t> data) {
    if (mHandler) mHandler->onReceiveSuccess(resip::Tuple(source), data);
}

// ---- Sending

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
