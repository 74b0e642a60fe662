/*
 * Reads canonical names out of source descriptions, and writes a description of one source with
 * just that item.
 */
#include "SourceDescription.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint8_t kCname = 1;

}  // namespace

std::vector<SourceDescription> SourceDescription::read(const RtcpPacket& packet) {
    std::vector<SourceDescription> sources;
    resip::ByteReader reader(packet.body);
    for (int i = 0; i < packet.count && reader.left() >= 4; ++i) {
        SourceDescription source{reader.u32(), {}};
        std::size_t size = 0;
        // An item of type 0 ends the list and has no length byte.
        while (const std::uint8_t item = reader.u8()) {
            const auto text = reader.bytes(reader.u8());
            if (item == kCname) source.cname.assign(text.begin(), text.end());
            size += 2 + text.size();
        }
        // The ending zero counts, too: after 10 bytes of items it makes 11, so one more is
        // skipped. A last source without its filling is tolerated.
        reader.bytes(std::min(3 - size % 4, reader.left()));  // to the next 32 bits
        if (reader.ok() && !source.cname.empty()) sources.push_back(std::move(source));
    }
    return sources;
}

void SourceDescription::write(resip::ByteWriter& out) const {
    // The length has to fit into one byte.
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
