#include "NetworkCallMedia.h"

#include <algorithm>

#include "NetworkMediaFactory.h"
#include "StreamPlan.h"
#include "UserAgent.h"
#include "UserAgentLog.h"
#include "base/Random.h"
#include "media/stack/MediaStack.h"
#include "media/transport/Flow.h"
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

std::vector<reTurn::IceCandidate> ofComponent(const std::vector<reTurn::IceCandidate>& candidates,
                                              unsigned component) {
    std::vector<reTurn::IceCandidate> found;
    std::copy_if(candidates.begin(), candidates.end(), std::back_inserter(found),
                 [&](const auto& candidate) { return candidate.component == component; });
    return found;
}

class MediaNews final : public resip::DumCommand {
public:
    explicit MediaNews(std::function<void()> news) : mNews(std::move(news)) {}
    void executeCommand() override { mNews(); }
    std::ostream& encodeBrief(std::ostream& out) const override { return out << "media news"; }

private:
    const std::function<void()> mNews;
};

}  // namespace

NetworkCallMedia::NetworkCallMedia(UserAgent& userAgent, NetworkMediaFactory& factory,
                                   Listener& listener)
    : mUserAgent(userAgent),
      mFactory(factory),
      mListener(listener),
      mCname(resip::Random::cryptoHex(8)) {
    drawIceCredentials();
}

NetworkCallMedia::~NetworkCallMedia() {
    for (const MediaType type : kMediaTypes) close(type);
}

void NetworkCallMedia::drawIceCredentials() {
    mIceUfrag = resip::Random::cryptoHex(3);
    mIcePassword = resip::Random::cryptoHex(16);
}

// ---- Opening and closing

bool NetworkCallMedia::open(MediaType type, const CallMediaSettings& settings,
                            const ConversationProfile& profile) {
    if (isOpen(type)) return true;
    const auto stack = mUserAgent.getMediaStack();
    if (!stack) return false;
    const bool isAudio = type == MediaType::Audio;
    const resip::Data& address = profile.localInterfaceOverride;
    Medium medium;
    unsigned rtcpPort = 0;
    if (!mFactory.ports().allocateRTPPort(medium.port, rtcpPort, mUserAgent.getPortRange(type),
                                          address)) {
        LOG_AT(Err, kUserAgentLog, "no port is free for " << toString(type) << " on " << address);
        return false;
    }
    const Traversal traversal = traversalOf(profile.natTraversalMode, mPeerKnowsIce);
    medium.usesIce = traversal.mode == MediaStream::Ice;
    medium.contribution = isAudio ? settings.audioMixContribution : settings.videoMixContribution;
    medium.transport = mFactory.flows().createMediaStream(
        *this, StunTuple(traversal.transport, address, medium.port), true, traversal.mode,
        profile.natTraversalServerHostname, profile.natTraversalServerPort,
        profile.natTraversalServerUsername, profile.natTraversalServerPassword,
        profile.natTraversalServerAllowsTurn, static_cast<unsigned>(type));
    medium.stream = stack->createRtpStream(isAudio ? settings.audioMixId : settings.videoMixId,
                                           static_cast<int>(type), medium.transport->rtpFlow(),
                                           medium.transport->rtcpFlow());
    if (!medium.stream) {
        RTPPortAllocator::freeRTPPortPair(medium.port);
        return false;
    }
    medium.stream->setCname(mCname);
    if (medium.usesIce) medium.transport->setIcePassword(mIcePassword);
    of(type) = std::move(medium);
    return true;
}

void NetworkCallMedia::close(MediaType type) {
    close(type, false);
}

void NetworkCallMedia::close(MediaType type, bool keepDeviceOpen) {
    auto& entry = of(type);
    if (!entry) return;
    Medium medium = std::move(*entry);
    entry.reset();
    if (const auto stack = mUserAgent.getMediaStack()) {
        stack->getMixer()->removeRtpStream(medium.stream);
    }
    medium.stream->shutdown(keepDeviceOpen);
    medium.transport.reset();
    RTPPortAllocator::freeRTPPortPair(medium.port);
}

void NetworkCallMedia::renew(const CallMediaSettings& settings,
                             const ConversationProfile& profile) {
    drawIceCredentials();
    for (const MediaType type : kMediaTypes) {
        if (!isOpen(type)) continue;
        close(type, true);
        open(type, settings, profile);
    }
}

// ---- News of the network

void NetworkCallMedia::post(const MediaStream& stream,
                            std::function<void(NetworkCallMedia&, Medium&)> news) {
    const auto deliver = [self = resip::Handle<NetworkCallMedia>(*this), id = stream.id(),
                          news = std::move(news)] {
        if (!self.isValid()) return;
        for (auto& medium : self->mMedia) {
            if (medium && medium->transport->id() == id) return news(*self, *medium);
        }
    };
    mUserAgent.getDialogUsageManager()->post(std::make_unique<MediaNews>(deliver));
}

void NetworkCallMedia::onMediaStreamReady(MediaStream& stream,
                                          const flowmanager::RtpRtcpTuples& tuples) {
    post(stream, [tuples](NetworkCallMedia& self, Medium& medium) {
        medium.addresses.tuples = tuples;
        if (medium.state != Medium::State::Opening) return;
        medium.state = Medium::State::Ready;
        if (self.isReady()) self.mListener.onReady();
    });
}

void NetworkCallMedia::onMediaStreamError(MediaStream& stream, unsigned code) {
    post(stream, [code](NetworkCallMedia& self, Medium&) { self.mListener.onFailed(code); });
}

void NetworkCallMedia::onIceComplete(MediaStream& stream, const reTurn::IceCandidate& localRtp,
                                     const reTurn::IceCandidate& localRtcp,
                                     const reTurn::IceCandidate& remoteRtp,
                                     const reTurn::IceCandidate& remoteRtcp, bool controlling) {
    const IcePath path{localRtp, localRtcp, remoteRtp, remoteRtcp};
    post(stream, [path, controlling](NetworkCallMedia& self, Medium& medium) {
        medium.addresses.path = path;
        medium.state = Medium::State::Checked;
        if (self.isPathKnown()) self.mListener.onPath(true, controlling);
    });
}

void NetworkCallMedia::onIceFailed(MediaStream& stream, const StunTuple& rtp, const StunTuple& rtcp,
                                   bool controlling) {
    post(stream, [rtp, rtcp, controlling](NetworkCallMedia& self, Medium& medium) {
        medium.addresses.tuples.sessionRtp = rtp;
        medium.addresses.tuples.sessionRtcp = rtcp;
        medium.addresses.path.reset();
        medium.usesIce = false;
        medium.state = Medium::State::Ready;
        if (self.isPathKnown()) self.mListener.onPath(false, controlling);
    });
}

bool NetworkCallMedia::isReady() const {
    return std::all_of(std::begin(mMedia), std::end(mMedia), [](const auto& medium) {
        return !medium || medium->state != Medium::State::Opening;
    });
}

bool NetworkCallMedia::isPathKnown() const {
    return std::all_of(std::begin(mMedia), std::end(mMedia), [](const auto& medium) {
        return !medium || !medium->usesIce || medium->state == Medium::State::Checked;
    });
}

// ---- Descriptions

void NetworkCallMedia::writeAddresses(resip::SdpContents& description,
                                      const ConversationProfile& profile) const {
    auto& session = description.session();
    session.clearAttribute("ice-ufrag");
    session.clearAttribute("ice-pwd");
    bool usesIce = false;
    const bool isHeldByAddress = session.connection().address == "0.0.0.0";
    bool hasConnection = isHeldByAddress;
    for (auto& line : session.media()) {
        const bool isVideo = resip::equalsNoCase(line.name, "video");
        const auto& medium = of(isVideo ? MediaType::Video : MediaType::Audio);
        if (line.port == 0 || !medium) continue;
        const StunTuple& rtp = medium->addresses.rtp();
        const StunTuple& rtcp = medium->addresses.rtcp();
        // A name for our own address, which the peer could not reach as it is.
        const resip::Data own = rtp.getAddress().addressText();
        const bool isOwn = own == profile.localInterfaceOverride;
        const resip::SdpConnection connection(
            isOwn && !profile.sessionAddress.empty() ? profile.sessionAddress : own);
        line.port = static_cast<int>(rtp.getPort());
        if (!hasConnection) session.setConnection(connection);
        if (!isHeldByAddress && session.connection().address != connection.address) {
            line.setConnection(connection);
        }
        hasConnection = true;

        for (const char* old : {"rtcp", "candidate", "remote-candidates", "ssrc"}) {
            line.clearAttribute(old);
        }
        const bool isImplied =
            rtcp.getAddress().addressText() == own && rtcp.getPort() == rtp.getPort() + 1;
        if (!isImplied && !line.exists("rtcp-mux")) {  // RFC 3605
            line.addAttribute("rtcp", std::to_string(rtcp.getPort()) +
                                          (rtcp.getAddress().isV4() ? " IN IP4 " : " IN IP6 ") +
                                          rtcp.getAddress().addressText().c_str());
        }
        if (!medium->usesIce) continue;
        usesIce = true;
        medium->addresses.writeCandidates(line);
        line.addAttribute("ssrc", std::to_string(medium->stream->getLocalSSRC()) +
                                      " cname:" + medium->stream->getCname().c_str());
    }
    if (!usesIce) return;
    session.addAttribute("ice-ufrag", mIceUfrag);
    session.addAttribute("ice-pwd", mIcePassword);
}

// ---- Streams

void NetworkCallMedia::follow(const StreamPlan& plan, bool offered) {
    if (plan.direction == MediaDirection::None) return close(plan.type);
    auto& medium = of(plan.type);
    if (!medium) return;
    if (!plan.address.empty()) {
        protect(*medium, plan);
        findPath(*medium, plan, offered);
    }
    drive(*medium, plan);
}

void NetworkCallMedia::protect(Medium& medium, const StreamPlan& plan) {
    MediaStream& transport = *medium.transport;
    switch (plan.secureMode) {
        case SecureMediaMode::None:
            transport.setSrtpOutboundActive(false);
            break;
        case SecureMediaMode::Sdes:
            transport.createInboundSRTPSession(plan.remoteKey);
            transport.createOutboundSRTPSession(plan.localKey);
            break;
        case SecureMediaMode::Dtls:
            for (const auto& [flow, port] : {std::pair(transport.rtpFlow(), plan.rtpPort),
                                             std::pair(transport.rtcpFlow(), plan.rtcpPort)}) {
                if (!flow || port == 0) continue;
                flow->setRemoteSDPFingerprint(plan.fingerprint);
                if (plan.isDtlsClient) {
                    flow->createDtlsClient(plan.address, static_cast<std::uint16_t>(port));
                }
            }
            break;
    }
}

void NetworkCallMedia::findPath(Medium& medium, const StreamPlan& plan, bool offered) {
    MediaStream& transport = *medium.transport;
    transport.setRtcpMux(plan.negotiated.rtcpMux);
    const auto rtp = transport.rtpFlow();
    const auto rtcp = transport.rtcpFlow();
    bool beginsAnew = false;
    if (medium.usesIce && !plan.ice) {
        mPeerKnowsIce = false;
        medium.usesIce = false;
        transport.disableIce();
    } else if (medium.usesIce && medium.peerUfrag != plan.iceUfrag) {
        beginsAnew = !medium.peerUfrag.empty();
        if (beginsAnew && !offered) drawIceCredentials();  // RFC 8839 4.4.3
        medium.peerUfrag = plan.iceUfrag;
        medium.addresses.path.reset();
        medium.state = Medium::State::Ready;
        transport.setIcePassword(mIcePassword);
        transport.setIceUsernameAndPassword(plan.iceUfrag + ":" + mIceUfrag, plan.icePassword);
        for (const auto& flow : {rtp, rtcp}) {
            if (flow) flow->setIceRole(offered || plan.peerIsLite);
        }
    }
    rtp->setActiveDestination(plan.address, static_cast<std::uint16_t>(plan.rtpPort),
                              ofComponent(plan.candidates, 1),
                              ofComponent(plan.remoteCandidates, 1), beginsAnew);
    if (!rtcp || plan.rtcpPort == 0) return;
    rtcp->setActiveDestination(plan.address, static_cast<std::uint16_t>(plan.rtcpPort),
                               ofComponent(plan.candidates, 2),
                               ofComponent(plan.remoteCandidates, 2), beginsAnew);
}

void NetworkCallMedia::drive(Medium& medium, const StreamPlan& plan) {
    using Way = StreamPlan::Way;
    RtpStream& stream = *medium.stream;
    if (const auto stack = mUserAgent.getMediaStack()) {
        stack->getMixer()->addRtpStream(medium.stream, medium.contribution);
    }
    if (plan.receive != Way::Stopped) stream.startRtpReceive(plan.receiveLocal, plan.negotiated);
    if (plan.rtpPort == 0) return;
    plan.receive == Way::Running ? stream.resumeRtpReceive() : stream.pauseRtpReceive();
    if (plan.send != Way::Running) stream.pauseRtpSend();
    if (plan.send != Way::Stopped && !plan.address.empty()) {
        stream.startRtpSend(plan.address, static_cast<int>(plan.rtpPort), plan.sendLocal,
                            plan.sendRemote, plan.sendOptions, plan.negotiated);
    }
    if (plan.send == Way::Running) stream.resumeRtpSend();
}

std::shared_ptr<RtpStream> NetworkCallMedia::stream(MediaType type) const {
    return isOpen(type) ? of(type)->stream : nullptr;
}

}  // namespace recon
