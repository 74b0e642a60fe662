#pragma once

#include <orvane/String.h>

namespace Orvane::WebSocketServer {

/// One connection, for as long as the process lives: from 1 on, and never used again.
using ConnectionHandle = unsigned int;

struct ConnectionOpenedEvent {
    ConnectionHandle connection = 0;
    // What the client asked for.
    orv::string host;
    orv::string port;
    orv::string resource;  ///< "/path?query"
};

struct ConnectionClosedEvent {
    ConnectionHandle connection = 0;
};

struct MessageReceivedEvent {
    ConnectionHandle connection = 0;
    orv::string message;
};

struct ServerStateChangeEvent {
    int state = 0;  ///< 1: started, 0: stopped
    orv::string description;
};

struct ErrorEvent {
    ConnectionHandle connection = 0;  ///< 0: the server itself, which is then not started
    orv::string errorText;
};

/// The first argument is always 0.
class WebSocketServerHandler {
public:
    virtual ~WebSocketServerHandler() = default;

    virtual int onConnectionOpened(unsigned int, const ConnectionOpenedEvent& /*event*/) {
        return 0;
    }
    virtual int onConnectionClosed(unsigned int, const ConnectionClosedEvent& /*event*/) {
        return 0;
    }
    virtual int onMessageReceived(unsigned int, const MessageReceivedEvent& /*event*/) { return 0; }
    virtual int onServerStateChange(unsigned int, const ServerStateChangeEvent& /*event*/) {
        return 0;
    }
    virtual int onError(unsigned int, const ErrorEvent& /*event*/) { return 0; }
};

}  // namespace Orvane::WebSocketServer
