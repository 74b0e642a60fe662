/*
 * Compares two ways of reading numbers, one that throws and one that falls back to a value, and
 * checks how numbers are written.
 */
#include <gtest/gtest.h>
#include <orvane/TextFunctions.h>

#include <climits>

#include "base/StringConversion.h"

namespace {

TEST(TextFunctions, ReadNumbers) {
    struct Case {
        const char* text;
        int value;
    };
    // Reading stops at the first character that is no decimal digit, so "0x10" gives the 0 before
    // the 'x'. INT_MIN has no positive counterpart in an int, so it cannot be read as a positive
    // number and then negated.
    for (const auto& c : std::initializer_list<Case>{
             {" 42", 42}, {"-17abc", -17}, {"+5", 5}, {"0x10", 0}, {"-2147483648", INT_MIN}}) {
        EXPECT_EQ(orv_stoi(c.text), c.value) << c.text;
        EXPECT_EQ(orv::to_long(c.text), c.value) << c.text;
    }
    for (const char* text : {"", "abc", "-"}) {
        EXPECT_THROW(orv_stoi(text), std::invalid_argument) << text;
        EXPECT_EQ(orv::to_long(text), 0) << text;
    }
    for (const char* text : {"2147483648", "-2147483649", "99999999999999999999"}) {
        EXPECT_THROW(orv_stoi(text), std::out_of_range) << text;
    }
    // to_long stops at the limit of its type instead of throwing.
    EXPECT_EQ(orv::to_long("99999999999999999999"), LONG_MAX);
}

TEST(TextFunctions, WriteNumbers) {
    EXPECT_EQ(orv::to_string(INT_MIN), "-2147483648");
    EXPECT_EQ(orv::to_string(UINT_MAX), "4294967295");
    struct Case {
        float value;
        const char* text;
    };
    // Six significant digits without trailing zeros, as printf writes with %g. An exponent of 6 or
    // more, or below -4, switches to the form with an 'e', so 1000000 becomes 1e+06.
    for (const auto& c : std::initializer_list<Case>{{0.5f, "0.5"},
                                                     {100, "100"},
                                                     {0.123456789f, "0.123457"},
                                                     {1234567, "1.23457e+06"},
                                                     {1000000, "1e+06"},
                                                     {0.00001f, "1e-05"}}) {
        EXPECT_EQ(orv::to_string(c.value), c.text);
    }
}

}  // namespace
