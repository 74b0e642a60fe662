/*
 * Creates sockets and sets their options through plain system calls, with failures told by return
 * values instead of exceptions. Both buffer setters go through `growBuffer`, which asks the system
 * again after a change, since the size granted may differ from the one wanted. `waitedMs` and
 * `setDscp` find out from the descriptor itself what kind of socket they have.
 */
#include "Socket.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <utility>

#include "Clock.h"

namespace resip {
namespace {

/// The system keeps twice the size asked for, for its own book-keeping, and tells that number.
int bufferSize(int fd, int option) {
    int doubled = 0;
    socklen_t length = sizeof doubled;
    return getsockopt(fd, SOL_SOCKET, option, &doubled, &length) == 0 ? doubled / 2 : -1;
}

/// Never shrinks: the system's default may be the larger one.
int growBuffer(int fd, int option, int bytes) {
    const int size = bufferSize(fd, option);
    // A failed query (-1) and a buffer that is large enough both end here, without a change.
    if (size < 0 || size >= bytes) return size;
    if (setsockopt(fd, SOL_SOCKET, option, &bytes, sizeof bytes) != 0) return -1;
    return bufferSize(fd, option);
}

}  // namespace

int createSocketFor(const Tuple& address) {
    const int type = address.getType() == TransportType::UDP ? SOCK_DGRAM : SOCK_STREAM;
    const int fd = socket(address.getSockaddr().sa_family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    // It has to come before connect or listen: TCP announces its segment size in the handshake.
    if (type == SOCK_STREAM) setSmallSegments(fd);
    const int on = 1;
    if (fd >= 0 && !address.isV4()) {
        setsockopt(fd, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    }
    return fd;
}

void setSmallSegments(int fd) {
    // The smallest MTU that IPv6 allows, less 40 bytes for IPv6 and 20 for TCP, gives 1220.
    constexpr int kLargest = 1280 - 60;  // RFC 8200, 5: without the headers of IPv6 and TCP
    setsockopt(fd, IPPROTO_TCP, TCP_MAXSEG, &kLargest, sizeof kLargest);
}

bool setNonBlocking(int fd) {
    // The flags are read first because F_SETFL replaces them all; O_APPEND, for one, would be
    // lost.
    const int flags = fcntl(fd, F_GETFL);
    return flags >= 0 && fcntl(fd, F_SETFL, flags | O_NONBLOCK) == 0;
}

int closeSocket(int fd) {
    return close(fd);
}

int setReceiveBuffer(int fd, int bytes) {
    return growBuffer(fd, SO_RCVBUF, bytes);
}

int setSendBuffer(int fd, int bytes) {
    return growBuffer(fd, SO_SNDBUF, bytes);
}

std::uint64_t waitedMs(int fd) {
    tcp_info stream{};
    socklen_t length = sizeof stream;
    // This succeeds for TCP only, so datagram sockets go on to the time stamp below.
    if (getsockopt(fd, IPPROTO_TCP, TCP_INFO, &stream, &length) == 0) {
        return stream.tcpi_last_data_recv;
    }
    timeval arrival{};
    // The first call for a socket turns the stamping on and finds no stamp yet, which gives 0.
    if (ioctl(fd, SIOCGSTAMP, &arrival) != 0) return 0;
    // Moves the Unix time of the stamp onto the scale of `Clock::wallMs`, so that the two can be
    // subtracted.
    const std::uint64_t arrivalMs = Clock::kUnixEpochMs +
                                    static_cast<std::uint64_t>(arrival.tv_sec) * 1000 +
                                    static_cast<std::uint64_t>(arrival.tv_usec) / 1000;
    const std::uint64_t now = Clock::wallMs();
    return now > arrivalMs ? now - arrivalMs : 0;  // the clock may have been set back
}

bool setDscp(int fd, int dscp) {
    int family = 0;
    socklen_t length = sizeof family;
    if (getsockopt(fd, SOL_SOCKET, SO_DOMAIN, &family, &length) != 0) return false;
    const auto [level, option] =
        family == AF_INET6 ? std::pair(IPPROTO_IPV6, IPV6_TCLASS) : std::pair(IPPROTO_IP, IP_TOS);
    // DSCP is the upper six bits of the byte: 46 becomes 184.
    const int trafficClass = dscp << 2;  // the lower bits are for congestion
    return setsockopt(fd, level, option, &trafficClass, sizeof trafficClass) == 0;
}

}  // namespace resip
