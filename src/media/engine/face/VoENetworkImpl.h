/*
 * Declares the network interface over a borrowed `EngineCore`, which must outlive it. A registered
 * transport is taken by reference and not owned, so it must live until it is deregistered.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoENetwork.h"

namespace webrtc {
inline namespace engine {

class VoENetworkImpl final : public VoENetwork {
public:
    explicit VoENetworkImpl(EngineCore& core) : mCore(core) {}

    int RegisterExternalTransport(int channel, Transport& transport) override;
    int DeRegisterExternalTransport(int channel) override;
    int ReceivedRTPPacket(int channel, const void* data, std::size_t length) override;
    int ReceivedRTCPPacket(int channel, const void* data, std::size_t length) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
