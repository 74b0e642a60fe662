#include "Transport.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <atomic>
#include <cerrno>
#include <system_error>

#include "base/Socket.h"

namespace resip {

std::uint64_t newFlowKey() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}

Transport::Transport(const Tuple& tuple, const TransportOptions& options, Listener& listener,
                     const SocketHooks& hooks)
    : mTuple(tuple),
      mInterface(options.interfaceText),
      mListener(listener),
      mHooks(hooks),
      mFirstInterface(options.interfaceText) {
    mTuple.setTransportKey(newFlowKey());
}

void Transport::bindToAddress(const Data& address) {
    const Data& text = address.empty() ? mFirstInterface : address;
    Tuple bound(text.empty() && !mTuple.isV4() ? Data("::") : text, port(), transport());
    if (bound.ipVersion() != ipVersion()) return;
    bound.setFlowKey(mTuple.flowKey());
    bound.setTransportKey(mTuple.transportKey());
    mTuple = bound;
    mInterface = text;
}

int Transport::openSocket(const Tuple& address) const {
    const auto fail = [&](const char* what, int fd) {
        const int error = errno;
        if (fd >= 0) closeSocket(fd);
        const Data text = Data(what) + " " + address.addressText() + ":" + Data(address.getPort()) +
                          ": " + std::generic_category().message(error);
        if (error == EADDRINUSE) throw PortInUse(text);
        throw Exception(text);
    };
    const int fd = createSocketFor(address);
    if (fd < 0) fail("cannot create a socket for", fd);
    if (mHooks.onCreated && !mHooks.onCreated(fd, transport())) {
        errno = EPERM;
        fail("the application refuses a socket for", fd);
    }
    if (transport() != TransportType::UDP) {
        // A stream's port stays blocked for minutes after its last connection otherwise.
        const int on = 1;
        ::setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        // Where routers drop longer packets and say nothing, as behind some VPNs, one long message
        // would hold up all that follow it. Counts for what the peer sends, too.
        const int longestSegment = 1220;  // of lines that carry IPv6
        ::setsockopt(fd, IPPROTO_TCP, TCP_MAXSEG, &longestSegment, sizeof longestSegment);
    } else if (address.isV4()) {
        // Routers may cut what is too long for their line: where their complaints about it are
        // dropped on the way here, an answer would never get through.
        const int discovery = IP_PMTUDISC_DONT;
        ::setsockopt(fd, IPPROTO_IP, IP_MTU_DISCOVER, &discovery, sizeof discovery);
    }
    if (::bind(fd, &address.getSockaddr(), address.length()) != 0) fail("cannot bind", fd);
    return fd;
}

void Transport::notePort(int fd) {
    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    ::getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &length);
    mTuple.setPort(GenericIPAddress(reinterpret_cast<const sockaddr&>(bound)).getPort());
}

void Transport::closeSocket(int fd) const {
    if (mHooks.onClosing) mHooks.onClosing(fd);
    resip::closeSocket(fd);
}

std::span<char> receiveBuffer() {
    constexpr std::size_t kSize = 64 * 1024;
    static thread_local const auto buffer = std::make_unique_for_overwrite<char[]>(kSize);
    return {buffer.get(), kSize};
}

}  // namespace resip
