/*
 * Checks the helpers that lift single values out of SIP headers and put values into them. Several
 * reading helpers fill variables of the caller, so the tests preset some of these to see whether a
 * broken or incomplete header leaves them alone. The last two tests go the other way and write
 * headers, addresses and bodies.
 */
#include "sip/message/SipHelpers.h"

#include "sip/message/MultipartContents.h"
#include "sip/message/PlainContents.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace {

using resip::SipMessage;

std::unique_ptr<SipMessage> invite(const std::string& headers) {
    // The headers bring their own line ends; the one added here is the blank line that closes
    // them.
    return SipMessage::fromWire("INVITE sip:bob@example.org SIP/2.0\r\n" + headers + "\r\n");
}

TEST(SipHelpers, ReadsWhoDivertedTheCall) {
    struct Case {
        const char* value;
        const char* address;
        const char* name;
        const char* reason;
    };
    // URI parameters are left out and escapes undone, so b%20b becomes b b. A > inside quotes does
    // not end the name, and of two values the first counts. Without angle brackets no reason is
    // read and the preset stays; an address that is no URI comes back as the whole header value.
    for (const auto& c : std::initializer_list<Case>{
             {R"("Bob" <sip:bob@192.0.2.1:5070;user=phone>;reason=user-busy;counter=1)",
              "sip:bob@192.0.2.1:5070", "Bob", "user-busy"},
             {R"("A > B" <sip:b%20b@h>;counter=1;Reason="no answer";privacy=off)", "sip:b b@h",
              "A > B", R"("no answer")"},
             {"<tel:+12025550100>;reason=deflection, <sip:c@h>;reason=x", "tel:+12025550100", "",
              "deflection"},
             {"sip:bob@h;reason=user-busy", "sip:bob@h", "", "before"},
             {"<nobody>;reason=away", "<nobody>;reason=away", "", "away"},
         }) {
        orv::string address;
        orv::string name;
        orv::string reason = "before";
        SipHelpers::populateDiversion(*invite(std::string("Diversion: ") + c.value + "\r\n"),
                                      address, name, reason);
        EXPECT_EQ(address, c.address);
        EXPECT_EQ(name, c.name) << c.value;
        EXPECT_EQ(reason, c.reason) << c.value;
    }
}

TEST(SipHelpers, ReadsTheHistoryOfARequest) {
    orv::vector<HistoryInfo> infos;
    SipHelpers::populateHistoryInfos(
        *invite("History-Info: <sip:bob@biloxi.example.com?Reason=SIP%3Bcause%3D302%3Btext%3D"
                "%22Moved%20%5C%22away%5C%22%22>;index=1,"
                "\"Home\" <sip:bob@192.0.2.3?Reason=Q.850%3Bcause%3D16>;index=1.1\r\n"
                "History-Info: <sip:office@h?Reason=SIP%3Bcause%3D486>;index=1.2\r\n"),
        infos);
    ASSERT_EQ(infos.size(), 3u);
    // The reason sits percent-encoded in the headers of the URI, so it is cut from the address and
    // decoded. Entries from both header lines come in order, and the Q.850 reason gives an empty
    // text, unlike the SIP ones.
    EXPECT_EQ(infos[0].remoteAddress, "sip:bob@biloxi.example.com");
    EXPECT_EQ(infos[0].reason, R"(SIP;cause=302;text="Moved \"away\"")");
    EXPECT_EQ(infos[1].remoteDisplayName, "Home");
    EXPECT_EQ(infos[1].reason, "");
    EXPECT_EQ(infos[2].reason, "SIP;cause=486");
}

TEST(SipHelpers, ReadsHowTheCallerWantsToBeAnswered) {
    const auto both = SipHelpers::getAnswerMode(
        *invite("Answer-Mode: Manual\r\nPriv-Answer-Mode: Auto;require\r\n"));
    // The privileged header wins over the plain one when both are there.
    EXPECT_EQ(both.value, "Auto");
    EXPECT_TRUE(both.isPrivileged && both.isAuto && both.isRequired);
    const auto manual = SipHelpers::getAnswerMode(*invite("Answer-Mode: Manual\r\n"));
    EXPECT_EQ(manual.value, "Manual");
    EXPECT_FALSE(manual.isPrivileged || manual.isAuto || manual.isRequired);
}

TEST(SipHelpers, TakesBrokenHeadersForAbsent) {
    const auto message = invite(
        "History-Info: <sip:\r\nP-Asserted-Identity: \"Al\r\nReferred-By: <>>;\"\r\n"
        "P-Called-Party-ID: <sip:a@b\r\nPriv-Answer-Mode: \r\nAlert-Info:\r\nCall-Info: "
        "<http://h/a>;"
        "purpose=icon\r\n");
    orv::vector<HistoryInfo> infos;
    SipHelpers::populateHistoryInfos(*message, infos);
    EXPECT_TRUE(infos.empty());
    orv::vector<orv::string> identities{"old"};
    // The list is emptied even though the header is broken, whereas the single address below keeps
    // its old value.
    SipHelpers::populatePAssertedIdentities(*message, identities);
    EXPECT_TRUE(identities.empty());
    orv::string address = "before";
    orv::string name;
    SipHelpers::populateReferredBy(*message, address, name);
    SipHelpers::populatePCalledPartyId(*message, address, name);
    EXPECT_EQ(address, "before");
    EXPECT_EQ(SipHelpers::getAnswerMode(*message).value, "");
    // The empty Alert-Info is passed over in favour of Call-Info.
    EXPECT_EQ(SipHelpers::getFirstAlertInfoOrCallInfo(*message), "<http://h/a>;purpose=icon");
}

TEST(SipHelpers, WritesTextsThatStayWhatTheyAre) {
    EXPECT_EQ(SipHelpers::escapeSipUser("a:b@c%d"), "a%3Ab%40c%25d");
    EXPECT_EQ(SipHelpers::escapeSipString("\\\""), "\\\\\\\"");

    SipMessage message;
    for (const char* name : {"Subject", "X-Mood"}) {
        SipHelpers::setHeader(message, name, "first");
        SipHelpers::setHeader(message, name, "second");
        // A line break in the value would start a header of its own, here a To.
        EXPECT_THROW(SipHelpers::setHeader(message, name, "a\r\nTo: b"), resip::ParseException);
    }

    resip::NameAddr address("<sip:old@h;tier=2;transport=tcp>");
    EXPECT_FALSE(SipHelpers::parseNameAddr("<sip:new@h>", address));
    EXPECT_TRUE(SipHelpers::parseNameAddr("sip:new@h;tier=1", address));
    // The old tier survives both calls and wins over the tier=1 in the text, while the old
    // transport goes.
    EXPECT_EQ(address.text(), "<sip:new@h;tier=2>");
}

TEST(SipHelpers, PutsBodiesBesideEachOther) {
    SipMessage message;
    for (const char* text : {"one", "two", "three"}) {
        SipHelpers::addContentsToMessage(message, resip::PlainContents(text));
    }
    const auto* mixed = dynamic_cast<const resip::MultipartMixedContents*>(message.getContents());
    ASSERT_TRUE(mixed);
    ASSERT_EQ(mixed->parts().size(), 3u);
    EXPECT_EQ(mixed->parts()[0]->bodyData(), "one");
    EXPECT_EQ(mixed->parts()[2]->bodyData(), "three");
    // Copied for the call, as mixed points into the message itself. Three parts afterwards mean
    // that a multipart body is neither put in as a fourth part nor has its parts added to the old
    // ones.
    SipHelpers::addContentsToMessage(message, resip::MultipartMixedContents(*mixed));
    EXPECT_EQ(
        dynamic_cast<const resip::MultipartMixedContents&>(*message.getContents()).parts().size(),
        3u);
}

}  // namespace
}  // namespace Orvane
