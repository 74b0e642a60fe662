/*
 * Gives a channel the transport that it sends through, and passes it the packets that arrive from
 * outside. A transport must be deregistered before another can take its place, and the core
 * updates its modules after either change.
 */
#include "VoENetworkImpl.h"

namespace webrtc {
inline namespace engine {

int VoENetworkImpl::RegisterExternalTransport(int id, Transport& transport) {
    const auto channel = mCore.channel(id, "RegisterExternalTransport");
    if (!channel) return -1;
    if (channel->hasTransport()) {
        return mCore.fail(8088, "RegisterExternalTransport() external transport already enabled");
    }
    channel->setTransport(&transport);
    // Comes after the change, so that the core sees the channel with its new transport.
    mCore.updateModules(*channel);
    return 0;
}

int VoENetworkImpl::DeRegisterExternalTransport(int id) {
    const auto channel = mCore.channel(id, "DeRegisterExternalTransport");
    if (!channel) return -1;
    channel->setTransport(nullptr);
    mCore.updateModules(*channel);
    return 0;
}

int VoENetworkImpl::ReceivedRTPPacket(int id, const void* data, std::size_t length) {
    // Looked up without an operation's name, unlike above; an unknown channel simply gives -1, as
    // does a refused packet.
    const auto channel = mCore.findChannel(id);
    const bool taken =
        channel && channel->received({static_cast<const std::uint8_t*>(data), length});
    return taken ? 0 : -1;
}

int VoENetworkImpl::ReceivedRTCPPacket(int id, const void* data, std::size_t length) {
    const auto channel = mCore.findChannel(id);
    const bool taken =
        channel && channel->receivedRtcp({static_cast<const std::uint8_t*>(data), length});
    return taken ? 0 : -1;
}

}  // namespace engine
}  // namespace webrtc
