#pragma once

#include <string_view>

#include "SOCKS5Bytestream.h"

namespace Orvane::XmppFileTransfer {

/// Our own addresses, but for those that nobody else reaches.
std::vector<StreamHost> localStreamHosts(const std::string& jid, int port);

/// Reads "proxy.example.org:7777;jid=proxy.example.org".
StreamHost readStreamHost(std::string_view text);

}  // namespace Orvane::XmppFileTransfer
