#pragma once

#include <cstdint>
#include <mutex>
#include <span>

#include "Forward.h"

namespace webrtc {
inline namespace engine {

/// The way of a channel's packets to its peer, which comes and goes. Any thread; RTP and RTCP leave
/// side by side, each one packet at a time.
class TransportSlot {
public:
    explicit TransportSlot(int channel) : mChannel(channel) {}

    /// Null takes the transport away and returns when no packet is being given to it.
    void set(Transport* transport);
    /// The owner's thread.
    bool isSet() const { return mTransport != nullptr; }

    bool isReady();
    bool sendRtp(std::span<const std::uint8_t> packet);
    bool sendRtcp(std::span<const std::uint8_t> packet);

private:
    const int mChannel;
    std::mutex mSendingRtp, mSendingRtcp;  // who changes the transport takes both
    Transport* mTransport = nullptr;
};

}  // namespace engine
}  // namespace webrtc
