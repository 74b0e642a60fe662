#pragma once

#include <orvane/WebSocketServerManager.h>

#include <memory>

namespace boost::asio::ssl {
class context;
}

namespace Orvane::WebSocketServer {

/// A TLS context as the settings describe it now. Throws std::runtime_error with what cannot be
/// used: the certificate, the private key or the ciphers.
std::shared_ptr<boost::asio::ssl::context> makeServerTls(const WebSocketServerSettings& settings);

}  // namespace Orvane::WebSocketServer
