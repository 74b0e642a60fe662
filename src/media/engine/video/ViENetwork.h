#pragma once

#include <cstddef>

namespace webrtc {
inline namespace engine {

class Transport;
class VideoEngine;

/// How packets leave and arrive.
class ViENetwork {
public:
    static ViENetwork* GetInterface(VideoEngine* engine);

    virtual int RegisterSendTransport(int channel, Transport& transport) = 0;
    virtual int DeregisterSendTransport(int channel) = 0;

    /// Of the network, 576 to 1500 bytes. RTP packets stay 48 bytes below it.
    virtual int SetMTU(int channel, int bytes) = 0;

    /// Any thread, one packet at a time.
    virtual int ReceivedRTPPacket(int channel, const void* data, std::size_t length) = 0;
    virtual int ReceivedRTCPPacket(int channel, const void* data, std::size_t length) = 0;

    /// Limits of the send rate in bit/s. 0, 0, 0: by the size of the picture that goes out.
    virtual int SetBitrateConfig(int channel, int min, int start, int max) = 0;

protected:
    ~ViENetwork() = default;
};

}  // namespace engine
}  // namespace webrtc
