/*
 * Runs one medium from its port pair to its media. The constructor takes the ports, opens a
 * network stream on them and an engine stream on its flows; the destructor undoes this in reverse.
 * News of the network sets the state and the known addresses, from which writeAddresses() fills a
 * line of a description. Once something is agreed, follow() settles ICE, then protection, then the
 * destination, and last starts or pauses the engine. The ICE credentials tie both halves together:
 * what writeAddresses() tells the peer must be what beginIce() later gives to the network.
 */
#include "MediumStreams.h"

#include <algorithm>
#include <tuple>

#include "media/transport/Flow.h"
#include "media/transport/FlowManager.h"
#include "sip/message/SdpMedium.h"

namespace recon {

using flowmanager::MediaStream;
using reTurn::StunTuple;

namespace {

// Keeps the order of the candidates; findPath() asks for component 1 for RTP and 2 for RTCP.
std::vector<reTurn::IceCandidate> ofComponent(const std::vector<reTurn::IceCandidate>& candidates,
                                              unsigned component) {
    std::vector<reTurn::IceCandidate> found;
    std::copy_if(candidates.begin(), candidates.end(), std::back_inserter(found),
                 [&](const auto& candidate) { return candidate.component == component; });
    return found;
}

}  // namespace

MediumStreams::MediumStreams(MediaType type, const Options& options,
                             const std::shared_ptr<MediaStack>& stack,
                             flowmanager::FlowManager& flows, RTPPortAllocator& ports,
                             flowmanager::MediaStreamHandler& handler)
    : mOptions(options), mStack(stack), mSpeaksIce(options.natTraversal == MediaStream::Ice) {
    unsigned rtcpPort = 0;
    const resip::Data& address = options.localAddress;
    // Without ports both streams stay null, so isOpen() is false and the destructor has nothing to
    // shut down.
    if (!ports.allocateRTPPort(mPort, rtcpPort, options.ports, address)) return;
    const int mediaType = static_cast<int>(type);
    mNetwork = flows.createMediaStream(
        handler, StunTuple(options.toServer, address, mPort), options.rtcp, options.natTraversal,
        options.serverHost, options.serverPort, options.serverUser, options.serverPassword,
        options.useRelay, static_cast<unsigned>(mediaType));
    mEngine =
        stack->createRtpStream(options.mixId, mediaType, mNetwork->rtpFlow(), mNetwork->rtcpFlow());
    // The engine may refuse the stream. The network stream and the ports are then still held until
    // the destructor runs.
    if (mEngine) mEngine->setCname(options.cname);
    if (mSpeaksIce) mNetwork->setIcePassword(mCredentials.password);
}

MediumStreams::~MediumStreams() {
    // The engine works on the flows of the network stream, so it is shut down before that stream
    // goes. The stack is held weakly: if it has ended already, only the removal from its mixer is
    // skipped.
    if (mEngine) {
        if (const auto stack = mStack.lock()) stack->getMixer()->removeRtpStream(mEngine);
        mEngine->shutdown(mKeepDevice);
    }
    mNetwork.reset();
    // Comes last, so that the ports are not handed out again while the network stream still uses
    // them. The pair is given back by its RTP port alone.
    if (mPort != 0) RTPPortAllocator::freeRTPPortPair(mPort);
}

bool MediumStreams::hasServerOf(const Options& others) const {
    const auto server = [](const Options& of) {
        return std::tie(of.serverHost, of.serverPort, of.serverUser, of.serverPassword);
    };
    return server(mOptions) == server(others);
}

// ---- News of the network

void MediumStreams::onReady(const flowmanager::RtpRtcpTuples& tuples) {
    mAddresses.tuples = tuples;
    // Only the first news changes the state. Later ones replace the addresses, but a result of
    // ICE, Checked or Unchecked, stands.
    if (mState == State::Opening) mState = State::Ready;
}

void MediumStreams::onPath(const IcePath& path) {
    mAddresses.path = path;
    mState = State::Checked;
}

void MediumStreams::onNoPath(const StunTuple& rtp, const StunTuple& rtcp) {
    // Only the session addresses are replaced; the others, such as those of the relay, stay known
    // for writeAddresses().
    mAddresses.tuples.sessionRtp = rtp;
    mAddresses.tuples.sessionRtcp = rtcp;
    mAddresses.path.reset();
    mState = State::Unchecked;
}

// ---- What is agreed

resip::SdpConnection MediumStreams::writeAddresses(resip::SdpMedium& line,
                                                   const resip::Data& shown) const {
    // A copy, since a relay address may be put in for this one description without changing what
    // is known.
    MediaAddresses addresses = mAddresses;
    // `shown` stands in only for our plain local address: not once ICE has a path, nor when the
    // address in use is already another one.
    bool isReplaced = !shown.empty() && shown != mOptions.localAddress && !addresses.path &&
                      addresses.rtp().getAddress().addressText() == mOptions.localAddress;
    // Peers give up ICE when the address is none of the candidates: RFC 8839 4.2.5.
    const flowmanager::RtpRtcpTuples& known = mAddresses.tuples;
    // `shown` is not among the candidates, so with ICE the relay's address is written instead, if
    // there is one, and the result is then that address.
    if (isReplaced && mSpeaksIce && known.relayRtp.getPort() != 0) {
        addresses.tuples.sessionRtp = known.relayRtp;
        addresses.tuples.sessionRtcp = known.relayRtcp;
        isReplaced = false;
    }
    const StunTuple& rtp = addresses.rtp();
    const StunTuple& rtcp = addresses.rtcp();
    const resip::Data own = rtp.getAddress().addressText();
    line.port = static_cast<int>(rtp.getPort());
    // The line may come from an earlier description; without this, old values would stand beside
    // the new ones.
    for (const char* old :
         {"rtcp", "ice-ufrag", "ice-pwd", "candidate", "remote-candidates", "ssrc", "ssrc-group"}) {
        line.clearAttribute(old);
    }
    // Peers assume RTCP on the next port of the same address. With RTP on 40000, RTCP on 40001
    // needs no attribute, while 40002 gives "40002 IN IP4" and the address.
    const bool isImplied =
        rtcp.getAddress().addressText() == own && rtcp.getPort() == rtp.getPort() + 1;
    if (mOptions.rtcp && !isImplied && !line.exists("rtcp-mux")) {  // RFC 3605
        line.addAttribute("rtcp", std::to_string(rtcp.getPort()) +
                                      (rtcp.getAddress().isV4() ? " IN IP4 " : " IN IP6 ") +
                                      rtcp.getAddress().addressText().c_str());
    }
    if (mSpeaksIce) {
        line.addAttribute("ice-ufrag", mCredentials.ufrag);
        line.addAttribute("ice-pwd", mCredentials.password);
        mAddresses.writeCandidates(line);
        const std::string source = std::to_string(mEngine->getLocalSSRC());
        const std::string name = " cname:" + mEngine->getCname().toString();
        // With rtx among the codecs, repairs have a source of their own. For sources 1111 and 2222
        // this writes the group "FID 1111 2222" and one ssrc line for each, both with the same
        // cname.
        const bool hasRepairs =
            std::any_of(line.codecs.begin(), line.codecs.end(),
                        [](const auto& codec) { return codec.name.equalsNoCase("rtx"); });
        const std::string repairs = std::to_string(mEngine->getRtxSSRC());
        if (hasRepairs) line.addAttribute("ssrc-group", "FID " + source + " " + repairs);
        line.addAttribute("ssrc", source + name);
        if (hasRepairs) line.addAttribute("ssrc", repairs + name);
    }
    return resip::SdpConnection(isReplaced ? shown : own);
}

void MediumStreams::expectPeer(const resip::Data& iceUfrag, const resip::Data& icePassword) {
    const resip::Data peer = iceUfrag + icePassword;
    if (mExpectedPeer == peer) return;
    // The first peer gets the credentials we were created with; only a change makes new ones. The
    // network learns the new password later, in beginIce().
    if (!mExpectedPeer.empty()) {
        mCredentials = IceCredentials();  // RFC 8839 4.4.3
        mAddresses.forgetPath();          // it may not lead to where the peer is now
    }
    mExpectedPeer = peer;
}

void MediumStreams::follow(const StreamPlan& plan, bool controlling) {
    using enum StreamPlan::Route;
    if (plan.secureRequired) mNetwork->setSrtpOutboundActive(true);
    if (plan.route == Direct || plan.route == Ice) {
        // First, so that the next peer's keys are not agreed on where the last one still answers.
        if (plan.route == Direct && std::exchange(mSpeaksIce, false)) mNetwork->disableIce();
        // Without ICE, beginIce() is not called and nothing begins anew.
        const bool beginsAnew = mSpeaksIce && beginIce(plan, controlling);
        protect(plan);
        findPath(plan, beginsAnew);
    }
    drive(plan);
}

void MediumStreams::protect(const StreamPlan& plan) {
    switch (plan.secureMode) {
        case SecureMediaMode::None:
            mNetwork->setSrtpOutboundActive(false);
            break;
        case SecureMediaMode::Sdes:
            mNetwork->createInboundSRTPSession(plan.remoteKey);
            mNetwork->createOutboundSRTPSession(plan.localKey);
            break;
        case SecureMediaMode::Dtls:
            for (const auto& [flow, port] : {std::pair(mNetwork->rtpFlow(), plan.rtpPort),
                                             std::pair(mNetwork->rtcpFlow(), plan.rtcpPort)}) {
                // RTCP may have no flow or no port of its own, and then gets no DTLS.
                if (!flow || port == 0) continue;
                flow->setRemoteSDPFingerprint(plan.fingerprint);
                if (plan.isDtlsClient) {
                    flow->createDtlsClient(plan.address, static_cast<std::uint16_t>(port));
                } else {
                    flow->leaveDtlsToPeer();
                }
            }
            break;
    }
}

// False for the same peer and also for the very first one; true only when an earlier peer is
// replaced.
bool MediumStreams::beginIce(const StreamPlan& plan, bool controlling) {
    const resip::Data peer = plan.iceUfrag + plan.icePassword;
    if (mPeer == peer) return false;
    const bool isAnother = !mPeer.empty();
    // As the answerer we may have called expectPeer() for this peer already; it then changes
    // nothing, and the credentials in our answer hold. As the offerer we keep those that our offer
    // named.
    if (!controlling) expectPeer(plan.iceUfrag, plan.icePassword);
    // RFC 8445 6.1.1: roles outlive a restart. Some browsers hold on to theirs whatever we say.
    const bool hasRole = isAnother && !plan.peerIsLite;
    mPeer = mExpectedPeer = peer;
    mAddresses.forgetPath();
    // A failed or finished check no longer counts, so usesIce() holds again. Opening stays until
    // onReady().
    if (mState != State::Opening) mState = State::Ready;
    mNetwork->setIcePassword(mCredentials.password);
    mNetwork->setIceUsernameAndPassword(plan.iceUfrag + ":" + mCredentials.ufrag, plan.icePassword);
    for (const auto& flow : {mNetwork->rtpFlow(), mNetwork->rtcpFlow()}) {
        // A first peer gets the role that follows from who offered. A lite peer makes us
        // controlling each time, even when it made the offer.
        if (flow && !hasRole) flow->setIceRole(controlling || plan.peerIsLite);
    }
    return isAnother;
}

void MediumStreams::findPath(const StreamPlan& plan, bool beginsAnew) {
    mNetwork->setRtcpMux(plan.negotiated.rtcpMux);
    if (plan.peerHost) mNetwork->setPeerHost(*plan.peerHost);
    const auto rtp = mNetwork->rtpFlow();
    const auto rtcp = mNetwork->rtcpFlow();
    rtp->setActiveDestination(plan.address, static_cast<std::uint16_t>(plan.rtpPort),
                              ofComponent(plan.candidates, 1),
                              ofComponent(plan.remoteCandidates, 1), beginsAnew);
    if (!rtcp || plan.rtcpPort == 0) return;
    rtcp->setActiveDestination(plan.address, static_cast<std::uint16_t>(plan.rtcpPort),
                               ofComponent(plan.candidates, 2),
                               ofComponent(plan.remoteCandidates, 2), beginsAnew);
}

void MediumStreams::drive(const StreamPlan& plan) {
    using Way = StreamPlan::Way;
    if (const auto stack = mStack.lock()) {
        stack->getMixer()->addRtpStream(mEngine, plan.contribution);
    }
    // Needs both a running receiver and a port of the peer, since port 0 means it is not
    // reachable.
    mIsSentTo = plan.receive == Way::Running && plan.rtpPort != 0;
    // Done even without a port of the peer; all that follows needs one.
    if (plan.receive != Way::Stopped) mEngine->startRtpReceive(plan.receiveLocal, plan.negotiated);
    if (plan.rtpPort == 0) return;
    plan.receive == Way::Running ? mEngine->resumeRtpReceive() : mEngine->pauseRtpReceive();
    // Paused before the start, so that a stream that is not to run is already held when it gets
    // its destination; resuming comes last.
    if (plan.send != Way::Running) mEngine->pauseRtpSend();
    if (plan.send != Way::Stopped) {
        mEngine->startRtpSend(plan.address, static_cast<int>(plan.rtpPort), plan.sendLocal,
                              plan.sendRemote, plan.sendOptions, plan.negotiated);
    }
    if (plan.send == Way::Running) mEngine->resumeRtpSend();
}

}  // namespace recon
