#include "Parse.h"

#include <rapidjson/document.h>

namespace Orvane::Json {
namespace {

constexpr int kMaxDepth = 512;

/// Few texts have so many brackets, wherever they stand: that is quickly seen.
bool mayBeTooDeep(std::string_view text) {
    int count = 0;
    for (const char bracket : {'[', '{'}) {
        for (auto at = text.find(bracket); at != text.npos; at = text.find(bracket, at + 1)) {
            if (++count > kMaxDepth) return true;
        }
    }
    return false;
}

}  // namespace

bool parse(std::string_view text, rapidjson::Document& document) {
    text = withinNestingLimit(text);
    document.Parse(text.data(), text.size());
    return !document.HasParseError();
}

std::string_view withinNestingLimit(std::string_view text) {
    if (!mayBeTooDeep(text)) return text;
    int depth = 0;
    bool quoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        switch (text[i]) {
            case '"':
                quoted = !quoted;
                break;
            case '\\':
                ++i;
                break;
            case '[':
            case '{':
                if (!quoted && ++depth > kMaxDepth) return text.substr(0, i);
                break;
            case ']':
            case '}':
                if (!quoted) --depth;
                break;
        }
    }
    return text;
}

}  // namespace Orvane::Json
