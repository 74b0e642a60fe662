/*
 * Checks how SIP messages turn from text into typed headers and back, and what happens to text
 * that is malformed, oversized or confidential. Most tests take one INVITE, change its text where
 * needed, hand it to the parser and then read headers, run the check or write the message out
 * again. Trouble shows in three ways that the tests keep apart: an exception when no message can
 * be made, a status code from the check when a needed header is wrong, and a header that counts as
 * malformed when the message can do without it.
 */
#include "sip/message/SipMessage.h"

#include <gtest/gtest.h>

#include <ctime>

#include "sip/message/Contents.h"
#include "sip/message/DialogId.h"

namespace resip {
namespace {

// One request with many spellings in it: short header names, three Via values on two lines, commas
// inside quotes and angle brackets, a folded line, an extension header in two spellings, and more
// bytes after the body than Content-Length admits. Other tests replace or insert text at the first
// match of strings such as "X-Custom" or "Length: 4", so a change here can move their edits.
const std::string kInvite =
    "INVITE sip:bob@biloxi.example.com;transport=tcp SIP/2.0\r\n"
    "v: SIP/2.0/UDP pc33.atlanta.example.com:5061;branch=z9hG4bK776asdhds;rport\r\n"
    "Via: SIP/2.0/TCP [2001:db8::9:1];branch=z9hG4bK2 , SIP/2.0/UDP a.example;branch=b3\r\n"
    "Max-Forwards: 70\r\n"
    "X-Custom: one, and the same line\r\n"
    "To: \"Bob, the \\\"builder\\\"\" <sip:bob@biloxi.example.com;user=phone>\r\n"
    "f: Alice <sip:alice@atlanta.example.com>;tag=1928301774\r\n"
    "Call-ID:  a84b4c76e66710@pc33.atlanta.example.com \r\n"
    "CSeq: 314159 INVITE\r\n"
    "m: <sip:alice@pc33.atlanta.example.com>;expires=60,\r\n"
    " \"A, B\" <sip:c@d;x=1,2>\r\n"
    "Subject: folded\r\n"
    "  text\r\n"
    "x-custom: two\r\n"
    "Content-Type: text/plain\r\n"
    "Content-Length: 4\r\n"
    "\r\n"
    "bodyand more";

// Lets a ParseException through, so tests can expect it from this call. The text is taken by value
// and moved on, which leaves the caller's string as it was.
std::unique_ptr<SipMessage> parsed(std::string text = kInvite) {
    return SipMessage::fromWire(std::move(text));
}

TEST(SipMessage, ReadsWhatTheWireSays) {
    const auto message = parsed();
    // The pointer is const but the message behind it is not, so the tests below need this
    // reference to get the reading form of header(). That form throws for an absent header, as the
    // last line expects of Expires.
    const SipMessage& m = *message;
    EXPECT_FALSE(m.check());
    EXPECT_EQ(m.method(), INVITE);
    EXPECT_EQ(m.header(h_RequestLine).uri().param("transport"), "tcp");
    ASSERT_EQ(m.header(h_Vias).size(), 3u);
    EXPECT_EQ(m.header(h_Vias).front().sentByPort(), 5061);
    EXPECT_TRUE(m.header(h_Vias).front().hasRport());
    // Brackets belong to the written form of an IPv6 address and are gone from the value, here and
    // in received below.
    EXPECT_EQ((++m.header(h_Vias).begin())->sentByHost(), "2001:db8::9:1");
    EXPECT_EQ(Via("SIP/2.0/UDP a;received=[2001:db8::9]").received(), "2001:db8::9");
    EXPECT_EQ(m.header(h_To).displayName(), "Bob, the \"builder\"");
    EXPECT_EQ(m.header(h_To).uri().param("user"), "phone");
    // The parameter stands inside the angle brackets, so it belongs to the URI and not to the To
    // header.
    EXPECT_FALSE(m.header(h_To).hasParam("user"));
    EXPECT_EQ(m.header(h_From).param("tag"), "1928301774");
    EXPECT_EQ(m.header(h_CallID).value(), "a84b4c76e66710@pc33.atlanta.example.com");
    EXPECT_EQ(m.header(h_CSeq).sequence(), 314159u);
    // The line holds three more commas than values need: the one after expires=60 separates, while
    // those in "A, B" and in x=1,2 are protected by quotes and angle brackets.
    ASSERT_EQ(m.header(h_Contacts).size(), 2u);
    EXPECT_EQ(m.header(h_Contacts).back().uri().param("x"), "1,2");
    // The line break and the two spaces after it shrink to one space.
    EXPECT_EQ(m.header(h_Subject).value(), "folded text");
    // Names of extension headers match in any case. Their lines become one value each, in order of
    // arrival, and the comma in the first does not split it, since nothing is known about its
    // grammar.
    EXPECT_EQ(m.header(ExtensionHeader("X-CUSTOM")),
              (std::vector<Data>{"one, and the same line", "two"}));
    EXPECT_EQ(m.getTransactionId(), "z9hG4bK776asdhds");
    // Content-Length is 4, so "bodyand more" is cut after "body".
    EXPECT_EQ(m.getContents()->bodyData(), "body");
    EXPECT_FALSE(m.exists(h_Expires));
    EXPECT_THROW(m.header(h_Expires), ParseException);
}

TEST(SipMessage, CarriesNamesThatWerePastedFromTables) {
    // The tab, the DEL character and the trailing backslash test the quoting: a backslash written
    // without an escape would swallow the closing quote.
    constexpr const char* kName = "Ann\tLee\t\x7f\\";
    const auto message = parsed();
    message->header(h_To).setDisplayName(kName);
    // Writing and parsing again sends the name through both escaping and unescaping, which must
    // cancel out.
    EXPECT_EQ(parsed(message->toWire())->header(h_To).displayName(), kName);
}

TEST(SipMessage, ChangesOneThingAndLeavesTheRest) {
    auto message = parsed();
    // The address goes in without brackets and is also written without them, unlike the host in
    // the Via that follows it in the expected text.
    message->header(h_Vias).front().setReceived("2001:db8::7");
    message->header(h_MaxForwards).setNumber(69);
    message->header(h_Expires).setNumber(30);
    message->remove(h_Subject);
    const SipMessage copy(*message);
    message.reset();  // copies stand on their own
    // Via, From, To, Call-ID and CSeq come first, whatever their place in the input. The rest keep
    // their order of arrival, the new Expires follows them, and Content-Length ends the list.
    // Short names are written in full, Via values get a line each, and both contacts stay on one
    // line.
    EXPECT_EQ(
        copy.toWire(),
        "INVITE sip:bob@biloxi.example.com;transport=tcp SIP/2.0\r\n"
        "Via: SIP/2.0/UDP pc33.atlanta.example.com:5061;branch=z9hG4bK776asdhds;rport;"
        "received=2001:db8::7\r\n"
        "Via: SIP/2.0/TCP [2001:db8::9:1];branch=z9hG4bK2\r\n"
        "Via: SIP/2.0/UDP a.example;branch=b3\r\n"
        "From: Alice <sip:alice@atlanta.example.com>;tag=1928301774\r\n"
        "To: \"Bob, the \\\"builder\\\"\" <sip:bob@biloxi.example.com;user=phone>\r\n"
        "Call-ID: a84b4c76e66710@pc33.atlanta.example.com\r\n"
        "CSeq: 314159 INVITE\r\n"
        "Max-Forwards: 69\r\n"
        "X-Custom: one, and the same line\r\n"
        "Contact: <sip:alice@pc33.atlanta.example.com>;expires=60, \"A, B\" <sip:c@d;x=1,2>\r\n"
        "x-custom: two\r\n"
        "Content-Type: text/plain\r\n"
        "Expires: 30\r\n"
        "Content-Length: 4\r\n"
        "\r\n"
        "body");
}

// A dialog is named by Call-ID, own tag and the peer's tag, in this order, so which header holds
// the own tag depends on who sent the message.
TEST(DialogId, IsTheSameForBothKindsOfMessageAndMirroredAtThePeer) {
    const std::string headers =
        "From: <sip:a@b>;tag=caller\r\nTo: <sip:c@d>;tag=callee\r\nCall-ID: id\r\n\r\n";
    // Parsed messages count as received. For a request the own tag is then the one in To, and for
    // a response the one in From, because we sent the request that it answers.
    const auto request = parsed("BYE sip:a@b SIP/2.0\r\n" + headers);
    const auto response = parsed("SIP/2.0 200 OK\r\n" + headers);
    EXPECT_EQ(DialogId(*request), DialogId("id", "callee", "caller"));
    EXPECT_EQ(DialogId(*response), DialogId("id", "caller", "callee"));
    EXPECT_EQ(DialogSetId(*response), DialogSetId("id", "caller"));

    // A message built here counts as sent, so the own tag of this request comes from From. The
    // called side has not answered yet, which leaves the other tag empty.
    SipMessage sent;
    sent.header(h_RequestLine).setMethod(INVITE);
    sent.header(h_CallID).setValue("id");
    sent.header(h_From) = NameAddr("<sip:a@b>;tag=caller");
    sent.header(h_To) = NameAddr("<sip:c@d>");
    EXPECT_EQ(DialogId(sent), DialogId("id", "caller", ""));
}

TEST(SipMessage, BuildsARequestFromNothing) {
    SipMessage m;
    m.header(h_RequestLine).setMethod(REGISTER);
    m.header(h_RequestLine).setUri(Uri("sip:example.com"));
    m.header(h_To).setUri(Uri("sip:alice@example.com"));
    // The right side of an assignment is evaluated first, so the reference to To has to stay valid
    // while the call on the left creates From.
    m.header(h_From) = m.header(h_To);
    m.header(h_From).setParam("tag", "x");
    m.header(h_CSeq) = CSeq(1, REGISTER);
    m.header(h_CallID).setValue("id");
    m.header(h_Vias).push_back(Via());
    m.header(h_Vias).front().setTransport("TLS");
    m.header(h_Vias).front().setSentBy("::1", 5061);
    m.header(h_Vias).front().setBranch("z9hG4bKx");
    Auth auth("Digest");
    // Quoting depends on the parameter: username, nonce and response are written in quotes, even
    // when empty, while qop goes without. The quote inside the username gets a backslash.
    auth.setParam("username", "a\"b");
    auth.setParam("nonce", "");
    auth.setParam("response", "secret");
    auth.setParam("qop", "auth");
    m.header(h_Authorizations).push_back(auth);
    m.header(h_Contacts).push_back(NameAddr());  // for the stack to fill in
    m.header(h_Contacts).front().setFlag("video");
    // On a message that can be changed, reading an absent header gives a default value of 0
    // instead of the exception that the const form throws.
    EXPECT_EQ(m.header(h_Expires).number(), 0u);  // asking makes no header
    EXPECT_EQ(m.getRawHeader(HeaderType::CSeq), "1 REGISTER");
    const std::string wire = m.toWire();
    // Content-Length is written although nothing set a body. The bare IPv6 host gained its
    // brackets, and the contact without an address became "<>".
    EXPECT_EQ(
        wire,
        "REGISTER sip:example.com SIP/2.0\r\n"
        "Via: SIP/2.0/TLS [::1]:5061;branch=z9hG4bKx\r\n"
        "From: <sip:alice@example.com>;tag=x\r\n"
        "To: <sip:alice@example.com>\r\n"
        "Call-ID: id\r\n"
        "CSeq: 1 REGISTER\r\n"
        "Authorization: Digest username=\"a\\\"b\", nonce=\"\", response=\"secret\", qop=auth\r\n"
        "Contact: <>;video\r\n"
        "Content-Length: 0\r\n"
        "\r\n");
    EXPECT_FALSE(parsed(wire)->check());
    EXPECT_EQ(parsed(wire)->header(h_Authorizations).front().param("username"), "a\"b");

    // A line break in a value would start a new header on the wire, so both ways of setting one
    // refuse it at once, before anything is written.
    EXPECT_THROW(m.header(h_Subject).setValue("a\r\nBad: header"), ParseException);
    EXPECT_THROW(m.addHeader(ExtensionHeader("X-A"), "a\nb"), ParseException);
}

TEST(SipMessage, TakesHeadersFromAUri) {
    // Unescaped, the first entry reads 1;to-tag=2;from-tag=3 and the last one SIP;text="gone". The
    // name Reason comes twice and has to give two values.
    const Uri uri(
        "sip:a@b?Replaces=1%3Bto-tag%3D2%3Bfrom-tag%3D3&Subject=hers&X-A=b&Route=%3Csip:evil%3E"
        "&Authorization=x&body=x&Reason=Q.850%3Bcause%3D16&Reason=SIP%3Btext%3D%22gone%22");
    const SipMessage embedded = SipMessage::fromEmbeddedHeaders(uri);
    ASSERT_EQ(embedded.header(h_Reasons).size(), 2u);
    EXPECT_EQ(embedded.header(h_Reasons).back().param("text"), "gone");

    auto request = parsed();
    request->addEmbeddedHeaders(uri);
    EXPECT_EQ(request->header(h_Replaces).param("from-tag"), "3");
    EXPECT_EQ(request->header(h_Subject).value(), "folded text");  // ours stays
    EXPECT_TRUE(request->exists(ExtensionHeader("X-A")));
    // The INVITE has neither Route nor Authorization of its own, so finding one here would mean
    // that the URI had brought it in. The entry called body must not turn into a header of that
    // name.
    EXPECT_FALSE(request->exists(h_Routes) || request->exists(h_Authorizations) ||
                 request->exists(ExtensionHeader("body")));
    // %0D%0A becomes a line break once unescaped, so the check has to look at the unescaped value.
    EXPECT_THROW(request->addEmbeddedHeaders(Uri("sip:a@b?X-B=%0D%0AVia:x")), ParseException);
}

TEST(SipMessage, KeepsSecretsOutOfTheLog) {
    // The same word stands wherever something confidential can be: passwords in URIs with and
    // without angle brackets, parameters in odd case and spacing, credentials without parameters,
    // and keys in the body. One search of the log then covers them all.
    const auto message = parsed(
        "REGISTER sip:a@b SIP/2.0\r\n"
        "From: \"A\" <sip:alice:secret@example.org>;tag=1\r\n"
        "To: sips:alice:secret@example.org\r\n"
        "Call-ID: 1:2@example.org\r\n"
        "Authorization: Digest username=\"alice\", Response = \"secret\", cnonce=secret\r\n"
        "Authorization: Bearer secret==\r\n"
        "Proxy-Authorization: Basic secret\r\n"
        "Content-Type: application/sdp\r\n"
        "\r\n"
        "a=ice-pwd:secret\r\n"
        "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:secret\r\n");
    std::ostringstream log;
    message->encodeForLog(log);
    EXPECT_EQ(log.str().find("secret"), std::string::npos) << log.str();
    // Hiding must not go too far. The Call-ID has a colon before its @ just like a URI with a
    // password, yet it has to stay readable.
    for (const char* kept : {"alice:", "1:2@example.org", "username=\"alice\"", "a=ice-pwd:"}) {
        EXPECT_NE(log.str().find(kept), std::string::npos) << log.str();
    }
}

TEST(SipMessage, NamesWhatIsWrongWithARequest) {
    // Replaces the first match. The old text must occur in the INVITE, because
    // std::string::replace throws when find comes back with npos.
    const auto with = [](const std::string& from, const std::string& to) {
        std::string text = kInvite;
        return text.replace(text.find(from), from.size(), to);
    };
    // These texts still become messages, and check() names the status to answer with. 4294967296
    // is 2^32, one more than 32 bits hold; replacing X-Custom gives a second CSeq; and 400
    // promises more body than the 12 bytes that follow.
    const struct {
        std::string text;
        int code;
    } cases[] = {
        {with("CSeq: 314159 INVITE", "CSeq: 314159 BYE"), 400},
        {with("CSeq: 314159", "CSeq: 4294967296"), 400},
        {with("Call-ID:", "Not-ID:"), 400},
        {with("X-Custom:", "CSeq:"), 400},
        {with("f: Alice <sip:alice@atlanta.example.com>", "f: \"Alice <sip:a@b>"), 400},
        {with("sip:bob@biloxi", "sip:bob @biloxi"), 400},
        {with("SIP/2.0\r\nv", "SIP/7.0\r\nv"), 505},
        {with("Length: 4", "Length: 400"), 400},
        {with("Length: 4", "Length: -4"), 400},
    };
    for (const auto& c : cases) {
        // The message is gone at the end of this statement, so the result must not point into it.
        const auto problem = parsed(c.text)->check();
        ASSERT_TRUE(problem) << c.text;
        EXPECT_EQ(problem->statusCode, c.code) << c.text;
    }
    // With these there is no message to ask: the start line is missing or unusable, the blank line
    // after the headers never comes, or the status code has two or four digits.
    for (const char* text : {"", "\r\n\r\n", "INVITE", "INVITE sip:a@b SIP/2.0\r\nVia: x",
                             "\xff\r\n\r\n", "SIP/2.0 20 OK\r\n\r\n", "SIP/2.0 2000 OK\r\n\r\n"}) {
        EXPECT_THROW(parsed(text), ParseException) << text;
    }
}

TEST(SipMessage, TakesABrokenHeaderThatNobodyNeedsForAbsent) {
    const auto message = parsed(
        "SIP/2.0 503 Busy\r\n"
        "Expires: soon\r\n"
        "Retry-After: 4294967296 (in a meeting);duration=60\r\n"
        "Min-Expires: 60s\r\n"
        "Reason: SIP;cause=200, Q.850;text=\"\r\n"
        "Contact: <sip:a@b\r\n"
        "Content-Type: text\r\n"
        "no header\r\n"
        "Authentication-Info: nextnonce=\"n\", qop=auth\r\n"
        "\r\n"
        "body");
    const SipMessage& m = *message;
    EXPECT_FALSE(m.isWellFormed(h_Expires));
    EXPECT_FALSE(m.isWellFormed(h_MinExpires));
    EXPECT_FALSE(m.isWellFormed(h_Contacts));
    // The number is one too large for 32 bits and is held at the maximum instead of being refused.
    // The comment in parentheses is skipped, and the parameter after it still counts.
    EXPECT_EQ(m.header(h_RetryAfter).number(), UINT32_MAX);
    EXPECT_EQ(m.header(h_RetryAfter).param("duration"), "60");
    // The second reason has a quote that never closes. It is dropped alone, and the one before the
    // comma stays.
    ASSERT_EQ(m.header(h_Reasons).size(), 1u);
    EXPECT_EQ(m.header(h_AuthenticationInfos).front().param("nextnonce"), "n");
    // The body is there, but a type without a subtype does not tell how to read it, so the result
    // is null.
    EXPECT_EQ(m.getContents(), nullptr);
}

TEST(SipMessage, RefusesMoreThanAnybodyNeeds) {
    // The count must not be negative, since the loop stops only when it meets zero.
    const auto repeated = [](const std::string& text, int count) {
        std::string result;
        while (count--) result += text;
        return result;
    };
    const auto request = [](const std::string& headers) {
        std::string text = kInvite;
        return parsed(text.insert(text.find("X-Custom"), headers));
    };
    // Up to 256 lines of one name are taken, in addition to the other headers of the INVITE; one
    // more and parsing throws.
    EXPECT_FALSE(request(repeated("X-A: 1\r\n", 256))->check());
    EXPECT_THROW(request(repeated("X-A: 1\r\n", 257)), ParseException);
    EXPECT_THROW(request(repeated("Route: <sip:a>\r\n", 257)), ParseException);
    EXPECT_THROW(request("X-A: " + std::string(65536, 'x') + "\r\n"), ParseException);
    // The INVITE brings three Via values, so 61 more make 64, which pass, and 62 make 65. The
    // message with 65 is still parsed, and check() reports it.
    EXPECT_FALSE(request(repeated("Via: SIP/2.0/UDP a;branch=b\r\n", 61))->check());
    EXPECT_TRUE(request(repeated("Via: SIP/2.0/UDP a;branch=b\r\n", 62))->check());
    // Too many parameters spoil one header and not the whole message: 128 are fine and 129 are
    // not, even if they all have the same name.
    EXPECT_TRUE(request("Route: <sip:a>" + repeated(";a", 128) + "\r\n")->isWellFormed(h_Routes));
    EXPECT_FALSE(request("Route: <sip:a>" + repeated(";a", 129) + "\r\n")->isWellFormed(h_Routes));
}

/// An exception for each of them would take a fifth of a second.
TEST(SipMessage, TensOfThousandsOfBrokenValuesCostNothing) {
    for (const char* const header : {"Via: SIP/2.0/UDP a;branch=b", "Supported: a"}) {
        std::string text = kInvite;
        // Four characters make one broken value, so about 15,000 of them fit. The line stays below
        // the 65,536 characters that RefusesMoreThanAnybodyNeeds expects to be refused.
        std::string line = header;
        while (line.size() < 60'000) line += ",;\"\"";
        text.insert(text.find("X-Custom"), line + "\r\n");
        // Counts processor time and not elapsed time, so waiting for other processes does not make
        // the test fail.
        const std::clock_t start = std::clock();
        const auto message = parsed(text);
        // A request needs its Via, so broken values there are a problem, while those in Supported
        // are passed over.
        EXPECT_EQ(message->check().has_value(), *header == 'V');
        // In the round with Via there is no Supported header at all, and an absent header does not
        // count as well formed.
        EXPECT_EQ(message->isWellFormed(h_Supporteds), *header == 'S');
        EXPECT_LT(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC, 0.02);
    }
}

}  // namespace
}  // namespace resip
