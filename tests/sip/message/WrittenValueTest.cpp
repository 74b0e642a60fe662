/*
 * Checks the base of header values through a minimal class of its own: parameters are found in the
 * original text, and changes rewrite just their place.
 */
#include "sip/message/WrittenValue.h"

namespace resip {
namespace {

/// The simplest header value: a word and parameters.
class Word : public WrittenValue {
public:
    explicit Word(Received text) : WrittenValue(ParameterGrammar::Header, text) {
        // The parameter hides the method of the same name, hence this->. The buffer must run over
        // the stored text, because endPart() takes positions from it.
        ParseBuffer in(this->text());
        in.skipTo(';');
        endPart(0, in.position());
        in.skipAll();
        endPart(kParameters, in.position());
        parameters().check();
    }
};

TEST(WrittenValue, ReadsHeaderParametersAsPeersWriteThem) {
    const Word word(
        Received{"active ; Expires = 60;;reason=\"a \\\"b\\\"; c=d\" ;\r\n tag=a;TAG=b;"
                 "+g.x=\"<urn:1>\";video"});
    EXPECT_EQ(word.param("expires"), "60");
    EXPECT_EQ(word.param("reason"), "a \"b\"; c=d");
    EXPECT_EQ(word.rawParam("reason"), "\"a \\\"b\\\"; c=d\"");
    EXPECT_EQ(word.param("Tag"), "a");
    EXPECT_FALSE(word.hasParam("c"));

    const auto unknown = word.unknownParams();
    ASSERT_EQ(unknown.size(), 2u);
    EXPECT_EQ(unknown[0].value, "<urn:1>");
    EXPECT_TRUE(unknown[1].isFlag);

    EXPECT_THROW(Word(Received{"a;b=\"c"}), ParseException);
    EXPECT_THROW(Word(Received{"a;b=\"c\\\""}), ParseException);
}

TEST(WrittenValue, WritesHeaderParametersAsTheGrammarAsks) {
    // Setting tag fills its first place and drops the later TAG. A value that is already one
    // complete quoted string stays as it is; "a"b" has a bare quote inside, so it is escaped as
    // plain text.
    Word word(Received{"a;x=\"1\" ; tag=a;y;TAG=b"});
    word.setParam("tag", "c");
    word.setParam("+g.icsi", "\"urn%3A1\"");
    word.setParam("text", "a \"b\"\\");
    word.setParam("half", "\"a\"b\"");
    word.setParam("empty", "");
    word.removeParam("Y");
    EXPECT_EQ(
        word.text(),
        "a;x=\"1\" ;tag=c;+g.icsi=\"urn%3A1\";text=\"a \\\"b\\\"\\\\\";half=\"\\\"a\\\"b\\\"\""
        ";empty=\"\"");
    EXPECT_EQ(word.param("text"), "a \"b\"\\");
    EXPECT_THROW(word.setParam("text", "a\r\nVia: b"), ParseException);
}

}  // namespace
}  // namespace resip
