#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

class Phone;

namespace CloudConnector {

using CloudConnectorHandle = unsigned int;

/// Who logs in where. With an address that begins with "http:" password and token go out in clear.
struct CloudConnectorSettings {
    orv::string username;
    orv::string password;
    orv::string regionCode;  ///< not used: each service has a region of its own
    orv::string authServerUrl;
    orv::string orchestrationServerUrl;  ///< tells which server offers a service
    /// Whoever is on the way can then read and change everything.
    bool ignoreCertVerification = false;
    int authenticationTimeoutSeconds = 5;  ///< 0: no limit
    int orchestrationTimeoutSeconds = 15;
};

struct ServiceDesc {
    orv::string region;
    orv::string service;
};

struct ServiceDescription {
    orv::string region;   ///< "eu"
    orv::string service;  ///< "confbridge"
    /// The server to use, whatever the orchestration server says: a WebSocket's address. "": its
    /// choice.
    orv::string uri;
};

struct ServiceDescUrl {
    orv::string region;
    orv::string service;
    orv::string uri;  ///< of the server that offers it
};

/// An account to be made.
struct AddUserRequest {
    orv::string username;
    orv::string password;
    orv::string serverUrl;
    /// PEM text, or a file with it. The request is sealed for its owner.
    orv::string serverPublicKey;
};

struct CloudAuthInfo {
    orv::string authToken;  ///< filled while connected
};

enum ServiceConnectionStatus : int {
    ServiceConnectionStatus_Disconnecting = 0,
    ServiceConnectionStatus_Disconnected = 1,
    ServiceConnectionStatus_Connecting = 2,
    ServiceConnectionStatus_Authenticating = 3,
    ServiceConnectionStatus_Connected = 4,
    /// A server cannot be reached, or the network is gone.
    ServiceConnectionStatus_ConnFailure = 5,
    ServiceConnectionStatus_AuthFailure = 6,  ///< the server refuses this user
    ServiceConnectionStatus_Destroyed = 7,
};

struct ServiceConnectionStatusEvent {
    orv::string serverUri;
    orv::vector<ServiceDescription> services;  ///< of that server, without their `uri`
    ServiceConnectionStatus status = ServiceConnectionStatus_Disconnected;
    orv::string statusDesc;  ///< the reason of a failure, for the log
    CloudAuthInfo authInfo;
};

struct AddUserResponse {
    bool success = false;
    orv::string errorDetails;
};

struct LogoutResult {
    bool success = false;
    orv::string errorDetails;
};

/// Hears of one connector. What its operations return is ignored.
class ORVANE_API CloudConnectorHandler {
public:
    virtual int onServiceConnectionStatusChanged(CloudConnectorHandle,
                                                 const ServiceConnectionStatusEvent&) {
        return 0;
    }
    virtual int onAddUserResponse(CloudConnectorHandle, const AddUserResponse&) { return 0; }
    virtual int onLogout(CloudConnectorHandle, const LogoutResult&) { return 0; }
    virtual ~CloudConnectorHandler() = default;
};

/// Logs a user in to a cloud, finds the server of each service that he wants, and gives the phone
/// that runs there.
///
///     const auto cloud = clouds->createCloudConnector();
///     clouds->setHandler(cloud, &app);
///     clouds->setConnectionSettings(cloud, settings);
///     clouds->requestService(cloud, {"eu", "confbridge", ""});
///     clouds->connectToServices(cloud);
///
///     // after onServiceConnectionStatusChanged with ServiceConnectionStatus_Connected
///     Phone* there = clouds->getPhone(cloud, {"eu", "confbridge", ""});
///     auto* bridge = ConferenceBridge::ConferenceBridgeManagerJsonProxy::getInterface(there);
///
/// A line that is lost comes back by itself, and so does everything after a change of the network.
/// What was asked before gets no answer: ask again after ServiceConnectionStatus_Connected.
///
/// Any thread. Calls return 0 at once; the handler hears what becomes of them.
class ORVANE_API CloudConnectorManager {
public:
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kCloudConnectorModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static CloudConnectorManager* getInterface(Phone* phone);

    /// Calls the handlers of all connectors, as Phone::process does for other managers: the phone's
    /// does not call these. -1 once the phone ends, else 0.
    virtual int process(int timeout) = 0;
    virtual void interruptProcess() = 0;
    /// Calls `function(context)` after every event that waits for `process`. The first one stays
    /// until null takes it away.
    virtual void setCallbackHook(void (*)(void*), void* /*context*/) {}

    virtual CloudConnectorHandle createCloudConnector() = 0;
    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(CloudConnectorHandle connector, CloudConnectorHandler* handler) = 0;
    /// For what is asked from now on.
    virtual int setConnectionSettings(CloudConnectorHandle connector,
                                      const CloudConnectorSettings& settings) = 0;
    /// From the next `connectToServices` on.
    virtual int requestService(CloudConnectorHandle connector,
                               const ServiceDescription& service) = 0;
    /// Logs in and connects to the servers of all services. One that no server offers makes it fail
    /// for all.
    virtual int connectToServices(CloudConnectorHandle connector) = 0;

    /// The phone that stands for a service's server; null while there is none. It belongs to the
    /// library: never release it. It lives until `process` has delivered the end of its service.
    /// Its managers have a `process` of their own.
    virtual Phone* getPhone(CloudConnectorHandle connector, const ServiceDescription& service) = 0;

    /// A server's line is closed with its last service.
    virtual int disconnectService(CloudConnectorHandle connector,
                                  const ServiceDescription& service) = 0;
    /// Asks the server of the request, with the connector's time limit and certificate check.
    virtual int addUser(CloudConnectorHandle connector, const AddUserRequest& request) = 0;
    /// Ends the session at the first server, and then every line. Nothing connects again until
    /// `connectToServices`.
    virtual int logout(CloudConnectorHandle connector) = 0;
    virtual int destroy(CloudConnectorHandle connector) = 0;

protected:
    virtual ~CloudConnectorManager() = default;
};

}  // namespace CloudConnector
}  // namespace Orvane
