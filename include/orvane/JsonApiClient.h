#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

// A macro in Xlib's headers.
#pragma push_macro("Status")
#undef Status

namespace Orvane {

class Phone;

namespace JsonApi {

struct JsonApiClientSettings {
    orv::string serverUri;  ///< "wss://phones.example.org/jsonApi"
    /// Whoever is on the way can then read and change everything.
    bool ignoreCertVerification = false;
};

struct LoginResultEvent {
    bool success = false;  ///< false also when the server has said nothing for 30 seconds
    unsigned int reserved = 0;
};

struct LogoutResultEvent {
    bool success = false;
    unsigned int reserved = 0;
};

struct StatusChangedEvent {
    enum Status : int {
        Status_Connected = 1,
        Status_Connecting = 2,
        Status_Failed = 3,  ///< and it will be tried again
        Status_Disconnected = 4,
    };
    int status = Status_Disconnected;
};

/// Hears how the line to a server goes. Called from JsonApiClient::process. The first argument is
/// 1, or -1 when there is no connection any more.
class ORVANE_API JsonApiClientHandler {
public:
    virtual int onLoginResult(int /*handle*/, const LoginResultEvent& /*event*/) { return 0; }
    virtual int onLogoutResult(int /*handle*/, const LogoutResultEvent& /*event*/) { return 0; }
    virtual int onStatusChanged(int /*handle*/, const StatusChangedEvent& /*event*/) { return 0; }
    virtual ~JsonApiClientHandler() = default;
};

/// The line to a phone that runs on a server. Its accounts, calls, chats and conferences are then
/// used like those of one's own phone, through managers whose names end in "JsonProxy".
///
///     auto* server = JsonApi::JsonApiClient::getInterface(phone);
///     server->setHandler(&app);
///     server->connect("wss://phones.example.org/jsonApi");
///
///     int onStatusChanged(int, const StatusChangedEvent& event) override {
///         return event.status == event.Status_Connected ? server->login(token, realm) : 0;
///     }
///
///     // after onLoginResult
///     auto* accounts = SipAccount::SipAccountManagerJsonProxy::getInterface(phone);
///     const auto account = accounts->create(settings);  // waits for the server's answer
///     accounts->setHandler(account, &app);
///     accounts->enable(account);
///
/// Phone::process runs no event of these managers. Call `process` of
///
/// | manager | for the events of |
/// |---|---|
/// | SipAccountManagerJsonProxy | accounts and calls |
/// | XmppAccountManagerJsonProxy | XMPP accounts, chats, rooms, contacts and cards |
/// | JsonApiClient, and every other proxy | its own |
///
/// Any thread may call. What a proxy sends goes out in the order of the calls, and is lost without
/// a connection: the call then returns kFailed. After each new connection log in again, set the
/// handlers again, and ask for the states: what has happened meanwhile is not told any more.
///
/// For whoever writes the server: each WebSocket message is a JSON text like these, the first to
/// the server, the second from it.
///
///     {"moduleId":"SipAccountJsonApi","functionObject":{"functionName":"enable","account":5}}
///     {"moduleId":"SipAccountManagerJsonProxy","functionObject":
///         {"functionName":"onAccountStatusChanged","account":5,"args":{"accountStatus":1}}}
///
/// They have the names of the operations of managers and handlers, and of the fields of records;
/// tests/services/proxies/*.txt shows them all. "JsonApiServer" hears "login", with "authToken" and
/// "realm", and "JsonApiClient" then "onLoginResult", with "success":true, "jsonApiUser":1 and
/// "serverGeneratedHandle":1. Give each client another one, up to 65535: the handles that it makes
/// come from it. `create` of an account waits ten seconds for "createResult" with "account", its
/// handle. Answers to functions that wait (`answer` in src/services/proxies) name no question: send
/// them in the order in which the client has asked, and to no other client.
class ORVANE_API JsonApiClient {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone and for one that ends.
    static JsonApiClient* getInterface(Phone* phone);

    virtual int process(int timeoutMs) = 0;
    virtual void interruptProcess() = 0;
    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setHandler(JsonApiClientHandler* handler) = 0;

    /// Connects, and again whenever the line is lost, until `disconnect`. Why that fails, the
    /// phone's error handler hears, each reason once. Throws std::invalid_argument for an empty
    /// address.
    virtual int connect(const orv::string& serverUri) = 0;
    /// `disconnect` without an event.
    virtual int shutdown() = 0;

    /// Ignored while another log-in is asked for or in force.
    virtual int login(const orv::string& authToken, const orv::string& realm) = 0;
    virtual int logout() = 0;

    /// For `enable`, and from the next connection on.
    virtual int configureDefaultSettings(const JsonApiClientSettings& settings) = 0;
    /// `connect`, with these settings.
    virtual int enable() = 0;
    virtual int disconnect() = 0;

    /// A new handle for an object of the server's phone. Never 0 or 0xFFFFFFFF.
    virtual unsigned int generateHandle() = 0;

protected:
    virtual ~JsonApiClient() = default;
};

}  // namespace JsonApi
}  // namespace Orvane

#pragma pop_macro("Status")
