#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace webrtc {
inline namespace engine {

/// A view over a received packet (RFC 3550 5.1); it ends with the bytes.
struct RtpPacket {
    /// Null for what is none, or has parts that reach past its end.
    static std::optional<RtpPacket> parse(std::span<const std::uint8_t> bytes);

    std::uint8_t payloadType = 0;
    bool marker = false;
    std::uint16_t sequenceNumber = 0;
    std::uint32_t timestamp = 0;
    std::uint32_t ssrc = 0;
    std::span<const std::uint8_t> payload;  ///< without extension and padding; may be empty
    std::span<const std::uint8_t> extensions;

    /// The number under which the packet left among all of its sender (RFC 8285 4.2), if it has one
    /// in this extension.
    std::optional<std::uint16_t> transportNumber(int extension) const;
};

}  // namespace engine
}  // namespace webrtc
