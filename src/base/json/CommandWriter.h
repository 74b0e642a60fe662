#pragma once

#include <rapidjson/writer.h>

#include <string>

namespace Orvane::Json {

/// The output of a JSON writer that appends to a std::string.
class TextOutput {
public:
    using Ch = char;
    explicit TextOutput(std::string& text) : mText(text) {}
    void Put(char c) { mText.push_back(c); }
    void Flush() {}

private:
    std::string& mText;
};

/// Appends one JSON value to a text that outlives it, without white space: StartObject(), then one
/// WriteMember per member, then EndObject().
class CommandWriter : TextOutput, public rapidjson::Writer<TextOutput> {
public:
    explicit CommandWriter(std::string& text)
        : TextOutput(text), Writer(static_cast<TextOutput&>(*this)) {}
};

}  // namespace Orvane::Json
