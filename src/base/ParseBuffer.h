#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "BaseException.h"
#include "CharSet.h"

namespace resip {

/// Reads a text from front to back and never behind its end. It looks at the caller's bytes, which
/// must outlive it and what it gives out, and allocates nothing. To go back, go on with a copy.
class ParseBuffer {
public:
    explicit ParseBuffer(std::string_view text) noexcept
        : mPosition(text.data()), mEnd(text.data() + text.size()) {}
    ParseBuffer(const char* bytes, std::size_t length) noexcept
        : ParseBuffer(std::string_view(bytes, length)) {}

    bool eof() const noexcept { return mPosition == mEnd; }
    const char* position() const noexcept { return mPosition; }
    /// Whether `c` comes next.
    bool at(char c) const noexcept { return !eof() && *mPosition == c; }
    /// What lies between an earlier position and this one.
    std::string_view data(const char* anchor) const noexcept { return {anchor, mPosition}; }
    std::string_view rest() const noexcept { return {mPosition, mEnd}; }

    /// These stop at the end at the latest and give back what they skipped.
    std::string_view skipTo(char c) noexcept { return advance(rest().find(c)); }
    std::string_view skipToText(std::string_view text) noexcept {
        return advance(rest().find(text));
    }
    std::string_view skipToAny(const CharSet& set) noexcept {
        return skipUntil([&](char c) { return set.contains(c); });
    }
    std::string_view skipWhile(const CharSet& set) noexcept {
        return skipUntil([&](char c) { return !set.contains(c); });
    }
    std::string_view skipBlanks() noexcept { return skipWhile(" \t\r\n"); }
    std::string_view skipAll() noexcept { return advance(std::string_view::npos); }
    /// Skips `c` when it comes next, and tells whether it did.
    bool skipIf(char c) noexcept {
        const bool found = at(c);
        mPosition += found;
        return found;
    }

    /// These throw a ParseException, and stay where they are, when the text does not go on so.
    void skipOne(CodePlace caller = {}) {
        if (eof()) fail("skipped over eof", caller);
        ++mPosition;
    }
    void skipOne(char c, CodePlace caller = {}) {
        if (!skipIf(c)) failExpecting(c, caller);
    }
    std::string_view skip(std::size_t count, CodePlace caller = {}) {
        if (count > rest().size()) fail("skipped eof", caller);
        return advance(count);
    }
    void requireMore(CodePlace caller = {}) const {
        if (eof()) fail("unexpected eof", caller);
    }
    /// Decimal digits up to the first other character; no sign.
    int readInt(CodePlace caller = {}) { return static_cast<int>(readNumber(INT32_MAX, caller)); }
    std::uint64_t readUInt64(CodePlace caller = {}) { return readNumber(UINT64_MAX, caller); }

private:
    template <typename Predicate>
    std::string_view skipUntil(Predicate stop) noexcept {
        const char* const start = mPosition;
        while (mPosition != mEnd && !stop(*mPosition)) ++mPosition;
        return data(start);
    }
    std::string_view advance(std::size_t count) noexcept {
        const std::string_view skipped = rest().substr(0, count);
        mPosition += skipped.size();
        return skipped;
    }

    std::uint64_t readNumber(std::uint64_t limit, CodePlace caller);
    [[noreturn]] static void fail(const char* what, CodePlace caller);
    [[noreturn]] void failExpecting(char c, CodePlace caller) const;

    const char* mPosition;
    const char* mEnd;
};

}  // namespace resip
