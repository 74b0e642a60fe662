#include "UdpTransport.h"

#include <cerrno>
#include <chrono>
#include <thread>

#include "base/Log.h"
#include "base/Socket.h"
#include "sip/message/SipMessage.h"

namespace resip {
namespace {

constexpr int kBufferBytes = 1024 * 1024;

/// So many at a time, so that a flood leaves the other sockets and the timers their turn.
constexpr int kDatagramsPerTurn = 64;

bool isKeepAlive(std::string_view datagram) {
    return datagram.find_first_not_of(std::string_view("\r\n\0", 3)) == datagram.npos;
}

TransportFailure reasonOf(int error) {
    switch (error) {
        case ENETUNREACH:
        case EHOSTUNREACH:
        case EADDRNOTAVAIL:
            return TransportFailure::NoRoute;
        default:
            return TransportFailure::General;
    }
}

}  // namespace

UdpTransport::UdpTransport(const Tuple& address, const TransportOptions& options,
                           Listener& listener, const SocketHooks& hooks)
    : Transport(address, options, listener, hooks) {
    open();
}

UdpTransport::~UdpTransport() {
    if (mSocket >= 0) closeSocket(mSocket);
}

void UdpTransport::open() {
    mSocket = openSocket(mTuple);
    setReceiveBuffer(mSocket, kBufferBytes);
    setSendBuffer(mSocket, kBufferBytes);
    notePort(mSocket);
    waitedMs(mSocket);  // so that it is known of the first datagram, too
    mTuple.setFlowKey(newFlowKey());
}

/// On the same port. A program that the application starts at this moment has the former socket for
/// some milliseconds more.
void UdpTransport::openAgain() {
    constexpr int kTries = 20;
    constexpr std::chrono::milliseconds kPause(10);
    for (int i = 1;; ++i) {
        try {
            return open();
        } catch (const PortInUse&) {
            if (i == kTries) throw;
        }
        std::this_thread::sleep_for(kPause);
    }
}

std::uint64_t UdpTransport::send(const Tuple& destination, std::string_view bytes,
                                 const Data& transactionId) {
    ++mCounts.sends;
    if (mSocket < 0) {
        try {
            open();
        } catch (const Exception&) {
            mListener.onSendFailed(transactionId, TransportFailure::NoSocket, errno);
            return 0;
        }
    }
    const auto sent = ::sendto(mSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL,
                               &destination.getSockaddr(), destination.length());
    // A full buffer loses the datagram as the network may: it is sent again by a timer.
    if (sent >= 0 || errno == EAGAIN || errno == ENOBUFS) {
        ++mCounts.sent;
        return mTuple.flowKey();
    }
    ++mCounts.sendFailures;
    const int error = errno;
    LOG_AT(Info, Subsystem::RESIP, "UDP to " << destination << ": " << std::strerror(error));
    mListener.onSendFailed(transactionId, reasonOf(error), error);
    return 0;
}

void UdpTransport::buildFdSet(FdSet& fds) {
    if (mSocket >= 0) fds.setRead(mSocket);
}

void UdpTransport::process(FdSet& fds) {
    if (mSocket < 0 || !fds.canRead(mSocket)) return;
    ++mCounts.polls;
    const std::span<char> buffer = receiveBuffer();
    for (int i = 0; i < kDatagramsPerTurn && mSocket >= 0; ++i) {
        sockaddr_storage from{};
        socklen_t length = sizeof from;
        ++mCounts.receives;
        const auto received = ::recvfrom(mSocket, buffer.data(), buffer.size(), 0,
                                         reinterpret_cast<sockaddr*>(&from), &length);
        if (received < 0) {
            // An ICMP answer to something that was sent; the datagrams behind it still count.
            if (errno == ECONNREFUSED) continue;
            return;
        }
        Tuple source(GenericIPAddress(reinterpret_cast<const sockaddr&>(from)), TransportType::UDP);
        source.setFlowKey(mTuple.flowKey());
        source.setTransportKey(mTuple.transportKey());
        receive({buffer.data(), static_cast<std::size_t>(received)}, source);
    }
}

void UdpTransport::receive(std::string_view datagram, const Tuple& source) {
    ++mCounts.received;
    if (isKeepAlive(datagram)) {
        ++mCounts.keepAlives;
        if (datagram == "\r\n\r\n") {
            send(source, "\r\n", {});
        } else if (datagram == "\r\n") {
            mListener.onPong(source);
        }
        return;
    }
    try {
        auto message = SipMessage::fromWire(std::string(datagram));
        message->setSource(source, this);
        message->setDestination(mTuple);
        message->setWaited(waitedMs(mSocket));
        ++mCounts.handedOn;
        mListener.onMessage(std::move(message));
    } catch (const ParseException& error) {
        LOG_AT(Debug, Subsystem::RESIP,
               "no SIP message from " << source << ": " << error.message());
    }
}

void UdpTransport::reset() {
    LOG_AT(Info, Subsystem::RESIP,
           "Reset transport " << mTuple << " tf=0 evt=0 stats: poll=" << mCounts.polls
                              << " txtry=" << mCounts.sends << " txmsg=" << mCounts.sent
                              << " txfail=" << mCounts.sendFailures << " rxtry=" << mCounts.receives
                              << " rxmsg=" << mCounts.received << " rxka=" << mCounts.keepAlives
                              << " rxtr=" << mCounts.handedOn);
    mCounts = {};
    if (mSocket >= 0) {
        LOG_AT(Debug, Subsystem::RESIP,
               "UdpTransport::reset(): Closing " << static_cast<int>(ipVersion())
                                                 << " socket with fd=" << mSocket);
        closeSocket(mSocket);
        mSocket = -1;
    }
    openAgain();
    LOG_AT(Info, Subsystem::RESIP,
           "UdpTransport::reset(): UDP transport created fd="
               << mSocket << " host=" << mInterface << " port=" << port()
               << " ip=" << (mTuple.isV4() ? "V4" : "V6") << " flowKey=" << mTuple.flowKey()
               << " transportKey=" << mTuple.transportKey());
}

}  // namespace resip
