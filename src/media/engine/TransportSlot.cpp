/*
 * Passes a channel's packets to its current transport, and reports false when there is none or it
 * returns 0 or less. RTP and RTCP have a mutex each, so neither holds up the other.
 */
#include "TransportSlot.h"

#include "Transport.h"

namespace webrtc {
inline namespace engine {

void TransportSlot::set(Transport* transport) {
    // Holding both mutexes means that no call into the old transport is still running on return.
    const std::scoped_lock lock(mSendingRtp, mSendingRtcp);
    mTransport = transport;
}

bool TransportSlot::isReady() {
    const std::lock_guard lock(mSendingRtp);
    return mTransport && mTransport->isTransportReady();
}

bool TransportSlot::sendRtp(std::span<const std::uint8_t> packet) {
    const std::lock_guard lock(mSendingRtp);
    return mTransport && mTransport->SendPacket(mChannel, packet.data(), packet.size()) > 0;
}

bool TransportSlot::sendRtcp(std::span<const std::uint8_t> packet) {
    const std::lock_guard lock(mSendingRtcp);
    return mTransport && mTransport->SendRTCPPacket(mChannel, packet.data(), packet.size()) > 0;
}

}  // namespace engine
}  // namespace webrtc
