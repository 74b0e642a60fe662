/*
 * Holds the readers of small texts in a stream to tables of input and outcome: addresses put in
 * their normal form, time stamps in the spellings that peers use, and the pick among children in
 * several languages. A failing row prints its input, so a new case takes no more than a new row.
 */
#include <gtest/gtest.h>

#include "xmpp/stream/Jid.h"
#include "xmpp/stream/XmlReader.h"
#include "xmpp/stream/XmppDateTime.h"

namespace Orvane::Xmpp {
namespace {

TEST(Jid, PreparedOrNone) {
    struct Case {
        const char* text;
        const char* prepared;
    };
    for (const auto& [text, prepared] : std::initializer_list<Case>{
             {"Alice@Example.ORG/Balcony", "alice@example.org/Balcony"},
             {"example.org", "example.org"},
             {"ÜNAL@straße.example/ﬁ", "ünal@strasse.example/fi"},
             {"a@b/c@d/e", "a@b/c@d/e"},
             {"room@rooms.example.org/Old man", "room@rooms.example.org/Old man"},
             {"room@rooms.example.org/Jörg 😀", "room@rooms.example.org/Jörg 😀"},
             {"@example.org", ""},
             {"example.org/", ""},
             {"a b@example.org", ""},
             {"a@b\nc", ""},
             {"", ""},
         }) {
        EXPECT_EQ(Jid(text).text(), prepared) << text;
    }
    EXPECT_EQ(Jid("bücher.example").asciiDomain(), "xn--bcher-kva.example");
}

TEST(XmppDateTime, AllFormsThatPeersWrite) {
    struct Case {
        const char* text;
        std::int64_t seconds;
        int milliseconds;
    };
    for (const auto& [text, seconds, milliseconds] : std::initializer_list<Case>{
             {"20240102T03:04:05", 1704164645, 0},
             {"2024-01-02T03:04:05Z", 1704164645, 0},
             {"2024-01-02T03:04:05.5Z", 1704164645, 500},
             {"2024-01-02T03:04:05.123456Z", 1704164645, 123},
             {"2024-01-02T05:04:05+02:00", 1704164645, 0},
             {"2024-01-01T21:34:05-05:30", 1704164645, 0},
         }) {
        const auto time = parseXmppDateTime(text);
        ASSERT_TRUE(time) << text;
        // The offset is taken off to reach UTC: 05:04:05+02:00 is 03:04:05Z, and 21:34:05-05:30 of
        // the day before is the same moment.
        EXPECT_EQ(time->seconds, seconds) << text;
        EXPECT_EQ(time->milliseconds, milliseconds) << text;
    }
    for (const char* text :
         {"2024-01-02", "2024-13-02T03:04:05Z", "1969-12-31T23:59:59Z", "now", ""}) {
        EXPECT_FALSE(parseXmppDateTime(text)) << text;
    }
    EXPECT_EQ(toXmppDateTime(1704164645), "2024-01-02T03:04:05Z");
}

TEST(Element, OfManyLanguagesTheOneForEverybody) {
    for (const auto& [xml, text] : std::initializer_list<std::pair<const char*, const char*>>{
             {"<message><body xml:lang='de'>Hallo</body><body>Hello</body></message>", "Hello"},
             {"<message><body xml:lang='de'>Hallo</body><body xml:lang='fr'>Salut</body></message>",
              "Hallo"},
             {"<message/>", ""},
         }) {
        // The child without a language wins even behind others; failing that the first one does,
        // and with no such child the text is empty.
        EXPECT_EQ(XmlReader::parse(xml)->front().defaultChild("body").text(), text) << xml;
    }
}

}  // namespace
}  // namespace Orvane::Xmpp
