#pragma once

#include <orvane/WebSocketServerManager.h>

#include <memory>
#include <string>

namespace boost::asio::ssl {
class context;
}

namespace Orvane::WebSocketServer {

/// The TLS context that all guests share, until certificate, key or ciphers are others.
class ServerTls {
public:
    /// As the settings describe it now. Throws std::runtime_error with what cannot be used: the
    /// certificate, the private key or the ciphers.
    std::shared_ptr<boost::asio::ssl::context> get(const WebSocketServerSettings& settings);

private:
    std::string mMadeOf;
    std::shared_ptr<boost::asio::ssl::context> mContext;
};

}  // namespace Orvane::WebSocketServer
