#pragma once

#include <rapidjson/fwd.h>

#include <string_view>

namespace Orvane::Json {

/// Reads one JSON document from outside. False leaves `document` null; its GetParseError() then
/// names the reason. Whatever this accepts is safe to walk and to copy recursively, and its lists
/// have 100,000 elements at most, taken together: two bytes of text can become a large record. The
/// bytes of pictures ("binval") do not count among them: there may be four million.
bool parse(std::string_view text, rapidjson::Document& document);

/// Cuts `text` before the bracket that opens level 513, which leaves no complete document. For
/// parsers whose results are copied, written or read level by level on the stack.
std::string_view withinNestingLimit(std::string_view text);

}  // namespace Orvane::Json
