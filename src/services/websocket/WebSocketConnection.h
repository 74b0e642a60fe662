#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace boost::asio {
class io_context;
namespace ssl {
class context;
}
}  // namespace boost::asio

namespace resip {
class BaseSecurity;
struct TlsConnectionInfo;
}  // namespace resip

namespace Orvane::WebSocket {

class Backlog;
class Turns;

struct WebSocketUrl {
    bool isSecure = true;
    std::string host;  ///< an IPv6 address without its brackets
    std::string port;
    std::string target;  ///< path and query

    /// wss, ws, https or http. Nothing for what is no address of a WebSocket.
    static std::optional<WebSocketUrl> parse(const std::string& text);
    std::string authority() const;
};

/// One WebSocket (RFC 6455), of either end. Lives on the thread of its context, and keeps itself
/// until its socket is closed: whoever lets go of it after `close` waits for nobody.
class WebSocketConnection {
public:
    /// Never called from inside a call to the connection.
    class Owner {
    public:
        virtual void onOpen(WebSocketConnection& connection) = 0;
        virtual void onMessage(WebSocketConnection& connection, std::string payload) = 0;
        /// Once, whatever happens. 1006 without a closing frame from there, 0 without a pong, 1009
        /// after a message above 32 MB.
        virtual void onClosed(WebSocketConnection& connection, std::uint16_t code,
                              const std::string& reason) = 0;

    protected:
        ~Owner() = default;
    };

    /// How to reach a server, and whom to take for it.
    struct Server {
        WebSocketUrl url;
        std::shared_ptr<resip::BaseSecurity> security;  ///< for a secure one
        /// Asked about the server's certificate. In `failures` it finds OtherHost when that does
        /// not stand for the host (RFC 6125).
        std::function<bool(resip::TlsConnectionInfo&)> accepts;
    };
    static std::shared_ptr<WebSocketConnection> dial(boost::asio::io_context& context,
                                                     Server server, std::weak_ptr<Owner> owner);

    /// Serves whoever came in on the TCP socket with this descriptor, and takes that over. `tls`
    /// may be null. Handshakes take turns.
    static std::shared_ptr<WebSocketConnection> accept(
        boost::asio::io_context& context, int socket,
        std::shared_ptr<boost::asio::ssl::context> tls, std::weak_ptr<Owner> owner,
        std::shared_ptr<Backlog> backlog, const std::shared_ptr<Turns>& handshakes);

    virtual ~WebSocketConnection() = default;

    /// In order. When 128 MB wait on all lines of a backlog, the one that has waited longest is
    /// closed. False when the connection is closing already.
    virtual bool send(std::string payload, bool isBinary) = 0;
    /// Five seconds without a pong, or a part of a message, end the connection.
    virtual void ping() = 0;
    /// After what waits to be sent. No message comes from now on, and five seconds later the socket
    /// is closed in any case.
    virtual void close(std::uint16_t code, const std::string& reason) = 0;
    /// At once, and without a word. Not from inside a call of the owner.
    virtual void cut() = 0;
    /// From inside `onMessage`: whatever comes next, a goodbye too, waits at the other end until
    /// `readOn`.
    virtual void pause() = 0;
    virtual void readOn() = 0;
    /// "127.0.0.1:4711"; "" while there is none.
    virtual std::string remoteAddress() const = 0;
    /// What a guest has asked for.
    virtual const WebSocketUrl& requested() const = 0;
};

}  // namespace Orvane::WebSocket
