/*
 * Builds SIP messages from text, passes them through a ZMMessageDecorator as if they went from one
 * fixed own address to a chosen server, and compares the wire text that comes out. The helpers
 * supply the request, the decorator set up for NAT64 and the trip from text to text, so that a
 * test states only what changes.
 */
#include "account/ZMMessageDecorator.h"

#include "sip/message/SipMessage.h"

namespace Orvane {
namespace SipAccount {
namespace {

const resip::Tuple kOurs("2001:db8::5", 5060);
const resip::Tuple kIpv4Server("64:ff9b::c000:201", 5060);
const resip::Tuple kIpv6Server("2001:db8::1", 5060);

ZMMessageDecorator forNat64() {
    const auto prefix = resip::GenericIPAddress::parse("64:ff9b::");
    return ZMMessageDecorator(false,
                              ZMMessageDecorator::Nat64{{*prefix, 96}, "192.168.0.1", 50000});
}

std::string sent(std::string text, ZMMessageDecorator decorator, const resip::Tuple& destination) {
    const auto message = resip::SipMessage::fromWire(std::move(text));
    decorator.decorateMessage(*message, kOurs, destination, {});
    return message->toWire();
}

std::string request(const std::string& method, const std::string& via = "branch=z9hG4bK1") {
    return method + " sip:h SIP/2.0\r\nVia: SIP/2.0/UDP [2001:db8::5]:5060;" + via +
           "\r\nCSeq: 1 " + method +
           "\r\nContact: <sip:a@[2001:db8::5]:5060;ob>, <sip:a@h2>\r\nContent-Length: 0\r\n\r\n";
}

TEST(ZMMessageDecorator, StandsInForUsBehindNat64) {
    const std::string via = "Via: SIP/2.0/UDP 192.168.0.1:50000;branch=z9hG4bK1\r\n";
    const std::string registration = sent(request("REGISTER"), forNat64(), kIpv4Server);
    EXPECT_NE(registration.find(via), std::string::npos) << registration;
    EXPECT_NE(registration.find("<sip:a@192.168.0.1:50000;ob>"), std::string::npos);
    // The second contact names another host, so it has to survive the rewriting of ours.
    EXPECT_NE(registration.find("<sip:a@h2>"), std::string::npos);

    const std::string invite = sent(request("INVITE"), forNat64(), kIpv4Server);
    EXPECT_NE(invite.find(via), std::string::npos) << invite;
    // Unlike REGISTER, an INVITE keeps the IPv6 contact; its Via alone is rewritten.
    EXPECT_NE(invite.find("<sip:a@[2001:db8::5]:5060;ob>"), std::string::npos);

    // The server's address lies outside the prefix, so the whole message must stay as it was, byte
    // for byte.
    EXPECT_EQ(sent(request("REGISTER"), forNat64(), kIpv6Server), request("REGISTER"));
}

TEST(ZMMessageDecorator, TellsAnIpv4PeerItsOwnAddress) {
    for (const auto& [seen, told] : std::initializer_list<std::pair<std::string, std::string>>{
             {"64:ff9b::c000:201", "192.0.2.1"},
             {"2001:db8::1", "192.168.0.2"},
             {"198.51.100.7", "198.51.100.7"},
         }) {
        const std::string start = "SIP/2.0 200 OK\r\nVia: SIP/2.0/UDP h;branch=z9hG4bK1;received=";
        const std::string end = "\r\nCSeq: 1 INVITE\r\nContent-Length: 0\r\n\r\n";
        EXPECT_EQ(sent(start + seen + end, forNat64(), kIpv4Server), start + told + end);
        EXPECT_EQ(sent(start + seen + end, ZMMessageDecorator(true), kIpv4Server),
                  start + seen + end);
    }
}

TEST(ZMMessageDecorator, OffersTheConnectionOnce) {
    const std::string offered = request("OPTIONS", "branch=z9hG4bK1;alias");
    EXPECT_EQ(sent(request("OPTIONS"), ZMMessageDecorator(true), kIpv6Server), offered);
    // A request that already carries alias must not get a second one.
    EXPECT_EQ(sent(offered, ZMMessageDecorator(true), kIpv6Server), offered);
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
