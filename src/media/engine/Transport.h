#pragma once

#include <cstddef>

namespace webrtc {
inline namespace engine {

/// Takes the packets of a channel to its peer. Called on the engine's audio, encoder and module
/// threads: copy and return, and call nothing of the engine that is not for any thread.
class Transport {
public:
    virtual ~Transport() = default;

    /// One RTP packet of at most 1500 bytes, in the order of its numbers and never two at once.
    /// More than 0 says that it was sent.
    virtual int SendPacket(int channel, const void* data, std::size_t length) = 0;

    /// One compound RTCP packet, perhaps while an RTP packet is under way on another thread.
    virtual int SendRTCPPacket(int channel, const void* data, std::size_t length) = 0;

    /// Asked before a payload is passed through from another channel, and before a digit.
    virtual bool isTransportReady() { return true; }
};

}  // namespace engine
}  // namespace webrtc
