#include "Parse.h"

#include <rapidjson/document.h>

namespace Orvane::Json {

bool parse(std::string_view text, rapidjson::Document& document) {
    text = withinNestingLimit(text);
    document.Parse(text.data(), text.size());
    return !document.HasParseError();
}

std::string_view withinNestingLimit(std::string_view text) {
    constexpr int maximum = 512;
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
                if (!quoted && ++depth > maximum) return text.substr(0, i);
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
