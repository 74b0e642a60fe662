#include "media/transport/RTPPortAllocator.h"

#include <sys/socket.h>

#include "base/Socket.h"
#include "media/transport/DatagramSocket.h"

namespace recon {
namespace {

TEST(RTPPortAllocator, GivesFreePairsAndUsesThemAgainAsLateAsItCan) {
    // Four pairs: one bound by somebody else, one reserved.
    const PortRange range{40001, 40009};
    const resip::Tuple bound("127.0.0.1", 40003, resip::TransportType::UDP);
    const int fd = resip::createSocketFor(bound);
    ASSERT_EQ(bind(fd, &bound.getSockaddr(), bound.length()), 0);
    RTPPortAllocator allocator, other;
    RTPPortAllocator::reservePort(40005);

    unsigned first = 0, second = 0, rtcp = 0;
    ASSERT_TRUE(allocator.allocateRTPPort(first, rtcp, range, "127.0.0.1"));
    EXPECT_EQ(rtcp, first + 1);
    ASSERT_TRUE(other.allocateRTPPort(second, rtcp, range, "127.0.0.1"));
    EXPECT_EQ(std::set({first, second}), std::set({40006U, 40008U}));

    // The range is used up: a pair from the dynamic one.
    unsigned third = 0;
    ASSERT_TRUE(allocator.allocateRTPPort(third, rtcp, range, "127.0.0.1"));
    EXPECT_GE(third, 49152U);

    // The pair that was in use last comes only when there is no other.
    const unsigned old = first;
    RTPPortAllocator::freeRTPPortPair(first);
    EXPECT_EQ(first, 0U);
    RTPPortAllocator::unreservePort(40005);
    ASSERT_TRUE(allocator.allocateRTPPort(first, rtcp, range, "127.0.0.1"));
    EXPECT_EQ(first, 40004U);
    unsigned last = 0;
    ASSERT_TRUE(allocator.allocateRTPPort(last, rtcp, range, "127.0.0.1"));
    EXPECT_EQ(last, old);

    for (unsigned* port : {&first, &second, &third, &last}) {
        RTPPortAllocator::freeRTPPortPair(*port);
    }
    resip::closeSocket(fd);
}

/// Programs of one machine look for ports in the same range, at the same moment.
TEST(RTPPortAllocator, KeepsAPairFromOtherProgramsUntilItsStreamOpens) {
    RTPPortAllocator allocator;
    unsigned rtp = 0, rtcp = 0;
    ASSERT_TRUE(allocator.allocateRTPPort(rtp, rtcp, {}, "127.0.0.1"));
    for (const unsigned port : {rtp, rtcp}) {
        const resip::Tuple local("127.0.0.1", static_cast<int>(port), resip::TransportType::UDP);
        const int other = resip::createSocketFor(local);
        EXPECT_NE(bind(other, &local.getSockaddr(), local.length()), 0);
        resip::closeSocket(other);
        reTurn::asio_error_code error;
        EXPECT_TRUE(flowmanager::DatagramSocket::bind(local, error));
    }
    RTPPortAllocator::freeRTPPortPair(rtp);
}

}  // namespace
}  // namespace recon
