/*
 * Reads an authentication header into a scheme and an ordered list of parameters, and writes it
 * back as text. Values are held without quotes and escapes; text decides anew which need them, so
 * the spelling can differ from what came in. Names are compared without regard to case.
 */
#include "Auth.h"

#include <algorithm>
#include <ostream>

#include "Characters.h"

namespace resip {
namespace {

// The 129th parameter makes the constructor throw, which bounds the list and the linear searches
// through it.
constexpr std::size_t kMostParameters = 128;

/// RFC 7616 3.4: these stand without quotes; qop only in credentials.
bool isBare(std::string_view name, bool isChallenge) {
    for (const char* bare : {"algorithm", "nc", "stale", "userhash"}) {
        if (equalsNoCase(name, bare)) return true;
    }
    return !isChallenge && equalsNoCase(name, "qop");
}

Data unquoted(std::string_view written) {
    ParseBuffer in(written);
    if (!in.skipIf('"')) return written;
    Data value;
    while (!in.eof() && !in.at('"')) {
        // The backslash is dropped and the next character taken unseen, so an escaped quote does
        // not end the value: "a\"b" gives a"b.
        in.skipIf('\\');
        if (!in.eof()) value += in.skip(1);
    }
    return value;
}

}  // namespace

Auth::Auth(Received text) {
    ParseBuffer in(text.bytes);
    in.skipBlanks();
    // A second cursor looks ahead. In Digest realm="x" no equals sign follows the first word, so
    // it is the scheme; in nextnonce="x" one does, and the word is read again as a name.
    ParseBuffer behindWord = in;
    const std::string_view word = behindWord.skipWhile(kToken);
    if (word.empty()) throw ParseException("expected an authentication scheme");
    behindWord.skipBlanks();
    if (!behindWord.at('=')) {  // Authentication-Info has none
        mScheme = word;
        in = behindWord;
    }
    for (; !in.eof(); in.skipWhile(", \t\r\n")) {
        const std::string_view name = in.skipWhile(kToken);
        in.skipBlanks();
        in.skipOne('=');
        in.skipBlanks();
        const char* const value = in.position();
        if (in.at('"')) {
            // Skips to the closing quote first, so that commas and blanks inside stay part of the
            // value.
            if (!skipQuoted(in)) throw ParseException("a quote without its end");
        } else {
            in.skipToAny(", \t\r\n");
        }
        if (name.empty() || mParameters.size() == kMostParameters) {
            throw ParseException("no authentication parameters");
        }
        mParameters.push_back({name, unquoted(in.data(value)), false});
    }
}

void Auth::setScheme(std::string_view scheme) {
    if (!consistsOf(kToken, scheme)) throw ParseException("no name for a scheme");
    mScheme = scheme;
}

const Parameter* Auth::find(std::string_view name) const noexcept {
    const auto found = std::find_if(mParameters.begin(), mParameters.end(),
                                    [&](const auto& p) { return equalsNoCase(p.name, name); });
    return found == mParameters.end() ? nullptr : &*found;
}

Data Auth::param(std::string_view name) const {
    const Parameter* found = find(name);
    // A missing parameter and an empty one look alike here; find tells them apart.
    return found ? found->value : Data();
}

void Auth::setParam(std::string_view name, std::string_view value) {
    // Both checks come before the list is touched. A line break in a value could otherwise start a
    // new header line.
    refuse(kControls, value);
    if (!consistsOf(kToken, name)) throw ParseException("no name for a parameter");
    // Of several with the same name only the first is changed, whereas removeParam takes them all.
    if (const Parameter* found = find(name)) {
        const_cast<Parameter*>(found)->value = value;
    } else {
        mParameters.push_back({name, value, false});
    }
}

void Auth::removeParam(std::string_view name) {
    std::erase_if(mParameters, [&](const auto& p) { return equalsNoCase(p.name, name); });
}

std::string Auth::text() const {
    // A realm without a response marks a challenge, where qop is quoted; credentials carry it
    // bare.
    const bool isChallenge = hasParam("realm") && !hasParam("response");
    std::string text = mScheme.toString();
    const char* separator = text.empty() ? "" : " ";
    for (const auto& [name, value, isFlag] : mParameters) {
        text += separator + name.toString() + "=";
        separator = ", ";
        // A value that is no token is quoted even under a bare name, or it could not be read back
        // whole.
        if (isBare(name, isChallenge) && consistsOf(kToken, value)) {
            text += value.toString();
            continue;
        }
        text += '"';
        for (const char c : value) {
            // The reverse of unquoted: without the backslash a quote would end the value early.
            if (c == '"' || c == '\\') text += '\\';
            text += c;
        }
        text += '"';
    }
    return text;
}

std::ostream& operator<<(std::ostream& out, const Auth& auth) {
    return out << auth.text();
}

}  // namespace resip
