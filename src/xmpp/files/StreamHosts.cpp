#include "StreamHosts.h"

#include <charconv>

#include "base/DnsUtil.h"
#include "base/LogSubsystem.h"

namespace Orvane::XmppFileTransfer {

std::vector<StreamHost> localStreamHosts(const std::string& jid, int port) {
    std::vector<StreamHost> hosts;
    if (port == 0) return hosts;
    try {
        for (const auto& [interface, address] : resip::DnsUtil::getInterfaces()) {
            if (resip::DnsUtil::isIpv4Text(address))
                hosts.push_back({jid, address.toString(), port});
        }
    } catch (const std::exception& error) {
        LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER, "No addresses: " << error.what());
    }
    return hosts;
}

StreamHost readStreamHost(std::string_view text) {
    StreamHost result;
    constexpr std::string_view kJid = ";jid=";
    const std::size_t end = std::min(text.find(';'), text.size());
    if (const std::size_t jid = text.find(kJid); jid != text.npos) {
        const std::string_view value = text.substr(jid + kJid.size());
        result.jid = value.substr(0, value.find(';'));
    }
    std::string_view host = text.substr(0, end);
    // Only behind the brackets of an IPv6 address does a colon begin the port.
    const std::size_t colon = host.find(':', host.starts_with('[') ? host.find(']') : 0);
    if (colon != host.npos) {
        std::from_chars(host.data() + colon + 1, host.data() + host.size(), result.port);
        host = host.substr(0, colon);
    }
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    result.host = host;
    return result;
}

}  // namespace Orvane::XmppFileTransfer
