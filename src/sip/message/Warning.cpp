/*
 * Writes a warning from code, host and phrase, or cuts a received one at its blanks and its first
 * quote. Quotes and backslashes are escaped on the way in, and phrase() takes the escapes off
 * again.
 */
#include "Warning.h"

#include "Characters.h"

namespace resip {

Warning::Warning() noexcept : WrittenValue(ParameterGrammar::Header) {}

Warning::Warning(int code, std::string_view host, std::string_view phrase) : Warning() {
    refuse(" \t\r\n", host);
    std::string quoted = " \"";
    for (const char c : phrase) {
        // The phrase a"b is written as "a\"b", so its own quote does not end it.
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    mCode = code;
    replacePart(kCode, std::to_string(code) + " ");
    replacePart(kHost, host);
    replacePart(kPhrase, quoted + '"');
}

Warning::Warning(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    ParseBuffer in(this->text());
    in.skipBlanks();
    const std::string_view code = in.skipToAny(" \t\r\n");
    in.skipBlanks();
    endPart(kCode, in.position());
    in.skipToAny(" \t\r\n\"");
    endPart(kHost, in.position());
    in.skipAll();
    for (int part = kPhrase; part < kParts; ++part) endPart(part, in.position());
    // What is no warning is still text, and the message stays.
    if (code.size() == 3 && consistsOf("0123456789", code)) mCode = Data(code).toInt();
}

Data Warning::phrase() const {
    ParseBuffer in(part(kPhrase));
    in.skipTo('"');
    Data phrase;
    in.skipIf('"');
    while (!in.eof() && !in.at('"')) {
        // Behind a backslash the next character is taken unseen, even a quote; the loop tests for
        // the closing quote only before it.
        in.skipIf('\\');
        if (!in.eof()) phrase += in.skip(1);
    }
    return phrase;
}

}  // namespace resip
