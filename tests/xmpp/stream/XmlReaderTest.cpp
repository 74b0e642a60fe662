#include "xmpp/stream/XmlReader.h"

#include <gtest/gtest.h>

namespace Orvane::Xmpp {
namespace {

constexpr const char* kOpening =
    "<?xml version='1.0'?><stream:stream xmlns='jabber:client' "
    "xmlns:stream='http://etherx.jabber.org/streams' id='1'>";

TEST(XmlReader, ElementsInWhateverPieces) {
    const std::string stanza =
        "<message xml:lang='de' to='a&amp;b'><body>x &lt; y</body>"
        "<html xmlns='vcard-temp'><b>one</b>two<i/>three</html></message>";
    const std::string text = kOpening + stanza + " " + stanza + "</stream:stream>";
    XmlReader reader;
    for (const char c : text) ASSERT_TRUE(reader.read({&c, 1}));
    EXPECT_EQ(reader.next()->element.attribute("id"), "1");
    for (int i = 0; i < 2; ++i) {
        const Element message = reader.next()->element;
        EXPECT_EQ(message.attribute("to"), "a&b");
        EXPECT_EQ(message.child("body").text(), "x < y");
        EXPECT_EQ(message.child("html", "vcard-temp").child("b").tail(), "two");
        EXPECT_EQ(message.toXml(),
                  "<message xml:lang='de' to='a&amp;b'><body>x &lt; y</body>"
                  "<html xmlns='vcard-temp'><b>one</b>two<i/>three</html></message>");
    }
    EXPECT_EQ(reader.next()->kind, XmlReader::Event::Kind::Closed);
}

TEST(XmlReader, RefusesWhatNoServerSends) {
    std::string deep;
    for (int i = 0; i < 200'000; ++i) deep += "<a>";
    for (const std::string& text : {
             std::string("<!DOCTYPE x [<!ENTITY a 'b'>]>") + kOpening,
             kOpening + std::string("<!-- no -->"),
             kOpening + std::string("<?php no ?>"),
             kOpening + std::string("<a></b>"),
             kOpening + std::string("<undeclared:a/>"),
             kOpening + std::string("<a>&unknown;</a>"),
             kOpening + deep,
             kOpening + std::string("<a>") + std::string(11 << 20, 'x'),
         }) {
        XmlReader reader;
        EXPECT_FALSE(reader.read(text)) << text.substr(0, 160);
    }
}

TEST(XmlReader, ForgetsTheNamesOfLongAgo) {
    XmlReader reader;
    ASSERT_TRUE(reader.read(kOpening));
    reader.next();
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
