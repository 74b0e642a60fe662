/*
 * Feeds XmlReader whole streams and odd or huge pieces of them, and looks at the events that come
 * out. read() takes the text in pieces and says whether the stream still stands; next() hands out
 * what has been read, the opening first and then one stanza at a time. The tests draw the line
 * between input that ends the stream and input that is merely left out of its stanza while the
 * reading goes on.
 */
#include "xmpp/stream/XmlReader.h"

#include <gtest/gtest.h>

namespace Orvane::Xmpp {
namespace {

// A stream left open: what a test appends becomes its children, in the namespace jabber:client
// unless it declares its own.
constexpr const char* kOpening =
    "<?xml version='1.0'?><stream:stream xmlns='jabber:client' "
    "xmlns:stream='http://etherx.jabber.org/streams' id='1'>";

TEST(XmlReader, ElementsInWhateverPieces) {
    const std::string stanza =
        "<message xml:lang='de' to='a&amp;b'><body>x &lt; y</body>"
        "<html xmlns='vcard-temp'><b>one</b>two<i/>three</html></message>";
    const std::string text = kOpening + stanza + " " + stanza + "</stream:stream>";
    XmlReader reader;
    // One byte at a time, so that pieces end inside tags, names and entities too.
    for (const char c : text) ASSERT_TRUE(reader.read({&c, 1}));
    EXPECT_EQ(reader.next()->element.attribute("id"), "1");
    for (int i = 0; i < 2; ++i) {
        const Element message = reader.next()->element;
        EXPECT_EQ(message.attribute("to"), "a&b");
        EXPECT_EQ(message.child("body").text(), "x < y");
        // tail() is the text behind a child up to the next tag, here "two" between b and i.
        EXPECT_EQ(message.child("html", "vcard-temp").child("b").tail(), "two");
        EXPECT_EQ(message.toXml(),
                  "<message xml:lang='de' to='a&amp;b'><body>x &lt; y</body>"
                  "<html xmlns='vcard-temp'><b>one</b>two<i/>three</html></message>");
    }
    // The blank between the two stanzas gave no event, or the loop would have met it in place of
    // the second message.
    EXPECT_EQ(reader.next()->kind, XmlReader::Event::Kind::Closed);
}

TEST(XmlReader, RefusesWhatNoServerSends) {
    // The last text is well-formed so far; its 11 << 20 = 11,534,336 characters inside one element
    // are what is refused.
    for (const std::string& text : {
             std::string("<!DOCTYPE x [<!ENTITY a 'b'>]>") + kOpening,
             kOpening + std::string("<!-- no -->"),
             kOpening + std::string("<?php no ?>"),
             kOpening + std::string("<a></b>"),
             kOpening + std::string("<a>&unknown;</a>"),
             kOpening + std::string("<a>") + std::string(11 << 20, 'x'),
         }) {
        XmlReader reader;
        EXPECT_FALSE(reader.read(text)) << text.substr(0, 160);
    }
}

/// A server delivers a stranger's message again at each login, so none may end the stream.
TEST(XmlReader, LeavesOutWhatCannotBeUsed) {
    const auto repeated = [](const char* piece, int count) {
        std::string text;
        for (int i = 0; i < count; ++i) text += piece;
        return text;
    };
    const std::string deep = repeated("<a>", 200'000) + repeated("</a>", 200'000);
    std::string attributes;
    for (int i = 0; i < 501; ++i) attributes += " a" + std::to_string(i) + "='x'";
    const std::string longName(60'000, 'n');
    struct Case {
        std::string content;
        std::size_t children;  ///< beside the one behind it
    };
    for (const Case& c : {
             Case{"<x xmlns='not a uri'/>", 1},
             Case{"<x xmlns='http://bücher.example/'/>", 1},
             Case{"<" + longName + " " + longName + "='x'/>", 1},
             Case{"<undeclared:x>text<y/></undeclared:x>", 0},
             Case{"<xml:x/>", 0},
             Case{"<x xmlns='" + longName + "'><y/></x>", 0},  // each element in it has a copy
             Case{"<s:x:y xmlns:s='urn:s'/><:x/>", 0},  // names that we could not write either
             Case{"<x" + attributes + "/>", 0},
             Case{deep, 1},
         }) {
        const std::string start = c.content.substr(0, 40);
        XmlReader reader;
        // The iq carries the same 501 attributes as the child that is left out for them, and must
        // still come through with its id, which stands last.
        ASSERT_TRUE(reader.read(kOpening + ("<iq" + attributes + " id='1'>" + c.content) +
                                "<query>text</query></iq><message/>"))
            << start;
        reader.next();
        const auto iq = reader.next();
        ASSERT_TRUE(iq) << start;
        EXPECT_EQ(iq->element.attribute("id"), "1") << start;
        EXPECT_EQ(iq->element.child("query").text(), "text") << start;
        // One more for the query, which shows that reading went on at the right place behind the
        // odd content.
        EXPECT_EQ(iq->element.children().size(), c.children + 1) << start;
        EXPECT_EQ(reader.next()->element.name(), "message") << start;
    }
    EXPECT_FALSE(XmlReader::parse("<a><undeclared:b/></a>"));  // our own text is not cut in silence
}

/// Each took twelve seconds, when libxml2 had to compare all of them.
TEST(XmlReader, ReadsAnyNumberOfAttributesInGoodTime) {
    for (const std::string start : {"a", "xmlns:a"}) {
        std::string tag = "<message " + start;
        // Builds a0='/> ' a1='/> ' and so on: the quoted values look like the end of the tag, so
        // whoever searches for that end has to heed the quotes.
        for (int i = 0; i < 250'000; ++i) tag += std::to_string(i) + "='/> ' " + start;
        XmlReader reader;
        ASSERT_TRUE(reader.read(kOpening + tag + "='' from = 'mallory'><![CDATA[<'>]]></message>"));
        reader.next();
        const auto message = reader.next();
        ASSERT_TRUE(message);
        EXPECT_EQ(message->element.attribute("from"), "mallory");
        EXPECT_EQ(message->element.text(), "<'>");
    }
}

TEST(XmlReader, NoStanzaFillsTheMemory) {
    std::string message = "<message>";
    for (int i = 0; i < 1'000'000; ++i) message += "<a/>";
    XmlReader reader;
    ASSERT_TRUE(reader.read(kOpening + message + "</message><iq><query>text</query></iq>"));
    reader.next();
    // A million children were sent, so the bound comes to less than 100 a child if all are kept.
    EXPECT_LT(reader.next()->element.size(), 100'000'000u);
    EXPECT_EQ(reader.next()->element.child("query").text(), "text");
}

TEST(XmlReader, ForgetsTheNamesOfLongAgo) {
    XmlReader reader;
    ASSERT_TRUE(reader.read(kOpening));
    reader.next();
    // Each element is taken out before the next goes in, so no events pile up, and what could grow
    // is what the reader keeps of the names.
    for (int i = 0; i < 300'000; ++i) {
        const std::string name = "a-name-that-nobody-else-has-" + std::to_string(i);
        ASSERT_TRUE(reader.read("<" + name + "/>")) << i;
        ASSERT_EQ(reader.next()->element.name(), name);
    }
    EXPECT_TRUE(reader.read("<stream:error/>"));  // prefixes still hold
    EXPECT_EQ(reader.next()->element.ns(), "http://etherx.jabber.org/streams");
}

}  // namespace
}  // namespace Orvane::Xmpp
