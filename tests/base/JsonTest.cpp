/*
 * Pins down how orv_json behaves: which conversions between types succeed, what its members and
 * arrays do on unusual access, and which texts it refuses. Many checks go by the dumped text,
 * since that shows the stored type as well as the value. Error texts are compared in full in most
 * places, as they are part of the behaviour.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/Json.h>

#include <climits>
#include <cmath>

namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

TEST(Json, KeepsValuesThroughAMember) {
    orv_json object;
    // Stores a value as a member, reads it back as the same type, and compares the member's text
    // with that of a value built directly. The member is reused, so each call also changes its
    // type.
    const auto trip = [&object](auto value) {
        object["x"] = value;
        EXPECT_EQ(static_cast<decltype(value)>(object["x"]), value);
        EXPECT_EQ(orv_json(value).dump(-1), object["x"].get_json_string());
        return std::string(object["x"].get_json_string());
    };
    EXPECT_EQ(trip(INT_MIN), "-2147483648");
    EXPECT_EQ(trip(UINT_MAX), "4294967295");
    EXPECT_EQ(trip(LONG_MIN), "-9223372036854775808");
    EXPECT_EQ(trip(ULONG_MAX), "18446744073709551615");
    EXPECT_EQ(trip(LLONG_MAX), "9223372036854775807");
    EXPECT_EQ(trip(ULLONG_MAX), "18446744073709551615");
    // 2^53 + 1 has no exact double, so the last digit shows that integers do not pass through one.
    EXPECT_EQ(trip((1ULL << 53) + 1), "9007199254740993");
    // The float is widened to a double, and the digits are those of the double.
    EXPECT_EQ(trip(0.1f), "0.10000000149011612");
    // The .0 stays, which keeps the number a floating one when it is parsed again.
    EXPECT_EQ(trip(3.0), "3.0");
    EXPECT_EQ(trip(true), "true");
    EXPECT_EQ(trip(orv::string("a \"b\"\n")), R"("a \"b\"\n")");

    // A pointer converts to bool by itself, so a literal could end up as true.
    object["x"] = "a literal";
    EXPECT_EQ(orv::string(object["x"]), "a literal");
}

TEST(Json, ConvertsMembers) {
    orv_json json = orv_json::parse(R"({"yes":true,"text":"7x","none":"abc","half":-3.5,
        "huge":1e300,"long":4294967298,"list":[1]})");
    // A boolean converts to int and long, but below it is refused for long long and double.
    EXPECT_EQ(int(json["yes"]), 1);
    EXPECT_EQ(long(json["yes"]), 1);
    EXPECT_EQ(int(json["half"]), -3);
    // A double beyond the range ends at the limit, while an integer that is too long loses its
    // upper bits: 4294967298 is 2^32 + 2 and gives 2.
    EXPECT_EQ(int(json["huge"]), INT_MAX);
    EXPECT_EQ(int(json["long"]), 2);
    EXPECT_EQ(long(json["long"]), 4294967298);
    EXPECT_EQ(json["long"].get_enum_value(), 2);
    // Takes the leading digits of a text, and 0 where there are none. A fraction gives 0 too,
    // although int() makes -3 of it.
    EXPECT_EQ(json["text"].get_enum_value(), 7);
    EXPECT_EQ(json["none"].get_enum_value(), 0);
    EXPECT_EQ(json["half"].get_enum_value(), 0);

    const auto refused = [](const char* what) { return ThrowsMessage<std::exception>(what); };
    EXPECT_THAT([&] { (void)static_cast<long long>(json["yes"]); },
                refused("[json.exception.type_error.302] type must be number, but is boolean"));
    EXPECT_THAT([&] { (void)static_cast<double>(json["yes"]); },
                refused("[json.exception.type_error.302] type must be number, but is boolean"));
    EXPECT_THAT([&] { (void)static_cast<int>(json["text"]); },
                refused("[json.exception.type_error.302] type must be number, but is string"));
    EXPECT_THAT([&] { (void)static_cast<bool>(json["list"]); },
                refused("[json.exception.type_error.302] type must be boolean, but is array"));
    EXPECT_THAT([&] { (void)orv::string(json["half"]); },
                refused("[json.exception.type_error.302] type must be string, but is number"));
    // From here on json is an array and its members are gone, so this comes last.
    json.make_array();
    EXPECT_THAT([&] { json["x"] = 1; },
                refused("[json.exception.type_error.305] cannot use operator[] with a string "
                        "argument with array"));
}

TEST(Json, ReadingCreatesTheMember) {
    orv_json json;
    EXPECT_FALSE(json.has_field("a"));
    // The access inserts a null, which reads as 0 or as an empty text. at() inserts one as well
    // and does not throw.
    EXPECT_EQ(int(json["a"]), 0);
    EXPECT_EQ(orv::string(json.at("b")), "");
    // The member's own text for null is {}, whereas the dump of the whole shows null.
    EXPECT_EQ(json["b"].get_json_string(), "{}");
    EXPECT_TRUE(json.has_field("a"));
    EXPECT_EQ(json.dump(-1), R"({"a":null,"b":null})");
}

TEST(Json, CopiesValues) {
    orv_json json;
    json["b"] = "text";
    // Copies the value and ties no members together: a keeps "text" when b changes.
    json["a"] = json["b"];
    json["b"] = 1;
    // The copy is taken without c, so the object does not contain itself. Members are dumped in
    // the order of their names, not of their insertion.
    json["c"] = json;
    EXPECT_EQ(json.dump(-1), R"({"a":"text","b":1,"c":{"a":"text","b":1}})");

    orv_json copy = json;
    orv_json moved = std::move(json);
    // Gives a value again to the object that was moved from, which then has to be independent of
    // copy.
    json = copy;
    copy["a"] = false;
    EXPECT_EQ(json.dump(-1), moved.dump(-1));
    EXPECT_NE(json.dump(-1), copy.dump(-1));
}

TEST(Json, Arrays) {
    orv_json array = orv_json::create_array();
    // Takes JSON text and not a plain string, hence the quotes within the quotes. Elements are
    // returned as compact JSON.
    array.append_element("\"a\"");
    array.append_element(" {\"k\" : [1, 2]} ");
    EXPECT_EQ(array.get_array_size(), 2u);
    EXPECT_EQ(array.get_array_element(0), "\"a\"");
    EXPECT_EQ(array.get_array_element(1), R"({"k":[1,2]})");
    EXPECT_EQ(array.get_array_element(2), "null");
    EXPECT_FALSE(array.has_field("k"));

    orv_json object = orv_json::parse("{\"k\":1}");
    EXPECT_EQ(object.get_array_size(), 0u);
    EXPECT_EQ(object.get_array_element(0), "null");
    // abc is no JSON and throws, but by then the object has become an empty array and k is lost.
    EXPECT_THROW(object.append_element("abc"), std::exception);
    EXPECT_EQ(object.dump(0), "[]");
}

TEST(Json, RefusesWhatIsNotOneDocument) {
    // Besides plain syntax errors these are comments, a leading zero, invalid or cut-off UTF-8 and
    // half a surrogate pair.
    for (const char* text : {"", "{}x", "[1,]", "/* no */ 1", "{\"a\":1", "'a'", "01", "\"\xFF\"",
                             "\"\xC3", "nul", "\"\\ud800\""}) {
        EXPECT_THROW(orv_json::parse(text), std::exception) << text;
    }
    // The last of two equal names wins.
    EXPECT_EQ(orv_json::parse(" {\"a\":1,\"a\":2}\n").dump(-1), "{\"a\":2}");

    const std::string deepest = std::string(512, '[') + std::string(512, ']');
    EXPECT_EQ(orv_json(orv_json::parse(deepest)).dump(-1), deepest);
    // One level more than the 512 that pass.
    EXPECT_THROW(orv_json::parse('[' + deepest + ']'), std::exception);

    // Invalid bytes are noticed when the value is dumped, not when it is built from a string.
    EXPECT_THAT([] { orv_json("\xFF").dump(-1); },
                ThrowsMessage<std::exception>(HasSubstr("316] invalid UTF-8 byte at index 0")));
}

}  // namespace
