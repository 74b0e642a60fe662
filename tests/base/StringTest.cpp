/*
 * Checks a string class that keeps short texts inline and long ones in a block of their own.
 * Length, not a zero byte, decides where a text ends, apart from the places where a C string is
 * read or wide text is made. Much of the rest is about memory: copying between both kinds of
 * storage, growing, and appending a text to itself. The comparisons also cover standard strings,
 * views and literals.
 */
#include <gtest/gtest.h>
#include <orvane/String.h>
#include <orvane/UnorderedMap.h>

#include <sstream>

namespace {

using namespace std::string_literals;
using orv::string;

const string kLong = "a text that needs a block of its own";

TEST(String, HoldsBytes) {
    EXPECT_EQ(string(), "");
    EXPECT_EQ(string(static_cast<const char*>(nullptr)), "");
    EXPECT_EQ(string("ab\0cd", 5), "ab\0cd"s);
    EXPECT_EQ(string("ab\0cd", 5).view().size(), 5u);
    EXPECT_STREQ(string("ab\0cd", 5).c_str(), "ab");

    string text;
    // npos means measuring up to the zero byte, while a given length takes that byte along.
    text.assign("ab\0cd", string::npos);
    EXPECT_EQ(text, "ab");
    text.assign("ab\0cd", 4);
    EXPECT_EQ(text, "ab\0c"s);

    std::ostringstream out;
    out << text;
    EXPECT_EQ(out.str(), "ab\0c"s);
}

TEST(String, FindAndSubstr) {
    struct Case {
        const char* text;
        const char* needle;
        unsigned int position;
    };
    // In "aab" the match starting at 0 fails at its second character, and the search must go on
    // from 1, not from 2.
    for (const auto& c : std::initializer_list<Case>{{"", "", 0},
                                                     {"abc", "", 0},
                                                     {"abcabc", "bc", 1},
                                                     {"aab", "ab", 1},
                                                     {"abc", "abcd", string::npos},
                                                     {"abc", "x", string::npos}}) {
        EXPECT_EQ(string(c.text).find(c.needle), c.position) << c.text << " / " << c.needle;
    }
    const string text = "abcdef";
    EXPECT_EQ(text.substr(1, 2), "bc");
    EXPECT_EQ(text.substr(2), "cdef");
    EXPECT_EQ(text.substr(2, 100), "cdef");
    EXPECT_EQ(text.substr(6, 1), "");
    // A start beyond the end gives an empty text, where std::string would throw.
    EXPECT_EQ(text.substr(7, 1), "");
}

// Inline and heap texts, in every pairing of source and target.
TEST(String, CopiesMovesAndSwaps) {
    for (const string& a : {string("short"), kLong}) {
        for (const string& b : {string("tiny"), kLong + "!"}) {
            string x = a;
            string y = b;
            x.swap(y);
            EXPECT_EQ(x, b);
            EXPECT_EQ(y, a);
            x = y;
            EXPECT_EQ(x, a);
            EXPECT_EQ(y, a);
            x = std::move(y);
            EXPECT_EQ(x, a);
        }
        // Exchanging or assigning a text with itself must not free the block it is about to read.
        string self = a;
        self.swap(self);
        self = static_cast<const string&>(self);
        EXPECT_EQ(self, a);
    }
}

TEST(String, Grows) {
    string text;
    std::string expected;
    // One byte at a time passes through the change from inline to heap and through later changes
    // of block, with the closing zero checked after every step.
    for (int i = 0; i < 1000; ++i) {
        const char c = static_cast<char>('a' + i % 26);
        text += string(&c, 1);
        expected += c;
        ASSERT_EQ(text, expected);
        ASSERT_EQ(*text.end(), 0);
    }
    // From its own bytes, while the block that holds them is replaced.
    for (string own : {string("inline"), kLong}) {
        // A separate copy to compare with, as own changes. "inline" grows from 6 to 12 bytes and
        // then, without its first byte, by 11 more.
        const std::string once(own);
        own += own;
        EXPECT_EQ(own, once + once);
        own.append(own.begin() + 1, own.end());
        EXPECT_EQ(own, once + once + (once + once).substr(1));
    }
    text = "ab";
    text.resize(14);
    EXPECT_EQ(text, "ab"s + std::string(12, '\0'));
    text.resize(1);
    EXPECT_STREQ(text, "a");
    // The request is refused before anything is touched, so the text stays.
    EXPECT_THROW(text.reserve(string::npos), std::length_error);
    EXPECT_EQ(text, "a");
}

TEST(String, Compares) {
    EXPECT_LT(string("a"), string("ab"));
    EXPECT_FALSE(string("ab") < string("ab"));
    // 0xC3 is -61 as a signed byte and sorts before 'a', which is 97. std::string orders these two
    // the other way round.
    EXPECT_LT(string("\xC3\xA4"), string("a")) << "bytes are signed";
    // Also inside other things, and not by their addresses.
    EXPECT_TRUE(string("b") > string("a") && string("a") <= string("a"));
    EXPECT_FALSE(std::pair(1, string("a")) < std::pair(1, string("a")));
    EXPECT_LT(std::tuple(string("a")), std::tuple(string("b")));

    const std::string standard = "text";
    const string text = standard;
    EXPECT_TRUE(text == standard && standard == text && text == std::string_view(standard));
    EXPECT_TRUE("text" == text && text != "tex" && "texts" != text);
    std::string assigned;
    // std::string has several assignment operators, and the conversion must fit just one of them.
    assigned = text;
    EXPECT_EQ(assigned + std::string(text), "texttext");

    const orv::unordered_map<string, string> map{{"key", "value"}};
    EXPECT_EQ(map.at("key"), "value");
}

TEST(String, Widens) {
    struct Case {
        string text;
        std::wstring wide;
    };
    // One bad sequence empties the whole result, so "cut " is not kept as a beginning. C0 AF is a
    // two-byte form of '/', ED A0 80 would be U+D800, and F4 90 80 80 would be U+110000, one past
    // the last code point. A byte order mark stays in the text. Its literal is split because the
    // 'a' would otherwise be read as a further hex digit.
    for (const auto& c : std::initializer_list<Case>{
             {"", L""},
             {"a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80", L"a\u00E4\u20AC\U0001F600"},
             {"\xEF\xBB\xBF"
              "a",
              L"\uFEFFa"},
             {string("ab\0cd", 5), L"ab"},
             {"a\xFF", L""},
             {"cut \xE2\x82", L""},
             {"overlong \xC0\xAF", L""},
             {"surrogate \xED\xA0\x80", L""},
             {"too high \xF4\x90\x80\x80", L""}}) {
        EXPECT_EQ(std::wstring(c.text), c.wide) << c.text;
    }
}

}  // namespace
