/*
 * Offers the numbers and the method of two headers as plain fields, next to the written text that
 * the base class holds. The constructors set both together, and the accessors neither parse nor
 * change anything.
 */
#pragma once

#include <cstdint>

#include "MethodTypes.h"
#include "WrittenValue.h"

namespace resip {

class CSeq : public WrittenValue {
public:
    CSeq() noexcept;
    CSeq(std::uint32_t sequence, MethodTypes method);
    CSeq(std::uint32_t sequence, std::string_view method);
    explicit CSeq(Received text);  ///< throws a ParseException, also for numbers above 2^32 - 1

    std::uint32_t sequence() const noexcept { return mSequence; }
    MethodTypes method() const noexcept { return mMethod; }
    // Comes from the text, so it keeps the spelling where method() gives just an enumerator.
    std::string_view methodText() const noexcept;

private:
    std::uint32_t mSequence = 0;
    MethodTypes mMethod = UNKNOWN;
};

/// Which provisional response a PRACK is for (RFC 3262).
class RAck : public WrittenValue {
public:
    RAck() noexcept;
    RAck(std::uint32_t rseq, std::uint32_t sequence, MethodTypes method);
    explicit RAck(Received text);

    std::uint32_t rseq() const noexcept { return mRSeq; }
    std::uint32_t sequence() const noexcept { return mSequence; }
    MethodTypes method() const noexcept { return mMethod; }

private:
    std::uint32_t mRSeq = 0;
    std::uint32_t mSequence = 0;
    MethodTypes mMethod = UNKNOWN;
};

}  // namespace resip
