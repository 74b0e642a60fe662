/*
 * Sends text through the XML writer and reader and compares what comes back. In the first test
 * each text goes two ways, once written by XmlDocument and parsed again, once escaped by
 * escapeXml() into markup put together by hand, and both must read alike. The last test gives the
 * parser documents that it has to read and others that it has to refuse. The tests share no state.
 */
#include "base/Xml.h"

#include <gtest/gtest.h>

namespace Orvane {
namespace {

TEST(Xml, WhatItWritesCanBeRead) {
    // A sequence cut short gives one U+FFFD for all its bytes, as "\xF0\x9F\x98" does, while bytes
    // that cannot begin a sequence give one each, so "\x9F\x98\x80" gives three.
    const struct {
        std::string text, read;
    } cases[] = {
        {"Tom & <Jerry> \"'", "Tom & <Jerry> \"'"},
        {"line\r\nnext\t\u00fc\U0001F600", "line\r\nnext\t\u00fc\U0001F600"},
        {"sip:\x01@host", "sip:\uFFFD@host"},
        {"cut \xC3", "cut \uFFFD"},
        {"cut \xF0\x9F\x98", "cut \uFFFD"},
        {"\x9F\x98\x80 was cut", "\uFFFD\uFFFD\uFFFD was cut"},
        {"a \xC0\xBC in two bytes", "a \uFFFD\uFFFD in two bytes"},
        {"\xFF\uFFFEx", "\uFFFD\uFFFDx"},
        {std::string("a\0b", 3), "a\uFFFDb"},
    };
    for (const auto& [text, read] : cases) {
        auto document = XmlDocument::withRoot("list");
        // An XML reader turns a raw "\r\n" into "\n", and in an attribute a raw tab into a space,
        // so the second case passes only if these are written as character references.
        document.root().add("entry", text).setAttribute("uri", text);
        const auto copy = XmlDocument::parse(document.toText());
        const auto back = copy.root().child("entry");
        EXPECT_EQ(back.text(), read);
        EXPECT_EQ(back.attribute("uri"), read);
        EXPECT_EQ(back.parent().name(), "list");
        EXPECT_FALSE(back.parent().parent());

        const auto byHand = "<e a='" + escapeXml(text) + "'>" + escapeXml(text) + "</e>";
        const auto parsed = XmlDocument::parse(byHand);
        EXPECT_EQ(parsed.root().text(), read);
        EXPECT_EQ(parsed.root().attribute("a"), read);
    }
}

TEST(Xml, TellsAnEmptyAttributeFromNone) {
    const auto document = XmlDocument::parse("<e empty=''/>");
    EXPECT_TRUE(document.root().hasAttribute("empty"));
    EXPECT_FALSE(document.root().hasAttribute("absent"));
}

TEST(Xml, RefusesWhatStopsItsReader) {
    const auto times = [](std::size_t count, const std::string& text) {
        std::string all;
        for (std::size_t i = 0; i < count; ++i) all += text;
        return all;
    };
    std::string attributes, namespaces;
    // The names differ, since an attribute given twice would be refused for that alone. The
    // namespace elements stay open here; the 150 "</e>" in the table close them.
    for (int i = 0; i < 150; ++i) {
        attributes += " a" + std::to_string(i) + "=''";
        namespaces += "<e xmlns:a" + std::to_string(i) + "='n'>";
    }
    std::string wide("\xFF\xFE");
    // Each character gets a zero byte behind it, which is the byte order that the mark in front
    // announces.
    for (const char c : "<e a='" + times(3000, "x>") + "'/>") (wide += c) += '\0';
    const struct {
        const char* what;
        std::string text;
        bool isRead;
    } cases[] = {
        {"a document type", "<!DOCTYPE e PUBLIC '-//IETF//DTD X 1.0//EN' 'x.dtd'><e/>", true},
        {"a long text", "<e>" + times(100'000, "aGk&amp;") + "</e>", true},
        {"quoted signs", "<e a='" + times(7000, "x>") + "'/>", true},
        {"UTF-16", wide, true},
        {"an entity", "<!DOCTYPE e [<!ENTITY x 'y'>]><e a='&x;'/>", false},
        {"an entity for the declarations", "<!DOCTYPE e [<!ENTITY % x 'y'>]><e/>", false},
        {"an attribute for all", "<!DOCTYPE e [<!ATTLIST e a CDATA 'y'>]><e/>", false},
        {"a long tag", "<e a='" + times(30'000, "x") + "'/>", false},
        {"many attributes", "<e" + attributes + "/>", false},
        {"many namespaces", namespaces + times(150, "</e>"), false},
        {"more behind the end", "<e/><e/>", false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(static_cast<bool>(XmlDocument::parse(c.text).root()), c.isRead) << c.what;
    }
}

}  // namespace
}  // namespace Orvane
