#include "Parse.h"

#include <rapidjson/document.h>

#include <vector>

#include "base/LogSubsystem.h"

namespace Orvane::Json {
namespace {

constexpr int kMaxDepth = 512;
constexpr std::size_t kMaxElements = 100'000;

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

/// Cuts `text` before the list element that is one too many, which leaves no complete document.
std::string_view withinListLimit(std::string_view text) {
    if (text.size() < 2 * kMaxElements) return text;
    std::vector<bool> isList;  // what is open, level by level
    std::size_t elements = 0;
    bool quoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"') quoted = !quoted;
        if (c == '\\') ++i;
        if (quoted) continue;
        if (c == ']' || c == '}') {
            if (!isList.empty()) isList.pop_back();
        } else if (c == '[' || c == '{') {
            isList.push_back(c == '[');
        }
        const bool isEmpty = text.substr(i, 2) == "[]";
        const bool begins =
            (c == '[' && !isEmpty) || (c == ',' && !isList.empty() && isList.back());
        if (!begins || ++elements <= kMaxElements) continue;
        LOG_AT(Warning, LogSubsystem::PHONE,
               "A JSON document of "
                   << text.size() << " bytes is refused: its lists have more than " << kMaxElements
                   << " elements");
        return text.substr(0, i);
    }
    return text;
}

}  // namespace

bool parse(std::string_view text, rapidjson::Document& document) {
    text = withinListLimit(withinNestingLimit(text));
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
