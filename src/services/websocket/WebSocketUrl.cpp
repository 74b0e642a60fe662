/*
 * Takes a ws, wss, http or https URL apart into host, port and request target, and puts host and
 * port together again. Parsing cuts off the scheme, then the target, then splits what stands
 * between them; text that does not fit gives nullopt. A parsed port is never empty, because the
 * scheme's default stands in for a missing one.
 */
#include <algorithm>

#include "WebSocketConnection.h"
#include "base/StringConversion.h"

namespace Orvane::WebSocket {

std::optional<WebSocketUrl> WebSocketUrl::parse(const std::string& text) {
    const auto isUnfit = [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 127; };
    if (std::any_of(text.begin(), text.end(), isUnfit)) return std::nullopt;
    const auto schemeEnd = text.find("://");
    if (schemeEnd == std::string::npos) return std::nullopt;
    const std::string scheme = text.substr(0, schemeEnd);
    WebSocketUrl url;
    url.isSecure = scheme == "wss" || scheme == "https";
    if (!url.isSecure && scheme != "ws" && scheme != "http") return std::nullopt;

    const auto start = schemeEnd + 3;
    const auto end = std::min(text.find_first_of("/?#", start), text.size());
    std::string authority = text.substr(start, end - start);
    url.target = text.substr(end, text.find('#', end) - end);
    if (!url.target.starts_with('/')) url.target.insert(0, "/");

    if (authority.starts_with('[')) {
        const auto bracket = authority.find(']');
        if (bracket == std::string::npos) return std::nullopt;
        url.host = authority.substr(1, bracket - 1);
        authority.erase(0, bracket + 1);
        if (!authority.empty() && authority[0] != ':') return std::nullopt;
    } else {
        url.host = authority.substr(0, authority.find(':'));
        authority.erase(0, url.host.size());
    }
    url.port = authority.empty() ? "" : authority.substr(1);
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    // The limit of five characters is tested first, so that atoi cannot overflow. "host:" passes
    // with an empty port and gets the default below; port 0 passes as well.
    if (url.host.empty() || url.host.find('@') != std::string::npos || url.port.size() > 5 ||
        !std::all_of(url.port.begin(), url.port.end(), isDigit) ||
        std::atoi(url.port.c_str()) > 0xFFFF) {
        return std::nullopt;
    }
    if (url.port.empty()) url.port = url.isSecure ? "443" : "80";
    return url;
}

// A host with a colon is an IPv6 address and gets back the brackets that parse took off.
std::string WebSocketUrl::authority() const {
    const std::string name = host.find(':') == std::string::npos ? host : "[" + host + "]";
    return port == (isSecure ? "443" : "80") ? name : name + ":" + port;
}

}  // namespace Orvane::WebSocket
