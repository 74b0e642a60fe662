#pragma once

#include <cstdint>
#include <span>

namespace flowmanager {

/// The way out of a flow. Any thread, several at once. May outlive the flow: then it drops.
class FlowSender {
public:
    virtual ~FlowSender() = default;
    /// Protects and sends a copy. What cannot leave now is dropped.
    virtual void send(std::span<const std::uint8_t> packet, bool isRtcp) = 0;
    /// Once true, it stays so.
    virtual bool isReadyToSend() const = 0;
};

}  // namespace flowmanager
