#include "CloudServerConnection.h"

#include <orvane/Result.h>

#include "services/remote/JsonApiClientInterface.h"

namespace Orvane::CloudConnector {
namespace {

using JsonApi::StatusChangedEvent;

constexpr int kLoginPatienceMs = 30'000;

}  // namespace

const char* nameOf(CloudServerConnectionStatus status) {
    switch (status) {
        case CloudServerConnectionStatus::LoggedOut:
            return "loggedout";
        case CloudServerConnectionStatus::LogoutFailure:
            return "logoutfailure";
        default:
            return nameOf(static_cast<ServiceConnectionStatus>(status));
    }
}

CloudServerConnection::~CloudServerConnection() {
    if (!mClient) return;
    mClient->removeObserver(this);
    mClient->disconnect();
}

/// Makes a phone for the server when there is none, or when somebody has released it.
bool CloudServerConnection::findClient() {
    if (mClient) return true;
    mPhone = std::make_shared<CloudPhone>(mOuter, [weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) {
            LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
                   "CloudServerConnection::cloudPhoneReleased(): invalid connector");
            return;
        }
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudServerConnection::cloudPhoneReleased(): reset cloud phone and json client, as "
               "released may have been triggered by application releasing the phone context");
        self->mClient = nullptr;
        self->mStaleEnds = 0;
        if (self->mStatus != Status::Disconnected) self->setStatus(Status::Disconnected);
    });
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudServerConnection::initialize(): " << this << " master-sdk phone: " << mOuter
                                                   << " created internal phone: " << mPhone->get());
    mClient = dynamic_cast<JsonApi::JsonApiClientInterface*>(
        JsonApi::JsonApiClient::getInterface(mPhone->get()));
    if (mClient) mClient->addObserver(this);
    return hasClient("connect");
}

bool CloudServerConnection::hasClient(const char* caller) const {
    if (mClient) return true;
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudServerConnection::" << caller << "(): " << this
                                     << " phone: " << (mPhone ? mPhone->get() : nullptr)
                                     << " json client not initialized");
    return false;
}

int CloudServerConnection::connect(const orv::string& serverUrl, const orv::string& authToken,
                                   const orv::string& realm, bool ignoreCertVerification) {
    LOG_AT(
        Debug, LogSubsystem::PUSH_SERVER,
        "CloudServerConnection::connect(): serverUrl: " << serverUrl << " authToken: <redacted>");
    if (serverUrl.empty()) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudServerConnection::connect(): " << this << " server url not initialized");
        return kFailed;
    }
    const bool isSameServer =
        serverUrl == mServerUrl && ignoreCertVerification == mIgnoresCertificate;
    mServerUrl = serverUrl;
    mIgnoresCertificate = ignoreCertVerification;
    mAuthToken = authToken;
    mRealm = realm;
    if (!findClient()) return kFailed;
    if (!isSameServer && mStatus != Status::Disconnected) {
        ++mStaleEnds;
        dial();
        return 0;
    }
    switch (mStatus) {
        case Status::Disconnecting:
            ++mStaleEnds;
            [[fallthrough]];
        case Status::Disconnected:
            dial();
            break;
        case Status::ConnFailure:
            if (!mIsDialling) dialAgain();
            setStatus(Status::Connecting);
            break;
        case Status::Connecting:
            break;
        case Status::Authenticating:
        case Status::Connected:
            setStatus(mStatus);
            break;
        case Status::AuthFailure:
        case Status::LoggedOut:
        case Status::LogoutFailure:
            logIn();
            break;
    }
    return 0;
}

void CloudServerConnection::dial() {
    mClient->configureDefaultSettings({mServerUrl, mIgnoresCertificate});
    mClient->enable();
    setStatus(Status::Connecting);
}

/// Does not wait until the client tries again by itself. Nobody else tells the phone inside of the
/// network.
void CloudServerConnection::dialAgain() {
    static_cast<NetworkChangeHandler*>(mClient)->onNetworkChange({});
}

void CloudServerConnection::disconnect() {
    const bool hasLine = hasClient("disconnect");
    if (hasLine) mClient->disconnect();
    setStatus(hasLine ? Status::Disconnecting : Status::Disconnected);
}

void CloudServerConnection::logout() {
    if (hasClient("logout")) mClient->logout();
}

void CloudServerConnection::dropIncomingJsonMessages(bool drop) {
    if (mClient) mClient->dropIncomingJsonMessages(drop);
}

void CloudServerConnection::logIn() {
    mClient->login(mAuthToken, mRealm);
    mOuter->getSdkReactor()->postMS(
        resip::makeStaticReadCallback([weak = weak_from_this(), login = ++mLogins] {
            const auto self = weak.lock();
            if (!self || self->mLogins != login || self->mStatus != Status::Authenticating) return;
            LOG_AT(Warning, LogSubsystem::PUSH_SERVER,
                   self->mServerUrl << " does not answer the log-in");
            self->dialAgain();
        }),
        kLoginPatienceMs);
    setStatus(Status::Authenticating);
}

void CloudServerConnection::setStatus(Status status) {
    const auto kept = shared_from_this();
    const bool isNews = mStatus != Status::Disconnected ||
                        (status != Status::Disconnecting && status != Status::LoggedOut);
    if (isNews) mStatus = status;
    mObserver.handleCloudServerConnectionStatusChanged(*this, mStatus);
}

// ---- From the client

int CloudServerConnection::onStatusChanged(int, const StatusChangedEvent& event) {
    mIsDialling = event.status == StatusChangedEvent::Status_Connecting;
    if (event.status == StatusChangedEvent::Status_Disconnected) {
        if (mStaleEnds > 0) {
            --mStaleEnds;
        } else {
            setStatus(Status::Disconnected);
        }
    } else if (mStaleEnds > 0 || mStatus == Status::Disconnecting) {
        // of a line that is not wanted any more
    } else if (event.status == StatusChangedEvent::Status_Connected) {
        logIn();
    } else if (event.status == StatusChangedEvent::Status_Failed) {
        setStatus(Status::ConnFailure);
    }
    return 0;
}

int CloudServerConnection::onLoginResult(int handle, const JsonApi::LoginResultEvent& event) {
    // Without a line nobody was refused, and the loss of the line is reported by itself.
    if (handle == -1 || mStatus != Status::Authenticating) return 0;
    setStatus(event.success ? Status::Connected : Status::AuthFailure);
    return 0;
}

int CloudServerConnection::onLogoutResult(int, const JsonApi::LogoutResultEvent& event) {
    setStatus(event.success ? Status::LoggedOut : Status::LogoutFailure);
    return 0;
}

}  // namespace Orvane::CloudConnector
