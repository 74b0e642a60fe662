/*
 * Reads addresses from text, writes them back, and checks how tuples compare and how transports
 * are named. One table drives the text checks, the printing, and the way through a sockaddr and
 * back.
 */
#include "base/Tuple.h"

#include <gtest/gtest.h>

#include <sstream>

#include "base/DnsUtil.h"

namespace {

using resip::DnsUtil;
using resip::GenericIPAddress;
using resip::TransportType;
using resip::Tuple;

template <typename T>
std::string printed(const T& value) {
    std::ostringstream out;
    out << value;
    return out.str();
}

TEST(Tuple, ReadsAndWritesAddresses) {
    enum Kind { None, V4, V6 };
    struct Case {
        std::string_view text;
        Kind kind;
        // What a refused text leaves behind: the IPv4 address of zeros, with the port kept.
        const char* written = "UDP 0.0.0.0:5060";
    };
    // The scope after '%' is accepted for IPv6 but not written. A mapped address counts as IPv6
    // text yet prints as IPv4. The row with a zero byte has its length given, as a check that
    // stops at the zero would accept it. The last row has 49 characters, more than the 46 of
    // INET6_ADDRSTRLEN.
    for (const auto& c : std::initializer_list<Case>{
             {"192.0.2.200", V4, "UDP 192.0.2.200:5060"},
             {"255.255.255.255", V4, "UDP 255.255.255.255:5060"},
             {"2001:DB8:0::1", V6, "UDP [2001:db8::1]:5060"},
             {"fe80::1%lo", V6, "UDP [fe80::1]:5060"},
             {"::ffff:192.0.2.1", V6, "UDP 192.0.2.1:5060"},
             {"", None},
             {"192.0.2", None},
             {"192.0.2.256", None},
             {"192.0.2.01", None},
             {"192.0.2.1%lo", None},
             {" 192.0.2.1", None},
             {std::string_view("192.0.2.1\0", 10), None},
             {"[::1]", None},
             {"fe80::1%", None},
             {"example.org", None},
             {"1111:2222:3333:4444:5555:6666:7777:8888:9999:aaaa", None},
         }) {
        EXPECT_EQ(DnsUtil::isIpv4Text(c.text), c.kind == V4) << c.text;
        EXPECT_EQ(DnsUtil::isIpv6Text(c.text), c.kind == V6) << c.text;
        EXPECT_EQ(DnsUtil::isIpText(c.text), c.kind != None) << c.text;
        const Tuple tuple(c.text, 5060, TransportType::UDP);
        EXPECT_EQ(printed(tuple), c.written) << c.text;
        EXPECT_EQ(tuple.isAnyAddress(), c.kind == None) << c.text;
        EXPECT_EQ(GenericIPAddress(tuple.getSockaddr()), tuple) << c.text;
    }
}

TEST(Tuple, ComparesWhereItLeads) {
    const Tuple one("192.0.2.1", 5060, TransportType::UDP);
    Tuple same = one;
    // The domain and both keys take no part in the comparison.
    same.setTargetDomain("example.org");
    same.setFlowKey(7);
    same.setTransportKey(8);
    EXPECT_EQ(one, same);

    EXPECT_LT(one, Tuple("192.0.2.1", 5061, TransportType::UDP));
    // The byte 200 would be negative if it were compared as signed.
    EXPECT_LT(one, Tuple("192.0.2.200", 5060, TransportType::UDP));
    // The IPv6 tuple is greater despite its port 0, so the port does not decide first.
    EXPECT_LT(one, Tuple("::", 0, TransportType::UDP));
    EXPECT_NE(one, Tuple("192.0.2.1", 5060, TransportType::TCP));
    EXPECT_EQ(Tuple("::1", 65536).getPort(), 0);
    // Cutting -1 to 16 bits would give 65535, so the range must be checked.
    EXPECT_EQ(Tuple("::1", -1).getPort(), 0);
}

TEST(TransportType, HasNames) {
    EXPECT_EQ(resip::toTransportType("tLs"), TransportType::TLS);
    EXPECT_EQ(resip::toTransportType("sctp"), TransportType::UNKNOWN);
    EXPECT_EQ(resip::transportParameter(TransportType::TCP), "tcp");
}

}  // namespace
