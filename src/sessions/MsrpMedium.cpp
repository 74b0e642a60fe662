#include "MsrpMedium.h"

#include "base/Clock.h"
#include "base/GenericIPAddress.h"

namespace Orvane::Sessions {

std::optional<MsrpMedium> MsrpMedium::read(const resip::SdpMedium& line) {
    if (line.port == 0 || !line.protocol.equalsNoCase("TCP/MSRP")) return std::nullopt;
    MsrpMedium medium;
    medium.path = Msrp::parsePath(line.getFirstValue("path"));
    if (medium.path.empty() || medium.path.front().isSecure) return std::nullopt;
    medium.isPeerActive = line.getFirstValue("setup").equalsNoCase("active");
    return medium;
}

Msrp::Uri neighbourOf(const std::vector<Msrp::Uri>& path, const resip::SdpMedium& line) {
    Msrp::Uri neighbour = path.front();
    if (path.size() > 1 || line.connections().empty()) return neighbour;  // a relay is what it says
    const resip::Data& host = line.connections().front().address;
    const auto address = resip::GenericIPAddress::parse(host);
    if (!address || address->isAnyAddress()) return neighbour;
    neighbour.host = host.toString();
    neighbour.port = line.port;
    return neighbour;
}

resip::SdpMedium makeMsrpLine(const Msrp::Uri& local, std::string_view direction,
                              std::string_view acceptTypes, std::string_view wrappedTypes) {
    resip::SdpMedium line("message", local.port, "TCP/MSRP");
    line.formats = {"*"};
    if (local.port) line.addConnection(resip::SdpConnection(resip::Data(local.host)));
    line.addAttribute("accept-types", acceptTypes);
    if (!wrappedTypes.empty()) line.addAttribute("accept-wrapped-types", wrappedTypes);
    if (local.port) {
        line.addAttribute("path", local.text());
        line.addAttribute(direction);
    }
    return line;
}

void addSetup(resip::SdpMedium& line, bool isActive) {
    line.addAttribute("setup", isActive ? "active" : "passive");
    line.addAttribute("connection", "new");
}

resip::SdpContents makeDescription(std::string_view creator, std::string_view address) {
    resip::SdpContents sdp;
    const std::uint64_t now = resip::Clock::wallMicros();
    sdp.session().origin = resip::SdpOrigin(creator, now, now, address);
    sdp.session().name = " ";
    return sdp;
}

resip::SdpMedium refusedLine(const resip::SdpMedium& offered) {
    resip::SdpMedium line(offered.name, 0, offered.protocol);
    line.codecs = offered.codecs;
    line.formats = offered.formats;
    return line;
}

}  // namespace Orvane::Sessions
