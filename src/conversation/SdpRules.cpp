#include "SdpRules.h"

#include <algorithm>

#include "ConversationProfile.h"
#include "MediaLine.h"
#include "SdpDraft.h"
#include "UserAgentLog.h"
#include "media/sdp/SdpBodyConverter.h"
#include "media/transport/MediaStream.h"

namespace recon {

using flowmanager::MediaStream;
using resip::Data;
using resip::SdpMedium;
using sdpcontainer::SdpMediaLine;

namespace {

constexpr int kFirstDynamicType = 96;  // RFC 3551 6
constexpr int kDynamicTypes = 32;

bool isTelephoneEvent(const Data& codec) {
    return codec.equalsNoCase("telephone-event");
}

bool isSpeech(const resip::SdpCodec& codec) {
    return !isTelephoneEvent(codec.name);
}

/// What we say about a medium. On hold the peer may still hear music.
MediaDirection toldDirection(const MediumTerms& terms) {
    const bool isOn =
        terms.direction != MediaDirection::None && terms.direction != MediaDirection::Inactive;
    return isOn && terms.held ? MediaDirection::SendOnly : terms.direction;
}

// ---- Capabilities

resip::SdpCodec toLine(const sdpcontainer::SdpCodec& codec) {
    return {codec.mimeSubtype, static_cast<int>(codec.payloadType), static_cast<int>(codec.rate),
            codec.channels > 1 ? Data(codec.channels) : Data(), codec.formatParameters};
}

// ---- Offers

bool isSameCodec(const resip::SdpCodec& a, const resip::SdpCodec& b) {
    return a.name.equalsNoCase(b.name) && a.clockRate == b.clockRate &&
           (!a.name.equalsNoCase("H264") || a.formatParameters.equalsNoCase(b.formatParameters));
}

bool isTaken(const std::vector<resip::SdpCodec>& codecs, int payloadType) {
    return std::any_of(codecs.begin(), codecs.end(),
                       [&](const auto& codec) { return codec.payloadType == payloadType; });
}

/// The next one behind those in use; -1 when there is none.
int freePayloadType(const std::vector<resip::SdpCodec>& codecs) {
    int highest = kFirstDynamicType;
    for (const auto& codec : codecs) highest = std::max(highest, codec.payloadType);
    for (int i = 1; i <= kDynamicTypes; ++i) {
        const int type = kFirstDynamicType + (highest - kFirstDynamicType + i) % kDynamicTypes;
        if (!isTaken(codecs, type)) return type;
    }
    return -1;
}

/// What was agreed on stays first, and each payload type keeps its meaning: RFC 3264 8.3.2.
void addCodecs(SdpMedium& line, const std::vector<resip::SdpCodec>& more) {
    for (resip::SdpCodec codec : more) {
        const bool isThere = std::any_of(line.codecs.begin(), line.codecs.end(),
                                         [&](const auto& one) { return isSameCodec(one, codec); });
        if (isThere) continue;
        if (isTaken(line.codecs, codec.payloadType)) {
            codec.payloadType = freePayloadType(line.codecs);
        }
        if (codec.payloadType >= 0) line.codecs.push_back(std::move(codec));
    }
}

/// Protection that the peer may decline stands beside a plain protocol: RFC 5939. What is protected
/// already stays so.
void offerProtection(SdpDraft& draft, SdpMedium& line, const MediumTerms& wanted,
                     const Data& fingerprint) {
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
    const bool isAgreed = wasSecure && line.protocol.startsWith(protocol);
    const bool isOptional = !wanted.secureRequired && !isAgreed;
    if (!isAgreed) line.protocol = isOptional ? "RTP/AVP" : protocol;
    if (wanted.secureMode == SecureMediaMode::Sdes) {
        unsigned tag = 0;
        for (const auto& key : wanted.keys) line.addAttribute("crypto", toCrypto(++tag, key));
        if (isOptional) line.addAttribute("encryption", "optional");
    } else {
        draft.writeFingerprint(fingerprint, "actpass");
    }
    if (!isOptional) return;
    line.addAttribute("tcap", Data("1 ") + protocol);
    line.addAttribute("pcfg", "1 t=1");
}

void offer(SdpDraft& draft, SdpMedium line, const MediumTerms& wanted,
           const ConversationProfile& profile, const Data& fingerprint) {
    line.port = kPortToCome;
    offerProtection(draft, line, wanted, fingerprint);
    const MediaDirection direction = toldDirection(wanted);
    line.addAttribute(toString(direction));
    draft.add(std::move(line));
    const bool isHeld = wanted.held && direction == MediaDirection::SendOnly;
    if (isHeld && profile.rfc2543HoldMode) {
        draft.session().setConnection(resip::SdpConnection("0.0.0.0"));
    }
}

// ---- Answers

/// False when the line cannot be protected as it must be.
bool answerProtection(SdpDraft& draft, SdpMedium& line, const SdpMediaLine& offered,
                      const MediumTerms& wanted, const Data& fingerprint) {
    if (wanted.secureMode == SecureMediaMode::Sdes) {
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
        draft.writeFingerprint(fingerprint, peerBegins ? "passive" : "active");
        return true;
    }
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
        resip::SdpCodec codec = capability.codecs[static_cast<std::size_t>(place)];
        const bool isThere =
            std::any_of(line.codecs.begin(), line.codecs.end(), [&](const auto& one) {
                return isSameCodec(one, codec) &&
                       one.encodingParameters == codec.encodingParameters;
            });
        if (isThere) continue;
        codec.payloadType = static_cast<int>(theirs.payloadType);
        codecs.adjustOutgoingCodec(codec.name, codec.clockRate, theirs, codec);
        line.codecs.push_back(std::move(codec));
    }
}

MediaDirection answerDirection(MediaDirection ours, MediaDirection theirs) {
    using enum MediaDirection;
    const bool sends = ours != ReceiveOnly && theirs != SendOnly;
    const bool receives = ours != SendOnly && theirs != ReceiveOnly;
    if (ours == Inactive || theirs == Inactive || !(sends || receives)) return Inactive;
    return !receives ? SendOnly : !sends ? ReceiveOnly : SendReceive;
}

/// Nothing when the line is to be refused.
std::optional<SdpMedium> answer(SdpDraft& draft, const SdpMediaLine& offered,
                                const MediaTerms& wanted, CodecFactory& codecs) {
    const auto type = typeOf(offered.mediaTypeText);
    if (!type || !isUsable(offered) || draft.has(*type)) return std::nullopt;
    const SdpMedium* const capability = draft.capability(*type);
    const MediumTerms& terms = wanted[*type];
    if (!capability || terms.direction == MediaDirection::None) return std::nullopt;

    SdpMedium line = *capability;
    line.name = offered.mediaTypeText;
    line.protocol = offered.protocolText.toUpper();
    line.port = kPortToCome;
    line.codecs.clear();
    answerCodecs(line, offered, *capability, codecs);
    if (std::none_of(line.codecs.begin(), line.codecs.end(), isSpeech)) return std::nullopt;
    if (!answerProtection(draft, line, offered, terms, wanted.fingerprint)) return std::nullopt;
    line.addAttribute(toString(answerDirection(toldDirection(terms), directionOf(offered))));
    return line;
}

// ---- What an offer wants

struct OfferedMedium {
    MediaDirection direction = MediaDirection::None;
    SecureMediaMode secureMode = SecureMediaMode::None;
    bool isSecureOnly = true;
    std::vector<flowmanager::SrtpCryptoSuite> suites;

    bool mustBeSecure() const { return secureMode != SecureMediaMode::None && isSecureOnly; }
};

/// Whoever offers a medium once in clear and once protected leaves the choice to us.
OfferedMedium readMedium(const sdpcontainer::Sdp& offer, MediaType type) {
    OfferedMedium medium;
    for (const SdpMediaLine& line : offer.mediaLines) {
        if (typeOf(line.mediaTypeText) != type || !isUsable(line)) continue;
        medium.direction = directionOf(line);
        medium.isSecureOnly = medium.isSecureOnly && isSecure(line.protocolText);
        if (medium.secureMode == SecureMediaMode::None) medium.secureMode = protectionOf(line);
        if (medium.suites.empty()) medium.suites = suitesOf(line);
    }
    return medium;
}

CallMediaSettings toSettings(const OfferedMedium& audio, const OfferedMedium& video) {
    CallMediaSettings settings;
    settings.audioDirection = audio.direction;
    settings.secureAudioMode = audio.secureMode;
    settings.secureAudioRequired = audio.mustBeSecure();
    settings.secureAudioDefaultCryptoSuites = audio.suites;
    settings.videoDirection = video.direction;
    settings.secureVideoMode = video.secureMode;
    settings.secureVideoRequired = video.mustBeSecure();
    settings.secureVideoDefaultCryptoSuites = video.suites;
    return settings;
}

/// Who would take whatever is offered, with any key.
MediaTerms anything(SecureMediaMode audio, SecureMediaMode video) {
    MediumTerms terms;
    terms.direction = MediaDirection::SendReceive;
    for (int i = 0; i < flowmanager::InvalidCryptoSuite; ++i) {
        const auto suite = static_cast<flowmanager::SrtpCryptoSuite>(i);
        const auto length = MediaStream::getSrtpCryptoPolicy(suite).cipherKeyLength;
        terms.keys.push_back({suite, std::string(length, '0')});
    }
    MediaTerms all{terms, terms, "any"};
    all.audio.secureMode = audio;
    all.video.secureMode = video;
    return all;
}

}  // namespace

// ---- The rules

resip::SdpContents makeCapabilities(const ConversationProfile& profile, CodecFactory& factory) {
    const Data& own = profile.localInterfaceOverride;
    const Data& named = profile.sessionAddress.empty() ? own : profile.sessionAddress;
    const Data address = named.empty() ? Data("127.0.0.1") : named;

    resip::SdpContents description;
    auto& session = description.session();
    session.origin = resip::SdpOrigin("-", 0, 0, address);
    session.name = profile.sessionName;
    session.setConnection(resip::SdpConnection(address));

    SdpCodecs codecs;
    factory.getSdpCodecs(profile.audioCapabilitiesEnabled, profile.videoCapabilitiesEnabled, false,
                         codecs);
    for (const MediaType type : kMediaTypes) {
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
        if (line.codecs.empty()) continue;
        if (type == MediaType::Audio) {
            line.alwaysWriteRtpmap = profile.includeAttribsForStaticPLs;
        } else if (profile.videoNackEnabled) {
            line.addAttribute("rtcp-fb", "* nack");
            line.addAttribute("rtcp-fb", "* nack pli");
        }
        session.addMedium(std::move(line));
    }
    return description;
}

resip::SdpContents makeOffer(const MediaTerms& wanted, const ConversationProfile& profile,
                             CodecFactory& codecs, const resip::SdpContents* before) {
    SdpDraft draft(profile, codecs, before);
    const auto lineFor = [&](MediaType type) -> std::optional<SdpMedium> {
        const SdpMedium* const capability = draft.capability(type);
        if (!capability || draft.has(type)) return std::nullopt;
        SdpMedium line = *capability;
        if (!profile.offerTelephoneEvent) {
            std::erase_if(line.codecs, [](const auto& codec) { return !isSpeech(codec); });
        }
        return line;
    };

    const auto lines = before ? before->session().media() : std::span<const SdpMedium>();
    const auto meanings =
        before ? SdpBodyConverter::convert(*before).mediaLines : std::vector<SdpMediaLine>();
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const auto type = typeOf(lines[i].name);
        auto line = type ? lineFor(*type) : std::nullopt;
        const bool isWanted = line && wanted[*type].direction != MediaDirection::None;
        // Another protection that must be there gets a line of its own.
        if (!isWanted || (wanted[*type].secureRequired &&
                          protectionOf(meanings[i]) != wanted[*type].secureMode)) {
            draft.refuse(lines[i]);
            continue;
        }
        line->protocol = lines[i].protocol;
        SdpDraft::keep(lines[i], *line);
        if (lines[i].port != 0) {  // else the codecs are the peer's
            const auto ours = std::exchange(line->codecs, lines[i].codecs);
            addCodecs(*line, ours);
        }
        offer(draft, std::move(*line), wanted[*type], profile, wanted.fingerprint);
    }
    for (const MediaType type : kMediaTypes) {
        const MediaDirection direction = wanted[type].direction;
        if (direction == MediaDirection::None || direction == MediaDirection::Inactive) continue;
        if (auto line = lineFor(type)) {
            offer(draft, std::move(*line), wanted[type], profile, wanted.fingerprint);
        }
    }
    return draft.finish();
}

std::optional<resip::SdpContents> makeAnswer(const resip::SdpContents& offer,
                                             const MediaTerms& wanted,
                                             const ConversationProfile& profile,
                                             CodecFactory& codecs,
                                             const resip::SdpContents* before) {
    sdpcontainer::Sdp offered;
    try {
        offered = SdpBodyConverter::convert(offer);
    } catch (const resip::ParseException& e) {
        LOG_AT(Warning, kUserAgentLog, "an offer that nobody can answer: " << e);
        return std::nullopt;
    }
    SdpDraft draft(profile, codecs, before);
    const auto& times = offer.session().times;
    if (!times.empty()) draft.session().times = {times.front()};
    bool isAnswered = offered.mediaLines.empty();
    for (std::size_t i = 0; i < offered.mediaLines.size(); ++i) {
        const SdpMedium& theirs = offer.session().media()[i];
        if (auto line = answer(draft, offered.mediaLines[i], wanted, codecs)) {
            SdpDraft::keep(theirs, *line);
            draft.add(std::move(*line));
            isAnswered = true;
        } else {
            draft.refuse(theirs);
        }
    }
    if (!isAnswered) return std::nullopt;
    return draft.finish();
}

void keepVersion(resip::SdpContents& description, const resip::SdpContents& before) {
    const auto latest = description.session().origin.version;
    const auto version = before.session().origin.version;
    if (latest != version + 1) return;  // others went out in between
    description.session().origin.version = version;
    if (description.bodyData() != before.bodyData()) {
        description.session().origin.version = latest;
    }
}

OfferedMedia readOffer(const resip::SdpContents& offer, const ConversationProfile& profile,
                       CodecFactory& codecs) {
    OfferedMedia offered;
    sdpcontainer::Sdp description;
    try {
        description = SdpBodyConverter::convert(offer);
    } catch (const resip::ParseException& e) {
        LOG_AT(Warning, kUserAgentLog, "a malformed offer: " << e);
        offered.codecMismatch = offered.audioMismatch = offered.videoMismatch = true;
        return offered;
    }
    const auto& lines = description.mediaLines;
    const OfferedMedium audio = readMedium(description, MediaType::Audio);
    const OfferedMedium video = readMedium(description, MediaType::Video);
    offered.settings = toSettings(audio, video);
    if (lines.empty()) return offered;
    offered.isUnknown = std::all_of(lines.begin(), lines.end(), [](const auto& line) {
        return line.mediaType == sdpcontainer::MediaType::Unknown;
    });
    const auto answer =
        makeAnswer(offer, anything(audio.secureMode, video.secureMode), profile, codecs, nullptr);
    const auto isAnswered = [&](MediaType type) {
        const auto media = answer ? answer->session().media() : std::span<const SdpMedium>();
        return std::any_of(media.begin(), media.end(), [&](const auto& line) {
            return line.port != 0 && typeOf(line.name) == type;
        });
    };
    offered.codecMismatch = !answer;
    offered.audioMismatch = !isAnswered(MediaType::Audio);
    offered.videoMismatch = !isAnswered(MediaType::Video);
    return offered;
}

}  // namespace recon
