/*
 * Parses and builds two header values that pair numbers with a method, through the same two
 * helpers. Received text is parsed once, in the constructor: the numbers and the method go into
 * fields, and endPart marks where the parts of the text end. The other constructors fill the
 * fields and write the matching text with replacePart.
 */
#include "CSeq.h"

namespace resip {
namespace {

/// A number that does not fit is an error here, not the largest one (RFC 4475 3.1.2.4).
std::uint32_t readNumber(ParseBuffer& in) {
    in.skipBlanks();
    const std::uint64_t number = in.readUInt64();
    // 4294967295 passes and 4294967296 throws; without the check the cast would turn the latter
    // into 0.
    if (number > UINT32_MAX) throw ParseException("Overflow detected");
    return static_cast<std::uint32_t>(number);
}

std::string_view readMethod(ParseBuffer& in) {
    // Refuses 1INVITE, where nothing stands between the number and the method.
    if (in.skipBlanks().empty()) throw ParseException("expected a blank");
    in.requireMore();
    const std::string_view method = in.skipToAny(" \t\r\n");
    in.skipBlanks();
    if (!in.eof()) throw ParseException("text behind a method");
    return method;
}

}  // namespace

CSeq::CSeq() noexcept : WrittenValue(ParameterGrammar::Header) {}

CSeq::CSeq(std::uint32_t sequence, std::string_view method) : CSeq() {
    mSequence = sequence;
    mMethod = methodType(method);
    replacePart(0, std::to_string(sequence) + " ");
    replacePart(1, method);
}

CSeq::CSeq(std::uint32_t sequence, MethodTypes method) : CSeq(sequence, methodName(method)) {}

CSeq::CSeq(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    ParseBuffer in(this->text());
    mSequence = readNumber(in);
    const std::string_view method = readMethod(in);
    mMethod = methodType(method);
    // Part 0 takes all that stands before the method, so 7 INVITE gives "7 " and "INVITE"; the
    // parts after the method are empty.
    endPart(0, method.data());
    for (int part = 1; part < kParts; ++part) endPart(part, method.data() + method.size());
}

std::string_view CSeq::methodText() const noexcept {
    return part(1);
}

RAck::RAck() noexcept : WrittenValue(ParameterGrammar::Header) {}

RAck::RAck(std::uint32_t rseq, std::uint32_t sequence, MethodTypes method) : RAck() {
    mRSeq = rseq;
    mSequence = sequence;
    mMethod = method;
    replacePart(0, std::to_string(rseq) + " " + std::to_string(sequence) + " " +
                       std::string(methodName(method)));
}

RAck::RAck(Received text) : WrittenValue(ParameterGrammar::Header, text) {
    ParseBuffer in(this->text());
    mRSeq = readNumber(in);
    mSequence = readNumber(in);
    mMethod = methodType(readMethod(in));
    // Part 0 is the whole text, as in the constructor above: readMethod throws unless it reaches
    // the end.
    for (int part = 0; part < kParts; ++part) endPart(part, in.position());
}

}  // namespace resip
