/*
 * Makes the media lines of our offers and answers out of what we can do, what is wanted, and what
 * the other description says. describeMedium turns the catalogue into a capability, from which
 * offerMedium and answerMedium start; answerMedium gives nothing when the line has to be refused,
 * and refuseMedium makes a line with port 0. No state is kept between calls: payload types, names
 * and protocols last because the earlier line is passed in. stayDtlsServer and completeRefusals
 * work on lines that are already written, the latter once all of them stand.
 */
#include "MediumRules.h"

#include <algorithm>

#include "MediaLine.h"
#include "media/codecs/FormatParameters.h"
#include "media/codecs/RtxCodecImpl.h"
#include "media/sdp/SdpBodyConverter.h"

namespace recon {

using resip::Data;
using resip::SdpMedium;
using sdpcontainer::SdpMediaLine;

namespace {

constexpr int kFirstDynamicType = 96;  // RFC 3551 6
constexpr int kDynamicTypes = 32;
constexpr int kOurExtension = 3;  // for the numbers of packets, in our offers

bool isTelephoneEvent(const Data& codec) {
    return codec.equalsNoCase("telephone-event");
}

resip::SdpCodec toLine(const sdpcontainer::SdpCodec& codec) {
    return {codec.mimeSubtype, static_cast<int>(codec.payloadType), static_cast<int>(codec.rate),
            codec.channels > 1 ? Data(codec.channels) : Data(), codec.formatParameters};
}

/// The name of a line, and whether RTCP goes the way of RTP: what stays as long as the line does.
void keepIdentity(const SdpMedium& before, SdpMedium& line) {
    for (const char* name : {"mid", "rtcp-mux"}) {
        if (before.existsOwn(name)) line.addAttribute(name, before.getFirstValue(name));
    }
}

/// Browsers measure the line by when their packets came, and want to be told.
void tellArrivals(SdpMedium& line, int extension) {
    // The rtcp-fb lines come with the capability that the line was copied from; extension 0 means
    // that there is no number to use.
    const bool hasFeedback = line.existsOwn("rtcp-fb");
    if (!hasFeedback || extension == 0) return;
    line.addAttribute("rtcp-fb", "* transport-cc");
    line.addAttribute("extmap", Data(extension) + " " + kTransportNumbers);
}

void writeFingerprint(SdpMedium& line, const Data& fingerprint, const char* setup) {
    line.addAttribute("setup", setup);
    // The hash is named here, so the fingerprint passed in has to be one of SHA-256.
    line.addAttribute("fingerprint", Data("SHA-256 ") + fingerprint);
}

/// H.264 in another packetisation mode is another codec (RFC 6184 8.1). Its level may differ.
bool isSameCodec(const resip::SdpCodec& a, const resip::SdpCodec& b) {
    // A missing packetization-mode counts as 0, so H264 without parameters equals mode 0 and
    // differs from mode 1. Payload types and channels are not compared.
    const auto mode = [](const resip::SdpCodec& codec) {
        return webrtc_recon::formatParameter(codec.formatParameters, "packetization-mode")
            .value_or("0");
    };
    return a.name.equalsNoCase(b.name) && a.clockRate == b.clockRate &&
           (!a.name.equalsNoCase("H264") || mode(a) == mode(b));
}

// ---- RTX: each line of it belongs to another line, by the payload type

using webrtc_recon::RtxCodecImpl;

bool isRepair(const resip::SdpCodec& codec) {
    return codec.name.equalsNoCase(Data(RtxCodecImpl::kName));
}

const resip::SdpCodec* findType(const std::vector<resip::SdpCodec>& codecs, int payloadType) {
    const auto found = std::find_if(codecs.begin(), codecs.end(), [&](const auto& codec) {
        return codec.payloadType == payloadType;
    });
    return found == codecs.end() ? nullptr : &*found;
}

const resip::SdpCodec* findRepaired(const std::vector<resip::SdpCodec>& codecs,
                                    const resip::SdpCodec& repair) {
    const auto type = RtxCodecImpl::repairedType(repair.formatParameters);
    return type ? findType(codecs, *type) : nullptr;
}

/// Whether one of these repairs a codec like this one.
bool isRepaired(const std::vector<resip::SdpCodec>& codecs, const resip::SdpCodec& codec) {
    // Each repair is resolved by the payload types of its own list, and only then compared by
    // codec; the two sides may thus number the same codec differently.
    return std::any_of(codecs.begin(), codecs.end(), [&](const auto& one) {
        const auto* const repaired = isRepair(one) ? findRepaired(codecs, one) : nullptr;
        return repaired && isSameCodec(*repaired, codec);
    });
}

// ---- Offers

bool isTaken(const std::vector<resip::SdpCodec>& codecs, int payloadType) {
    return std::any_of(codecs.begin(), codecs.end(),
                       [&](const auto& codec) { return codec.payloadType == payloadType; });
}

/// The next one behind those in use; -1 when there is none.
int freePayloadType(const std::vector<resip::SdpCodec>& codecs) {
    int highest = kFirstDynamicType;
    for (const auto& codec : codecs) highest = std::max(highest, codec.payloadType);
    // Goes round once: with 100 as the highest, 101 comes first; with 127, 96. If only static
    // types are in use, 97 is tried first and 96 last.
    for (int i = 1; i <= kDynamicTypes; ++i) {
        const int type = kFirstDynamicType + (highest - kFirstDynamicType + i) % kDynamicTypes;
        if (!isTaken(codecs, type)) return type;
    }
    return -1;
}

/// What was agreed on stays first, and each payload type keeps its meaning: RFC 3264 8.3.2.
void addCodecs(SdpMedium& line, const std::vector<resip::SdpCodec>& more) {
    // Codecs go first and repairs in a second pass, because a repair has to name the payload type
    // that its codec has ended up with.
    for (resip::SdpCodec codec : more) {
        if (isRepair(codec)) continue;
        const bool isThere = std::any_of(line.codecs.begin(), line.codecs.end(),
                                         [&](const auto& one) { return isSameCodec(one, codec); });
        if (isThere) continue;
        if (isTaken(line.codecs, codec.payloadType)) {
            // The number has another meaning in this line. When all are taken, -1 comes back and
            // the codec is left out.
            codec.payloadType = freePayloadType(line.codecs);
        }
        if (codec.payloadType >= 0) line.codecs.push_back(std::move(codec));
    }
    for (resip::SdpCodec repair : more) {
        const auto* const repaired = isRepair(repair) ? findRepaired(more, repair) : nullptr;
        if (!repaired || isRepaired(line.codecs, *repaired)) continue;
        const auto now = std::find_if(line.codecs.begin(), line.codecs.end(),
                                      [&](const auto& one) { return isSameCodec(one, *repaired); });
        if (now == line.codecs.end()) continue;
        // With VP8 as 97 in our list but agreed as 100, the repair that named 97 now names 100.
        repair.formatParameters = RtxCodecImpl::formatParametersFor(now->payloadType);
        if (isTaken(line.codecs, repair.payloadType)) {
            repair.payloadType = freePayloadType(line.codecs);
        }
        if (repair.payloadType >= 0) line.codecs.push_back(std::move(repair));
    }
}

/// Protection that the peer may decline stands beside a plain protocol: RFC 5939. What is protected
/// already stays so.
void offerProtection(SdpMedium& line, const MediumTerms& wanted, const Data& fingerprint) {
    const char* protocol = nullptr;
    if (wanted.secureMode == SecureMediaMode::Sdes && !wanted.keys.empty()) {
        protocol = "RTP/SAVP";
    } else if (wanted.secureMode == SecureMediaMode::Dtls && !fingerprint.empty()) {
        protocol = "UDP/TLS/RTP/SAVP";
    }
    const bool wasSecure = isSecure(line.protocol);
    if (!protocol) {
        if (wasSecure) line.protocol = "RTP/AVP";
        return;
    }
    // The beginning is enough, so an agreed RTP/SAVPF stays as it is. A change from Sdes to Dtls
    // or back is not agreed yet.
    const bool isAgreed = wasSecure && line.protocol.startsWith(protocol);
    const bool isOptional = !wanted.secureRequired && !isAgreed;
    if (!isAgreed) line.protocol = isOptional ? "RTP/AVP" : protocol;
    if (wanted.secureMode == SecureMediaMode::Sdes) {
        unsigned tag = 0;
        for (const auto& key : wanted.keys) line.addAttribute("crypto", toCrypto(++tag, key));
        if (isOptional) line.addAttribute("encryption", "optional");
    } else {
        writeFingerprint(line, fingerprint, "actpass");
    }
    if (!isOptional) return;
    // Transport capability 1 is the protected protocol, and the potential configuration 1 picks it
    // by t=1.
    line.addAttribute("tcap", Data("1 ") + protocol);
    line.addAttribute("pcfg", "1 t=1");
}

// ---- Answers

/// False when the line cannot be protected as it must be.
bool answerProtection(SdpMedium& line, const SdpMediaLine& offered, const MediumTerms& wanted,
                      const Data& fingerprint) {
    if (wanted.secureMode == SecureMediaMode::Sdes) {
        // The peer's order decides: the first of its keys whose suite we have a key for. If its
        // tag 1 cannot be used and tag 2 can, the answer has tag 2 with our key.
        for (const auto& crypto : offered.cryptos) {
            const auto theirs = keyOf(crypto);
            const auto ours =
                std::find_if(wanted.keys.begin(), wanted.keys.end(),
                             [&](const auto& key) { return theirs && key.suite == theirs->suite; });
            if (ours == wanted.keys.end()) continue;
            line.addAttribute("crypto", toCrypto(crypto.tag, *ours));
            return true;
        }
    }
    const bool canShakeHands = !fingerprint.empty() && !fingerprintOf(offered).empty();
    if (wanted.secureMode == SecureMediaMode::Dtls && canShakeHands) {
        const bool peerBegins = offered.tcpSetup == sdpcontainer::TcpSetup::Active;
        // Both actpass and passive make us active; for actpass, stayDtlsServer can turn this round
        // afterwards.
        writeFingerprint(line, fingerprint, peerBegins ? "passive" : "active");
        return true;
    }
    // Without a common key or fingerprint the line may go in clear only if neither our terms nor
    // the peer's protocol insist on protection.
    return !wanted.secureRequired && !isSecure(offered.protocolText);
}

/// The peer's order and payload types, and of each codec one.
void answerCodecs(SdpMedium& line, const SdpMediaLine& offered, const SdpMedium& capability,
                  CodecFactory& codecs) {
    SdpCodecs known;
    const SdpCodecs ours = toSdpCodecList(capability.codecs, capability.name);
    for (const auto& theirs : offered.codecs) {
        int place = -1;
        if (!codecs.findMatchingCodec(known, ours, theirs, place)) continue;
        // The place was found in the converted list, so toSdpCodecList has to keep the order and
        // number of the codecs.
        resip::SdpCodec codec = capability.codecs[static_cast<std::size_t>(place)];
        const bool isThere =
            std::any_of(line.codecs.begin(), line.codecs.end(), [&](const auto& one) {
                // Channels count here on top, so the mono and the stereo form of a codec can both
                // be answered.
                return isSameCodec(one, codec) &&
                       one.encodingParameters == codec.encodingParameters;
            });
        if (isThere) continue;
        codec.payloadType = static_cast<int>(theirs.payloadType);
        codecs.adjustOutgoingCodec(codec.name, codec.clockRate, theirs, codec);
        line.codecs.push_back(std::move(codec));
    }
    // Only after the codecs, as a repair is looked up by the peer's payload types. If the peer
    // lists the same codec as 96 and 98, 98 is dropped above, and a repair for 98 finds nothing.
    for (const auto& theirs : offered.codecs) {
        const resip::SdpCodec repair = toLine(theirs);
        const auto* const repaired = isRepair(repair) ? findRepaired(line.codecs, repair) : nullptr;
        if (repaired && isRepaired(capability.codecs, *repaired)) line.codecs.push_back(repair);
    }
}

MediaDirection answerDirection(MediaDirection ours, MediaDirection theirs) {
    using enum MediaDirection;
    // Each side speaks for itself: SendReceive here against SendOnly there gives ReceiveOnly, and
    // ReceiveOnly on both sides gives Inactive.
    const bool sends = ours != ReceiveOnly && theirs != SendOnly;
    const bool receives = ours != SendOnly && theirs != ReceiveOnly;
    if (ours == Inactive || theirs == Inactive || !(sends || receives)) return Inactive;
    return !receives ? SendOnly : !sends ? ReceiveOnly : SendReceive;
}

}  // namespace

// Video codecs pass as well: telephone-event alone does not count, and answerMedium refuses a line
// that has nothing else.
bool isSpeech(const resip::SdpCodec& codec) {
    return !isTelephoneEvent(codec.name);
}

MediaDirection toldDirection(const MediumTerms& terms) {
    const bool isOn =
        terms.direction != MediaDirection::None && terms.direction != MediaDirection::Inactive;
    // A medium that is off stays off when held; one that only receives is told as SendOnly.
    return isOn && terms.held ? MediaDirection::SendOnly : terms.direction;
}

SdpMedium describeMedium(MediaType type, const SdpCodecs& codecs) {
    SdpMedium line(toString(type), 0, "RTP/AVP");
    std::optional<resip::SdpCodec> events;
    for (const auto& codec : codecs) {
        if (typeOf(codec.mimeType) != type) continue;
        if (isTelephoneEvent(codec.mimeSubtype)) {
            events = toLine(codec);
        } else {
            line.codecs.push_back(toLine(codec));
        }
    }
    if (events) {  // the last: no speech comes in it
        if (events->formatParameters.empty()) events->formatParameters = "0-15";
        line.codecs.push_back(std::move(*events));
    }
    return line;
}

SdpMedium offerMedium(const SdpMedium& capability, const SdpMedium* before,
                      const MediumTerms& wanted, const Data& fingerprint) {
    SdpMedium line = capability;
    if (before) {
        // Set before offerProtection, which reads from it whether protection has been agreed.
        line.protocol = before->protocol;
        keepIdentity(*before, line);
        if (before->port != 0) {  // else the codecs are the peer's
            line.codecs = before->codecs;
            addCodecs(line, capability.codecs);
        }
    }
    line.port = kPortToCome;
    offerProtection(line, wanted, fingerprint);
    if (line.existsOwn("fingerprint")) {
        // A number of an extension keeps its meaning (RFC 8285 6).
        const bool isNew = !before || before->port == 0;
        // A new line gets 3; one in use repeats the number at the head of its earlier extmap.
        tellArrivals(line, isNew ? kOurExtension : before->getFirstValue("extmap").toInt());
    }
    line.addAttribute(toString(toldDirection(wanted)));
    return line;
}

void limitCodecs(SdpMedium& line, const SdpMedium& capability, bool inOurOrder) {
    const auto& ours = capability.codecs;
    const auto place = [&](const resip::SdpCodec& codec) {
        return std::find_if(ours.begin(), ours.end(),
                            [&](const auto& one) { return isSameCodec(one, codec); });
    };
    std::erase_if(line.codecs, [&](const auto& codec) { return place(codec) == ours.end(); });
    // A copy, since the erasing moves codecs about while the payload types are still being looked
    // up.
    const auto left = line.codecs;
    std::erase_if(line.codecs,
                  [&](const auto& codec) { return isRepair(codec) && !findRepaired(left, codec); });
    if (!inOurOrder) return;
    // Repairs of one clock rate share one place, that of the first in our list; the stable sort
    // keeps them in the order they had.
    std::stable_sort(line.codecs.begin(), line.codecs.end(),
                     [&](const auto& a, const auto& b) { return place(a) < place(b); });
}

// `meaning` has to be the parsed form of `offered`: name, protocol and identity are taken from the
// one, codecs, keys and direction from the other.
std::optional<SdpMedium> answerMedium(const SdpMedium& offered, const SdpMediaLine& meaning,
                                      const SdpMedium& capability, const MediumTerms& wanted,
                                      const Data& fingerprint, CodecFactory& codecs) {
    if (!isUsable(meaning) || wanted.direction == MediaDirection::None) return std::nullopt;
    SdpMedium line = capability;
    line.name = offered.name;
    line.protocol = offered.protocol.toUpper();
    line.port = kPortToCome;
    keepIdentity(offered, line);
    tellArrivals(line, transportNumbersOf(meaning));
    line.codecs.clear();
    answerCodecs(line, meaning, capability, codecs);
    if (std::none_of(line.codecs.begin(), line.codecs.end(), isSpeech)) return std::nullopt;
    if (!answerProtection(line, meaning, wanted, fingerprint)) return std::nullopt;
    line.addAttribute(toString(answerDirection(toldDirection(wanted), directionOf(meaning))));
    return line;
}

// Changes active to passive where the peer left the choice open; if its setup is active or
// passive, the role in the answer already follows from it.
void stayDtlsServer(const SdpMedium& offered, SdpMedium& answer) {
    if (!answer.existsOwn("setup") || offered.getFirstValue("setup") != "actpass") return;
    answer.clearAttribute("setup");
    answer.addAttribute("setup", "passive");
}

SdpMedium refuseMedium(const SdpMedium& line) {
    SdpMedium refused(line.name, 0, line.protocol);
    // The formats stay because the grammar of an m= line demands at least one, even with port 0.
    refused.codecs = line.codecs;
    refused.formats = line.formats;
    if (line.existsOwn("mid")) refused.addAttribute("mid", line.getFirstValue("mid"));
    return refused;
}

void completeRefusals(resip::SdpSession& description) {
    const auto lines = description.media();
    const auto isUsed = [](const SdpMedium& line) { return line.port != 0; };
    const auto first = std::find_if(lines.begin(), lines.end(), isUsed);
    // Refused lines are filled up only where the first accepted line uses DTLS; without an
    // accepted one there is nothing to copy.
    if (first == lines.end() || !first->exists("fingerprint")) return;
    for (SdpMedium& line : lines) {
        if (isUsed(line)) continue;
        for (const char* key : {"fingerprint", "setup", "ice-ufrag", "ice-pwd", "rtcp-mux"}) {
            // Cleared first, so that nothing stands twice and a key that the accepted line lacks
            // does not stay behind.
            line.clearAttribute(key);
            if (first->exists(key)) line.addAttribute(key, first->getFirstValue(key));
        }
        line.clearAttribute("inactive");
        line.addAttribute("inactive");
    }
}

}  // namespace recon
