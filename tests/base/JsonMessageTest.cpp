/*
 * Exercises the JSON layer in both directions: parsing with its limits, reading values into fields
 * that already hold something, and writing members through a CommandWriter or a function
 * serializer. The helper read() joins parsing and reading, so a test sees whether a field was
 * changed or kept. Codec supplies a record with a reader and a writer of its own.
 */
#include <gtest/gtest.h>
#include <orvane/Vector.h>

#include <cmath>
#include <cstring>
#include <limits>

#include "base/json/JsonFunctionSerializer.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

namespace {

using namespace std::string_literals;
using namespace Orvane;

enum Mode { ModeOff, ModeOn };
enum class Level : std::uint8_t { Low, High = 200 };
struct ErrorEvent {
    orv::string errorText;
};
// The defaults are visible in the results: a member that is missing or refused leaves "none" or 1.
struct Codec {
    orv::string name = "none";
    std::uint16_t port = 1;
};

}  // namespace

// A specialization must stand in a namespace that encloses its template and ahead of its first
// use, so the anonymous namespace is closed here and opened again below.
template <>
void Json::Read(const rapidjson::Value& object, Codec& codec) {
    ReadMember(object, "name", codec.name);
    ReadMember(object, "port", codec.port);
}

template <>
void Json::Write(CommandWriter& writer, const Codec& codec) {
    writer.StartObject();
    WriteMember(writer, "name", codec.name);
    WriteMember(writer, "port", codec.port);
    writer.EndObject();
}

namespace {

/// What a field that held `before` holds after it was read from `text`.
template <class T>
T read(std::string_view text, T before) {
    rapidjson::Document document;
    // Fails on text that is no JSON, so a kept value means that the value was refused and not that
    // the sample was malformed.
    EXPECT_TRUE(Json::parse(text, document)) << text;
    Json::Read(document, before);
    return before;
}

TEST(JsonMessage, TakesNumbersInRangeAlone) {
    EXPECT_EQ(read("-2147483648", 7), -2147483648);
    EXPECT_EQ(read("4294967295", 7u), 4294967295u);
    EXPECT_EQ(read<std::uint16_t>("65535", 7), 65535);
    EXPECT_EQ(read<std::int64_t>("-9223372036854775808", 7), INT64_MIN);
    EXPECT_EQ(read<std::uint64_t>("18446744073709551615", 7), UINT64_MAX);
    EXPECT_EQ(read("1", ModeOff), ModeOn);
    EXPECT_EQ(read("200", Level::Low), Level::High);
    // The byte 200 is -56 when taken as signed, and both spellings have to give High.
    EXPECT_EQ(read("-56", Level::Low), Level::High) << "as a signed number";
    EXPECT_EQ(read("true", false), true);

    // 5.0 and 5e0 are whole numbers but are parsed as doubles, so an integer field does not take
    // them.
    for (const char* text : {"2147483648", "-2147483649", "5.0", "5e0", "true", "null", "\"5\"",
                             "[5]", "99999999999999999999"}) {
        EXPECT_EQ(read(text, 7), 7) << text;
    }
    for (const char* text : {"-1", "4294967296"}) EXPECT_EQ(read(text, 7u), 7u) << text;
    // Cut to 16 bits, 70000 would turn into 4464; the field keeps its 7 instead.
    for (const char* text : {"-1", "70000"}) EXPECT_EQ(read<std::uint16_t>(text, 7), 7) << text;
    EXPECT_EQ(read<std::uint64_t>("-1", 7), 7u);
    // This is 2^32 + 1, which would become ModeOn if the upper bits were dropped. In the same way
    // 256 would become Low in the next line.
    EXPECT_EQ(read("4294967297", ModeOff), ModeOff);
    EXPECT_EQ(read("256", Level::High), Level::High);
    for (const char* text : {"1", "\"true\""}) EXPECT_EQ(read(text, false), false) << text;
}

TEST(JsonMessage, ReadsTextsListsAndRecords) {
    EXPECT_EQ(read(R"("a\u0000b")", orv::string()), "a\0b"s);
    EXPECT_EQ(read("5", orv::string("kept")), "kept");

    // The old content is replaced. Elements that are no texts become empty ones, so the others
    // keep their index.
    const orv::vector<orv::string> list =
        read(R"(["a",1,null,"b"])", orv::vector<orv::string>{"x"});
    ASSERT_EQ(list.size(), 4u);
    EXPECT_EQ(list[0] + "," + list[1] + "," + list[2] + "," + list[3], "a,,,b");
    // What is no list leaves the former four elements alone.
    EXPECT_EQ(read("\"a\"", list).size(), 4u);

    // The port 70000 is out of range and leaves the default 1, and the element 5 is no record and
    // leaves a whole default Codec in its place.
    const auto codecs =
        read(R"([{"name":"opus","port":70000},5,{"port":2,"port":3}])", orv::vector<Codec>());
    ASSERT_EQ(codecs.size(), 3u);
    EXPECT_EQ(codecs[0].name, "opus");
    EXPECT_EQ(codecs[0].port, 1);
    EXPECT_EQ(codecs[1].name, "none");
    EXPECT_EQ(codecs[2].port, 2) << "the first of two counts";

    EXPECT_EQ(read(R"({"errorText":"busy"})", ErrorEvent()).errorText, "busy");

    rapidjson::Document object;
    ASSERT_TRUE(Json::parse(R"({"a":"no number"})", object));
    std::int64_t number = 7;
    // The default 9 is for a member that is absent. One that is present but of the wrong type
    // leaves the 7.
    Json::ReadMember(object, "a", number, 9);
    EXPECT_EQ(number, 7);
    Json::ReadMember(object, "b", number, 9);
    EXPECT_EQ(number, 9);

    // Both ways find the same: one counts what the other then reads.
    ASSERT_TRUE(Json::parse(R"({"a\u0000":1,"a":2})", object));
    std::size_t next = 0;
    EXPECT_EQ(Json::findMember(object, "a", next), Json::findMember(object, "a"));
}

TEST(JsonMessage, ParsesWhatPeersSend) {
    struct Case {
        std::string text;
        int error;
    };
    // Alternates objects and arrays. The member name holds a bracket and an escaped quote, so a
    // count of levels that does not skip texts would go wrong.
    const auto nested = [](int levels) {
        std::string text = "0";
        for (int i = 0; i < levels; ++i)
            text = i % 2 ? "[" + text + "]" : "{\"[\\\"\":" + text + "}";
        return text;
    };
    /// Lists in records; what stands between lists and in texts does not count, nor empty lists.
    const auto lists = [](int count, int elements) {
        std::string text = "{\"[,\":1";
        for (int i = 0; i < count; ++i) {
            text += ",\"" + std::to_string(i) + "\":[0";
            for (int element = 1; element < elements; ++element) text += ",{}";
            text += "],\"none\":[]";
        }
        return text + "}";
    };
    // Blanks around the colon are part of the sample: the array has to be recognized as binval in
    // spite of them.
    const auto photo = [](int bytes) {
        std::string text = "{\"photo\":{\"binval\" : [0";
        for (int i = 1; i < bytes; ++i) text += ",9";
        return text + "]}}";
    };
    for (const auto& c : std::initializer_list<Case>{
             {" {} \n", rapidjson::kParseErrorNone},
             {"", rapidjson::kParseErrorDocumentEmpty},
             {"{}{}", rapidjson::kParseErrorDocumentRootNotSingular},
             {"{\"a\":", rapidjson::kParseErrorValueInvalid},
             {"\"\xFF\"", rapidjson::kParseErrorNone},
             {nested(512), rapidjson::kParseErrorNone},
             {nested(513), rapidjson::kParseErrorValueInvalid},
             {std::string(10'000'000, '['), rapidjson::kParseErrorValueInvalid},
             {lists(5, 20'000), rapidjson::kParseErrorNone},
             {lists(5, 20'001), rapidjson::kParseErrorArrayMissCommaOrSquareBracket},
             {photo(300'000), rapidjson::kParseErrorNone},
             {photo(4'000'001), rapidjson::kParseErrorArrayMissCommaOrSquareBracket},
         }) {
        rapidjson::Document document;
        // A sample can be ten million characters long, so a failure prints the first 99.
        EXPECT_EQ(Json::parse(c.text, document), c.error == 0) << c.text.substr(0, 99);
        EXPECT_EQ(document.GetParseError(), c.error) << c.text.substr(0, 99);
    }
}

TEST(JsonMessage, WritesMembers) {
    // Has no nul at its end, so the writer must go by the length of the array.
    const char id[4] = {'A', 'B', 'C', 'D'};
    // The writer appends, so what the string held before must still lead the result.
    std::string text = "> ";
    Json::CommandWriter writer(text);
    writer.StartObject();
    Json::WriteMember(writer, "int", std::numeric_limits<int>::min());
    Json::WriteMember(writer, "uint64", UINT64_MAX);
    Json::WriteMember(writer, "double", 0.1);
    // JSON has no notation for NaN, so null is written.
    Json::WriteMember(writer, "nan", std::nan(""));
    Json::WriteMember(writer, "bool", false);
    Json::WriteMember(writer, "mode", ModeOn);
    Json::WriteMember(writer, "literal", "WEB");
    Json::WriteMember(writer, "full", id);
    // The length is given because the text holds a nul. Quote, backslash and control characters
    // are escaped, the UTF-8 letter and the slash are not.
    Json::WriteMember(writer, "text", orv::string("\"\\\n\x01\0\xC3\xA4/", 8));
    // The literal is split because \xDFe would be read as one escape. Each of the two Latin-1
    // bytes comes out as a replacement character.
    Json::WriteMember(writer, "latin",
                      "Gr\xFC\xDF"
                      "e");
    Json::WriteMember(writer, "std", std::string());
    Json::WriteMember(writer, "texts", orv::vector<orv::string>{"a", ""});
    Json::WriteMember(writer, "numbers", orv::vector<std::int64_t>());
    Json::WriteMember(writer, "codecs", orv::vector<Codec>{{}});
    writer.EndObject();
    EXPECT_EQ(text, R"(> {"int":-2147483648,"uint64":18446744073709551615,"double":0.1,"nan":null,)"
                    R"("bool":false,"mode":1,"literal":"WEB","full":"ABCD",)"
                    R"("text":"\"\\\n\u0001\u0000ä/","latin":"Gr��e",)"
                    R"("std":"","texts":["a",""],"numbers":[],)"
                    R"("codecs":[{"name":"none","port":1}]})");
}

TEST(JsonMessage, WrapsAFunctionCall) {
    struct Case {
        bool suppressLog;
        bool noEnvelope;
        const char* text;
    };
    // suppressLog appears only when it is set: in the envelope ahead of functionObject, or without
    // an envelope as the first member of the function itself.
    for (const auto& c : std::initializer_list<Case>{
             {false, false, R"({"moduleId":"M","functionObject":{"functionName":"f","a":1}})"},
             {true, false,
              R"({"moduleId":"M","suppressLog":true,"functionObject":{"functionName":"f","a":1}})"},
             {false, true, R"({"functionName":"f","a":1})"},
             {true, true, R"({"suppressLog":true,"functionName":"f","a":1})"},
         }) {
        const Json::JsonDataPtr message;
        Json::JsonFunctionSerializer serializer(message, c.suppressLog, "M", "f", c.noEnvelope);
        Json::WriteMember(serializer, "a", 1);
        // Has to follow the last member and precede the reading, as the text is complete only with
        // its closing braces.
        serializer.finalize();
        const Json::JsonDataPtr copy = message;
        EXPECT_STREQ(copy->getMessage(), c.text);
        EXPECT_EQ(copy->getMessageSize(), std::strlen(c.text));
        EXPECT_FALSE(copy->isBinary());
    }
}

}  // namespace
