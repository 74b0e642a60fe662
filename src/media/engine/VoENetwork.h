#pragma once

#include <cstddef>

#include "Forward.h"

namespace webrtc {
inline namespace engine {

/// Where packets leave and enter.
class VoENetwork {
public:
    static VoENetwork* GetInterface(VoiceEngine* engine);

    virtual int RegisterExternalTransport(int channel, Transport&) = 0;
    virtual int DeRegisterExternalTransport(int channel) = 0;

    /// Any thread, for one channel one at a time. -1 for what is malformed, and while the channel
    /// does not receive; `LastError` stays what it was for the owner.
    virtual int ReceivedRTPPacket(int channel, const void* data, std::size_t length) = 0;
    virtual int ReceivedRTCPPacket(int channel, const void* data, std::size_t length) = 0;

protected:
    ~VoENetwork() = default;
};

}  // namespace engine
}  // namespace webrtc
