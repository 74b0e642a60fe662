/*
 * Works out from our description and the peer's what the stream of one medium has to do:
 * direction, route, protection, codecs, and whether each way runs. planStream() fills in what our
 * line alone decides, and given an answer, planWithPeer() refines the same plan. Its steps build
 * on one another: planReceiving() needs the pairs that planCodecs() found, and planWays() needs
 * direction, address and pairs. No stream is touched here; the result is plain data.
 */
#include "StreamPlan.h"

#include <algorithm>
#include <ostream>

#include "MediaLine.h"
#include "media/codecs/RtxCodecImpl.h"
#include "media/sdp/Sdp.h"
#include "media/transport/MediaStream.h"

namespace recon {

using reTurn::IceCandidate;
using reTurn::StunTuple;
using sdpcontainer::SdpMediaLine;

namespace {

MediaDirection agree(MediaDirection ours, MediaDirection theirs) {
    using enum MediaDirection;
    // Inactive on either side stops both ways, so it is tested before anything else.
    if (ours == Inactive || theirs == Inactive) return Inactive;
    if (ours == SendReceive && theirs == SendOnly) return ReceiveOnly;
    return ours;
}

// ---- Protection

/// Our key is the one that we have told the peer; his the one that he has told us beside it.
bool agreeOnKeys(const SdpMediaLine& local, const SdpMediaLine& remote, bool sameTag,
                 StreamPlan& plan) {
    // The peer's list is the outer loop, so his order decides between several matches. A pair with
    // an unreadable key is passed over, and the plan is written only when both keys could be read.
    for (const auto& theirs : remote.cryptos) {
        for (const auto& ours : local.cryptos) {
            if (ours.suite != theirs.suite || (sameTag && ours.tag != theirs.tag)) continue;
            const auto localKey = keyOf(ours);
            const auto remoteKey = keyOf(theirs);
            if (!localKey || !remoteKey) continue;
            plan.localKey = *localKey;
            plan.remoteKey = *remoteKey;
            return true;
        }
    }
    return false;
}

void planProtection(const SdpMediaLine& local, const SdpMediaLine& remote, StreamPlan& plan) {
    // Kept whether or not a pair of keys is found below.
    plan.offeredSuites = suitesOf(remote);
    // Some answer with a tag of their own.
    if (agreeOnKeys(local, remote, true, plan) || agreeOnKeys(local, remote, false, plan)) {
        plan.secureMode = SecureMediaMode::Sdes;
    } else if (!fingerprintOf(local).empty() && !fingerprintOf(remote).empty()) {
        // Reached only when no SDES pair fits, so SDES wins where both are described. Without a
        // fingerprint on both sides the mode stays None, which planWithPeer() reports as missing
        // if protection is required.
        plan.secureMode = SecureMediaMode::Dtls;
        plan.fingerprint = fingerprintOf(remote);
        using enum sdpcontainer::TcpSetup;
        // When our line leaves the role open, the peer's decides: if he answers passive, or names
        // no role, we are the client; if he answers active, we are the server. When our line is
        // already active or passive, his is not asked.
        const bool isOpen = local.tcpSetup != Active && local.tcpSetup != Passive;
        plan.isDtlsClient = isOpen ? remote.tcpSetup != Active : local.tcpSetup == Active;
    }
}

// ---- Where to

IceCandidate::CandidateType toType(sdpcontainer::CandidateType type) {
    switch (type) {
        case sdpcontainer::CandidateType::Host:
            return IceCandidate::Host;
        case sdpcontainer::CandidateType::Srflx:
            return IceCandidate::Srflx;
        case sdpcontainer::CandidateType::Prflx:
            return IceCandidate::Prflx;
        case sdpcontainer::CandidateType::Relay:
            return IceCandidate::Relay;
        default:
            return IceCandidate::Unknown;
    }
}

/// Only numbers count: nobody outside can resolve the names that browsers hide behind.
std::optional<StunTuple> toTuple(const resip::Data& address, unsigned port) {
    if (!resip::GenericIPAddress::parse(address)) return std::nullopt;
    return StunTuple(StunTuple::UDP, address, port);
}

StreamPlan::Route routeTo(const SdpMediaLine& remote) {
    using enum StreamPlan::Route;
    // An address that means hold counts before any ICE credentials in the same line.
    if (isHeldByAddress(remote)) return Nowhere;
    // ICE needs both the name and the password; with one of them missing the media goes straight
    // to the given address.
    return remote.iceUfrag.empty() || remote.icePwd.empty() ? Direct : Ice;
}

void planPath(const SdpMediaLine& remote, StreamPlan& plan) {
    plan.iceUfrag = remote.iceUfrag;
    plan.icePassword = remote.icePwd;
    for (const auto& candidate : remote.candidates()) {
        const auto address = toTuple(candidate.address, candidate.port);
        // Only UDP candidates with a numeric address are kept; the others are dropped singly, and
        // the rest of the list still counts.
        if (!address || candidate.transport != sdpcontainer::CandidateTransport::Udp) continue;
        // A related address may be absent or a name. That does not spoil the candidate; an empty
        // tuple takes its place.
        const auto related = toTuple(candidate.relatedAddress, candidate.relatedPort);
        plan.candidates.push_back(
            {*address, toType(candidate.type), static_cast<std::uint32_t>(candidate.priority),
             candidate.foundation, candidate.component, related.value_or(StunTuple())});
    }
    for (const auto& candidate : remote.remoteCandidates) {
        const auto address = toTuple(candidate.address, candidate.port);
        if (!address) continue;
        // This attribute names just component, address and port, so type, priority and foundation
        // keep their defaults.
        IceCandidate chosen;
        chosen.address = *address;
        chosen.component = candidate.component;
        plan.remoteCandidates.push_back(std::move(chosen));
    }
}

// ---- In which form

/// bit/s for what we send: the line counts more than the session.
unsigned bandwidthOf(const sdpcontainer::Sdp& session, const SdpMediaLine& line) {
    using sdpcontainer::BandwidthType;
    constexpr unsigned kMostKbps = 1'000'000;  // some name whatever fits into a number
    for (const auto* bandwidths : {&line.bandwidths, &session.bandwidths}) {
        for (const auto& [type, value] : *bandwidths) {
            // TIAS is already in bit/s and is read from the line only; a TIAS of the session is
            // passed over. Even a value of 0 is returned here, while an AS of 0 is skipped.
            if (type == BandwidthType::TIAS && bandwidths == &line.bandwidths) {
                return std::min(value, kMostKbps * 1000);
            }
            if (type == BandwidthType::AS && value != 0) {
                // AS is in kbit/s: 2000 becomes 2,000,000 before videoPartOf(). The cap comes
                // before the multiplication, since 5,000,000 times 1000 would overflow 32 bits;
                // capped, the product is at most 1,000,000,000, which also fits the int in the
                // negotiated options.
                return videoPartOf(std::min(value, kMostKbps) * 1000);
            }
        }
    }
    return 0;
}

// The whole text must match apart from case, so "nack pli" does not count as "nack", and each kind
// is asked for on its own. The payload type that the feedback belongs to plays no part.
bool hasFeedback(const SdpMediaLine& line, const char* wanted) {
    return std::any_of(line.rtcpFeedback.begin(), line.rtcpFeedback.end(),
                       [&](const auto& one) { return one.feedback.equalsNoCase(wanted); });
}

/// Of RTX: the payload type whose packets it sends again.
std::optional<int> repairedType(const sdpcontainer::SdpCodec& codec) {
    using webrtc_recon::RtxCodecImpl;
    if (!codec.mimeSubtype.equalsNoCase(resip::Data(RtxCodecImpl::kName))) return std::nullopt;
    return RtxCodecImpl::repairedType(codec.formatParameters);
}

void planCodecs(const SdpMediaLine& local, const SdpMediaLine& remote, CodecFactory& codecs,
                StreamPlan& plan) {
    SdpCodecs known;
    // The peer's order is kept, so the first pair is the first of his codecs that we have too.
    // Both lists grow together: the same index is always the same pair.
    for (const auto& theirs : remote.codecs) {
        int place = -1;
        const auto ours = codecs.findMatchingCodec(known, local.codecs, theirs, place);
        if (!ours) continue;
        plan.sendLocal.push_back(*ours);
        plan.sendRemote.push_back(theirs);
    }
    // RTX belongs together where what it repairs does.
    const std::size_t count = plan.sendRemote.size();
    // An empty optional equals no number, so codecs other than RTX never pair here. Example: our
    // RTX repairs 96 and the peer's repairs 98; they belong together only if 96 and 98 stand at
    // the same index. Only the first count entries are searched, so RTX pairs added below are not
    // looked at.
    const auto arePaired = [&](std::optional<int> ours, std::optional<int> theirs) {
        for (std::size_t i = 0; i < count; ++i) {
            if (ours == static_cast<int>(plan.sendLocal[i].payloadType) &&
                theirs == static_cast<int>(plan.sendRemote[i].payloadType)) {
                return true;
            }
        }
        return false;
    };
    for (const auto& theirs : remote.codecs) {
        for (const auto& ours : local.codecs) {
            if (!arePaired(repairedType(ours), repairedType(theirs))) continue;
            plan.sendLocal.push_back(ours);
            plan.sendRemote.push_back(theirs);
        }
    }
}

/// Pictures come as the peer describes them; and whatever comes has, from some, the number of their
/// own answer.
void planReceiving(StreamPlan& plan) {
    const auto find = [&](unsigned payloadType) {
        return std::find_if(plan.receiveLocal.begin(), plan.receiveLocal.end(),
                            [&](const auto& codec) { return codec.payloadType == payloadType; });
    };
    const auto isAgreed = [&](unsigned payloadType) {
        return std::any_of(plan.sendLocal.begin(), plan.sendLocal.end(),
                           [&](const auto& codec) { return codec.payloadType == payloadType; });
    };
    for (std::size_t i = 0; i < plan.sendLocal.size(); ++i) {
        const auto& theirs = plan.sendRemote[i];
        if (repairedType(theirs)) continue;
        // Looked up anew in each round, because the push_back below may move the list and make
        // older iterators invalid.
        const auto ours = find(plan.sendLocal[i].payloadType);
        if (plan.type == MediaType::Video && ours != plan.receiveLocal.end()) {
            ours->formatParameters = theirs.formatParameters;
        }
        // Example: we call a codec 96 and the peer calls it 104. If 104 is new to us, it is added
        // beside 96, and packets with either number can be decoded. If 104 already stands for
        // another codec that was agreed on, that meaning stays.
        const auto sameNumber = find(theirs.payloadType);
        if (sameNumber == plan.receiveLocal.end()) {
            plan.receiveLocal.push_back(theirs);
        } else if (!isAgreed(theirs.payloadType)) {
            *sameNumber = theirs;  // what we meant by it, the peer does not take
        }
    }
}

void planWays(bool held, StreamPlan& plan) {
    using enum MediaDirection;
    using enum StreamPlan::Way;
    const bool sends = plan.direction == SendReceive || plan.direction == SendOnly;
    const bool receives = plan.direction == SendReceive || plan.direction == ReceiveOnly;
    // Without a common codec or an address there is nothing to send or nowhere to send it: the way
    // is stopped, not paused. This includes a peer who holds by address, since planWithPeer() then
    // leaves the address empty.
    const bool canSend = !plan.sendRemote.empty() && !plan.address.empty();
    plan.send = !canSend ? Stopped : sends && !held ? Running : Paused;
    // Receiving is at most paused here; a hold never stops it.
    plan.receive = receives && !held ? Running : Paused;
}

void planWithPeer(const sdpcontainer::Sdp& session, const SdpMediaLine& local,
                  const SdpMediaLine& remote, const MediumTerms& wanted, CodecFactory& codecs,
                  StreamPlan& plan) {
    plan.remoteDirection = directionOf(remote);
    plan.direction = agree(plan.direction, plan.remoteDirection);

    plan.route = routeTo(remote);
    plan.rtpPort = remote.connections[0].port;
    // Some peers write an address beside the port that stands for candidates to come.
    const bool isToCome = plan.route == StreamPlan::Route::Ice && plan.rtpPort == kPortToCome;
    // While candidates are still to come, the address is a placeholder. It must not be empty, or
    // planWays() would take sending for impossible and stop it.
    if (plan.route != StreamPlan::Route::Nowhere) {
        plan.address = isToCome ? resip::Data("0.0.0.0") : remote.connections[0].address;
    }
    plan.rtcpPort = remote.rtcpConnections.empty() ? 0 : remote.rtcpConnections[0].port;
    planPath(remote, plan);
    planProtection(local, remote, plan);
    // Must follow planProtection(), since until then the mode is None for every peer.
    plan.protectionMissing = wanted.secureRequired && plan.secureMode == SecureMediaMode::None;

    planCodecs(local, remote, codecs, plan);
    RtpNegotiatedOptions& negotiated = plan.negotiated;
    planReceiving(plan);
    const bool isVideo = plan.type == MediaType::Video;
    // Sound has a fixed 64,000 bit/s. For pictures, 0 means that the peer has named no limit.
    negotiated.bandwidth = static_cast<int>(isVideo ? bandwidthOf(session, remote) : 64'000);
    negotiated.nackPli = hasFeedback(remote, "nack pli");
    negotiated.nack = hasFeedback(remote, "nack");
    negotiated.ccmFir = hasFeedback(remote, "ccm fir");
    negotiated.googRemb = hasFeedback(remote, "goog-remb");
    negotiated.transportNumbers = transportNumbersOf(remote);
    // Sharing one port needs both sides; if either line lacks it, RTCP keeps its own.
    negotiated.rtcpMux = local.rtcpMux && remote.rtcpMux;
    negotiated.ptime = static_cast<int>(remote.packetTime);
    negotiated.maxptime = static_cast<int>(remote.maxPacketTime);
    // This is the name of the peer's session; planStream() puts the name of ours into sendOptions.
    negotiated.forcedBitrateTag = session.name;
    planWays(wanted.held, plan);
}

}  // namespace

StreamPlan planStream(const sdpcontainer::Sdp& local, const SdpMediaLine& line,
                      const sdpcontainer::Sdp& remote, const SdpMediaLine* answer,
                      const MediumTerms& wanted, CodecFactory& codecs) {
    StreamPlan plan;
    // A media type that we do not know is treated as sound.
    plan.type = typeOf(line.mediaTypeText).value_or(MediaType::Audio);
    plan.direction = directionOf(line);
    // Set before the answer is looked at, because media may arrive ahead of it. With no answer,
    // sending stays stopped and the route unknown.
    plan.receive = StreamPlan::Way::Running;
    plan.receiveLocal = line.codecs;
    plan.sendOptions.forcedBitrateTag = local.name;
    plan.secureRequired = wanted.secureRequired;
    plan.peerIsLite = remote.iceLite;
    if (answer) planWithPeer(remote, line, *answer, wanted, codecs, plan);
    return plan;
}

std::ostream& operator<<(std::ostream& out, const StreamPlan& plan) {
    out << toString(plan.type) << ' ' << toString(plan.direction);
    // Only the first agreed codec is named, to keep the log to one short line.
    if (!plan.sendRemote.empty()) out << ' ' << plan.sendRemote[0].mimeSubtype;
    if (!plan.address.empty()) out << ' ' << plan.address << ':' << plan.rtpPort;
    if (plan.secureMode == SecureMediaMode::Sdes) out << " srtp";
    if (plan.secureMode == SecureMediaMode::Dtls) out << " dtls";
    return out;
}

}  // namespace recon
