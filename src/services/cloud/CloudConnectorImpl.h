#pragma once

#include "CloudLogin.h"
#include "CloudServerConnection.h"

namespace Orvane::CloudConnector {

class CloudConnectorInterface;

/// One connector: a user, the services that he wants, and a connection for each server that offers
/// some of them. Lives on the worker.
class CloudConnectorImpl final : public std::enable_shared_from_this<CloudConnectorImpl>,
                                 CloudServerConnectionObserver,
                                 CloudLogin::Owner {
public:
    CloudConnectorImpl(CloudConnectorInterface& module, CloudConnectorHandle handle);

    void setConnectionSettings(const CloudConnectorSettings& settings) { mSettings = settings; }
    void requestService(const ServiceDescription& description);
    void connectToServices();
    void disconnectService(const ServiceDescription& description);
    void addUser(const AddUserRequest& request);
    void logout();
    /// Reports the end of everything. Nothing else may follow.
    void destroy();
    void onNetworkChange(const NetworkChangeEvent& event) { mLogin.onNetworkChange(event); }

private:
    using Status = CloudServerConnectionStatus;
    using Connection = std::shared_ptr<CloudServerConnection>;

    AuthRequest tokenRequest() override;
    void onToken(const std::string& token) override;
    void onTokenRefused(const AuthRequest::Result& result) override;
    void onNoNetwork() override;
    void onOtherAddress() override { disconnectAll(); }
    void onSilence(const std::string& error) override;
    void handleCloudServerConnectionStatusChanged(CloudServerConnection& connection,
                                                  Status status) override;
    void onTokenExpired() override { mLogin.renew(); }

    void onServers(const OrchestrationRequest::Result& result, const orv::string& token);
    void assign(const ServiceDesc& service, const orv::string& uri);
    void leave(const ServiceDesc& service, const orv::string& uri);
    void connectAll(const orv::string& token);
    void disconnectAll();
    bool isUsed(const orv::string& uri) const;
    void report(const CloudServerConnection& connection, Status status);
    void onLogoutAnswer(const CloudServerConnection& connection, Status status);
    void finishLogout(bool success, const std::string& error = {});

    template <typename Services>
    void fire(const orv::string& serverUri, const Services& services,
              ServiceConnectionStatus status, const std::string& text = {});
    void fire(const ServiceConnectionStatusEvent& event);
    std::vector<ServiceDesc> services() const;

    CloudConnectorInterface& mModule;
    const CloudConnectorHandle mHandle;
    CloudConnectorSettings mSettings;
    CloudLogin mLogin;

    std::map<ServiceDesc, orv::string> mServices;    ///< with their servers; "" while there is none
    std::set<ServiceDesc> mLeft;                     ///< not wanted back until requested again
    std::map<ServiceDesc, orv::string> mFixed;       ///< servers that the application has chosen
    std::map<orv::string, Connection> mConnections;  ///< by server
    Connection mLeaving;                             ///< whose answer to a log-out is awaited
    unsigned mLogouts = 0;                           ///< counts
    ServiceConnectionStatus mLastStatus = ServiceConnectionStatus_Disconnected;  ///< as reported
    bool mComesBack = false;  ///< is to log in again once he is logged out
};

}  // namespace Orvane::CloudConnector
