/*
 * Builds an OPTIONS request and its 404 answer for each case, lets fillResponseAddresses() name
 * both ends, and compares them with what the case expects. Empty strings leave a hint out.
 */
#include "account/ResponseAddresses.h"

#include <gtest/gtest.h>

#include "sip/message/Responses.h"

namespace Orvane {
namespace SipAccount {
namespace {

TEST(ResponseAddresses, TakeTheBestThatTheMessagesTell) {
    struct Case {
        const char* contact;  ///< of the server
        const char* source;
        const char* target;
        const char* via;
        const char* remote;
        const char* local;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"<sip:here@192.0.2.7:5070;lr>", "192.0.2.1", "", "192.0.2.9:5062",
              "sip:here@192.0.2.7:5070", "192.0.2.9:5062"},
             {"", "2001:db8::1", "192.0.2.2", "[2001:db8::9]:5062", "[2001:db8::1]:5060",
              "[2001:db8::9]:5062"},
             {"", "", "192.0.2.2", "0.0.0.0", "192.0.2.2:5060", "sip:alice@192.0.2.8:5061"},
             {"", "0.0.0.0", "", "0.0.0.0", "sip:bob@example.org", "sip:alice@192.0.2.8:5061"},
         }) {
        SCOPED_TRACE(c.remote);
        const auto request = resip::SipMessage::fromWire(
            "OPTIONS sip:example.org SIP/2.0\r\nVia: SIP/2.0/UDP " + std::string(c.via) +
            ";branch=z9hG4bK1\r\nFrom: <sip:alice@example.com>;tag=1\r\nTo: "
            "<sip:bob@example.org>\r\n"
            "Call-ID: 1\r\nCSeq: 1 OPTIONS\r\nContact: <sip:alice@192.0.2.8:5061>\r\n\r\n");
        const auto tuple = [](const char* address) {
            return resip::Tuple(address, 5060, resip::TransportType::UDP);
        };
        if (*c.target) request->setForceTarget(tuple(c.target));
        const auto response = resip::makeResponse(*request, 404);
        if (*c.source) response->setSource(tuple(c.source), nullptr);
        if (*c.contact) response->setRawHeader(resip::h_Contacts.type, c.contact);
        ResponseAddresses addresses;
        fillResponseAddresses(*request, *response, addresses);
        EXPECT_EQ(addresses.statusCode, 404);
        EXPECT_EQ(addresses.reason, "Not Found");
        EXPECT_EQ(addresses.remote, c.remote);
        EXPECT_EQ(addresses.local, c.local);
    }
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
