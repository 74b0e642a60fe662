/*
 * Parses JSON after two scans that bound its nesting and the number of its list elements. A scan
 * that finds too much returns the text cut short inside an open list or object, so the parser
 * itself reports the failure. Both scans follow quotes and escapes, as brackets and commas within
 * strings do not count.
 */
#include "Parse.h"

#include <rapidjson/document.h>

#include <vector>

#include "base/LogSubsystem.h"

namespace Orvane::Json {
namespace {

constexpr int kMaxDepth = 512;
constexpr std::size_t kMaxElements = 100'000;
constexpr std::size_t kMaxBytes = 4'000'000;

/// Few texts have so many brackets, wherever they stand: that is quickly seen.
bool mayBeTooDeep(std::string_view text) {
    // Both kinds of bracket share one count, and those in strings or already closed count too. The
    // result can therefore be true for a flat text, but false proves that level 513 is not
    // reached.
    int count = 0;
    for (const char bracket : {'[', '{'}) {
        for (auto at = text.find(bracket); at != text.npos; at = text.find(bracket, at + 1)) {
            if (++count > kMaxDepth) return true;
        }
    }
    return false;
}

/// Whether a list that follows `text` holds a picture, a number for each byte. Those stay small.
bool endsWithPicture(std::string_view text) {
    // Steps back over the colon and white space to the key, so `"binval" : ` is recognised before
    // its bracket.
    const auto end = text.find_last_not_of(": \t\r\n");
    return end != text.npos && text.substr(0, end + 1).ends_with("\"binval\"");
}

/// Cuts `text` before the list element that is one too many, which leaves no complete document.
std::string_view withinListLimit(std::string_view text) {
    // An element takes at least two bytes, itself and a comma or bracket, so a valid text below
    // 200,000 bytes cannot exceed the limit.
    if (text.size() < 2 * kMaxElements) return text;
    enum class Open { Object, List, Picture };
    std::vector<Open> open;  // level by level
    std::size_t elements = 0, bytes = 0;
    bool quoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"') quoted = !quoted;
        // Skips the escaped character, so that \" does not end the string.
        if (c == '\\') ++i;
        if (quoted) continue;
        if (c == ']' || c == '}') {
            if (!open.empty()) open.pop_back();
        } else if (c == '[' || c == '{') {
            open.push_back(c == '{'                             ? Open::Object
                           : endsWithPicture(text.substr(0, i)) ? Open::Picture
                                                                : Open::List);
        }
        // An opening bracket counts the first element and each comma one more: `[1,2,3]` gives 1 +
        // 2 = 3, and `[]` gives none. Commas between the members of an object do not count.
        const bool isEmpty = text.substr(i, 2) == "[]";
        const bool begins =
            (c == '[' && !isEmpty) || (c == ',' && !open.empty() && open.back() != Open::Object);
        if (!begins) continue;
        if (open.back() == Open::Picture ? ++bytes <= kMaxBytes : ++elements <= kMaxElements) {
            continue;
        }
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
    // The nesting limit comes first, so the list scan keeps at most 512 levels in `open`.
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
                // With 513 opening brackets in a row, `depth` reaches 513 at index 512, and the
                // first 512 bytes are returned.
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
