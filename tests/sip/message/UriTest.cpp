/*
 * Checks how URIs are read, changed, written and compared. A Uri keeps its own text: the getters
 * give unescaped fields, the setters rewrite just the part that they concern, and the rest stays
 * as it came. Text typed by a person and text marked as Received go through different
 * constructors, and the first is more lenient, escaping or converting some of what the second
 * refuses. Equality follows the standards closely, while the order used by maps is coarser, so
 * that several spellings of one peer share a place.
 */
#include "sip/message/Uri.h"

#include "sip/message/NameAddr.h"

namespace resip {
namespace {

// What the getters should give for a text. Port 0 means that none was written, and an empty user
// or host means that the scheme or the text has none.
struct Fields {
    const char* text;
    const char* scheme;
    const char* user;
    const char* host;
    int port;
    const char* aor;  ///< with port
};

TEST(Uri, GivesItsFieldsAndStaysAsItCame) {
    // The user is unescaped and ends at its first semicolon, so "al%69ce" reads as alice. The
    // address of record drops password, parameters and embedded headers but keeps the spelling. A
    // tel number counts as the user, while for tone, file and urn the whole text up to the
    // parameters counts as the host.
    for (const auto& c : std::initializer_list<Fields>{
             {"sip:bob@example.org", "sip", "bob", "example.org", 0, "sip:bob@example.org"},
             {"SIPS:al%69ce:pw@Example.ORG:5061;lr?Subject=a%20b", "sips", "alice", "Example.ORG",
              5061, "sips:al%69ce@Example.ORG:5061"},
             {"sip:[2001:db8::1]:5070", "sip", "", "2001:db8::1", 5070, "sip:[2001:db8::1]:5070"},
             {"sip:+12025550100;cpc=ordinary@gw.net;user=phone", "sip", "+12025550100", "gw.net", 0,
              "sip:+12025550100@gw.net"},
             {"sip:user;par=u%40example.net@example.com", "sip", "user", "example.com", 0,
              "sip:user@example.com"},
             {"sip:1_unusual.URI~(to-be!sure)&isn't+it$/crazy?,/;;*:&it+has=1,weird!*pas$wo~d_too."
              "(doesn't-it)@example.com",
              "sip", "1_unusual.URI~(to-be!sure)&isn't+it$/crazy?,/", "example.com", 0,
              "sip:1_unusual.URI~(to-be!sure)&isn't+it$/crazy?,/@example.com"},
             {"tel:+1-202-555-0100;ext=7", "tel", "+1-202-555-0100", "", 0, "tel:+1-202-555-0100"},
             {"tone:5;duration=3000", "tone", "", "5", 0, "tone:5"},
             {"tone:#", "tone", "", "#", 0, "tone:#"},
             {"tone:*;local", "tone", "", "*", 0, "tone:*"},
             {"see-other-host:[2001:db8::1]:5222", "see-other-host", "", "2001:db8::1", 5222,
              "see-other-host:[2001:db8::1]:5222"},
             {"proxy:p.example.org:7777;jid=bob@example.org", "proxy", "", "p.example.org", 7777,
              "proxy:p.example.org:7777"},
             {"file://C|/sounds/a@b:1.wav;repeat", "file", "", "//C|/sounds/a@b:1.wav", 0,
              "file://C|/sounds/a@b:1.wav"},
             {"urn:service:sos", "urn", "", "service:sos", 0, "urn:service:sos"},
         }) {
        // For these texts both constructors must agree, so neither may normalize anything.
        for (const Uri& uri : {Uri(c.text), Uri(Received{c.text})}) {
            EXPECT_EQ(uri.scheme(), c.scheme) << c.text;
            EXPECT_EQ(uri.user(), c.user) << c.text;
            EXPECT_EQ(uri.host(), c.host) << c.text;
            EXPECT_EQ(uri.port(), c.port) << c.text;
            EXPECT_EQ(uri.getAOR(true), c.aor) << c.text;
            EXPECT_EQ(uri.text(), c.text);
        }
    }
}

TEST(Uri, RefusesWhatIsNone) {
    // Near misses of valid texts: an IPv6 address without brackets or with one of them, a port one
    // above 65535, a port with a letter after it, and a space or line break where none may be.
    for (const char* text : {"",
                             "sip",
                             "sip:",
                             "sip:bob@",
                             ":bob@example.org",
                             "1sip:example.org",
                             "bob@example.org",
                             "sip:2001:db8::10",
                             "sip:[2001:db8::10",
                             "sip:[bob]",
                             "sip:example.org:",
                             "sip:a:65536",
                             "sip:a:5060x",
                             "sip:exam ple.org",
                             "sip:example.org; lr",
                             "tel:",
                             "tel:1@a",
                             "<sip:bob@example.org>",
                             "sip:bob@example.org>",

                             "sip:a;x=1\r\nVia: b"}) {
        EXPECT_THROW(Uri{text}, ParseException) << text;
        EXPECT_THROW(Uri{Received{text}}, ParseException) << text;
    }
    EXPECT_THROW(Uri{Received{"sip:bo b@example.org"}}, ParseException);
    // Received text with a second bare @ is refused, while typed text gets the first one escaped,
    // as PeopleTypeInTheirOwnLetters expects.
    EXPECT_THROW(Uri{Received{"sip:a@b@c"}}, ParseException);
    // Apart from its 70,004 characters, there is nothing wrong with this text.
    EXPECT_THROW(Uri(std::string(70000, 'a').insert(0, "sip:")), ParseException);

    // Makes the parameters p0 to p128, which are 129.
    std::string many = "sip:a";
    for (int i = 0; i < 129; ++i) many += ";p" + std::to_string(i);
    EXPECT_THROW(Uri{many}, ParseException);
}

TEST(Uri, WritesTheFieldsThatWereSet) {
    Uri uri;
    EXPECT_TRUE(uri.empty());
    EXPECT_EQ(uri.getAOR(true), "");
    // The address is given bare and gets its brackets in the text. No scheme is set here, and sip
    // appears by itself.
    uri.setHost("2001:db8::1");
    uri.setUser("a;b@c%d é");
    uri.setPort(5070);
    uri.setParam("transport", "tcp");
    uri.setParam("x", "a b;c");
    uri.setFlag("ob");
    uri.addEmbeddedHeader("Replaces", "1@a;to-tag=2");
    uri.addEmbeddedHeader("Subject", "a&b");
    // Characters with a meaning of their own are escaped: the semicolon as %3B, the @ as %40, the
    // percent sign as %25, and é as its two UTF-8 bytes. The getters below undo this, so callers
    // never deal with escapes.
    EXPECT_EQ(uri.text(),
              "sip:a%3Bb%40c%25d%20%C3%A9@[2001:db8::1]:5070;transport=tcp;x=a%20b%3Bc;ob"
              "?Replaces=1%40a%3Bto-tag%3D2&Subject=a%26b");
    EXPECT_EQ(uri.user(), "a;b@c%d é");
    EXPECT_EQ(uri.param("X"), "a b;c");
    EXPECT_EQ(uri.embeddedHeaders()[0].value, "1@a;to-tag=2");
    EXPECT_EQ(Uri(uri.text()), uri);

    // A template that the stack completes when it sends.
    uri.setHost("");
    // Zero takes the port out of the text instead of writing ":0".
    uri.setPort(0);
    uri.setUser("bob");
    uri.clearEmbeddedHeaders();
    uri.removeParam("x");
    // The @ stays although no host follows it. Such a text can be written but not read back:
    // "sip:bob@" is refused by the parser.
    EXPECT_EQ(uri.text(), "sip:bob@;transport=tcp;ob");

    // Changing the scheme changes the layout as well: a tel URI has no host, so the @ goes.
    uri.setScheme("tel");
    EXPECT_EQ(uri.text(), "tel:bob;transport=tcp;ob");

    EXPECT_THROW(uri.setHost("a\r\nb"), ParseException);
    // Other special characters in a user are escaped, but a line break is refused outright.
    EXPECT_THROW(uri.setUser("a\nb"), ParseException);
    EXPECT_THROW(uri.setParam("a=b", "c"), ParseException);
    EXPECT_THROW(uri.setScheme("a b"), ParseException);
}

TEST(Uri, PeopleTypeInTheirOwnLetters) {
    constexpr std::string_view kSent = "sip:j%C3%B6rg@xn--bcher-kva.example:5070;lr";
    // The two parts are converted differently: the user to escaped UTF-8 bytes, and the domain to
    // lower case and the ASCII form that DNS uses.
    EXPECT_EQ(Uri("sip:jörg@Bücher.example:5070;lr").text(), kSent);
    EXPECT_EQ(NameAddr("Jörg <sip:jörg@xn--bcher-kva.example:5070;lr>").uri().text(), kSent);
    // A path is no domain name, so it is left in its own letters.
    EXPECT_EQ(Uri("file:/tmp/bücher.wav").host(), "/tmp/bücher.wav");
    // U+202E reverses the direction in which the following text is displayed, so the host would
    // look different from what it is.
    EXPECT_THROW(Uri("sip:jörg@\u202Ebücher.example"), ParseException);
    EXPECT_EQ(Uri("sip:ann@a.example@b.example;lr").text(), "sip:ann%40a.example@b.example;lr");
}

TEST(Uri, ChangesOnlyWhatWasChanged) {
    // Everything here has an unusual but readable spelling: a needless escape, a semicolon in the
    // password, a leading zero in the port, an empty parameter, and x given twice in different
    // case.
    const std::string message = "sip:b%6Fb:p;w@h.net:05060;Lr;x=%41;;y;X=2?a=%41";
    Uri uri(Received{message});
    uri.setParam("x", "1");
    // The first x gets the new value in its old place, and the later X goes, so that the name has
    // one value left. The escapes, the zero and the empty parameter stay.
    EXPECT_EQ(uri.text(), "sip:b%6Fb:p;w@h.net:05060;Lr;x=1;;y?a=%41");
    EXPECT_EQ(message, "sip:b%6Fb:p;w@h.net:05060;Lr;x=%41;;y;X=2?a=%41");

    uri.setHost(uri.host());  // a view into the text that changes
    Uri moved = std::move(uri);
    // Assigns to an object that has been moved from, which must work. After it both hold the same
    // text, and the change of port below must reach just one of them.
    uri = moved;
    moved.setPort(0);
    EXPECT_EQ(moved.text(), "sip:b%6Fb:p;w@h.net;Lr;x=1;;y?a=%41");
    EXPECT_EQ(uri.port(), 5060);

    // The one text that is mended: an address that only the grammar of RFC 3261 allows.
    EXPECT_EQ(Uri(Received{"sip:[2001:db8:::192.0.2.1];lr"}).text(),
              "sip:[2001:db8::192.0.2.1];lr");
}

TEST(Uri, TellsUnknownParameters) {
    const Uri uri("sip:a;Transport=tcp;messagetype=x%20y;lr;isfocus");
    // Transport and lr are known, in any case of letters. The other two are returned in their
    // order, with values unescaped.
    const auto unknown = uri.unknownParams();
    ASSERT_EQ(unknown.size(), 2u);
    EXPECT_EQ(unknown[0].value, "x y");
    EXPECT_EQ(unknown[1].name, "isfocus");
    EXPECT_TRUE(unknown[1].isFlag);
}

TEST(Uri, EqualsByTheRulesOfTheStandards) {
    struct Case {
        const char* a;
        const char* b;
        bool areEqual;
    };
    for (const auto& c : std::initializer_list<Case>{
             {"sip:%61lice@atlanta.com;transport=TCP", "sip:alice@AtLanTa.CoM;Transport=tcp", true},
             {"sip:carol@chicago.com", "sip:carol@chicago.com;newparam=5", true},
             {"sip:carol@chicago.com;security=on", "sip:carol@chicago.com;newparam=5", true},
             {"sip:biloxi.com;transport=tcp;method=REGISTER?to=sip:bob%40biloxi.com",
              "sip:biloxi.com;method=REGISTER;transport=tcp?to=sip:bob%40biloxi.com", true},
             {"sip:alice@atlanta.com?subject=project%20x&priority=urgent",
              "sip:alice@atlanta.com?priority=urgent&subject=project%20x", true},
             {"SIP:ALICE@AtLanTa.CoM;Transport=udp", "sip:alice@AtLanTa.CoM;Transport=UDP", false},
             {"sip:bob@biloxi.com", "sip:bob@biloxi.com:5060", false},
             {"sip:bob@biloxi.com", "sip:bob@biloxi.com:6000;transport=tcp", false},
             {"sip:bob@biloxi.com", "sips:bob@biloxi.com", false},
             {"sip:bob@biloxi.com", "sip:bob@biloxi.com;user=ip", false},
             {"sip:a;transport=tcp", "sip:a;transport=udp", false},
             {"sip:carol@chicago.com", "sip:carol@chicago.com?Subject=next%20meeting", false},
             {"sip:a%3Bb@c", "sip:a;b@c", false},
             {"sip:a@[2001:DB8:0::1]", "sip:a@[2001:db8::1]", true},
             {"sip:a@[2001:db8:::192.0.2.1]", "sip:a@[2001:db8::c000:201]", true},
             {"tel:+1-202-555-0100;ext=1.0", "tel:+1(202)5550100;EXT=10", true},
             {"tel:100;phone-context=a.org", "tel:100", false},
             {"tone:a", "tone:A", false},
         }) {
        EXPECT_EQ(Uri(c.a) == Uri(c.b), c.areEqual) << c.a << " " << c.b;
        // Asks the other way round too, since a rule about parameters missing on one side is
        // easily applied in one direction only.
        EXPECT_EQ(Uri(c.b) == Uri(c.a), c.areEqual) << c.b << " " << c.a;
    }
}

TEST(Uri, FindsOnePeerInOnePlaceOfAMap) {
    // The map's order ignores parameters and embedded headers, so the first three texts meet in
    // one entry. The port, the scheme and the case of the user still separate the other three,
    // which makes four. By == a URI with headers would differ from one without.
    std::map<Uri, int> peers;
    for (const char* text : {"sip:bob@Example.org;transport=tcp", "sip:b%6Fb@example.org?a=b",
                             "sip:bob;cpc=x@example.org", "sip:bob@example.org:5060",
                             "sips:bob@example.org", "sip:Bob@example.org"}) {
        ++peers[Uri(text)];
    }
    EXPECT_EQ(peers.size(), 4u);
    EXPECT_EQ(peers[Uri("sip:bob@example.org")], 3);
}

TEST(Uri, LeavesChosenCharactersUnescaped) {
    // The setting is static and holds for all URIs in the process, so it must be reset before the
    // test ends, or later tests would see it.
    Uri::setUserCharNotEscaped('#');
    Uri::setUserCharNotEscaped('\n');
    EXPECT_EQ(Uri("sip:*72#@a").text(), "sip:*72#@a");
    // Exempting the line break from escaping does not make it acceptable.
    EXPECT_THROW(Uri("sip:a\nb@a"), ParseException);
    Uri::resetUserEscaping();
    EXPECT_EQ(Uri("sip:*72#@a").text(), "sip:*72%23@a");
}

}  // namespace
}  // namespace resip
