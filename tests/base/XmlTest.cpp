#include "base/Xml.h"

#include <gtest/gtest.h>

namespace Orvane {
namespace {

TEST(Xml, WhatItWritesCanBeRead) {
    const struct {
        std::string text, read;
    } cases[] = {
        {"Tom & <Jerry> \"'", "Tom & <Jerry> \"'"},
        {"line\r\nnext\t\u00fc\U0001F600", "line\r\nnext\t\u00fc\U0001F600"},
        {"sip:\x01@host", "sip:\uFFFD@host"},
        {"cut \xC3", "cut \uFFFD"},
        {"\xFF\uFFFEx", "\uFFFD\uFFFDx"},
        {std::string("a\0b", 3), "a\uFFFDb"},
    };
    for (const auto& [text, read] : cases) {
        auto document = XmlDocument::withRoot("list");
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

}  // namespace
}  // namespace Orvane
