/*
 * Converts parameter values between their plain and their written form, and knows the names that
 * standards define. The grammar picks the path: percent escapes in a URI, quotes with backslashes
 * behind a header's value.
 */
#include "ParameterGrammar.h"

#include <algorithm>
#include <initializer_list>

#include "Characters.h"
#include "ParameterView.h"
#include "base/ParseBuffer.h"

namespace resip {
namespace {

constexpr CharSet kUriParameter = kUnreserved | "[]/:&+$";

// True only when the first closing quote is also the end: "a" "b" is not one quoted text. A lone
// quote fails as well, so what passes has at least two characters, and unquoted() relies on that
// to cut one off each end.
bool isQuoted(std::string_view text) {
    ParseBuffer in(text);
    return in.at('"') && skipQuoted(in) && in.eof();
}

Data unquoted(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (ParseBuffer in(text.substr(1, text.size() - 2)); !in.eof();) {
        result += in.skipTo('\\');
        // The character behind a backslash is copied unseen, so a second backslash does not start
        // another escape. The inner text a\"b gives a, then the quote, then b.
        if (in.skipIf('\\') && !in.eof()) result += in.skip(1);
    }
    return result;
}

Data quoted(std::string_view text) {
    std::string result = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') result += '\\';
        result += c;
    }
    return result += '"';
}

bool isOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::any_of(names.begin(), names.end(),
                       [&](std::string_view known) { return equalsNoCase(name, known); });
}

}  // namespace

Data decodeParameter(ParameterGrammar grammar, std::string_view written) {
    if (grammar == ParameterGrammar::Uri) return Data(written).percentDecoded();
    return isQuoted(written) ? unquoted(written) : Data(written);
}

Data encodeParameter(ParameterGrammar grammar, std::string_view value) {
    if (grammar == ParameterGrammar::Uri) return percentEscaped(value, kUriParameter);
    // Comes before the choice of form, since quotes would not keep a line break from ending the
    // header line.
    refuse(CharSet("\r\n\0"), value);
    // 3600 stays bare and a b gets quotes. Text with only an opening quote does not count as
    // quoted, so that quote is escaped like any other.
    return consistsOf(kToken, value) || isQuoted(value) ? Data(value) : quoted(value);
}

// The two lists differ: lr is known only in a URI, tag only behind a header's value, ttl in both.
bool isKnownParameter(ParameterGrammar grammar, std::string_view name) noexcept {
    if (grammar == ParameterGrammar::Uri) {
        return isOneOf(name, {"transport", "user", "method", "ttl", "maddr", "lr", "comp",
                              "rinstance", "addTransport", "gr", "ob", "cause"});
    }
    return isOneOf(name, {"tag",           "branch",       "received",  "rport",       "alias",
                          "ttl",           "maddr",        "comp",      "sigcomp-id",  "q",
                          "expires",       "id",           "reason",    "retry-after", "duration",
                          "handling",      "charset",      "boundary",  "cause",       "text",
                          "purpose",       "answer-after", "require",   "explicit",    "to-tag",
                          "from-tag",      "early-only",   "local-tag", "remote-tag",  "refresher",
                          "+sip.instance", "reg-id",       "pub-gruu",  "temp-gruu",   "ob",
                          "username",      "realm",        "nonce",     "uri",         "response",
                          "cnonce",        "opaque",       "qop",       "nc",          "algorithm",
                          "stale",         "domain",       "nextnonce", "rspauth"});
}

}  // namespace resip
