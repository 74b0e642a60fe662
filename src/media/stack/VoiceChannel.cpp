#include "VoiceChannel.h"

#include "EngineInterfaces.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoENetwork.h"

namespace webrtc_recon {

VoiceChannel::VoiceChannel(EngineInterfaces& engine, resip::Reactor& worker,
                           std::shared_ptr<flowmanager::Flow> rtp,
                           std::shared_ptr<flowmanager::Flow> rtcp)
    : rtpFlow(std::move(rtp)),
      mEngine(engine),
      mRtcpFlow(std::move(rtcp)),
      mNumber(engine.base->CreateChannel()),
      mCloseTimer(&worker) {}

VoiceChannel::~VoiceChannel() {
    end(false);
}

void VoiceChannel::end(bool keepDeviceOpen) {
    if (mNumber < 0) return;
    disconnect();
    mCloseTimer.cancel();
    mEngine.base->DeleteChannel(std::exchange(mNumber, -1), keepDeviceOpen);
}

void VoiceChannel::connect() {
    if (mBridge || mNumber < 0) return;
    mBridge = std::make_shared<ReFlowTransport>(*mEngine.network, mNumber, *rtpFlow,
                                                mRtcpFlow.get(), mReceived);
    mEngine.network->RegisterExternalTransport(mNumber, *mBridge);
    for (const auto& flow : {rtpFlow, mRtcpFlow}) {
        if (!flow) continue;
        flow->setHandler(mBridge);
        flow->beginReceiving();
    }
}

// Each of these returns when no call into the bridge is under way.
void VoiceChannel::disconnect() {
    if (!mBridge) return;
    rtpFlow->setHandler(nullptr);
    if (mRtcpFlow) mRtcpFlow->setHandler(nullptr);
    mEngine.network->DeRegisterExternalTransport(mNumber);
    mLastRemote = mBridge->getRemoteTuple();
    mBridge.reset();
}

void VoiceChannel::setRtcpMux(bool on) {
    if (mBridge) mBridge->setRtcpMux(on);
}

void VoiceChannel::stopPlaying(int delayMs) {
    if (delayMs < 1) return onTimer(StopPlaying, nullptr);
    doLater(StopPlaying, delayMs);
}

void VoiceChannel::endLater(int ms) {
    disconnect();
    doLater(End, ms);
}

void VoiceChannel::doLater(Due what, int ms) {
    mCloseTimer.expires_from_now(static_cast<std::uint32_t>(ms));
    mCloseTimer.async_wait(this, what, nullptr);
}

void VoiceChannel::onTimer(unsigned short what, void*) {
    if (what == End) return end(false);
    mEngine.base->StopReceive(mNumber);
    mEngine.base->StopPlayout(mNumber);
}

resip::Tuple VoiceChannel::getRemoteTuple() const {
    return mBridge ? mBridge->getRemoteTuple() : mLastRemote;
}

RtpStreamImpl::PacketCounts VoiceChannel::getReceivedPacketCounts() const {
    return {mReceived->rtp, mReceived->rtcp};
}

}  // namespace webrtc_recon
