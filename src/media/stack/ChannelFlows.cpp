#include "ChannelFlows.h"

namespace webrtc_recon {

ChannelFlows::ChannelFlows(std::shared_ptr<flowmanager::Flow> rtpFlow,
                           std::shared_ptr<flowmanager::Flow> rtcp, const char* medium,
                           ReFlowTransport::Deliver deliver, SetTransport setTransport,
                           ReFlowTransport::WayOpened wayOpened)
    : rtp(std::move(rtpFlow)),
      mRtcp(std::move(rtcp)),
      mMedium(medium),
      mDeliver(std::move(deliver)),
      mSetTransport(std::move(setTransport)),
      mWayOpened(std::move(wayOpened)) {}

void ChannelFlows::connect() {
    if (mBridge) return;
    mBridge = std::make_shared<ReFlowTransport>(*rtp, mRtcp.get(), mMedium, mDeliver, mReceived,
                                                mWayOpened);
    mSetTransport(mBridge.get());
    for (const auto& flow : {rtp, mRtcp}) {
        if (!flow) continue;
        flow->setHandler(mBridge);
        flow->beginReceiving();
    }
}

// Each of these returns when no call into the bridge is under way.
void ChannelFlows::disconnect() {
    if (!mBridge) return;
    rtp->setHandler(nullptr);
    if (mRtcp) mRtcp->setHandler(nullptr);
    mSetTransport(nullptr);
    mLastRemote = mBridge->getRemoteTuple();
    mBridge.reset();
}

void ChannelFlows::setRtcpMux(bool on) {
    if (mBridge) mBridge->setRtcpMux(on);
}

resip::Tuple ChannelFlows::getRemoteTuple() const {
    return mBridge ? mBridge->getRemoteTuple() : mLastRemote;
}

RtpStreamImpl::PacketCounts ChannelFlows::getReceivedPacketCounts() const {
    return {mReceived->rtp, mReceived->rtcp};
}

}  // namespace webrtc_recon
