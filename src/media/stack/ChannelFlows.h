#pragma once

#include "ReFlowTransport.h"

namespace webrtc_recon {

/// The flows of one stream, and the bridge between them and its channel while packets pass. Phone's
/// worker.
class ChannelFlows {
public:
    /// Gives the channel its transport, or takes it away with null; then it returns when no packet
    /// is being sent.
    using SetTransport = std::function<void(webrtc::Transport*)>;

    /// `rtcp` may be null.
    ChannelFlows(
        std::shared_ptr<flowmanager::Flow> rtp, std::shared_ptr<flowmanager::Flow> rtcp,
        const char* medium, ReFlowTransport::Deliver deliver, SetTransport setTransport,
        ReFlowTransport::WayOpened wayOpened = [] {});
    ~ChannelFlows() { disconnect(); }

    /// Packets pass from here on. Does nothing while they do.
    void connect();
    void disconnect();
    void setRtcpMux(bool on);

    /// Where the first packet came from; an empty one before.
    resip::Tuple getRemoteTuple() const;
    RtpStreamImpl::PacketCounts getReceivedPacketCounts() const;

    const std::shared_ptr<flowmanager::Flow> rtp;

private:
    const std::shared_ptr<flowmanager::Flow> mRtcp;
    const char* const mMedium;
    const ReFlowTransport::Deliver mDeliver;
    const SetTransport mSetTransport;
    const ReFlowTransport::WayOpened mWayOpened;
    std::shared_ptr<ReFlowTransport> mBridge;  ///< while packets pass
    resip::Tuple mLastRemote;                  ///< of the bridge before
    const std::shared_ptr<ReFlowTransport::Received> mReceived =
        std::make_shared<ReFlowTransport::Received>();
};

}  // namespace webrtc_recon
