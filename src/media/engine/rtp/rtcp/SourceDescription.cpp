#include "SourceDescription.h"

namespace webrtc {
inline namespace engine {

void SourceDescription::write(resip::ByteWriter& out) const {
    constexpr std::uint8_t kCname = 1;
    const std::string name = cname.substr(0, 255);
    const RtcpPacket::Writer packet(out, kType, 1);
    out.u32(ssrc);
    out.u8(kCname);
    out.u8(static_cast<std::uint32_t>(name.size()));
    out.bytes({reinterpret_cast<const std::uint8_t*>(name.data()), name.size()});
    out.u8(0);  // ends the list
}

}  // namespace engine
}  // namespace webrtc
