#pragma once

#include <orvane/WebSocketServerManager.h>

#include <functional>
#include <list>
#include <map>

#include "ServerTls.h"
#include "services/websocket/Backlog.h"
#include "services/websocket/Turns.h"
#include "services/websocket/WebSocketConnection.h"

namespace Orvane::WebSocketServer {

/// Whoever hears of a server, on its thread.
class ServerOwner {
public:
    virtual void onOpened(const ConnectionOpenedEvent& event) = 0;
    virtual void onClosed(const ConnectionClosedEvent& event) = 0;
    /// `heard` wants to be called, on any thread, once the application has the message.
    virtual void onMessage(const MessageReceivedEvent& event, std::function<void()> heard) = 0;
    virtual void onState(const ServerStateChangeEvent& event) = 0;
    virtual void onError(const ErrorEvent& event) = 0;

protected:
    ~ServerOwner() = default;
};

/// The server of one handler, and its connections. Lives on the thread of its context.
class WebSocketServerManagerImpl final
    : public WebSocket::WebSocketConnection::Owner,
      public std::enable_shared_from_this<WebSocketServerManagerImpl> {
public:
    WebSocketServerManagerImpl(boost::asio::io_context& context, ServerOwner& owner);
    ~WebSocketServerManagerImpl();

    void start(const WebSocketServerSettings* settings);
    /// Lets the connections say goodbye alone: nobody hears of them any more.
    void stop();
    void send(ConnectionHandle connection, const orv::string& message);
    void close(ConnectionHandle connection, CloseReason reason);

private:
    using Connection = WebSocket::WebSocketConnection;
    using Bytes = std::shared_ptr<std::atomic<std::size_t>>;
    struct Guest {
        std::shared_ptr<Connection> connection;
        ConnectionHandle handle = 0;  ///< 0 until it is open
        Bytes unheard = std::make_shared<std::atomic<std::size_t>>(0);
    };
    struct Door;

    void onOpen(Connection& connection) override;
    void onMessage(Connection& connection, std::string payload) override;
    void onClosed(Connection& connection, std::uint16_t code, const std::string& reason) override;

    void listen();
    void admit(int socket);
    bool makeRoom();
    bool isTooMuch(const Guest& guest, std::size_t size) const;
    Connection* find(ConnectionHandle handle, const char* call);

    boost::asio::io_context& mContext;
    ServerOwner& mOwner;
    WebSocketServerSettings mSettings;
    ServerTls mTls;
    std::shared_ptr<Door> mDoor;  ///< while the server runs
    std::map<const Connection*, Guest> mGuests;
    std::list<Connection*> mSilent;  ///< those who have said nothing yet, the first to come first
    /// What waits for the guests.
    const std::shared_ptr<WebSocket::Backlog> mWaitingOut = std::make_shared<WebSocket::Backlog>();
    const std::shared_ptr<WebSocket::Turns> mHandshakes;
    /// What waits for the application, from guests who have left, too.
    const Bytes mUnheard = std::make_shared<std::atomic<std::size_t>>(0);
};

}  // namespace Orvane::WebSocketServer
