/*
 * Joins a numbered channel of the voice engine to the flows that carry its packets: received
 * datagrams enter the engine under that number, and the engine gets or loses the transport it
 * sends by. One timer serves both the delayed stop of playback and the delayed end, and the
 * timer's handler tells them apart by the code it was armed with. The destructor and the timer
 * both end the channel through the same method.
 */
#include "VoiceChannel.h"

#include "EngineInterfaces.h"
#include "StreamLog.h"
#include "media/engine/VoEBase.h"
#include "media/engine/VoENetwork.h"

namespace webrtc_recon {

VoiceChannel::VoiceChannel(EngineInterfaces& engine, resip::Reactor& worker,
                           std::shared_ptr<flowmanager::Flow> rtp,
                           std::shared_ptr<flowmanager::Flow> rtcp)
    : mEngine(engine),
      mNumber(engine.base->CreateChannel()),
      mFlows(
          std::move(rtp), std::move(rtcp), "audio",
          [this](auto packet, bool isRtcp) { return receive(packet, isRtcp); },
          [this](webrtc::Transport* transport) { setTransport(transport); }),
      mCloseTimer(&worker) {}

VoiceChannel::~VoiceChannel() {
    end(false);
}

void VoiceChannel::end(bool keepDeviceOpen) {
    if (mNumber < 0) return;
    LOG_AT(Debug, kStreamLog, "mVoEBase->DeleteChannel " << mNumber);
    mFlows.disconnect();
    mCloseTimer.cancel();
    // The number becomes -1 before the engine is called, so a second end, such as the
    // destructor's, returns at once.
    mEngine.base->DeleteChannel(std::exchange(mNumber, -1), keepDeviceOpen);
}

int VoiceChannel::receive(std::span<const std::uint8_t> packet, bool isRtcp) {
    webrtc::VoENetwork& network = *mEngine.network;
    return isRtcp ? network.ReceivedRTCPPacket(mNumber, packet.data(), packet.size())
                  : network.ReceivedRTPPacket(mNumber, packet.data(), packet.size());
}

void VoiceChannel::setTransport(webrtc::Transport* transport) {
    transport ? mEngine.network->RegisterExternalTransport(mNumber, *transport)
              : mEngine.network->DeRegisterExternalTransport(mNumber);
}

void VoiceChannel::stopPlaying(int delayMs) {
    // Below 1 ms no timer is armed: the engine is told before this returns.
    if (delayMs < 1) return onTimer(StopPlaying, nullptr);
    doLater(StopPlaying, delayMs);
}

void VoiceChannel::endLater(int ms) {
    // The flows are let go at once, but the number stays until the timer runs out.
    mFlows.disconnect();
    doLater(End, ms);
}

void VoiceChannel::doLater(Due what, int ms) {
    LOG_AT(Debug, kStreamLog, "Schedule RtpStreamImpl::closeAudioDevice in " << ms << "ms");
    mCloseTimer.expires_from_now(static_cast<std::uint32_t>(ms));
    mCloseTimer.async_wait(this, what, nullptr);
}

void VoiceChannel::onTimer(unsigned short what, void*) {
    LOG_AT(Debug, kStreamLog,
           "RtpStreamImpl::closeAudioDevice " << mNumber << ", " << (what == End));
    if (what == End) return end(false);
    // The channel itself stays, number and all; only `end` deletes it.
    mEngine.base->StopReceive(mNumber);
    mEngine.base->StopPlayout(mNumber);
}

}  // namespace webrtc_recon
