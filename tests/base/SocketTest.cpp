/*
 * Uses real sockets and the machine's own interfaces to check socket options, the listing of
 * addresses and the choice of a source address. Failures are brought about on purpose, by using a
 * closed descriptor and by lowering the limit on open files.
 */
#include "base/Socket.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include "base/DnsUtil.h"
#include "base/WinCompat.h"

namespace {

using resip::DnsUtil;
using resip::GenericIPAddress;
using resip::TransportType;
using resip::Tuple;

// Needed after binding to port 0, where the kernel picks the number.
int portOf(int fd) {
    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &length);
    return GenericIPAddress(reinterpret_cast<sockaddr&>(bound)).getPort();
}

// One port serves both families with a socket each.
TEST(Socket, BindsOneFamily) {
    Tuple address("::", 0, TransportType::UDP);
    const int v6 = resip::createSocketFor(address);
    if (v6 < 0 && errno == EAFNOSUPPORT) GTEST_SKIP() << "no IPv6 here";
    ASSERT_EQ(bind(v6, &address.getSockaddr(), address.length()), 0);
    address = Tuple("127.9.8.7", portOf(v6), TransportType::UDP);
    const int v4 = resip::createSocketFor(address);
    // Succeeds if the IPv6 socket keeps to its own family, since one that also took IPv4 would
    // hold this port already.
    EXPECT_EQ(bind(v4, &address.getSockaddr(), address.length()), 0);

    char byte;
    EXPECT_EQ(recv(v4, &byte, 1, 0), -1) << "must not wait";
    const int size = resip::setReceiveBuffer(v4, 1);
    EXPECT_GT(size, 1000) << "must not shrink";
    EXPECT_EQ(resip::closeSocket(v4), 0);
    EXPECT_EQ(resip::closeSocket(v6), 0);
    EXPECT_EQ(resip::setReceiveBuffer(v4, 65536), -1);
    EXPECT_FALSE(resip::setNonBlocking(v4));
}

TEST(DnsUtil, TellsNoNetworkFromNoAnswer) {
    const auto all = DnsUtil::getInterfaces("", true);
    const auto outside = DnsUtil::getInterfaces();
    ASSERT_LE(outside.size(), all.size());
    // The shorter list is the beginning of the longer one, so the loopback addresses come last.
    EXPECT_TRUE(std::equal(outside.begin(), outside.end(), all.begin()));
    for (const auto& [name, address] : outside) EXPECT_FALSE(address.startsWith("127.")) << name;

    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    // Keeps the hard limit, so that the soft one can be raised again below. With no descriptor to
    // be had, the calls must throw instead of reporting an empty network.
    const rlimit none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_THROW(DnsUtil::getInterfaces(), resip::BaseException);
    EXPECT_THROW(resip::WinCompat::determineSourceInterface(GenericIPAddress()),
                 resip::WinCompat::Exception);
    setrlimit(RLIMIT_NOFILE, &limit);
}

TEST(WinCompat, FollowsTheRoute) {
    const auto loopback = GenericIPAddress::parse("127.0.0.1", 5060);
    EXPECT_EQ(resip::WinCompat::determineSourceInterface(*loopback),
              GenericIPAddress::parse("127.0.0.1"));
}

}  // namespace
