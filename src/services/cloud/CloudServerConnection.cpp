#include "CloudServerConnection.h"

#include <orvane/Result.h>

#include "services/remote/JsonApiClientInterface.h"

namespace Orvane::CloudConnector {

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
    mClient->setObserver(nullptr);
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
        if (self->mClient) std::exchange(self->mClient, nullptr)->setObserver(nullptr);
        if (self->mStatus != Status::Disconnected) self->setStatus(Status::Disconnected);
    });
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudServerConnection::initialize(): " << this << " master-sdk phone: " << mOuter
                                                   << " created internal phone: " << mPhone->get());
    mClient = dynamic_cast<JsonApi::JsonApiClientInterface*>(
        JsonApi::JsonApiClient::getInterface(mPhone->get()));
    if (mClient) mClient->setObserver(this);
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
    if (!isSameServer) {
        dial();
        return 0;
    }
    switch (mStatus) {
        case Status::Disconnecting:
        case Status::Disconnected:
            dial();
            break;
        case Status::ConnFailure:
            mClient->redial();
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
    mDial = mClient->dial({mServerUrl, mIgnoresCertificate});
    setStatus(Status::Connecting);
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
    mSentToken = mAuthToken;
    mClient->login(mAuthToken, mRealm);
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

void CloudServerConnection::onLine(JsonApi::JsonApiClientWebSocket::State state, unsigned dial) {
    using State = JsonApi::JsonApiClientWebSocket::State;
    if (dial < mDial) return;  // of a former line
    if (state == State::Closed) {
        setStatus(Status::Disconnected);
    } else if (mStatus == Status::Disconnecting) {
        // it is not wanted any more
    } else if (state == State::Open) {
        logIn();
    } else if (state == State::Failed) {
        setStatus(Status::ConnFailure);
    }
}

void CloudServerConnection::onLogin(bool isAccepted) {
    if (mStatus != Status::Authenticating) return;
    if (isAccepted) {
        mValidToken = mSentToken;
        setStatus(Status::Connected);
    } else if (mSentToken != mAuthToken) {
        logIn();  // a newer one has come meanwhile
    } else if (mSentToken == mValidToken) {
        mValidToken = {};
        mStatus = Status::AuthFailure;
        mObserver.onTokenExpired();
    } else {
        setStatus(Status::AuthFailure);
    }
}

void CloudServerConnection::onLoginSilence() {
    if (mStatus == Status::Authenticating) mClient->redial();
}

void CloudServerConnection::onLogout(bool isAccepted) {
    setStatus(isAccepted ? Status::LoggedOut : Status::LogoutFailure);
}

}  // namespace Orvane::CloudConnector
