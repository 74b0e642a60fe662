/*
 * Holds ParseBuffer's number reading and its throwing paths, which report the caller's place.
 */
#include "ParseBuffer.h"

#include <charconv>

namespace resip {

std::uint64_t ParseBuffer::readNumber(std::uint64_t limit, CodePlace caller) {
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(mPosition, mEnd, value);
    if (error == std::errc::invalid_argument) fail("Expected a digit", caller);
    // from_chars itself reports what exceeds 64 bits; `limit` catches the rest, such as 2147483648
    // for readInt.
    if (error != std::errc() || value > limit) fail("Overflow detected", caller);
    // Moves only after both checks, so a failed read can be tried otherwise.
    mPosition = end;
    return value;
}

void ParseBuffer::fail(const char* what, CodePlace caller) {
    throw ParseException(what, caller);
}

void ParseBuffer::failExpecting(char c, CodePlace caller) const {
    if (eof()) fail("skipped over eof", caller);
    throw ParseException("expected '" + Data(c) + "'", caller);
}

}  // namespace resip
