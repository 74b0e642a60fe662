/*
 * Asks the system's routing about a destination by connecting a UDP socket, which sends no packet,
 * and reading back what the system settled on. Both queries open a ProbeSocket of their own,
 * connect it and only then ask it for the local address or the path MTU. A failed connect is taken
 * as having no way: one query throws, the other returns 0.
 */
#include "WinCompat.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "Socket.h"

namespace resip {
namespace {

/// Documentation addresses (RFC 5737, RFC 3849), to which nothing but the default route leads.
GenericIPAddress anywhere(IpVersion version) {
    return *GenericIPAddress::parse(version == IpVersion::V4 ? "192.0.2.1" : "2001:db8::1");
}

// Owns one descriptor for the length of a query. It cannot be copied, as two owners would close
// the same descriptor twice.
class ProbeSocket {
public:
    explicit ProbeSocket(const GenericIPAddress& destination)
        : mFd(createSocketFor(Tuple(destination, TransportType::UDP))) {}
    ~ProbeSocket() {
        if (mFd >= 0) closeSocket(mFd);
    }
    ProbeSocket(const ProbeSocket&) = delete;
    ProbeSocket& operator=(const ProbeSocket&) = delete;

    bool connect(const GenericIPAddress& to) const {
        return ::connect(mFd, &to.getSockaddr(), to.length()) == 0;
    }
    GenericIPAddress localAddress() const {
        sockaddr_storage local{};
        socklen_t length = sizeof local;
        getsockname(mFd, reinterpret_cast<sockaddr*>(&local), &length);
        return reinterpret_cast<const sockaddr&>(local);
    }
    // Call it after a successful connect, since the option belongs to a connected socket. If the
    // option cannot be read, `mtu` stays 0.
    std::size_t pathMtu(IpVersion version) const {
        int mtu = 0;
        socklen_t length = sizeof mtu;
        const bool isV4 = version == IpVersion::V4;
        getsockopt(mFd, isV4 ? IPPROTO_IP : IPPROTO_IPV6, isV4 ? IP_MTU : IPV6_MTU, &mtu, &length);
        return static_cast<std::size_t>(mtu);
    }

private:
    const int mFd;
};

}  // namespace

GenericIPAddress WinCompat::determineSourceInterface(const GenericIPAddress& destination) {
    GenericIPAddress target =
        destination.isAnyAddress() ? anywhere(destination.ipVersion()) : destination;
    target.setPort(9);
    const ProbeSocket socket(target);
    if (!socket.connect(target)) {
        throw Exception("no route to " + target.addressText() + ": " + std::strerror(errno));
    }
    GenericIPAddress source = socket.localAddress();
    // The port was picked for the probe socket, which is closed on return, so it would mean
    // nothing to the caller.
    source.setPort(0);
    return source;
}

std::size_t WinCompat::pathMtu(const GenericIPAddress& destination) {
    const ProbeSocket socket(destination);
    return socket.connect(destination) ? socket.pathMtu(destination.ipVersion()) : 0;
}

}  // namespace resip
