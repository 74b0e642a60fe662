// The messages of RFC 4475 and RFC 5118, under the names that the RFCs give them.

#include <gtest/gtest.h>

#include <fstream>

#include "sip/message/SipMessage.h"

namespace resip {
namespace {

// Neither this nor the next value can be a SIP status code, so one int can carry all three kinds
// of verdict.
constexpr int kTaken = 0;
constexpr int kDropped = -1;

// Binary mode keeps line ends and odd bytes as they are in the file. A missing file is reported
// here and then read as empty text, for which fromWire throws; verdict() would call that dropped,
// but the failed expectation still shows.
std::unique_ptr<SipMessage> read(const char* name) {
    std::ifstream file(std::string(TORTURE_MESSAGES "/") + name, std::ios::binary);
    EXPECT_TRUE(file) << name;
    return SipMessage::fromWire(std::string(std::istreambuf_iterator<char>(file), {}));
}

// The try block spans the whole body, so an exception from parsing ends up as kDropped too. A
// response with a problem is also dropped, because only a request can be answered with a status
// code.
int verdict(const char* name) try {
    const auto message = read(name);
    const auto problem = message->check();
    if (!problem) return kTaken;
    return message->isRequest() ? problem->statusCode : kDropped;
} catch (const ParseException&) {
    return kDropped;
}

TEST(Torture, EveryMessageGetsTheAnswerThatItsRfcWants) {
    // A number is the status of the answer that check() proposes. kTaken also covers messages
    // whose oddity lies in something that check() lets pass.
    const struct {
        const char* name;
        int verdict;
    } cases[] = {
        // RFC 4475 3.1.1: valid, though odd
        {"wsinv", kTaken},
        {"intmeth", kTaken},
        {"esc01", kTaken},
        {"escnull", kTaken},
        {"esc02", kTaken},
        {"lwsdisp", kTaken},
        {"longreq", kTaken},
        {"dblreq", kTaken},
        {"semiuri", kTaken},
        {"transports", kTaken},
        {"mpart01", kTaken},
        {"unreason", kTaken},
        {"noreason", kTaken},
        // 3.1.2: invalid, though some may be taken for what they mean
        {"badinv01", 400},
        {"clerr", 400},
        {"ncl", 400},
        {"scalar02", 400},
        {"scalarlg", kDropped},
        {"quotbal", 400},
        {"ltgtruri", 400},
        {"lwsruri", 400},
        {"lwsstart", 400},
        {"trws", 400},
        {"escruri", kTaken},
        {"baddate", kTaken},
        {"regbadct", kTaken},
        {"badaspec", 400},
        {"baddn", kTaken},
        {"badvers", 505},
        {"mismatch01", 400},
        {"mismatch02", 501},
        {"bigcode", kDropped},
        // 3.2 to 3.4: up to those who know more than the message
        {"badbranch", 400},
        {"insuf", 400},
        {"unkscm", 416},
        {"novelsc", 416},
        {"unksm2", kTaken},
        {"bext01", kTaken},
        {"invut", kTaken},
        {"regaut01", kTaken},
        {"multi01", 400},
        {"mcl01", 400},
        {"bcast", kTaken},
        {"zeromf", kTaken},
        {"cparam01", kTaken},
        {"cparam02", kTaken},
        {"regescrt", kTaken},
        {"sdp01", kTaken},
        {"inv2543", kTaken},
        // RFC 5118
        {"ipv6-good", kTaken},
        {"ipv6-bad", 400},
        {"port-ambiguous", kTaken},
        {"port-unambiguous", kTaken},
        {"via-received-param-with-delim", kTaken},
        {"via-received-param-no-delim", kTaken},
        {"ipv6-in-sdp", kTaken},
        {"mult-ip-in-header", kTaken},
        {"mult-ip-in-sdp", kTaken},
        {"ipv4-mapped-ipv6", kTaken},
        {"ipv6-bug-abnf-3-colons", kTaken},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(verdict(c.name), c.verdict) << c.name;
        if (c.verdict != kTaken) continue;
        // Whoever gets it from us reads the same.
        const std::string wire = read(c.name)->toWire();
        // Compares the second writing with the first and not with the file, since writing evens
        // out spelling, folding and header order. What has been written once must come out
        // unchanged the next time.
        EXPECT_EQ(SipMessage::fromWire(wire)->toWire(), wire) << c.name;
    }
}

TEST(Torture, ReadsWhatTheOddOnesMean) {
    const auto wsinv = read("wsinv");
    // The unescaped name ends in a backslash and a quote, both of which were escaped on the wire.
    EXPECT_EQ(wsinv->header(h_From).displayName(), "J Rosenberg \\\"");
    EXPECT_EQ(wsinv->header(h_From).param("tag"), "98asjd8");
    EXPECT_EQ(wsinv->header(h_MaxForwards).number(), 68u);
    EXPECT_EQ(wsinv->header(h_CSeq).sequence(), 9u);
    ASSERT_EQ(wsinv->header(h_Vias).size(), 3u);
    EXPECT_EQ(wsinv->header(h_Vias).front().branch(), "390skdjuw");
    EXPECT_EQ(wsinv->header(h_Vias).back().sentByHost(), "192.168.255.111");
    EXPECT_EQ(wsinv->header(h_Contacts).front().param("newparam"), "newvalue");
    // A value folded over several lines comes back as one, with single spaces at the folds.
    EXPECT_EQ(wsinv->header(ExtensionHeader("newfangledheader")),
              (std::vector<Data>{"newfangled value continued newfangled value"}));

    const auto intmeth = read("intmeth");
    // The name contains a NUL, so its length has to be given: twice five characters and a space,
    // then five more, make 17. Without it the literal would end at the NUL.
    EXPECT_EQ(intmeth->header(h_To).displayName(), Data("BEL:\7 NUL:\0 DEL:\177", 17));
    EXPECT_EQ(intmeth->method(), UNKNOWN);

    const auto esc01 = read("esc01");
    // Once unescaped, the user looks like an address of its own, but it is still just the part
    // before the host.
    EXPECT_EQ(esc01->header(h_RequestLine).uri().user(), "sips:user@example.com");
    EXPECT_EQ(esc01->header(h_To).uri().user(), "user");

    EXPECT_EQ(read("escnull")->header(h_Contacts).back().uri().user(), Data("\0\0", 2));
    EXPECT_EQ(read("esc02")->header(h_Contacts).size(), 2u);
    // The file goes on with a second request after the first, and that must not become the body of
    // the first.
    EXPECT_EQ(read("dblreq")->rawBody(), "");
    // The same kind of unknown parameter belongs to the contact in one message and to the URI in
    // the next, depending on the angle brackets.
    EXPECT_EQ(read("cparam01")->header(h_Contacts).front().unknownParams().size(), 1u);
    EXPECT_EQ(read("cparam02")->header(h_Contacts).front().uri().unknownParams().size(), 1u);
    EXPECT_EQ(read("mult-ip-in-header")->header(h_Vias).front().sentByPort(), 6050);
    // The digits after the last colon stand inside the brackets and are part of the address, so
    // there is no port, which reads as 0.
    EXPECT_EQ(read("port-ambiguous")->header(h_RequestLine).uri().port(), 0);
}

}  // namespace
}  // namespace resip
