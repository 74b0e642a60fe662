#include "CloudConnectorImpl.h"

#include "CloudConnectorInterface.h"
#include "UserRequest.h"
#include "services/websocket/WebSocketConnection.h"

namespace Orvane::CloudConnector {
namespace {

constexpr int kLogoutPatienceMs = 10'000;

std::string describe(const char* failure, int code, const std::string& error) {
    return std::string(failure) + ": " + std::to_string(code) + ": " + error;
}

}  // namespace

CloudConnectorImpl::CloudConnectorImpl(CloudConnectorInterface& module, CloudConnectorHandle handle)
    : mModule(module), mHandle(handle), mLogin(module.phone(), *this, "CloudConnectorImpl") {}

// ---- Services

void CloudConnectorImpl::requestService(const ServiceDescription& description) {
    const ServiceDesc service{description.region, description.service};
    mServices.try_emplace(service);
    mLeft.erase(service);
    if (WebSocket::WebSocketUrl::parse(std::string(description.uri))) {
        mFixed[service] = description.uri;
    }
}

void CloudConnectorImpl::disconnectService(const ServiceDescription& description) {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorImpl::disconnectService(): service: "
               << description.service << " region: " << description.region << " service list: "
               << mServices.size() << " connection list:" << mConnections.size());
    const ServiceDesc service{description.region, description.service};
    const auto entry = mServices.find(service);
    if (entry == mServices.end()) {
        ServiceConnectionStatusEvent event;
        event.services = {description};
        event.status = ServiceConnectionStatus_ConnFailure;
        event.statusDesc =
            "error: invalid service description " + description.service + ":" + description.region;
        return fire(event);
    }
    const orv::string uri = entry->second;
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorImpl::disconnectService(): removing "
               << uri << " from service to uri mapping for service: " << service.service
               << " region: " << service.region);
    mServices.erase(entry);
    mLeft.insert(service);
    if (mConnections.contains(uri)) return leave(service, uri);
    fire(uri, std::vector{service}, ServiceConnectionStatus_Disconnected,
         "no existing connection to: " + std::string(uri));
}

/// A connection goes with its last service, when its end has been reported.
void CloudConnectorImpl::leave(const ServiceDesc& service, const orv::string& uri) {
    const Connection connection = mConnections[uri];
    if (isUsed(uri)) {
        connection->removeService(service);
        mModule.removePhone(mHandle, service, connection->phone());
    } else {
        LOG_AT(
            Debug, LogSubsystem::PUSH_SERVER,
            "CloudConnectorImpl::disconnectService(): destroying connection to server for " << uri);
        connection->disconnect();
    }
}

bool CloudConnectorImpl::isUsed(const orv::string& uri) const {
    return std::any_of(mServices.begin(), mServices.end(),
                       [&](const auto& entry) { return entry.second == uri; });
}

std::vector<ServiceDesc> CloudConnectorImpl::services() const {
    std::vector<ServiceDesc> result;
    for (const auto& [service, uri] : mServices) result.push_back(service);
    return result;
}

// ---- The log-in

AuthRequest CloudConnectorImpl::tokenRequest() {
    return {.url = std::string(mSettings.authServerUrl),
            .username = std::string(mSettings.username),
            .password = std::string(mSettings.password),
            .ignoreCertVerification = mSettings.ignoreCertVerification,
            .timeoutSeconds = mSettings.authenticationTimeoutSeconds};
}

void CloudConnectorImpl::onTokenRefused(const AuthRequest::Result& result) {
    const bool isRefused = result.code == AuthRequest::Result::Refused;
    fire(mSettings.authServerUrl, services(),
         isRefused ? ServiceConnectionStatus_AuthFailure : ServiceConnectionStatus_ConnFailure,
         describe(isRefused ? "AuthFailure" : "ConnFailure", result.code, result.error));
}

void CloudConnectorImpl::onToken(const std::string& token) {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorImpl::connectToServices(): auth server: " << mSettings.authServerUrl);
    mLogin.locate(
        {.url = std::string(mSettings.orchestrationServerUrl),
         .token = token,
         .services = services(),
         .ignoreCertVerification = mSettings.ignoreCertVerification,
         .timeoutSeconds = mSettings.orchestrationTimeoutSeconds},
        [=, this](const OrchestrationRequest::Result& result) { onServers(result, token); });
}

void CloudConnectorImpl::onSilence(const std::string& error) {
    fire(mSettings.orchestrationServerUrl, services(), ServiceConnectionStatus_ConnFailure,
         describe("ConnFailure", -1, error));
}

void CloudConnectorImpl::onServers(const OrchestrationRequest::Result& result,
                                   const orv::string& token) {
    mLogin.finish(result.code == 0);
    if (result.code != 0) {
        return fire(mSettings.orchestrationServerUrl, services(),
                    ServiceConnectionStatus_ConnFailure,
                    describe("ConnFailure", result.code, result.error));
    }
    for (const ServiceDescUrl& server : result.servers) {
        const ServiceDesc service{server.region, server.service};
        if (mLeft.contains(service)) continue;
        const auto fixed = mFixed.find(service);
        assign(service, fixed == mFixed.end() ? server.uri : fixed->second);
    }
    connectAll(token);
}

void CloudConnectorImpl::assign(const ServiceDesc& service, const orv::string& uri) {
    const orv::string former = std::exchange(mServices[service], uri);
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "mMapServiceToUri[" << service.region << "," << service.service << "] set to " << uri);
    if (former != uri && mConnections.contains(former)) leave(service, former);
    if (uri.empty()) return;
    Connection& connection = mConnections[uri];
    if (!connection) {
        CloudServerConnectionObserver& observer = *this;
        connection = std::make_shared<CloudServerConnection>(mModule.phone(), observer);
    }
    connection->addService(service);
}

void CloudConnectorImpl::connectAll(const orv::string& token) {
    constexpr std::string_view kPath = "/jsonApi";
    std::string_view realm = mSettings.orchestrationServerUrl.view();
    if (realm.ends_with(kPath)) realm.remove_suffix(kPath.size());
    for (const auto& [uri, connection] : std::map(mConnections)) {
        if (!isUsed(uri)) continue;
        if (connection->connect(uri, token, realm, mSettings.ignoreCertVerification) != 0) {
            fire(mSettings.orchestrationServerUrl, services(), ServiceConnectionStatus_ConnFailure,
                 "error when attempting to connect to: " + std::string(uri));
        }
    }
}

// ---- The network

void CloudConnectorImpl::disconnectAll() {
    for (const auto& [uri, connection] : std::map(mConnections)) {
        if (connection->status() != Status::Disconnected) connection->disconnect();
    }
}

void CloudConnectorImpl::onNoNetwork() {
    bool isReported = false;
    for (const auto& [uri, connection] : std::map(mConnections)) {
        if (connection->status() == Status::Disconnected) continue;
        connection->disconnect();
        fire(uri, connection->getServices(), ServiceConnectionStatus_ConnFailure,
             "disconnecting due to network changes from: " + std::string(uri));
        isReported = true;
    }
    if (isReported) return;
    fire(mSettings.authServerUrl, services(), ServiceConnectionStatus_ConnFailure,
         "ConnFailure: network restriction in effect: no available network");
}

// ---- Connections

void CloudConnectorImpl::handleCloudServerConnectionStatusChanged(CloudServerConnection& connection,
                                                                  Status status) {
    if (status <= Status::AuthFailure) report(connection, status);
    if (status == Status::Disconnected && !isUsed(connection.getServerUrl())) {
        for (const ServiceDesc& service : connection.getServices()) {
            mModule.removePhone(mHandle, service, connection.phone());
        }
        mConnections.erase(connection.getServerUrl());
    }
    if (&connection == mLeaving.get()) onLogoutAnswer(connection, status);
}

void CloudConnectorImpl::report(const CloudServerConnection& connection, Status status) {
    ServiceConnectionStatusEvent event;
    event.serverUri = connection.getServerUrl();
    event.status = static_cast<ServiceConnectionStatus>(status);
    for (const ServiceDesc& service : connection.getServices()) {
        event.services.push_back({service.region, service.service, {}});
        if (status == Status::Connected) {
            mModule.addPhone(mHandle, service, connection.phone());
            event.authInfo.authToken = connection.getAuthToken();
        }
    }
    if (status == Status::Disconnected && mLogin.isWaiting() && isUsed(event.serverUri)) {
        event.status = ServiceConnectionStatus_ConnFailure;  // it is to come back
    }
    fire(event);
}

template <typename Services>
void CloudConnectorImpl::fire(const orv::string& serverUri, const Services& services,
                              ServiceConnectionStatus status, const std::string& text) {
    ServiceConnectionStatusEvent event;
    event.serverUri = serverUri;
    event.status = status;
    event.statusDesc = text;
    for (const ServiceDesc& service : services) {
        event.services.push_back({service.region, service.service, {}});
    }
    fire(event);
}

void CloudConnectorImpl::fire(const ServiceConnectionStatusEvent& event) {
    mLastStatus = event.status;
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorInterface::onServiceConnectionStatusChanged handle "
               << mHandle << " event: ServiceConnectionStatusEvent serverUri: " << event.serverUri
               << " services:  status: " << nameOf(event.status)
               << " statusDesc: " << event.statusDesc);
    mModule.fire("CloudConnectorHandler::onServiceConnectionStatusChanged",
                 &CloudConnectorHandler::onServiceConnectionStatusChanged, mHandle, event);
}

// ---- Users

void CloudConnectorImpl::addUser(const AddUserRequest& request) {
    mLogin.requests().run<UserRequest::Result>(
        [wish = UserRequest{request, mSettings.ignoreCertVerification,
                            mSettings.authenticationTimeoutSeconds}](CloudRequests& requests) {
            return wish.send(requests);
        },
        [this](const UserRequest::Result& result) {
            AddUserResponse response{result.code == 0, ""};
            if (!response.success) {
                response.errorDetails = std::to_string(result.code) + ": " + result.error;
            }
            mModule.fire("CloudConnectorHandler::onAddUserResponse",
                         &CloudConnectorHandler::onAddUserResponse, mHandle, response);
        });
}

void CloudConnectorImpl::connectToServices() {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorInterface::connectToServicesImpl for handle "
               << mHandle << " last mLastServiceConnectionStatus: " << mLastStatus);
    if (mLastStatus == ServiceConnectionStatus_Connected) {
        LOG_AT(Warning, LogSubsystem::PUSH_SERVER,
               "App is trying to call connectToServices but mLastServiceConnectionStatus is "
               "already ServiceConnectionStatus_Connected");
    }
    if (mLeaving) {
        mComesBack = true;
    } else {
        LOG_AT(Info, LogSubsystem::PUSH_SERVER,
               "CloudConnectorImpl::removeRestriction(): reset session data due to user "
               "intervention");
        mLogin.start();
    }
}

void CloudConnectorImpl::logout() {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorImpl::logout(): handle: " << mHandle << " servers connections: "
                                                    << mConnections.size());
    mLogin.stop();
    mComesBack = false;
    if (mLeaving) return;  // one answer for both
    const auto entry = std::find_if(mConnections.begin(), mConnections.end(), [](const auto& one) {
        return one.second->status() == Status::Connected;
    });
    if (entry == mConnections.end()) return finishLogout(true);
    mLeaving = entry->second;
    mLeaving->logout();
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorImpl::logout(): successfully initiated logout from connection to "
               << entry->first);
    mModule.phone()->getSdkReactor()->postMS(
        resip::makeStaticReadCallback([weak = weak_from_this(), logout = mLogouts] {
            const auto self = weak.lock();
            if (!self || !self->mLeaving || self->mLogouts != logout) return;
            self->onLogoutAnswer(*self->mLeaving, Status::ConnFailure);
        }),
        kLogoutPatienceMs);
}

/// Whatever happens to the line is an answer, too.
void CloudConnectorImpl::onLogoutAnswer(const CloudServerConnection& connection, Status status) {
    const std::string place =
        " when attempting to logout from connection to " + std::string(connection.getServerUrl());
    if (status == Status::LoggedOut) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudConnectorImpl::handleCloudServerConnectionStatusChanged(): successfully "
               "logged out from connection to "
                   << connection.getServerUrl());
        finishLogout(true);
    } else {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudConnectorImpl::handleCloudServerConnectionStatusChanged(): "
                   << (status == Status::LogoutFailure ? "remote error" : "error") << place);
        finishLogout(false, (status == Status::LogoutFailure ? "Remote error" : "Error") + place);
    }
}

void CloudConnectorImpl::finishLogout(bool success, const std::string& error) {
    ++mLogouts;
    mLeaving.reset();
    mModule.fire("CloudConnectorHandler::onLogout", &CloudConnectorHandler::onLogout, mHandle,
                 LogoutResult{success, error});
    disconnectAll();
    if (std::exchange(mComesBack, false)) mLogin.start();
}

void CloudConnectorImpl::destroy() {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER, "CloudConnectorImpl::destroy(): handle: " << mHandle);
    mComesBack = false;
    if (mLeaving) onLogoutAnswer(*Connection(mLeaving), Status::Disconnected);
    mLogin.stop();
    std::set<orv::string> ended;
    for (const auto& [service, uri] : mServices) {
        const auto connection = mConnections.find(uri);
        if (connection == mConnections.end()) {
            fire(uri, std::vector{service}, ServiceConnectionStatus_Destroyed);
        } else if (ended.insert(uri).second) {
            fire(uri, connection->second->getServices(), ServiceConnectionStatus_Destroyed);
        }
    }
    for (const auto& [uri, connection] : mConnections) {
        if (ended.contains(uri)) continue;
        fire(uri, connection->getServices(), ServiceConnectionStatus_Destroyed);
    }
    if (mServices.empty() && mConnections.empty()) {
        fire("", std::vector<ServiceDesc>(), ServiceConnectionStatus_Destroyed);
    }
    mConnections.clear();
    mServices.clear();
}

}  // namespace Orvane::CloudConnector
