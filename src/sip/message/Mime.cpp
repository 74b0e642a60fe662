/*
 * Splits a media type into type, subtype and parameters, and compares media types by the first two
 * without case. The parts keep the blanks and the slash as written, and type() and subtype() take
 * them off when asked.
 */
#include "Mime.h"

#include "Characters.h"

namespace resip {

Mime::Mime() noexcept : WrittenValue(ParameterGrammar::Header) {}

Mime::Mime(std::string_view type, std::string_view subtype) : Mime() {
    replacePart(kType, type);
    replacePart(kSubtype, "/" + std::string(subtype));
}

Mime::Mime(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    ParseBuffer in(this->text());
    in.skipBlanks();
    if (in.skipWhile(kToken).empty()) throw ParseException("expected a media type");
    endPart(kType, in.position());
    in.skipBlanks();
    in.skipOne('/');
    in.skipBlanks();
    if (in.skipWhile(kToken).empty()) throw ParseException("expected a media subtype");
    // A part starts where the one before it ended: "text / plain" is cut into "text" and " /
    // plain". Ending the parts between subtype and parameters at the same place leaves them empty.
    for (int part = kSubtype; part < kParameters; ++part) endPart(part, in.position());
    in.skipAll();
    endPart(kParameters, in.position());
    endPart(kParameters + 1, in.position());
    parameters().check();
}

std::string_view Mime::type() const noexcept {
    const std::string_view type = part(kType);
    const auto start = type.find_first_not_of(" \t\r\n");
    return start == type.npos ? std::string_view() : type.substr(start);
}

std::string_view Mime::subtype() const noexcept {
    const std::string_view subtype = part(kSubtype);
    // Drops the slash as well, so " / plain" gives "plain".
    const auto start = subtype.find_first_not_of(" \t\r\n/");
    return start == subtype.npos ? std::string_view() : subtype.substr(start);
}

bool operator==(const Mime& a, const Mime& b) noexcept {
    return equalsNoCase(a.type(), b.type()) && equalsNoCase(a.subtype(), b.subtype());
}

bool operator<(const Mime& a, const Mime& b) noexcept {
    const auto key = [](const Mime& mime) {
        // The slash keeps "a/bc" and "ab/c" apart.
        return (Data(mime.type()) + "/" + mime.subtype()).toLower();
    };
    return key(a) < key(b);
}

}  // namespace resip
