#pragma once

#include <orvane/Export.h>
#include <orvane/WebSocketServerHandler.h>

namespace Orvane {

class Phone;

namespace WebSocketServer {

struct WebSocketServerSettings {
    // PEM text, with or without its first and last line, or the name of a file that ends in ".pem".
    // Files are read anew for each connection. A browser wants a certificate that it trusts: it
    // does not ask its user, and a page hears only that the connection failed.
    orv::string certificate;  ///< with those between it and its root behind it
    orv::string privateKey;
    /// For OpenSSL.
    orv::string ciphers =
        "TLS_AES_256_GCM_SHA384:TLS_CHACHA20_POLY1305_SHA256:TLS_AES_128_GCM_SHA256:"
        "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:DHE-RSA-AES256-GCM-SHA384:"
        "DHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES128-GCM-SHA256";
    orv::string serverUrl;  ///< only its port counts; "": 9003
};

enum CloseReason : int {
    CloseReason_Normal = 0,
    CloseReason_UnsupportedData = 1,
};

/// A WebSocket server with TLS, one for each phone.
///
///     server->setHandler(&app);  // makes the server
///     server->start(&settings);  // onServerStateChange, or onError
///     while (server->process(WebSocketServerManager::kBlockingModeInfinite) == 0) {}
///
/// It listens on all addresses, whatever host `serverUrl` names. Whoever reaches the port may
/// connect, a web page in the user's browser too: let the first message carry a secret, and refuse
/// a long one before you parse it, since a message may have 32 MB. While the process has used three
/// quarters of its descriptors, somebody new takes the place of whoever has been there longest
/// without a message; where there is none, he is sent away.
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order; without a
/// handler they do nothing. Events come from the manager's own `process` alone.
class ORVANE_API WebSocketServerManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone and for one that ends.
    static WebSocketServerManager* getInterface(Phone* phone);

    /// Waits `timeout` milliseconds for events, or as a blocking mode says, and delivers them. -1
    /// once the phone has ended.
    virtual int process(int timeout) = 0;
    /// Lets a waiting `process` go.
    virtual int interruptProcess() = 0;
    /// Calls `function(context)` after every queued event, on a thread of the library.
    virtual void setCallbackHook(void (*function)(void*), void* context) = 0;

    /// Another handler gets another server: the one that runs stops. Null stops it as well; the
    /// events so far are delivered, and the handler is out of use when this returns.
    virtual int setHandler(WebSocketServerHandler* handler) = 0;

    /// Null: the settings of last time. A server that runs goes on as it is.
    virtual int start(WebSocketServerSettings* settings) = 0;
    /// Says goodbye to everybody and waits for nobody: `start` works at once. One event stands for
    /// the end of all connections.
    virtual int stop() = 0;

    /// One text message. Whoever does not read what he is sent is closed in the end.
    virtual int send(ConnectionHandle connection, const orv::string& message) = 0;
    virtual int close(ConnectionHandle connection, CloseReason reason) = 0;

protected:
    ~WebSocketServerManager() = default;
};

}  // namespace WebSocketServer
}  // namespace Orvane
