#pragma once

#include <set>

#include "CloudPhone.h"
#include "CloudRecords.h"
#include "services/remote/JsonApiClientObserver.h"

namespace Orvane::JsonApi {
class JsonApiClientInterface;
}

namespace Orvane::CloudConnector {

/// The first seven are those of ServiceConnectionStatus.
enum class CloudServerConnectionStatus {
    Disconnecting,
    Disconnected,
    Connecting,
    Authenticating,
    Connected,
    ConnFailure,
    AuthFailure,
    LoggedOut,
    LogoutFailure,
};

const char* nameOf(CloudServerConnectionStatus status);

class CloudServerConnection;

class CloudServerConnectionObserver {
public:
    /// Every change, and also what is asked for again. The connection may be dropped in here.
    virtual void handleCloudServerConnectionStatusChanged(CloudServerConnection& connection,
                                                          CloudServerConnectionStatus status) = 0;
    /// The server takes a token no more that it has taken before. Call `connect` with a new one.
    virtual void onTokenExpired() = 0;

protected:
    ~CloudServerConnectionObserver() = default;
};

/// The line to one server in the cloud, with the phone that stands for it. Held by shared pointer,
/// on the worker.
///
/// | status | `connect` |
/// |---|---|
/// | Disconnected, ConnFailure | dials |
/// | Connecting | keeps the new token for the log-in |
/// | Authenticating, Connected | keeps it for the next log-in, and tells the status again |
/// | AuthFailure, LoggedOut, LogoutFailure | logs in on the line that stands |
///
/// A line that is lost is dialled again, and then logged in, until `disconnect`. With a token that
/// has expired meanwhile the status is AuthFailure, which the observer hears as `onTokenExpired`.
class CloudServerConnection final : public std::enable_shared_from_this<CloudServerConnection>,
                                    JsonApi::JsonApiClientObserver {
public:
    CloudServerConnection(PhoneInterface* outer, CloudServerConnectionObserver& observer)
        : mOuter(outer), mObserver(observer) {}
    /// Closes the line. The observer hears no more.
    ~CloudServerConnection();

    /// kFailed for an empty address. With another address than before the line is cut first.
    int connect(const orv::string& serverUrl, const orv::string& authToken,
                const orv::string& realm, bool ignoreCertVerification);
    void disconnect();
    /// LoggedOut or LogoutFailure follows, or the loss of the line, or nothing.
    void logout();
    void dropIncomingJsonMessages(bool drop);

    CloudServerConnectionStatus status() const { return mStatus; }
    /// Null before the first `connect`.
    const std::shared_ptr<CloudPhone>& phone() const { return mPhone; }
    const orv::string& getAuthToken() const { return mAuthToken; }
    const orv::string& getServerUrl() const { return mServerUrl; }
    const std::set<ServiceDesc>& getServices() const { return mServices; }
    void addService(const ServiceDesc& service) { mServices.insert(service); }
    void removeService(const ServiceDesc& service) { mServices.erase(service); }

private:
    using Status = CloudServerConnectionStatus;

    void onLine(JsonApi::JsonApiClientWebSocket::State state, unsigned dial) override;
    void onLogin(bool isAccepted) override;
    void onLoginSilence() override;
    void onLogout(bool isAccepted) override;

    bool findClient();
    bool hasClient(const char* caller) const;
    void dial();
    void logIn();
    void setStatus(Status status);

    PhoneInterface* const mOuter;
    CloudServerConnectionObserver& mObserver;
    std::shared_ptr<CloudPhone> mPhone;
    JsonApi::JsonApiClientInterface* mClient = nullptr;  ///< of that phone

    Status mStatus = Status::Disconnected;
    std::set<ServiceDesc> mServices;  ///< the owner's
    orv::string mServerUrl;
    bool mIgnoresCertificate = false;
    orv::string mAuthToken;
    orv::string mSentToken;   ///< with the latest log-in
    orv::string mValidToken;  ///< the last one that the server has taken
    orv::string mRealm;
    unsigned mDial = 0;  ///< the client's number for the line that is wanted
};

}  // namespace Orvane::CloudConnector
