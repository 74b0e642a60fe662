#pragma once

#include <atomic>
#include <mutex>
#include <span>

#include "RtpStreamImpl.h"
#include "media/engine/Transport.h"
#include "media/transport/Flow.h"

namespace webrtc_recon {

/// The bridge between one channel of the engine and the flows of its media stream, for as long as
/// the channel sends or receives.
///
/// The engine's threads send through it, a media transports reactor brings what arrives. Whoever
/// made it ends both: `Flow::setHandler(nullptr)`, then the channel's use of it.
class ReFlowTransport final : public webrtc::Transport, public flowmanager::FlowHandler {
public:
    /// Counts on through all the bridges of a channel.
    struct Received {
        std::atomic<std::uint32_t> rtp{0};
        std::atomic<std::uint32_t> rtcp{0};
    };

    /// Gives a packet to the channel, on a media transports reactor. 0, or -1 when it is refused.
    using Deliver = std::function<int(std::span<const std::uint8_t> packet, bool isRtcp)>;

    /// What is sent reaches the peer from now on, or another peer. There, too.
    using WayOpened = std::function<void()>;

    /// `rtcp` may be null. `medium` is for the log.
    ReFlowTransport(
        const flowmanager::Flow& rtp, const flowmanager::Flow* rtcp, const char* medium,
        Deliver deliver, std::shared_ptr<Received> received, WayOpened wayOpened = [] {});

    /// Reports leave on the RTP flow.
    void setRtcpMux(bool on) { mRtcpMux = on; }

    /// The source of the first RTP packet; an empty one before.
    resip::Tuple getRemoteTuple() const;

    int SendPacket(int channel, const void* data, std::size_t length) override;
    int SendRTCPPacket(int channel, const void* data, std::size_t length) override;
    bool isTransportReady() override { return mRtp->isReadyToSend(); }

private:
    void onReceiveSuccess(flowmanager::Flow& flow, const resip::Tuple& source,
                          std::span<const std::uint8_t> packet, bool isRtcp) override;
    void onWayOpened(flowmanager::Flow& flow) override;
    void onReceiveFailure(flowmanager::Flow& flow, const reTurn::asio_error_code& error) override;
    void onFlowDestroyed(flowmanager::Flow&) override {}

    const char* const mMedium;
    const Deliver mDeliver;
    const std::shared_ptr<flowmanager::FlowSender> mRtp;
    const std::shared_ptr<flowmanager::FlowSender> mRtcp;  ///< null without a flow of its own
    const std::shared_ptr<Received> mReceived;
    const WayOpened mWayOpened;
    std::atomic<bool> mRtcpMux{false};

    // Of the reactor. RTP and RTCP arrive on one.
    bool mHadRtp = false;
    bool mHadRtcp = false;

    mutable std::mutex mRemoteMutex;  ///< the reactor sets it once, the worker reads it
    resip::Tuple mRemote;
};

}  // namespace webrtc_recon
