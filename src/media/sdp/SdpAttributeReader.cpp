/*
 * Reads the values of single SDP attributes into structs. Each reader lays a ParseBuffer over the
 * value and moves it from left to right, so the order of the calls is the order of the grammar and
 * cannot be changed freely. Keywords become enumerators through fromWord. Where a result is
 * optional, it is empty if a keyword that matters comes out as None; a number that readNumber
 * finds too large for 32 bits throws a ParseException instead.
 */
#include "SdpAttributeReader.h"

#include <limits>

#include "base/ParseBuffer.h"

namespace sdpcontainer {
namespace {

using resip::ParseBuffer;

// Read in 64 bits and then checked: 4294967295 passes, while 4294967296 throws instead of becoming
// 0.
std::uint32_t readNumber(ParseBuffer& in) {
    const std::uint64_t number = in.readUInt64();
    if (number > std::numeric_limits<std::uint32_t>::max()) {
        throw resip::ParseException("a number out of its range");
    }
    return static_cast<std::uint32_t>(number);
}

/// "" at the end.
std::string_view readWord(ParseBuffer& in) {
    in.skipWhile(" ");
    return in.skipTo(' ');
}

// Whatever follows the digits in the same word is passed over, so the buffer stands at the next
// blank or the end.
std::uint32_t readNumberWord(ParseBuffer& in) {
    in.skipWhile(" ");
    const std::uint32_t number = readNumber(in);
    in.skipTo(' ');
    return number;
}

/// Modulo 2^32.
std::uint32_t power(std::uint32_t base, std::uint32_t exponent) {
    // Squares the base once per bit of the exponent, so even the largest exponent takes 32 rounds.
    // For 2^20 the bits 4 and 16 are set: 16 * 65536 = 1048576. 2^32 comes out as 0.
    std::uint32_t result = 1;
    for (; exponent; exponent >>= 1) {
        if (exponent & 1) result *= base;
        base *= base;
    }
    return result;
}

/// What follows the key: "2^20|1:4", "1000000", "1:4".
void readLifetimeAndMki(ParseBuffer& in, SdpCryptoKeyParam& param) {
    // The first number may be a lifetime or an MKI, and the character after it decides. In "1:4"
    // the colon makes it the MKI 1 of length 4, and the lifetime is untouched. In "2^20|1:4" it
    // belongs to the lifetime 1048576, and the MKI is read after the bar.
    std::uint32_t number = readNumber(in);
    in.skipToAny("^|:; ");
    if (!in.at(':')) {
        param.lifetime = in.skipIf('^') ? power(number, readNumber(in)) : number;
        in.skipToAny("|; ");
        if (!in.skipIf('|')) return;
        number = readNumber(in);
        in.skipToAny(":; ");
    }
    if (!in.skipIf(':')) return;
    param.mki = number;
    param.mkiLength = readNumber(in);
}

SdpCryptoKeyParam readKeyParam(ParseBuffer& in) {
    SdpCryptoKeyParam param;
    param.method = fromWord<CryptoKeyMethod>(in.skipTo(':'));
    in.skipOne();
    // The parts after a bar are known for inline keys; with another method everything up to the
    // blank is kept as the key.
    if (param.method != CryptoKeyMethod::Inline) {
        param.key = in.skipTo(' ');
        return param;
    }
    param.key = in.skipToAny("|; ");
    if (in.skipIf('|')) readLifetimeAndMki(in, param);
    // Leaves the buffer at the semicolon or blank, by which readCrypto tells whether another key
    // follows.
    in.skipToAny("; ");
    return param;
}

void readSessionParam(ParseBuffer& in, SdpCrypto& crypto) {
    // Remembered so that an unknown parameter can be kept whole, its name and value together.
    const char* const begin = in.position();
    const std::string_view name = in.skipToAny(" =");
    if (name == "KDR") {
        in.skipOne();
        crypto.keyDerivationRate = readNumber(in);
    } else if (name == "UNENCRYPTED_SRTP") {
        crypto.encryptedSrtp = false;
    } else if (name == "UNENCRYPTED_SRTCP") {
        crypto.encryptedSrtcp = false;
    } else if (name == "UNAUTHENTICATED_SRTP") {
        crypto.authenticatedSrtp = false;
    } else if (name == "FEC_ORDER") {
        in.skipOne();
        crypto.fecOrder = fromWord<FecOrder>(in.skipTo(' '));
    } else if (name == "FEC_KEY") {
        in.skipOne();
        crypto.fecKey = readKeyParam(in);
    } else if (name == "WSH") {
        in.skipOne();
        crypto.windowSize = readNumber(in);
    } else {
        in.skipTo(' ');
        crypto.sessionParams.emplace_back(in.data(begin));
    }
}

/// Type, status type and direction; between the first two of a=des stands a strength.
SdpDesiredPrecondition readPrecondition(ParseBuffer& in, bool hasStrength) {
    SdpDesiredPrecondition precondition;
    precondition.type = fromWord<PreconditionType>(readWord(in));
    if (hasStrength) precondition.strength = fromWord<PreconditionStrength>(readWord(in));
    precondition.statusType = fromWord<PreconditionStatusType>(readWord(in));
    precondition.direction = fromWord<PreconditionDirection>(readWord(in));
    return precondition;
}

// Strength and direction are not asked for: a precondition with an unknown one of these still
// counts.
bool isKnown(const SdpPrecondition& precondition) {
    return precondition.type != PreconditionType::None &&
           precondition.statusType != PreconditionStatusType::None;
}

}  // namespace

std::optional<SdpCrypto> readCrypto(std::string_view value) {
    ParseBuffer in(value);
    SdpCrypto crypto;
    crypto.tag = readNumberWord(in);
    crypto.suite = fromWord<CryptoSuite>(readWord(in));
    // Decided before the keys are read, so what follows an unknown suite is not parsed and cannot
    // throw.
    if (crypto.suite == CryptoSuite::None) return std::nullopt;
    in.skipWhile(" ");
    do {
        // At least one key is read; further ones follow a semicolon directly, and the first blank
        // ends the list.
        crypto.keyParams.push_back(readKeyParam(in));
    } while (in.skipIf(';'));
    for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) readSessionParam(in, crypto);
    return crypto;
}

std::optional<SdpCandidate> readCandidate(std::string_view value) {
    ParseBuffer in(value);
    SdpCandidate candidate;
    candidate.foundation = in.skipTo(' ');
    candidate.component = readNumberWord(in);
    candidate.transport = fromWord<CandidateTransport>(readWord(in));
    if (candidate.transport == CandidateTransport::None) return std::nullopt;
    in.skipWhile(" ");
    // Kept in 64 bits, so a priority beyond 32 bits is not refused here, unlike a component or
    // port.
    candidate.priority = in.readUInt64();
    in.skipTo(' ');
    candidate.address = readWord(in);
    candidate.port = readNumberWord(in);
    in.skipWhile(" ");
    // A candidate that ends after its port, without any further pair, is refused.
    if (in.eof()) return std::nullopt;
    while (!in.eof()) {
        const std::string_view name = readWord(in);
        in.skipWhile(" ");
        // A last name without a value is dropped, and what was read before it still counts.
        if (in.eof()) break;
        if (name == "typ") {
            candidate.type = fromWord<CandidateType>(readWord(in));
        } else if (name == "raddr") {
            candidate.relatedAddress = readWord(in);
        } else if (name == "rport") {
            candidate.relatedPort = readNumberWord(in);
        } else {
            // Unknown pairs are kept in their order: "generation 0" becomes the name "generation"
            // with the value "0".
            candidate.additionalAttributes.emplace_back(name, readWord(in));
        }
    }
    return candidate;
}

std::vector<SdpRemoteCandidate> readRemoteCandidates(std::string_view value) {
    ParseBuffer in(value);
    std::vector<SdpRemoteCandidate> candidates;
    // Three words make one candidate, so six give two; an empty value gives an empty list.
    for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
        SdpRemoteCandidate candidate;
        candidate.component = readNumberWord(in);
        candidate.address = readWord(in);
        candidate.port = readNumberWord(in);
        candidates.push_back(std::move(candidate));
    }
    return candidates;
}

SdpConnection readRtcp(std::string_view value, const SdpConnection& rtp) {
    ParseBuffer in(value);
    // Starts as a copy, so a value with nothing but a port keeps the address of RTP.
    SdpConnection rtcp = rtp;
    rtcp.port = readNumber(in);
    in.skipWhile(" ");
    if (in.eof()) return rtcp;
    for (const char c : {'I', 'N', ' '}) in.skipOne(c);
    rtcp.addressType = fromWord<AddressType>(in.skipTo(' '));
    in.skipOne(' ');
    rtcp.address = in.skipToAny(" /");
    // A TTL is read for IPv4 alone. Otherwise it becomes 0, so that the one copied from RTP does
    // not remain.
    const bool hasTtl = rtcp.addressType == AddressType::Ip4 && in.skipIf('/');
    rtcp.multicastTtl = hasTtl ? readNumber(in) : 0;
    return rtcp;
}

SdpSsrcAttribute readSsrc(std::string_view value) {
    ParseBuffer in(value);
    SdpSsrcAttribute ssrc;
    ssrc.ssrc = resip::Data(in.skipTo(' ')).toUInt32();
    in.skipOne(' ');
    ssrc.attribute = in.rest();
    return ssrc;
}

SdpRtcpFeedback readRtcpFeedback(std::string_view value) {
    ParseBuffer in(value);
    SdpRtcpFeedback feedback;
    const std::string_view payloadType = in.skipTo(' ');
    // For "*" the payload type keeps its default. "96 nack pli" gives 96 and the feedback "nack
    // pli" in one piece.
    if (payloadType != "*") feedback.payloadType = resip::Data(payloadType).toInt();
    in.skipWhile(" ");
    feedback.feedback = in.rest();
    return feedback;
}

SdpHeaderExtension readHeaderExtension(std::string_view value) {
    ParseBuffer in(value);  // "3 urn:...", "3/sendonly urn:... more"
    SdpHeaderExtension extension;
    // The word goes to toInt with any direction after its slash; the direction itself is not
    // stored, nor is what follows the URI.
    extension.id = resip::Data(in.skipTo(' ')).toInt();
    in.skipWhile(" ");
    extension.uri = in.skipTo(' ');
    return extension;
}

std::optional<SdpPrecondition> readPrecondition(std::string_view value) {
    ParseBuffer in(value);
    // The shared helper returns the type with a strength; of that, the plain precondition is kept
    // here.
    const SdpPrecondition precondition = readPrecondition(in, false);
    return isKnown(precondition) ? std::optional(precondition) : std::nullopt;
}

std::optional<SdpDesiredPrecondition> readDesiredPrecondition(std::string_view value) {
    ParseBuffer in(value);
    // "qos mandatory e2e sendrecv" is read as type, strength, status type and direction, in this
    // order.
    const SdpDesiredPrecondition precondition = readPrecondition(in, true);
    return isKnown(precondition) ? std::optional(precondition) : std::nullopt;
}

}  // namespace sdpcontainer
