#include "services/conferencing/JoinUrl.h"

#include <cstdlib>

#include "services/websocket/WebSocketConnection.h"

/// Whatever somebody calls a link to a conference: it leads to the server that it names.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Orvane;
    const auto link = DOVRIN::JoinUrl::parse({reinterpret_cast<const char*>(data), size}, "dovrin");
    if (!link || link->port > 65535) return 0;
    const auto url = WebSocket::WebSocketUrl::parse(link->webSocketUrl(true));
    if (!url) std::abort();
    const bool isIpv6 = link->server.startsWith("[");
    if ((isIpv6 ? "[" + url->host + "]" : url->host) != link->server.toString()) std::abort();
    if (url->port != std::to_string(link->port) || url->target != "/join") std::abort();
    return 0;
}
