#pragma once

#include <rapidjson/writer.h>

#include <string>

namespace Orvane::Json {

/// The output of a JSON writer that appends to a std::string.
struct TextOutput {
    using Ch = char;
    void Put(char c) { text.push_back(c); }
    void Flush() {}

    std::string& text;
};

/// Appends one JSON value to a text that outlives it, without white space: StartObject(), then one
/// WriteMember per member, then EndObject().
class CommandWriter : TextOutput, public rapidjson::Writer<TextOutput> {
public:
    explicit CommandWriter(std::string& text)
        : TextOutput{text}, Writer(static_cast<TextOutput&>(*this)) {}
};

}  // namespace Orvane::Json
