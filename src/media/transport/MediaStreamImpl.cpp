/*
 * Runs the RTP and RTCP flows of one medium and turns what each reports into one piece of news for
 * the handler. The owner's settings are posted to the reactor, where the flows read them back and
 * hear of changes through publishRoutes. Flows are made by initialize, opened by openFlows, and
 * count as ready or secured when both are, or RTP alone once RTCP is muxed. The stream owns itself
 * until shutdown, which silences the handler at once and leaves the rest to the reactor.
 */
#include "MediaStreamImpl.h"

#include "SrtpSession.h"
#include "TransportLog.h"

namespace flowmanager {

using reTurn::asio_error_code;
using reTurn::StunTuple;
using reTurn::TurnAsyncSocket;

namespace {

// EVEN-PORT of RFC 8656 18.6.
constexpr std::uint8_t kEvenPort = 0;
constexpr std::uint8_t kEvenPortAndNext = 0x80;

/// A key that is known goes on with its counters.
void use(const SrtpKey& key, SrtpSession::Direction direction,
         const std::shared_ptr<SrtpSession>& former, std::shared_ptr<SrtpSession>& session) {
    // The session in use is tried first, then the one inherited from the stream before. If neither
    // knows the key and no session can be made from it, the session in use stays as it was.
    if (session && session->changeSuite(key)) return;
    if (former && former->changeSuite(key)) {
        session = former;
    } else if (auto made = SrtpSession::create(direction, key)) {
        made->follow(session ? session : former);
        session = std::move(made);
    }
}

std::uint64_t nextId() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}

}  // namespace

// The stream holds itself through mSelf; the pointer returned owns nothing and only calls shutdown
// when it goes.
MediaStreamPtr MediaStreamImpl::create(std::shared_ptr<resip::Reactor> reactor,
                                       std::shared_ptr<resip::Resolver> resolver,
                                       std::shared_ptr<TurnSocketFactory> sockets,
                                       MediaStreamHandler& handler, Settings settings) {
    const std::shared_ptr<MediaStreamImpl> stream(new MediaStreamImpl(
        std::move(reactor), std::move(resolver), std::move(sockets), handler, std::move(settings)));
    stream->mSelf = stream;
    return MediaStreamPtr(stream.get());
}

// mMayLackServer is declared before mSettings, and so reads the mode before settings is moved
// from.
MediaStreamImpl::MediaStreamImpl(std::shared_ptr<resip::Reactor> reactor,
                                 std::shared_ptr<resip::Resolver> resolver,
                                 std::shared_ptr<TurnSocketFactory> sockets,
                                 MediaStreamHandler& handler, Settings settings)
    : mId(nextId()),
      mReactor(std::move(reactor)),
      mResolver(std::move(resolver)),
      mSockets(std::move(sockets)),
      mMayLackServer(settings.mode != TurnAllocation),
      mHandler(&handler),
      mSettings(std::move(settings)),
      mIce(*this) {}

template <typename Work>
void MediaStreamImpl::post(Work work) {
    // The captured self keeps the stream alive until the work has run, so work may capture a bare
    // this. mEnded is looked at on the reactor just before the work, not when it is posted.
    mReactor->post(resip::makeStaticReadCallback(
        [self = shared_from_this(), work = std::move(work)]() mutable {
            if (!self->mEnded) work();
        }));
}

template <typename News>
void MediaStreamImpl::tell(News news) {
    std::lock_guard lock(mHandlerMutex);
    if (mHandler) news(*mHandler);
}

template <typename Work>
void MediaStreamImpl::forEachFlow(Work work) {
    // The list holds copies of the pointers, so a flow outlives work that ends the flows.
    for (const auto& flow : {mRtp, mRtcp}) {
        if (flow) work(*flow);
    }
}

// ---- Beginning and end

void MediaStreamImpl::initialize(const StunTuple& rtp, const StunTuple& rtcp) {
    const auto make = [&] {
        mRtp = std::make_shared<FlowImpl>(*this, kRtp, rtp);
        if (rtcp != StunTuple()) mRtcp = std::make_shared<FlowImpl>(*this, kRtcp, rtcp);
        // Mux outlasts resetFlows, so an RTCP flow made afterwards has to be told of it again.
        if (mRtcp && mRtcpMux) mRtcp->setRtcpMuxed();
    };
    // Only a new stream is unknown to its reactor, and needs not wait for it.
    if (std::exchange(mIsNew, false)) {
        make();
    } else {
        mReactor->execute(resip::makeStaticReadCallback(make));
    }
    post([this] {
        openFlows();
        LOG_AT(Debug, FLOWMANAGER, "MediaStream initializeImpl done");
    });
    // Whoever leaves the port to the system asks which one it is.
    if (rtp.getPort() == 0) mReactor->flush();
}

void MediaStreamImpl::enableDtls(const std::shared_ptr<dtls::DtlsFactory>& dtls) {
    mDtls = dtls;
    forEachFlow([](FlowImpl& flow) { flow.resetDtls(); });
}

// With TURN allocation, RTCP is only initialised here; onFlowReady activates it once RTP has its
// reservation token. The other modes activate both at once.
void MediaStreamImpl::openFlows() {
    mRtp->initialize();
    if (!mRtcp) return mRtp->activate(kEvenPort);
    mRtcp->initialize();
    mRtp->activate(kEvenPortAndNext);
    // A relay for RTCP takes the port that the one for RTP has reserved.
    if (mSettings.mode != TurnAllocation) mRtcp->activate(TurnAsyncSocket::kNoPortProperties);
}

void MediaStreamImpl::endFlows() {
    mIce.stop();
    // The members are emptied before the flows shut down, so whatever calls back meanwhile finds
    // no flows, and a second call finds nothing to end.
    const auto rtp = std::exchange(mRtp, nullptr);
    const auto rtcp = std::exchange(mRtcp, nullptr);
    if (rtp) rtp->shutdown();
    if (rtcp) rtcp->shutdown();
    // The call may come out of a handler that one of them has called.
    mReactor->post(resip::makeStaticReadCallback([self = shared_from_this(), rtp, rtcp] {}));
}

void MediaStreamImpl::resetFlows() {
    LOG_AT(Info, FLOWMANAGER, "MediaStream::resetFlowsImpl()");
    // The call waits, so a bare this is enough, and rtpFlow gives null on return. Keys, mux and
    // settings stay for the flows that come next.
    mReactor->execute(resip::makeStaticReadCallback([this] { endFlows(); }));
}

// Call it once: mSelf moves into the callback, and a second call would have no stream to work on.
// The handler goes first, under its lock, so that no news follows the return. Work posted earlier
// still runs; what is posted later is dropped by mEnded.
void MediaStreamImpl::shutdown() {
    LOG_AT(Info, FLOWMANAGER, "MediaStream::shutdownImpl()");
    {
        std::lock_guard lock(mHandlerMutex);
        mHandler = nullptr;
    }
    mReactor->post(resip::makeStaticReadCallback([self = std::exchange(mSelf, nullptr)] {
        self->mEnded = true;
        self->endFlows();
    }));
}

// ---- What the flows tell

FlowImpl* MediaStreamImpl::separateRtcp() const {
    return mRtcpMux ? nullptr : mRtcp.get();
}

void MediaStreamImpl::onFlowReady(unsigned component) {
    LOG_AT(Debug, FLOWMANAGER, "onFlowReady: " << component);
    FlowImpl* const rtcp = separateRtcp();
    // With TURN allocation and separate RTCP, RTP's call finds RTCP not activated, hands it the
    // token and returns. RTCP's own call then finds both ready and tells the handler.
    if (component == kRtp && rtcp && mSettings.mode == TurnAllocation && !rtcp->isActivated()) {
        return rtcp->activate(TurnAsyncSocket::kNoPortProperties, mRtp->reservationToken());
    }
    if (mEnded || !areFlowsReady()) return;
    mLastError = 0;
    tell([this](auto& handler) { handler.onMediaStreamReady(*this, tuples()); });
    if (mSettings.mode == Ice) mIce.onFlowReady();
}

bool MediaStreamImpl::areFlowsReady() const {
    const FlowImpl* const rtcp = separateRtcp();
    return mRtp && mRtp->isReady() && (!rtcp || rtcp->isReady());
}

RtpRtcpTuples MediaStreamImpl::tuples() const {
    RtpRtcpTuples tuples;
    tuples.sessionRtp = mRtp->getSessionTuple();
    tuples.localRtp = mRtp->getLocalTuple();
    tuples.reflexiveRtp = mRtp->getReflexiveTuple();
    tuples.relayRtp = mRtp->getRelayTuple();
    if (const FlowImpl* const rtcp = separateRtcp()) {
        tuples.sessionRtcp = rtcp->getSessionTuple();
        tuples.localRtcp = rtcp->getLocalTuple();
        tuples.reflexiveRtcp = rtcp->getReflexiveTuple();
        tuples.relayRtcp = rtcp->getRelayTuple();
    }
    return tuples;
}

// Say the mode is Ice and both flows meet ResponseTimeout while gathering: the first clears the
// server and activates both anew, the second finds serverHost empty and is passed over. With TURN
// allocation mMayLackServer is false, and the handler hears of the timeout, once for both.
void MediaStreamImpl::onFlowError(unsigned component, unsigned code) {
    if (component == kRtcp && mRtcpMux) return;
    const bool isGathering = !(component == kRtp ? mRtp : mRtcp)->isReady();
    const bool serverIsLost = isGathering && (code == asio_error_code::HostNotFound ||
                                              code == asio_error_code::ResponseTimeout);
    if (mMayLackServer && serverIsLost) {
        if (!mSettings.serverHost.empty()) gatherWithoutServer();
    } else if (std::exchange(mLastError, code) != code) {
        tell([&](auto& handler) { handler.onMediaStreamError(*this, code); });
    }
}

void MediaStreamImpl::gatherWithoutServer() {
    mSettings.serverHost.clear();
    forEachFlow([](FlowImpl& flow) { flow.activate(TurnAsyncSocket::kNoPortProperties); });
}

void MediaStreamImpl::onRelayLost() {
    tell([this](auto& handler) { handler.onRelayLost(*this); });
}

void MediaStreamImpl::onIceComplete(bool controlling) {
    const auto candidates = [this](unsigned component) {
        const IceCandidatePair* const pair = mIce.nominated(component);
        return pair ? *pair : IceCandidatePair();
    };
    const auto rtp = candidates(kRtp), rtcp = candidates(kRtcp);
    tell([&](auto& handler) {
        handler.onIceComplete(*this, rtp.local, rtcp.local, rtp.remote, rtcp.remote, controlling);
    });
}

void MediaStreamImpl::onIceFailed(bool controlling) {
    mIsHeardWithoutIce = false;
    forEachFlow([](FlowImpl& flow) {
        flow.releaseAllocation();
        flow.goByDescription();
    });
    const RtpRtcpTuples addresses = tuples();
    tell([&](auto& handler) {
        handler.onIceFailed(*this, addresses.sessionRtp, addresses.sessionRtcp, controlling);
    });
}

void MediaStreamImpl::onDtlsEstablished() {
    publishRoutes();
    const FlowImpl* const rtcp = separateRtcp();
    // Each flow reports for itself. If RTP finishes first, its call ends here while a separate
    // RTCP has no keys; RTCP's call then tells the handler.
    if (mEnded || !mRtp->isDtlsEstablished() || (rtcp && !rtcp->isDtlsEstablished())) return;
    tell([this](auto& handler) { handler.onDtlsHandshakeComplete(*this); });
}

void MediaStreamImpl::onDtlsFailed(DtlsFailure why) {
    publishRoutes();
    tell([&](auto& handler) { handler.onDtlsFailed(*this, why); });
}

void MediaStreamImpl::publishRoutes() {
    forEachFlow([](FlowImpl& flow) { flow.publishRoute(); });
}

// ---- Settings

void MediaStreamImpl::setPeerHost(const resip::GenericIPAddress& host) {
    post([=, this] { mPeerHost = host; });
}

void MediaStreamImpl::setIcePassword(const resip::Data& local) {
    if (local.empty()) return;
    post([this, local] {
        mSettings.icePassword = local;
        forEachFlow([&](FlowImpl& flow) { flow.setLocalIcePassword(local); });
    });
}

void MediaStreamImpl::setIceUsernameAndPassword(const resip::Data& remoteColonLocalUfrag,
                                                const resip::Data& remotePassword) {
    post([=, this] { mIce.setCredentials(remoteColonLocalUfrag, remotePassword); });
}

void MediaStreamImpl::disableIce() {
    post([this] {
        if (mSettings.mode != Ice) return;
        mSettings.mode = StunBindDiscovery;
        mIce.stop();
        forEachFlow([](FlowImpl& flow) { flow.releaseAllocation(); });
    });
}

void MediaStreamImpl::setRtcpMux(bool mux) {
    post([this, mux] {
        if (!mux || mRtcpMux) return;
        // A quick peer has its keys before its description comes.
        const bool waitsForRtcpKeys =
            mRtp->isDtlsEstablished() && mRtcp && !mRtcp->isDtlsEstablished();
        // waitsForRtcpKeys has to be worked out before this. If RTP had finished and RTCP had not,
        // onDtlsEstablished has held its news back, and is called again below to give it. Had both
        // finished, the handler knows already.
        mRtcpMux = true;
        if (mRtcp) mRtcp->setRtcpMuxed();
        mIce.dropRtcp();
        publishRoutes();
        if (waitsForRtcpKeys) onDtlsEstablished();
    });
}

void MediaStreamImpl::requireSecurity() {
    mSecure = true;
    publishRoutes();
}

void MediaStreamImpl::useShortRtcpTags() {
    if (mOutbound) mOutbound->useShortRtcpTags();
}

void MediaStreamImpl::setSrtpOutboundActive(bool active) {
    post([this, active] {
        mSecure = active;
        if (!active) {
            // Sessions and DTLS state go before publishRoutes, so that the routes follow from the
            // new state as a whole.
            mInbound = mOutbound = nullptr;
            mHasInbound = false;
            forEachFlow([](FlowImpl& flow) { flow.resetDtls(); });
        }
        publishRoutes();
    });
}

void MediaStreamImpl::createInboundSRTPSession(SrtpKey key) {
    post([this, key = std::move(key)] {
        use(key, SrtpSession::Direction::Inbound, mFormerInbound, mInbound);
        mHasInbound = mInbound != nullptr;
        // Comes also when no session could be made: after a key that does not fit, nothing passes
        // in clear either.
        requireSecurity();
    });
}

void MediaStreamImpl::createOutboundSRTPSession(SrtpKey key) {
    post([this, key = std::move(key)] {
        use(key, SrtpSession::Direction::Outbound, mFormerOutbound, mOutbound);
        requireSecurity();
    });
}

MediaKeys MediaStreamImpl::handOverKeys() {
    MediaKeys keys;
    mReactor->execute(resip::makeStaticReadCallback([&] {
        // A stream that never had a key of its own passes on what it inherited, so the sessions
        // survive two changes of address in a row.
        keys.outbound = mOutbound ? mOutbound : mFormerOutbound;
        keys.inbound = mInbound ? mInbound : mFormerInbound;
        if (mRtp) keys.rtp = mRtp->handOverDtls();
        if (mRtcp) keys.rtcp = mRtcp->handOverDtls();
    }));
    return keys;
}

// The sessions are only laid aside until a key arrives that one of them knows. The DTLS state goes
// to flows that exist, so call this after initialize.
void MediaStreamImpl::inheritKeys(MediaKeys former) {
    post([this, former = std::move(former)] {
        mFormerOutbound = former.outbound;
        mFormerInbound = former.inbound;
        if (mRtp) mRtp->inheritDtls(former.rtp);
        if (mRtcp) mRtcp->inheritDtls(former.rtcp);
    });
}

}  // namespace flowmanager
