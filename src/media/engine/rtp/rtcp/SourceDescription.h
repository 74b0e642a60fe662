#pragma once

#include <string>

#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// Says who a source is (RFC 3550 6.5). Of ours that is its canonical name; nobody asks for a
/// peer's.
struct SourceDescription {
    static constexpr std::uint8_t kType = 202;

    void write(resip::ByteWriter& out) const;

    std::uint32_t ssrc = 0;
    std::string cname;  ///< at most 255 bytes
};

}  // namespace engine
}  // namespace webrtc
