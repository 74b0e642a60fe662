#pragma once

#include <optional>

#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// What applications tell each other (RFC 3550 6.7).
struct ApplicationData {
    static constexpr std::uint8_t kType = 204;

    static std::optional<ApplicationData> read(const RtcpPacket& packet);

    std::uint8_t subType = 0;
    std::uint32_t name = 0;  ///< four letters
    std::vector<std::uint8_t> data;
};

}  // namespace engine
}  // namespace webrtc
