/*
 * Opens an IPv4 listening socket and passes each accepted connection to the callback. `listen`
 * puts the socket under the worker's watch, after which arrivals come in through `onReadable`.
 * When accepting fails, the watch is dropped and the timer takes it up again later.
 */
#include "XmppConnectionTcpServer.h"

#include <sys/socket.h>

#include <cerrno>

#include "base/Socket.h"

namespace Orvane::Xmpp {
namespace {

constexpr std::uint32_t kRestMs = 1000;

}  // namespace

XmppConnectionTcpServer::~XmppConnectionTcpServer() {
    if (mSocket < 0) return;
    mWorker->unwatch(mSocket);
    resip::closeSocket(mSocket);
}

bool XmppConnectionTcpServer::listen(int port) {
    const resip::Tuple any("0.0.0.0", port, resip::TransportType::TCP);
    const int socket = resip::createSocketFor(any);
    if (socket < 0) return false;
    // Connections of a minute ago keep nobody else from the port.
    const int on = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in bound{};
    socklen_t length = sizeof bound;
    // Asks for the actual port, which the system has chosen when `port` is 0. The watch comes
    // last, and a failure at any step leaves `mSocket` and `mPort` untouched.
    if (::bind(socket, &any.getSockaddr(), any.length()) != 0 || ::listen(socket, SOMAXCONN) != 0 ||
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&bound), &length) != 0 ||
        !mWorker->watch(socket, this)) {
        resip::closeSocket(socket);
        return false;
    }
    mSocket = socket;
    mPort = ntohs(bound.sin_port);
    return true;
}

void XmppConnectionTcpServer::onReadable() {
    // On Linux an accepted socket does not inherit these flags from the listening one.
    const int socket = ::accept4(mSocket, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket >= 0) return mAccepted(socket);
    if (errno == EAGAIN) return;
    // Without descriptors the peer goes on waiting, and the loop would never rest.
    mWorker->unwatch(mSocket);
    mRest.expires_from_now(kRestMs);
    mRest.async_wait(this, 0, nullptr);
}

void XmppConnectionTcpServer::onTimer(unsigned short, void*) {
    mWorker->watch(mSocket, this);
}

}  // namespace Orvane::Xmpp
