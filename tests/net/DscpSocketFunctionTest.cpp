#include "net/DscpSocketFunction.h"

#include <sys/socket.h>

#include "base/Socket.h"

namespace Orvane::Utils {
namespace {

/// Sends a datagram to this host over a socket that `mark` has seen. Gives back its DSCP value as
/// it arrives, or -1.
int dscpOfDatagram(const char* host, const std::function<bool(int, resip::TransportType)>& mark) {
    const resip::Tuple any(host, 0, resip::TransportType::UDP);
    const int receiver = resip::createSocketFor(any);
    const int sender = resip::createSocketFor(any);
    const int on = 1;
    setsockopt(receiver, any.isV4() ? IPPROTO_IP : IPPROTO_IPV6,
               any.isV4() ? IP_RECVTOS : IPV6_RECVTCLASS, &on, sizeof on);
    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    bind(receiver, &any.getSockaddr(), any.length());
    getsockname(receiver, reinterpret_cast<sockaddr*>(&bound), &length);

    EXPECT_TRUE(mark(sender, any.getType()));
    sendto(sender, "x", 1, 0, reinterpret_cast<const sockaddr*>(&bound), length);
    char byte = 0;
    iovec data{&byte, 1};
    alignas(cmsghdr) char control[64] = {};
    msghdr message{};
    message.msg_iov = &data;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    const bool isReceived = recvmsg(receiver, &message, 0) == 1 && CMSG_FIRSTHDR(&message);
    const int result = isReceived ? *CMSG_DATA(CMSG_FIRSTHDR(&message)) >> 2 : -1;
    resip::closeSocket(sender);
    resip::closeSocket(receiver);
    return result;
}

TEST(DscpSocketFunction, MarksWhatTheSocketSends) {
    EXPECT_EQ(dscpOfDatagram("127.0.0.1", getDscpSocketFunction(40)), 40);
    EXPECT_EQ(dscpOfDatagram("::1", getDscpSocketFunction(56)), 56);
    EXPECT_FALSE(getDscpSocketFunction(57));
    EXPECT_FALSE(getDscpSocketFunction(-1));
    EXPECT_TRUE(getDscpSocketFunction(40)(-1, resip::TransportType::TCP));  // used all the same
}

}  // namespace
}  // namespace Orvane::Utils
