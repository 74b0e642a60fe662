#pragma once

#include <string>

#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// Says who a source is (RFC 3550 6.5): its canonical name, which all media of one person have.
struct SourceDescription {
    static constexpr std::uint8_t kType = 202;

    /// Of all sources in the packet that have a name.
    static std::vector<SourceDescription> read(const RtcpPacket& packet);
    void write(resip::ByteWriter& out) const;

    std::uint32_t ssrc = 0;
    std::string cname;  ///< at most 255 bytes
};

}  // namespace engine
}  // namespace webrtc
