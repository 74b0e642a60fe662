/*
 * Checks that capability numbers survive the trip through SIP feature tags. Numbers become
 * capabilities by lookup, are encoded as parameters of a contact, parsed again and decoded to
 * numbers. The second test gives the encoder tags of the application's own and asks the lookup for
 * numbers it does not know.
 */
#include "messaging/CapabilityTags.h"

#include <gtest/gtest.h>

namespace Orvane::RcsCapabilityDiscovery {
namespace {

orv::vector<RcsCapability> known(std::initializer_list<unsigned int> ids) {
    orv::vector<RcsCapability> capabilities;
    for (const unsigned int id : ids) {
        RcsCapability capability;
        EXPECT_EQ(RcsCapability::getById(id, capability), 0);
        capabilities.push_back(capability);
    }
    return capabilities;
}

std::vector<unsigned int> ids(const orv::vector<RcsCapability>& capabilities) {
    std::vector<unsigned int> ids;
    for (const RcsCapability& capability : capabilities) ids.push_back(capability.id);
    return ids;
}

TEST(CapabilityTagsTest, ComeBackFromAContactAsTheyWent) {
    const std::string iari = "urn%3Aurn-7%3A3gpp-application.ims.iari.";
    const std::string mmtel = "urn%3Aurn-7%3A3gpp-service.ims.icsi.mmtel";
    // A repeated number is written once, as 3, 5, 3 shows, and 19 before 18 keeps its order. The
    // tag video comes back with 12 and 13 beside mmtel, but with 14 and 15 beside ipcall, so a tag
    // cannot be decoded by itself.
    const struct {
        std::initializer_list<unsigned int> sent;
        std::string text;
        std::initializer_list<unsigned int> received;
    } cases[] = {
        {{}, "", {}},
        {{2}, ";+g.3gpp.cs-voice", {2}},
        {{3, 5, 3, 12, 13},
         ";+g.3gpp.iari-ref=\"" + iari + "rcse.im," + iari + "rcse.ft\";+g.3gpp.icsi-ref=\"" +
             mmtel + "\";video",
         {3, 5, 12, 13}},
        {{14, 15}, ";+g.gsma.rcs.ipcall;video", {14, 15}},
        {{19, 18},
         ";+g.3gpp.iari-ref=\"" + iari + "rcs.geopullft," + iari + "rcs.geopull\"",
         {19, 18}},
    };
    for (const auto& c : cases) {
        const resip::Data text = encodeCapabilityTags(known(c.sent));
        EXPECT_EQ(text, c.text);
        resip::ParserContainer<resip::NameAddr> contacts;
        contacts.push_back(resip::NameAddr("<sip:bob@example.com>" + text.toString()));
        EXPECT_EQ(ids(decodeCapabilityTags(contacts)), std::vector<unsigned int>(c.received));
    }
}

TEST(CapabilityTagsTest, OnesOfTheApplicationsOwn) {
    orv::vector<RcsCapability> own;
    // An unquoted value, a comma, a lone quote and a line break, which would begin a new header:
    // the encoder leaves these out and still writes the well-formed tag after them.
    for (const char* broken : {"+acme.lights=on", "a,b", "\"", "a=\"\r\nX: y\""}) {
        own.push_back({broken, 100});
    }
    own.push_back({"+acme.doors=\"2\"", 101});
    EXPECT_EQ(encodeCapabilityTags(own), ";+acme.doors=\"2\"");
    RcsCapability untouched{"x", 7};
    // A failed lookup must leave its output as it was.
    for (const unsigned int id : {0u, 20u}) EXPECT_NE(RcsCapability::getById(id, untouched), 0);
    EXPECT_EQ(untouched.featureTag, "x");
}

}  // namespace
}  // namespace Orvane::RcsCapabilityDiscovery
