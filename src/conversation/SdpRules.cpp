/*
 * Writes our offers and answers, and derives from the descriptions of both sides what the streams
 * have to do. makeOffer and makeAnswer fill an SdpDraft, which itself starts from
 * makeCapabilities. They first add one line for each line of the earlier description or of the
 * offer, since both sides match lines by index. planStreams reads the finished descriptions.
 * readOffer runs makeAnswer on trial, with terms that take anything, and reports what came of it.
 */
#include "SdpRules.h"

#include <algorithm>

#include "ConversationProfile.h"
#include "SdpDraft.h"
#include "UserAgentLog.h"
#include "base/Clock.h"
#include "media/sdp/SdpBodyConverter.h"
#include "media/session/BundleGroup.h"
#include "media/session/MediaLine.h"
#include "media/session/MediumRules.h"
#include "media/transport/MediaStream.h"

namespace recon {

using flowmanager::MediaStream;
using resip::Data;
using resip::SdpMedium;
using sdpcontainer::SdpMediaLine;

namespace {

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
    // The direction comes from the last usable line, mode and suites from the first line that has
    // them. One line in clear and one with SDES keys give the mode Sdes and isSecureOnly false, so
    // mustBeSecure() is false.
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
    // Walks through the suites numbered below InvalidCryptoSuite and gives each a key of the
    // length that its cipher needs. readOffer drops the answer that is made with them.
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

// ---- Which lines belong together

using Lines = std::vector<SdpMediaLine>;

/// The line of a medium that is in use; null: there is none.
const SdpMediaLine* find(const Lines& lines, MediaType type) {
    const auto found = std::find_if(lines.begin(), lines.end(), [&](const auto& line) {
        return typeOf(line.mediaTypeText) == type && isUsable(line);
    });
    return found == lines.end() ? nullptr : &*found;
}

/// What the peer says to it. Lines that we do not use have their places on both sides.
const SdpMediaLine* findOther(const Lines& remote, const Lines& local, MediaType type) {
    for (std::size_t i = 0; i < remote.size(); ++i) {
        if (typeOf(remote[i].mediaTypeText) != type || !isUsable(remote[i])) continue;
        const bool isOurs =
            i >= local.size() || typeOf(local[i].mediaTypeText) != type || isUsable(local[i]);
        if (isOurs) return &remote[i];
    }
    return nullptr;
}

void logRefusal(const SdpMediaLine& offered, const MediumTerms* wanted) {
    LOG_AT(Info, kUserAgentLog, "rejecting medium " << offered.mediaTypeText);
    // The second message is only for an offer whose protection is not the required one; otherwise
    // the refusal had another cause. `wanted` is null when we lack the medium or an earlier line
    // already has it.
    if (!wanted || !wanted->secureRequired || protectionOf(offered) == wanted->secureMode) return;
    const bool needsKeys = wanted->secureMode == SecureMediaMode::Sdes;
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipant::answerMediaLine(): Secure media stream is required, but there is no "
           "supported "
               << (needsKeys ? "crypto" : "fingerprint")
               << " attributes in the offer - skipping this stream for media-type: "
               << offered.mediaTypeText);
}

}  // namespace

// ---- The rules

resip::SdpContents makeCapabilities(const ConversationProfile& profile, CodecFactory& factory) {
    const Data& shown = profile.shownAddress();
    const Data& named = shown.empty() ? profile.mediaAddress() : shown;
    const Data address = named.empty() ? Data("127.0.0.1") : named;

    resip::SdpContents description;
    auto& session = description.session();
    // Some peers keep no more than 31 bits of the first number.
    session.origin = resip::SdpOrigin("-", resip::Clock::wallMicros() & 0x6FFF'FFFF, 1, address);
    session.name = profile.sessionName;
    session.setConnection(resip::SdpConnection(address));

    SdpCodecs codecs;
    factory.getSdpCodecs(profile.audioCapabilitiesEnabled, profile.videoCapabilitiesEnabled, false,
                         codecs);
    for (const MediaType type : kMediaTypes) {
        SdpMedium line = describeMedium(type, codecs);
        // Without a codec there is no line; SdpDraft::capability() then gives null for this
        // medium, and offers and answers do without it.
        if (line.codecs.empty()) continue;
        if (type == MediaType::Audio) {
            line.alwaysWriteRtpmap = profile.includeAttribsForStaticPLs;
        } else if (profile.videoNackEnabled) {
            // The * stands for every payload type of the line (RFC 4585).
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
    const auto offer = [&](MediaType type, const SdpMedium* line) {
        const MediumTerms& terms = wanted[type];
        // Both callers below check that the capability exists before it is dereferenced here.
        // `line` is the earlier line that is carried on, null for a new one.
        SdpMedium next = offerMedium(*draft.capability(type), line, terms, wanted.fingerprint);
        if (!profile.offerTelephoneEvent) {
            std::erase_if(next.codecs, [](const auto& codec) { return !isSpeech(codec); });
        }
        // Browsers take no call without it.
        if (next.exists("fingerprint") && !next.exists("rtcp-mux")) next.addAttribute("rtcp-mux");
        draft.add(std::move(next));
        const bool isHeld = terms.held && toldDirection(terms) == MediaDirection::SendOnly;
        if (isHeld && profile.rfc2543HoldMode) {
            // RFC 2543 told a hold by the null address, not by a direction. It is written at the
            // session level here.
            draft.session().setConnection(resip::SdpConnection("0.0.0.0"));
        }
    };

    const auto lines = before ? before->session().media() : std::span<const SdpMedium>();
    const auto meanings =
        before ? SdpBodyConverter::convert(*before).mediaLines : std::vector<SdpMediaLine>();
    // Each old line keeps its index, if need be with port 0, as RFC 3264 8 demands. meanings[i]
    // has to be the converted form of lines[i].
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const auto type = typeOf(lines[i].name);
        const bool isWanted = type && draft.capability(*type) && !draft.has(*type) &&
                              wanted[*type].direction != MediaDirection::None;
        // Another protection that must be there gets a line of its own.
        if (isWanted && (!wanted[*type].secureRequired ||
                         protectionOf(meanings[i]) == wanted[*type].secureMode)) {
            offer(*type, &lines[i]);
        } else {
            draft.add(refuseMedium(lines[i]));
        }
    }
    for (const MediaType type : kMediaTypes) {
        const MediaDirection direction = wanted[type].direction;
        // Inactive lets an existing line go on, above, but opens no new one.
        if (direction == MediaDirection::None || direction == MediaDirection::Inactive) continue;
        if (draft.capability(type) && !draft.has(type)) offer(type, nullptr);
    }
    BundleGroup(before).keep(draft.session());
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
        LOG_AT(Warning, kUserAgentLog, "buildSdpAnswer: exception parsing SDP offer: " << e);
        return std::nullopt;
    }
    SdpDraft draft(profile, codecs, before);
    const auto& times = offer.session().times;
    // RFC 3264 6 wants the offer's time line in the answer.
    if (!times.empty()) draft.session().times = {times.front()};
    const BundleGroup group(before);
    // An offer without lines gets an answer without lines. Any other needs at least one accepted
    // line, or there is no answer.
    bool isAnswered = offered.mediaLines.empty();
    for (std::size_t i = 0; i < offered.mediaLines.size(); ++i) {
        const SdpMedium& line = offer.session().media()[i];
        const auto type = typeOf(line.name);
        // At most one line of each kind is accepted. When audio is offered twice, the second line
        // is tried only if the first was refused.
        const SdpMedium* const capability =
            type && !draft.has(*type) ? draft.capability(*type) : nullptr;
        std::optional<SdpMedium> answer;
        if (capability && group.leavesFree(offer.session(), draft.session(), i)) {
            answer = answerMedium(line, offered.mediaLines[i], *capability, wanted[*type],
                                  wanted.fingerprint, codecs);
        }
        isAnswered = isAnswered || answer;
        if (!answer) logRefusal(offered.mediaLines[i], capability ? &wanted[*type] : nullptr);
        // A refusal is a line too: left out, it would shift all later answers to the wrong offered
        // line.
        draft.add(answer ? std::move(*answer) : refuseMedium(line));
    }
    if (!isAnswered) return std::nullopt;
    const bool isOnly = !draft.capability(MediaType::Video) || !draft.capability(MediaType::Audio);
    group.name(offer.session(), draft.session(), isOnly);
    return draft.finish();
}

std::vector<StreamPlan> planStreams(const resip::SdpContents& local,
                                    const resip::SdpContents* remote, const MediaTerms& wanted,
                                    CodecFactory& codecs) {
    const auto ours = SdpBodyConverter::convert(local);
    const auto theirs = remote ? SdpBodyConverter::convert(*remote) : sdpcontainer::Sdp();
    std::vector<StreamPlan> plans;
    for (const MediaType type : kMediaTypes) {
        const SdpMediaLine* const line = find(ours.mediaLines, type);
        const SdpMediaLine* const answer = findOther(theirs.mediaLines, ours.mediaLines, type);
        // Once the peer's description is there, a stream is in use only when both sides have a
        // usable line. Until then our own line is enough.
        const bool isInUse = line && (answer || !remote);
        // A medium that is not in use gets a plan as well, so the result has one entry for each of
        // kMediaTypes, in that order.
        plans.push_back(isInUse ? planStream(ours, *line, theirs, answer, wanted[type], codecs)
                                : StreamPlan{.type = type});
    }
    return plans;
}

void keepVersion(resip::SdpContents& description, const resip::SdpContents& before) {
    const auto latest = description.session().origin.version;
    const auto version = before.session().origin.version;
    if (latest != version + 1) return;  // others went out in between
    // The version is part of the body, so it has to be set back before the two are compared. After
    // version 4 a draft has 5: with the same text it becomes 4, with a changed one it gets its 5
    // back.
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
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::testCodecMatch(): isCodecMatch: exception parsing SDP offer: "
                   << e);
        // A malformed offer counts as matching nothing, and its settings stay at their defaults.
        offered.codecMismatch = offered.audioMismatch = offered.videoMismatch = true;
        return offered;
    }
    const auto& lines = description.mediaLines;
    const OfferedMedium audio = readMedium(description, MediaType::Audio);
    const OfferedMedium video = readMedium(description, MediaType::Video);
    offered.settings = toSettings(audio, video);
    // An offer without lines is no mismatch. Without this return, all_of over nothing would also
    // set isUnknown.
    if (lines.empty()) return offered;
    offered.isUnknown = std::all_of(lines.begin(), lines.end(), [](const auto& line) {
        return line.mediaType == sdpcontainer::MediaType::Unknown;
    });
    // The trial uses the protection modes that the offer itself names, wants both media in both
    // directions and hands in no earlier description.
    const auto answer =
        makeAnswer(offer, anything(audio.secureMode, video.secureMode), profile, codecs, nullptr);
    const auto isAnswered = [&](MediaType type) {
        const auto media = answer ? answer->session().media() : std::span<const SdpMedium>();
        return std::any_of(media.begin(), media.end(), [&](const auto& line) {
            return line.port != 0 && typeOf(line.name) == type;
        });
    };
    offered.codecMismatch = !answer;
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipant::testCodecMatch(): Result of codec match test: "
               << offered.codecMismatch);
    // Also true for a kind that was not offered: an offer of audio alone that we can answer gives
    // codecMismatch and audioMismatch false, but videoMismatch true.
    offered.audioMismatch = !isAnswered(MediaType::Audio);
    offered.videoMismatch = !isAnswered(MediaType::Video);
    return offered;
}

}  // namespace recon
