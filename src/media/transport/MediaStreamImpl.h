#pragma once

#include <atomic>
#include <mutex>

#include "FlowImpl.h"
#include "IceAgent.h"
#include "MediaKeys.h"
#include "MediaStream.h"
#include "TurnSocketFactory.h"

namespace dtls {
class DtlsFactory;
}

namespace flowmanager {

/// The stream behind a MediaStreamPtr. Its flows tell it how they get on; it tells the handler what
/// holds for both.
class MediaStreamImpl final : public MediaStream,
                              public std::enable_shared_from_this<MediaStreamImpl> {
public:
    /// What the owner has asked for; of the reactor once the stream exists.
    struct Settings {
        NatTraversalMode mode = NoNatTraversal;
        resip::Data serverHost;
        std::uint16_t serverPort = 0;
        resip::Data user, password;
        bool turnInIce = false;
        unsigned mediaKind = 0;
        resip::Data icePassword;  ///< signs the checks of the peer
    };

    ~MediaStreamImpl() = default;
    static MediaStreamPtr create(std::shared_ptr<resip::Reactor> reactor,
                                 std::shared_ptr<resip::Resolver> resolver,
                                 std::shared_ptr<TurnSocketFactory> sockets,
                                 MediaStreamHandler& handler, Settings settings);
    /// Makes the flows; their sockets open on the reactor. An empty `rtcp`: no flow for it.
    void initialize(const reTurn::StunTuple& rtp, const reTurn::StunTuple& rtcp);
    /// On the reactor, once the phone's key is there.
    void enableDtls(const std::shared_ptr<dtls::DtlsFactory>& dtls);

    // ---- For the owner

    std::uint64_t id() const override { return mId; }
    void shutdown() override;
    void resetFlows() override;
    std::shared_ptr<Flow> rtpFlow() const override { return mRtp; }
    std::shared_ptr<Flow> rtcpFlow() const override { return mRtcp; }
    void setPeerHost(const resip::GenericIPAddress& host) override;
    void setIcePassword(const resip::Data& local) override;
    void setIceUsernameAndPassword(const resip::Data& remoteColonLocalUfrag,
                                   const resip::Data& remotePassword) override;
    void disableIce() override;
    bool isHeardWithoutIce() const override { return mIsHeardWithoutIce; }
    void setRtcpMux(bool mux) override;
    void setSrtpOutboundActive(bool active) override;
    void createInboundSRTPSession(SrtpKey key) override;
    void createOutboundSRTPSession(SrtpKey key) override;
    MediaKeys handOverKeys() override;
    void inheritKeys(MediaKeys former) override;
    bool hasInboundSrtpSession() const override { return mHasInbound; }
    bool isDtlsEnabled() const override { return mHasDtls; }

    // ---- For its flows, on the reactor

    const Settings& settings() const noexcept { return mSettings; }
    bool mayLackServer() const noexcept { return mMayLackServer; }
    const std::shared_ptr<resip::Reactor>& reactor() const noexcept { return mReactor; }
    const std::shared_ptr<resip::Resolver>& resolver() const noexcept { return mResolver; }
    TurnSocketFactory& sockets() const noexcept { return *mSockets; }
    const std::shared_ptr<dtls::DtlsFactory>& dtls() const noexcept { return mDtls; }
    IceAgent& ice() noexcept { return mIce; }
    /// Whether media go where checks lead, not where the peer's description says.
    bool usesIce() const noexcept { return mSettings.mode == Ice && !mIce.hasFailed(); }

    const std::optional<resip::GenericIPAddress>& peerHost() const noexcept { return mPeerHost; }

    FlowImpl* rtp() const noexcept { return mRtp.get(); }
    /// The RTCP flow, unless RTCP goes by the RTP flow or not at all.
    FlowImpl* separateRtcp() const;
    bool areFlowsReady() const;
    bool isRtcpMuxed() const noexcept { return mRtcpMux; }

    /// Nothing may pass in clear.
    bool isSecure() const noexcept { return mSecure; }
    void requireSecurity();
    const std::shared_ptr<SrtpSession>& outboundSession() const noexcept { return mOutbound; }
    const std::shared_ptr<SrtpSession>& inboundSession() const noexcept { return mInbound; }
    /// The peer signs RTCP so, and wants the same.
    void useShortRtcpTags();

    void onFlowReady(unsigned component);
    void onFlowError(unsigned component, unsigned code);
    void onRelayLost();
    void onHeard() {
        if (!mIsHeardWithoutIce) mIsHeardWithoutIce = true;
    }
    void onIceComplete(bool controlling);
    void onIceFailed(bool controlling);
    void onDtlsBegun() { mHasDtls = true; }
    void onDtlsEstablished();
    void onDtlsFailed(DtlsFailure why);
    /// A path, a key or a rule has changed that both flows may go by.
    void publishRoutes();

private:
    MediaStreamImpl(std::shared_ptr<resip::Reactor> reactor,
                    std::shared_ptr<resip::Resolver> resolver,
                    std::shared_ptr<TurnSocketFactory> sockets, MediaStreamHandler& handler,
                    Settings settings);

    /// Runs `work` on the reactor, unless the stream ends before.
    template <typename Work>
    void post(Work work);
    /// Calls the handler with `news`, unless the owner has left.
    template <typename News>
    void tell(News news);
    void openFlows();
    void endFlows();
    void gatherWithoutServer();
    RtpRtcpTuples tuples() const;
    template <typename Work>
    void forEachFlow(Work work);

    const std::uint64_t mId;
    const std::shared_ptr<resip::Reactor> mReactor;
    const std::shared_ptr<resip::Resolver> mResolver;
    const std::shared_ptr<TurnSocketFactory> mSockets;
    const bool mMayLackServer;  ///< its own addresses may do, also when the peer speaks no ICE
    std::shared_ptr<MediaStreamImpl> mSelf;  ///< until `shutdown`
    bool mIsNew = true;

    std::shared_ptr<FlowImpl> mRtp, mRtcp;  ///< change only while the owner waits, or has left

    // Written by the reactor, read by the owner too.
    std::atomic<bool> mHasInbound{false};
    std::atomic<bool> mHasDtls{false};
    std::atomic<bool> mIsHeardWithoutIce{false};

    /// Held while the handler is called, so that `shutdown` waits for that alone. A handler may
    /// shut the stream down.
    std::recursive_mutex mHandlerMutex;
    MediaStreamHandler* mHandler;  ///< null after `shutdown`

    // Of the reactor alone.
    bool mEnded = false;
    std::shared_ptr<dtls::DtlsFactory> mDtls;  ///< null: no key, or not yet
    Settings mSettings;
    std::optional<resip::GenericIPAddress> mPeerHost;
    unsigned mLastError = 0;  ///< what one flow lacks, the other lacks as well: told once
    bool mRtcpMux = false;
    bool mSecure = false;
    std::shared_ptr<SrtpSession> mInbound, mOutbound;
    std::shared_ptr<SrtpSession> mFormerInbound, mFormerOutbound;  // of the stream before
    IceAgent mIce;
};

}  // namespace flowmanager
