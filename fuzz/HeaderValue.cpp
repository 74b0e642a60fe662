/*
 * Reads a line as many kinds of SIP header values and aborts when one contradicts itself. The
 * whole line is tried as Auth, then takeValue cuts it and each piece is tried as the other types.
 * For each, tryAs reads the parts, compares a copy and changes a parameter. A ParseException ends
 * only that one attempt.
 */
#include <cstdlib>

#include "sip/message/HeaderField.h"

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

void readParts(const Via& via) {
    via.transport();
    via.sentByHost();
    via.branch();
    via.rport();
}
void readParts(const NameAddr& address) {
    address.displayName();
    // A value must equal itself and not come before itself, as sorted containers demand.
    require(address == address && !(address < address));
}
void readParts(const TokenValue& token) {
    token.value();
}
void readParts(const UIntValue& number) {
    number.number();
}
void readParts(const UriValue& uri) {
    uri.uriText();
}
void readParts(const Mime& mime) {
    require(mime == mime && !(mime < mime));
}
void readParts(const Warning& warning) {
    warning.phrase();
}
void readParts(const CSeq& cseq) {
    require(!cseq.methodText().empty());
}
void readParts(const RAck&) {}
void readParts(const StringValue&) {}
void readParts(const Auth& auth) {
    for (const Parameter& parameter : auth.params()) auth.param(parameter.name);
}

/// Sets a parameter; it has to be there when the text is read again, and nothing else may change.
template <typename Value>
void changeParameter(Value value) {
    const std::size_t count = value.params().size();
    const bool isNew = !value.hasParam("x");
    // The semicolon and the quote would end the value early unless they are quoted and escaped
    // when written.
    value.setParam("x", "a;\"b");
    const std::string text(value.text());
    const Value again(Received{text});
    require(again.param("x") == "a;\"b");
    // An "x" that was there already is replaced, so the count is checked only for a new one.
    if (isNew) require(again.params().size() == count + 1);
}
// For these types the plain overloads win over the template, so no parameter is set.
void changeParameter(const StringValue&) {}
void changeParameter(const CSeq&) {}
void changeParameter(const RAck&) {}
void changeParameter(const Warning&) {}

template <typename Value>
void tryAs(std::string_view text) try {
    const Value value(Received{text});
    readParts(value);
    const Value copy(value);
    require(copy.text() == value.text());
    changeParameter(copy);
} catch (const ParseException&) {
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view line(reinterpret_cast<const char*>(data), size);
    // Lines hold no line breaks, and a list is cut before its values are read.
    if (line.find_first_of(std::string_view("\r\n\0", 3)) != line.npos) return 0;
    // Gets the uncut line, because commas separate the parameters within such a value.
    tryAs<Auth>(line);
    for (std::string_view rest = line; !rest.empty();) {
        const std::string_view text = takeValue(rest);
        if (text.empty()) break;
        tryAs<Via>(text);
        tryAs<NameAddr>(text);
        tryAs<TokenValue>(text);
        tryAs<CallIdValue>(text);
        tryAs<UIntValue>(text);
        tryAs<UriValue>(text);
        tryAs<Mime>(text);
        tryAs<Warning>(text);
        tryAs<CSeq>(text);
        tryAs<RAck>(text);
        tryAs<StringValue>(text);
    }
    return 0;
}
