/*
 * Keeps the audio and video streams of one call, from opening their ports to sending and replacing
 * them. Opening picks a way through NAT from the profile; what the network then finds out arrives
 * on other threads and passes through post to the worker, where it changes the medium and is told
 * to the listener. writeAddresses puts the addresses into a description, and follow applies a plan
 * to the streams. renew swaps open streams for new ones and notes the old places, to which goBack
 * can return. What follow learns about the peer's ICE also steers later openings.
 */
#include "NetworkCallMedia.h"

#include <algorithm>
#include <system_error>

#include "NetworkMediaFactory.h"
#include "PostedWork.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "media/session/MediumRules.h"
#include "media/transport/Flow.h"
#include "media/transport/MediaKeys.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SdpContents.h"

namespace recon {

using flowmanager::MediaStream;
using reTurn::StunTuple;

namespace {

struct Traversal {
    MediaStream::NatTraversalMode mode;
    StunTuple::TransportType transport = StunTuple::UDP;  ///< to the server
};

// ICE is used only as long as the peer is thought to know it; after that the same setting means a
// STUN binding. Values without a case of their own get no traversal at all.
Traversal traversalOf(ConversationProfile::NatTraversal wanted, bool peerKnowsIce) {
    switch (wanted) {
        case ConversationProfile::NatTraversalStunBinding:
            return {MediaStream::StunBindDiscovery};
        case ConversationProfile::NatTraversalTurnUdp:
            return {MediaStream::TurnAllocation};
        case ConversationProfile::NatTraversalTurnTcp:
            return {MediaStream::TurnAllocation, StunTuple::TCP};
        case ConversationProfile::NatTraversalTurnTls:
            return {MediaStream::TurnAllocation, StunTuple::TLS};
        case ConversationProfile::NatTraversalIce:
            return {peerKnowsIce ? MediaStream::Ice : MediaStream::StunBindDiscovery};
        default:
            return {MediaStream::NoNatTraversal};
    }
}

}  // namespace

// The random name is drawn once per call, so both media share it and streams opened anew by renew
// still carry it.
NetworkCallMedia::NetworkCallMedia(UserAgent& userAgent, NetworkMediaFactory& factory,
                                   Listener& listener)
    : mUserAgent(userAgent),
      mFactory(factory),
      mListener(listener),
      mCname(resip::Random::cryptoHex(8)) {}

// ---- Opening and closing

bool NetworkCallMedia::open(MediaType type, const CallMediaSettings& settings,
                            const ConversationProfile& profile) {
    return open(type, settings, profile, mUserAgent.getPortRange(type));
}

bool NetworkCallMedia::open(MediaType type, const CallMediaSettings& settings,
                            const ConversationProfile& profile, PortRange ports) {
    // An open medium counts as success and stays as it is: other settings or ports take effect
    // only through replace.
    if (isOpen(type)) return true;
    const auto stack = mUserAgent.getMediaStack();
    if (!stack) return false;
    const bool isAudio = type == MediaType::Audio;
    const Traversal traversal = traversalOf(profile.natTraversalMode, mPeerKnowsIce);
    const MediumStreams::Options options{
        .localAddress = profile.mediaAddress(),
        .ports = ports,
        .natTraversal = traversal.mode,
        .toServer = traversal.transport,
        .serverHost = profile.natTraversalServer->hostname,
        .serverPort = profile.natTraversalServer->port,
        .serverUser = profile.natTraversalServer->username,
        .serverPassword = profile.natTraversalServer->password,
        .useRelay = profile.natTraversalServer->allowsTurn,
        .mixId = isAudio ? settings.audioMixId : settings.videoMixId,
        .cname = mCname};
    // The handler is a private base, so the conversion has to happen here, inside a member;
    // make_unique could not do it.
    flowmanager::MediaStreamHandler& news = *this;
    auto streams = std::make_unique<MediumStreams>(type, options, stack, mFactory.flows(),
                                                   mFactory.ports(), news);
    // Until the move at the end the streams belong to the local pointer. A failure thus destroys
    // them and leaves the medium closed.
    if (!streams->isOpen()) {
        LOG_AT(Err, kUserAgentLog,
               "RemoteParticipantDialogSet::getLocalRtpPort(): Could not allocate a free RTP port "
               "for RemoteParticipantDialogSet for mediaType: "
                   << toString(type) << " localIpForTransport: " << options.localAddress);
        return false;
    }
    LOG_AT(Info, kUserAgentLog, "Port allocated: " << streams->port());
    // Redundancy is for video alone, and a factor of 0 or 1 leaves the flow untouched.
    if (!isAudio && settings.videoPacketRedundancyFactor > 1) {
        LOG_AT(
            Warning, kUserAgentLog,
            "Video packet redundancy enabled! factor = " << settings.videoPacketRedundancyFactor);
        streams->network().rtpFlow()->setRedundancyFactor(settings.videoPacketRedundancyFactor);
    }
    of(type) = std::move(streams);
    return true;
}

void NetworkCallMedia::close(MediaType type) {
    if (!isOpen(type)) return;
    LOG_AT(Info, kUserAgentLog,
           "RemoteParticipantDialogSet::freeLocalRTPPort(): "
               << this << " RtpStream erased for SdpMediaType: " << toString(type));
    of(type).reset();
}

void NetworkCallMedia::renew(const CallMediaSettings& settings,
                             const ConversationProfile& profile) {
    LOG_AT(Info, kUserAgentLog, "RemoteParticipantDialogSet::resetLocalRTPPorts(): " << this);
    for (const MediaType type : kMediaTypes) {
        if (!isOpen(type)) continue;
        // The place has to be noted first, as replace destroys the streams that know it. A closed
        // medium keeps whatever was noted before.
        mFormer[static_cast<std::size_t>(type)] = {of(type)->address(), of(type)->port()};
        replace(type, settings, profile, mUserAgent.getPortRange(type));
    }
}

bool NetworkCallMedia::goBack(const CallMediaSettings& settings,
                              const ConversationProfile& profile) {
    // A relay has given us another address, and ICE other credentials.
    const auto mode = traversalOf(profile.natTraversalMode, mPeerKnowsIce).mode;
    if (mode == MediaStream::TurnAllocation || mode == MediaStream::Ice) return false;
    // The former port can be had again only on the same local address. A medium that was not open
    // at the last renew may have an empty address here, which counts as lost unless the profile's
    // is empty too.
    const auto isLost = [&](MediaType type) {
        return isOpen(type) &&
               mFormer[static_cast<std::size_t>(type)].address != profile.mediaAddress();
    };
    // All media are checked before the first is replaced, so a refusal leaves every stream as it
    // was.
    if (std::any_of(std::begin(kMediaTypes), std::end(kMediaTypes), isLost)) return false;
    for (const MediaType type : kMediaTypes) {
        const unsigned port = mFormer[static_cast<std::size_t>(type)].port;
        if (!isOpen(type) || of(type)->port() == port) continue;
        // The range holds just the former port and the next one: 20000 gives {20000, 20001}. A
        // medium already on its former port was skipped above and keeps its streams.
        replace(type, settings, profile, {port, port + 1});
    }
    return true;
}

void NetworkCallMedia::replace(MediaType type, const CallMediaSettings& settings,
                               const ConversationProfile& profile, PortRange ports) {
    // Device and keys have to be taken care of while the old streams still exist. Those are closed
    // before the new ones open, because open would otherwise return at once with the old ones in
    // place. If opening fails, the medium stays closed and the keys are dropped.
    of(type)->keepDevice();
    auto keys = of(type)->network().handOverKeys();
    close(type);
    if (open(type, settings, profile, ports)) of(type)->network().inheritKeys(std::move(keys));
}

// ---- News of the network

void NetworkCallMedia::post(const MediaStream& stream,
                            std::function<void(NetworkCallMedia&, MediumStreams&)> news) {
    // The id is read now, on the caller's thread, and the call is held by a handle, because both
    // the stream and the call may be gone when the worker gets here. Looking for the id instead of
    // the media type keeps news of a replaced stream from its successor.
    const auto deliver = [self = resip::Handle<NetworkCallMedia>(*this), id = stream.id(),
                          news = std::move(news)] {
        if (!self.isValid()) return;
        for (auto& medium : self->mMedia) {
            if (medium && medium->id() == id) return news(*self, *medium);
        }
    };
    mUserAgent.getDialogUsageManager()->post(std::make_unique<PostedWork>(deliver));
}

void NetworkCallMedia::onMediaStreamReady(MediaStream& stream,
                                          const flowmanager::RtpRtcpTuples& tuples) {
    // The tuples are captured by copy, since the reference need not outlive this callback.
    post(stream, [tuples](NetworkCallMedia& self, MediumStreams& medium) {
        LOG_AT(Info, kUserAgentLog,
               "processMediaStreamReadyEvent: rtpTuple=" << tuples.sessionRtp
                                                         << " rtcpTuple=" << tuples.sessionRtcp);
        // The state is read before onReady can change it, so a repeated event does not tell the
        // listener again. With two media opening, the first one ready finds the other still
        // Opening and stays quiet; the second reports for both.
        const bool isNews = medium.state() == MediumStreams::State::Opening;
        medium.onReady(tuples);
        if (isNews && self.isReady()) self.mListener.onReady();
    });
}

void NetworkCallMedia::onMediaStreamError(MediaStream& stream, unsigned code) {
    // The medium itself is not needed, but going through post still drops errors of streams closed
    // meanwhile.
    post(stream, [code](NetworkCallMedia& self, MediumStreams&) { self.mListener.onFailed(code); });
}

void NetworkCallMedia::onRelayLost(MediaStream& stream) {
    post(stream, [](NetworkCallMedia& self, MediumStreams&) { self.mListener.onRelayLost(); });
}

void NetworkCallMedia::onIceComplete(MediaStream& stream, const reTurn::IceCandidate& localRtp,
                                     const reTurn::IceCandidate& localRtcp,
                                     const reTurn::IceCandidate& remoteRtp,
                                     const reTurn::IceCandidate& remoteRtcp, bool controlling) {
    const IcePath path{localRtp, localRtcp, remoteRtp, remoteRtcp};
    post(stream, [path, controlling](NetworkCallMedia& self, MediumStreams& medium) {
        LOG_AT(Info, kUserAgentLog,
               "processIceCompleteEvent: rtpTuple=" << path.localRtp.address
                                                    << " rtcpTuple=" << path.localRtcp.address);
        // The medium has to take the path first, because onPathDecided then asks the state of each
        // medium.
        medium.onPath(path);
        self.onPathDecided(controlling);
    });
}

void NetworkCallMedia::onIceFailed(MediaStream& stream, const StunTuple& rtp, const StunTuple& rtcp,
                                   bool controlling) {
    post(stream, [rtp, rtcp, controlling](NetworkCallMedia& self, MediumStreams& medium) {
        LOG_AT(Info, kUserAgentLog, "processIceFailedEvent");
        medium.onNoPath(rtp, rtcp);
        self.onPathDecided(controlling);
    });
}

// Closed media hold nothing up, so a call without any open medium is ready.
bool NetworkCallMedia::isReady() const {
    return std::all_of(std::begin(mMedia), std::end(mMedia), [](const auto& medium) {
        return !medium || medium->state() != MediumStreams::State::Opening;
    });
}

// A medium that is closed or does without ICE has nothing to wait for and counts as known, so it
// cannot hold back the other one.
bool NetworkCallMedia::isPathKnown(MediaType type) const {
    const auto& medium = of(type);
    return !medium || !medium->usesIce() || medium->state() == MediumStreams::State::Checked;
}

// Only an open medium that is unheard counts as silent. If we are sending to the peer the silence
// is Unwanted, otherwise it is Agreed.
CallMedia::Silence NetworkCallMedia::silence(MediaType type) const {
    const auto& medium = of(type);
    if (!medium || !medium->isUnheard()) return Silence::None;
    return medium->isSentTo() ? Silence::Unwanted : Silence::Agreed;
}

// The controlling side hears of it once no medium is waiting for its path any more; the other side
// hears of each decision. With audio checked and video still open, only a controlled call reports
// now.
void NetworkCallMedia::onPathDecided(bool controlling) {
    const bool isLast = std::all_of(std::begin(kMediaTypes), std::end(kMediaTypes),
                                    [this](MediaType type) { return isPathKnown(type); });
    if (isLast || !controlling) mListener.onPath(controlling);
}

// ---- Descriptions

void NetworkCallMedia::writeAddresses(resip::SdpContents& description,
                                      const ConversationProfile& profile) const {
    auto& session = description.session();
    // This address is the old way to put a call on hold. It is left alone, and no line gets a
    // connection of its own, as that would override the hold.
    const bool isHeldByAddress = session.connection().address == "0.0.0.0";
    bool hasConnection = isHeldByAddress;
    for (auto& line : session.media()) {
        const bool isVideo = resip::equalsNoCase(line.name, "video");
        const auto& medium = of(isVideo ? MediaType::Video : MediaType::Audio);
        // Port 0 marks a refused medium, which must not supply the connection of the session
        // either.
        if (line.port == 0 || !medium) continue;
        const auto connection = medium->writeAddresses(line, profile.shownAddress());
        // The first medium written sets the connection of the session, and later lines get their
        // own only if they differ. Audio on A and video on B give A for the session and B on the
        // video line; both on A need no second entry.
        if (!hasConnection) session.setConnection(connection);
        if (!isHeldByAddress && session.connection().address != connection.address) {
            line.setConnection(connection);
        }
        hasConnection = true;
    }
    completeRefusals(session);
}

// ---- Streams

void NetworkCallMedia::follow(const StreamPlan& plan, bool controlling) {
    // A plan without a direction closes the medium. No plan opens one: for a closed medium it is
    // ignored.
    if (plan.direction == MediaDirection::None) return close(plan.type);
    auto& medium = of(plan.type);
    if (!medium) return;
    if (plan.route == StreamPlan::Route::Direct) {
        if (medium->usesIce()) {
            LOG_AT(Info, kUserAgentLog,
                   "RemoteParticipant::checkRemoteIceAttribs(): Remote does NOT support ICE ("
                       << toString(plan.type) << ")");
        }
        // Nothing in this class sets it back, so later openings in this call use a STUN binding
        // where the profile asks for ICE.
        mPeerKnowsIce = false;
    }
    try {
        medium->follow(plan, controlling);
    } catch (const std::system_error& error) {
        // The user may have no more threads. A call without sound has to end, and say so.
        LOG_AT(Err, kUserAgentLog, "the media cannot start: " << error.what());
        // This takes the same way as an error from the network: the listener hears of it from
        // posted work and not in the middle of follow.
        onMediaStreamError(medium->network(), static_cast<unsigned>(error.code().value()));
    }
}

// Null for a closed medium, so callers have to check.
std::shared_ptr<RtpStream> NetworkCallMedia::stream(MediaType type) const {
    return isOpen(type) ? of(type)->engine() : nullptr;
}

}  // namespace recon
