#pragma once

#include "CloudConferences.h"
#include "JoinRequest.h"
#include "services/cloud/CloudLogin.h"
#include "services/cloud/CloudServerConnection.h"

namespace Orvane::ConferenceConnector {

/// One connector: its log-in, its line to the conference service, and what goes on there. Lives on
/// the worker.
class ConferenceConnectorImpl final : CloudConnector::CloudServerConnectionObserver,
                                      CloudConnector::CloudLogin::Owner {
public:
    ConferenceConnectorImpl(ConferenceConnectorInterface& module, ConferenceConnectorHandle handle);
    /// Leaves all conferences and closes the line.
    ~ConferenceConnectorImpl();

    /// With a key that cannot be read nothing changes, and the phone's error handler hears it.
    void setConnectionSettings(const ConferenceConnectorSettings& settings);
    void connectToService();
    void disconnectFromService();
    void dropIncomingJsonMessages(bool drop);
    void onNetworkChange(const NetworkChangeEvent& event) { mLogin.onNetworkChange(event); }

    CloudConferences& conferences() { return mConferences; }

private:
    using Status = CloudConnector::CloudServerConnectionStatus;

    CloudConnector::AuthRequest tokenRequest() override;
    void onToken(const std::string& token) override;
    void onTokenRefused(const CloudConnector::AuthRequest::Result& result) override;
    void onNoNetwork() override;
    void onOtherAddress() override;
    void onSilence(const std::string& error) override;
    void handleCloudServerConnectionStatusChanged(CloudConnector::CloudServerConnection& connection,
                                                  Status status) override;
    void onTokenExpired() override { mLogin.renew(); }

    void onJoinAnswer(const JoinRequest::Result& result, const std::string& token);
    void askOrchestration(const std::string& token);
    void connectTo(const orv::string& address, const std::string& token);
    void fire(const orv::string& serverUri, ServiceConnectionStatus status,
              const std::string& text = {}, const orv::string& token = {});

    ConferenceConnectorInterface& mModule;
    const ConferenceConnectorHandle mHandle;
    ConferenceConnectorSettings mSettings;
    CloudConnector::CloudLogin mLogin;
    std::shared_ptr<CloudConnector::CloudServerConnection> mConnection;  ///< from the first on
    CloudConferences mConferences;
    /// The latest that the application has heard since it last asked for something.
    std::optional<ServiceConnectionStatus> mTold;
};

}  // namespace Orvane::ConferenceConnector
