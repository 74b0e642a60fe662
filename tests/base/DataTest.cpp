/*
 * Checks resip::Data as a byte string: order, search, number parsing, Base64, percent decoding and
 * MD5. Most of the work is done by tables of inputs and expected results, with the edge cases in
 * the rows.
 */
#include "base/Data.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/DataStream.h"

namespace {

using namespace std::string_literals;
using resip::Data;

TEST(Data, HoldsOrdersAndComparesBytes) {
    const Data withNul("a\0b", 3);
    EXPECT_EQ(withNul.size(), 3u);
    EXPECT_EQ(withNul, "a\0b"s);
    EXPECT_NE(withNul, "a");

    // Bytes count as unsigned, so \x80 follows \x7F, and a prefix comes before the longer text.
    // The nul is a byte like others: "a\0b" stands between "a" and "ab".
    const Data ordered[] = {"", "A", "a", withNul, "ab", "b", "\x7F", "\x80", "\xFF"};
    for (std::size_t i = 0; i + 1 < std::size(ordered); ++i) {
        EXPECT_LT(ordered[i], ordered[i + 1]) << i;
    }

    Data text;
    resip::DataStream(text) << "port " << 5060 << ':' << withNul;
    EXPECT_EQ(text, "port 5060:a\0b"s);
}

TEST(Data, SearchesAndReplaces) {
    Data text = "aXbXXc";
    EXPECT_EQ(text.find("X", 2), 3u);
    EXPECT_EQ(text.find("X", 9), Data::npos);
    EXPECT_EQ(text.substr(4, 9), "Xc");
    EXPECT_EQ(text.substr(9), "");
    // The text that was put in is not searched again, otherwise the X within <X> would never come
    // to an end.
    EXPECT_EQ(text.replace("X", "<X>"), 3);
    EXPECT_EQ(text, "a<X>b<X><X>c");
    // An empty pattern matches nothing.
    EXPECT_EQ(text.replace("", "?"), 0);
}

// Eight characters are compared at once, the others one by one: both must fold A to Z alone.
TEST(Data, ComparesWithoutCase) {
    // The varied byte is the last of nine in one frame and the last of two in the other.
    for (const Data& frame : {Data("1234567-"), Data("-")}) {
        for (int a = 0; a < 256; ++a) {
            for (int b = 0; b < 256; ++b) {
                // Folding by the bit 32 alone would also make '@' (64) equal to '`' (96); they
                // have to differ, as do bytes above 127.
                const auto lower = [](int c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; };
                ASSERT_EQ((frame + Data(char(a))).equalsNoCase(frame + Data(char(b))),
                          lower(a) == lower(b))
                    << a << ' ' << b;
            }
        }
    }
    EXPECT_FALSE(Data("Contact").equalsNoCase("contacts"));
    // Only the first byte differs beyond case, in a text longer than eight.
    EXPECT_FALSE(Data("Content-Disposition").equalsNoCase("Xontent-disposition"));
}

TEST(Data, ReadsNumbers) {
    constexpr auto kMax32 = std::numeric_limits<std::uint32_t>::max();
    constexpr auto kMax64 = std::numeric_limits<std::uint64_t>::max();
    struct Case {
        const char* text;
        int asInt;
        std::uint32_t asUInt32;
        std::uint64_t asUInt64;
    };
    // Blanks and one sign may lead, and reading stops at the first character that is no digit. Too
    // large a number ends at the limit of the type, and a negative one gives 0 when read as
    // unsigned.
    for (const auto& c : std::initializer_list<Case>{
             {"", 0, 0, 0},
             {"x1", 0, 0, 0},
             {" \t+42;q=1", 42, 42, 42},
             {"--1", 0, 0, 0},
             {"-17", -17, 0, 0},
             {"2147483648", INT_MAX, 2147483648, 2147483648},
             {"-2147483648", INT_MIN, 0, 0},
             {"-99999999999999999999", INT_MIN, 0, 0},
             {"18446744073709551615", INT_MAX, kMax32, kMax64},
             {"18446744073709551616", INT_MAX, kMax32, kMax64},
         }) {
        EXPECT_EQ(Data(c.text).toInt(), c.asInt) << c.text;
        EXPECT_EQ(Data(c.text).toUInt32(), c.asUInt32) << c.text;
        EXPECT_EQ(Data(c.text).toUInt64(), c.asUInt64) << c.text;
    }
}

TEST(Data, Base64) {
    struct Case {
        std::string bytes;
        const char* text;
    };
    for (const auto& c : std::initializer_list<Case>{{"", ""},
                                                     {"f", "Zg=="},
                                                     {"fo", "Zm8="},
                                                     {"foo", "Zm9v"},
                                                     {"foob", "Zm9vYg=="},
                                                     {"\xFF\xEF\xBE\0"s, "/+++AA=="}}) {
        EXPECT_EQ(Data(c.bytes).toBase64(), c.text);
        EXPECT_EQ(Data(c.text).fromBase64(), c.bytes) << c.text;
        // Padding may be left out altogether. Where there is none, find() gives npos and substr()
        // keeps the whole text.
        const Data unpadded = Data(c.text).substr(0, Data(c.text).find("="));
        EXPECT_EQ(unpadded.fromBase64(), c.bytes) << unpadded;
    }
    const Data lines = Data(std::string(96, 'x')).toBase64(true);
    EXPECT_EQ(lines.find("\n"), 64u);
    // 96 bytes make 128 characters; the one line break after the 64th makes 129, so none stands at
    // the end.
    EXPECT_EQ(lines.size(), 129u);
    EXPECT_EQ(lines.fromBase64(), std::string(96, 'x'));

    // Wrong padding, text after padding and foreign characters void the whole result; the part
    // that was readable is not returned.
    for (const char* garbage : {"Z", "Zg=", "Zg===", "Zm9v=", "Zg==Zg==", "Zm9*", "Zm9v\xFF"}) {
        EXPECT_EQ(Data(garbage).fromBase64(), "") << garbage;
    }
}

TEST(Data, DecodesAndDigests) {
    // Just urlDecode() turns a plus into a blank, and the plus that comes out of %2B remains one.
    // Incomplete or invalid escapes stay as they are.
    const Data escaped = "a+b%20c%2Bd%zz%4";
    EXPECT_EQ(escaped.urlDecode(), "a b c+d%zz%4");
    EXPECT_EQ(escaped.percentDecoded(), "a+b c+d%zz%4");
    EXPECT_EQ(Data("%00%fF").percentDecoded(), "\0\xFF"s);
    EXPECT_EQ(Data("abc").md5().hex(), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(Data("abc").md5Hex(), "900150983cd24fb0d6963f7d28e17f72");
}

}  // namespace
