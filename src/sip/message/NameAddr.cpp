/*
 * Splits an address as a header writes it into name, URI and parameters, and writes changes back
 * into the same text. cut() sets the borders of the parts when a text is read; the getters then
 * read parts and the setters replace them. The opening bracket belongs to the name part and the
 * closing one has its own, so both change together.
 */
#include "NameAddr.h"

#include "Characters.h"

namespace resip {
namespace {

/// Names are pasted from tables, tabs and all. What is escaped may stand in quotes.
constexpr CharSet kEscaped = kControls | "\"\\";

std::string quoted(std::string_view text) {
    refuse(kLineBreaks, text);
    std::string result = "\"";
    for (const char c : text) {
        if (kEscaped.contains(c)) result += '\\';
        result += c;
    }
    return result += '"';
}

}  // namespace

NameAddr::NameAddr() noexcept : WrittenValue(ParameterGrammar::Header) {
    replacePart(kName, "<");
    replacePart(kBracket, ">");
}

NameAddr::NameAddr(const Uri& uri) : NameAddr() {
    setUri(uri);
}

NameAddr::NameAddr(std::string_view text) : WrittenValue(ParameterGrammar::Header, text) {
    const Uri typed = cut();
    if (typed.empty()) return;
    mUri = Uri(typed.text());  // escaped
    // Puts the escaped form into the text too, so that it agrees with uri().
    replacePart(kAddress, mUri.text());
}

// cut() runs before mUri exists and may use only the base.
NameAddr::NameAddr(Received text) : WrittenValue(ParameterGrammar::Header, text), mUri(cut()) {}

/// Gives back the URI, which looks at our text.
Uri NameAddr::cut() {
    ParseBuffer in(text());
    in.skipBlanks();
    const char* const start = in.position();
    // A quoted name may itself hold "<" or ";", so it is stepped over as a whole.
    if (in.at('"')) {
        if (!skipQuoted(in)) throw ParseException("a display name without its closing quote");
        in.skipTo('<');
        in.requireMore();
    } else {
        // When ";" comes first there are no brackets, and a "<" behind it belongs to a parameter.
        in.skipToAny("<;");
    }
    std::string_view address;
    if (in.skipIf('<')) {
        endPart(kName, in.position());
        address = in.skipTo('>');
        endPart(kAddress, in.position());
        in.skipOne('>');
        in.skipBlanks();
        if (!in.eof() && !in.at(';')) throw ParseException("text behind an address");
        endPart(kBracket, in.position());
    } else {
        // Without brackets the first ";" ends the URI: RFC 3261 20.10.
        endPart(kName, start);
        // In sip:a@b ;tag=1 the blank ends the address and falls into the bracket part.
        address = ParseBuffer(in.data(start)).skipToAny(" \t\r\n");
        endPart(kAddress, address.data() + address.size());
        endPart(kBracket, in.position());
        if (address.empty()) throw ParseException("expected an address");
    }
    endPart(kBracket + 1, in.position());
    in.skipAll();
    endPart(kParameters, in.position());
    endPart(kParameters + 1, in.position());
    parameters().check();
    return address.empty() || address == "*" ? Uri() : Uri(Received{address});
}

Data NameAddr::displayName() const {
    ParseBuffer in(part(kName));
    in.skipBlanks();
    if (!in.at('"')) {
        const std::string_view name = in.skipTo('<');
        // Without a name npos + 1 wraps to 0 and the result is empty.
        return name.substr(0, name.find_last_not_of(" \t\r\n") + 1);
    }
    Data name;
    in.skipOne();
    while (!in.eof() && !in.at('"')) {
        // What follows a backslash is taken as it is, so an escaped quote does not end the loop.
        in.skipIf('\\');
        if (!in.eof()) name += in.skip(1);
    }
    return name;
}

void NameAddr::setDisplayName(std::string_view name) {
    replacePart(kName, name.empty() ? "<" : quoted(name) + " <");
    replacePart(kBracket, ">");
}

void NameAddr::setUri(const Uri& uri) {
    // These would end the address early when the text is read again.
    refuse("<> \t\r\n", uri.text());
    mUri = uri;
    if (part(kBracket) != ">") {  // it was read without
        replacePart(kName, "<");
        replacePart(kBracket, ">");
    }
    replacePart(kAddress, uri.text());
}

bool NameAddr::isAllContacts() const noexcept {
    return part(kAddress) == "*";
}

bool operator==(const NameAddr& a, const NameAddr& b) {
    // "*" and "<>" both have an empty URI, so the URI alone does not tell them apart.
    return a.uri() == b.uri() && a.isAllContacts() == b.isAllContacts() &&
           a.displayName() == b.displayName();
}

bool operator<(const NameAddr& a, const NameAddr& b) {
    if (a.uri() < b.uri()) return true;
    return !(b.uri() < a.uri()) && a.displayName() < b.displayName();
}

}  // namespace resip
