/*
 * Reads an application packet from RTCP: the subtype comes from the header's count, the name
 * follows the sender, and what remains is copied. A body below eight bytes gives nothing.
 */
#include "ApplicationData.h"

namespace webrtc {
inline namespace engine {

std::optional<ApplicationData> ApplicationData::read(const RtcpPacket& packet) {
    resip::ByteReader reader(packet.body);
    ApplicationData application;
    application.subType = packet.count;
    reader.u32();  // its sender
    application.name = reader.u32();
    if (!reader.ok()) return std::nullopt;
    const auto data = reader.bytes(reader.left());
    application.data.assign(data.begin(), data.end());
    return application;
}

}  // namespace engine
}  // namespace webrtc
