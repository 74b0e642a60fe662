/*
 * Leads one position through a text in the form of a SIP Via header, then checks how reads are
 * refused. The walk is a chain in which a step starts where the one before it stopped, so changing
 * one shifts those after it. The refusals come from a table, with a fresh buffer for each row.
 */
#include "base/ParseBuffer.h"

#include <gtest/gtest.h>

namespace {

using resip::ParseBuffer;

TEST(ParseBuffer, WalksThroughAText) {
    ParseBuffer text("SIP/2.0/UDP \t[::1]:5060;rport;branch=z9hG4bK77");
    EXPECT_EQ(text.skipTo(' '), "SIP/2.0/UDP");
    text.skipBlanks();
    const char* const host = text.position();
    // Looking for both characters passes over the colons inside "::1", where a search for ':'
    // alone would stop.
    text.skipToText("]:");
    text.skipOne(']');
    EXPECT_EQ(text.data(host), "[::1]");
    text.skip(1);
    EXPECT_EQ(text.readInt(), 5060);
    EXPECT_TRUE(text.skipIf(';'));
    // The call before took the semicolon, so 'r' is next and the position stays.
    EXPECT_FALSE(text.skipIf(';'));
    EXPECT_EQ(text.skipToAny(";="), "rport");
    EXPECT_EQ(text.rest(), ";branch=z9hG4bK77");
    // A text that is not found takes the position to the end, and what was passed is returned.
    EXPECT_EQ(text.skipToText("nothing like it"), ";branch=z9hG4bK77");
    EXPECT_TRUE(text.eof());
    EXPECT_EQ(text.skipAll(), "");
    EXPECT_FALSE(text.at('\0'));
}

// A refusal says what was missing and leaves the position alone.
TEST(ParseBuffer, Refuses) {
    struct Case {
        std::string_view text;
        // The lambdas capture nothing, which is what lets them convert to this plain function
        // pointer.
        void (*read)(ParseBuffer&);
        const char* message;
    };
    const auto skipOne = [](ParseBuffer& in) { in.skipOne(); };
    const auto skipColon = [](ParseBuffer& in) { in.skipOne(':'); };
    const auto skipThree = [](ParseBuffer& in) { in.skip(3); };
    const auto requireMore = [](ParseBuffer& in) { in.requireMore(); };
    const auto readInt = [](ParseBuffer& in) { in.readInt(); };
    const auto readUInt64 = [](ParseBuffer& in) { in.readUInt64(); };
    for (const auto& c :
         std::initializer_list<Case>{{"", skipOne, "skipped over eof"},
                                     {"", skipColon, "skipped over eof"},
                                     {";", skipColon, "expected ':'"},
                                     {"ab", skipThree, "skipped eof"},
                                     {"", requireMore, "unexpected eof"},
                                     {"", readInt, "Expected a digit"},
                                     {"-1", readInt, "Expected a digit"},
                                     {"2147483648", readInt, "Overflow detected"},
                                     {"18446744073709551616", readUInt64, "Overflow detected"}}) {
        ParseBuffer text(c.text);
        try {
            c.read(text);
            ADD_FAILURE() << c.text << " was taken; wanted: " << c.message;
        } catch (const resip::ParseException& error) {
            EXPECT_EQ(error.message(), c.message);
            // For 2147483648 this means going back over digits that were already read.
            EXPECT_EQ(text.rest(), c.text);
        }
    }
    // The largest values still fit, and the 'x' ends the number without being an error.
    EXPECT_EQ(ParseBuffer("18446744073709551615x").readUInt64(), UINT64_MAX);
    EXPECT_EQ(ParseBuffer("2147483647").readInt(), INT32_MAX);
}

}  // namespace
