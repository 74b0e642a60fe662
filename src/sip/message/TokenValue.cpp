/*
 * Cuts the text of a header field into a leading word and its parameters. The text constructors of
 * TokenValue run cut(), which marks where the parts end, so value() is a view into the stored
 * text, trimmed at each call. UIntValue and UriValue read on from that word, while StringValue
 * keeps the whole line as one part.
 */
#include "TokenValue.h"

#include "Characters.h"

namespace resip {
namespace {

// Blank text returns early: substr() with npos as its start would throw, which ends the program in
// a noexcept function.
std::string_view trimmed(std::string_view text) noexcept {
    const auto start = text.find_first_not_of(" \t\r\n");
    if (start == text.npos) return {};
    return text.substr(start, text.find_last_not_of(" \t\r\n") - start + 1);
}

}  // namespace

TokenValue::TokenValue() noexcept : WrittenValue(ParameterGrammar::Header) {}

TokenValue::TokenValue(std::string_view text) : WrittenValue(ParameterGrammar::Header, text) {
    cut();
}

TokenValue::TokenValue(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    cut();
}

void TokenValue::cut() {
    ParseBuffer in(text());
    in.skipBlanks();
    // A URI in brackets may hold a ";" of its own.
    if (in.at('<') && in.rest().find('>') != text().npos) in.skipTo('>');
    in.skipTo(';');
    // Parts between the word and the parameters end where the word does, so they are empty.
    // "active;expires=60" gives "active" as part 0 and ";expires=60" as parameters.
    for (int part = 0; part < kParameters; ++part) endPart(part, in.position());
    in.skipAll();
    endPart(kParameters, in.position());
    endPart(kParameters + 1, in.position());
    parameters().check();
}

std::string_view TokenValue::value() const noexcept {
    return trimmed(part(0));
}

void TokenValue::setValue(std::string_view value) {
    refuse(kControls, value);
    replacePart(0, value);
}

bool operator==(const TokenValue& a, std::string_view value) noexcept {
    return equalsNoCase(a.value(), value);
}

UIntValue::UIntValue(Received text) : TokenValue(text) {
    ParseBuffer in(value());
    if (in.skipWhile("0123456789").empty()) throw ParseException("expected a number");
    in.skipBlanks();
    // A comment may follow: "Retry-After: 120 (in a meeting)".
    if (!in.eof() && !in.at('(')) throw ParseException("text behind a number");
}

std::uint32_t UIntValue::number() const noexcept {
    return Data(value()).toUInt32();
}

Data UriValue::uriText() const {
    ParseBuffer in(value());
    if (!in.skipIf('<')) return in.rest();
    return in.skipTo('>');
}

StringValue::StringValue() noexcept : WrittenValue(ParameterGrammar::Header) {}

StringValue::StringValue(std::string_view text) : StringValue() {
    setValue(text);
}

StringValue::StringValue(Received text)
    : WrittenValue(ParameterGrammar::Header, Received{trimmed(text.bytes)}) {
    const char* const end = this->text().data() + this->text().size();
    // Part 0 takes everything, so a ";" in a subject starts no parameters.
    for (int part = 0; part < kParts; ++part) endPart(part, end);
}

void StringValue::setValue(std::string_view value) {
    replacePart(0, value);
}

}  // namespace resip
