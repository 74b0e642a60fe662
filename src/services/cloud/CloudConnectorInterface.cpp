#include "CloudConnectorInterface.h"

namespace Orvane::CloudConnector {

const char* nameOf(ServiceConnectionStatus status) {
    constexpr const char* kNames[] = {"disconnecting",  "disconnected", "connecting",
                                      "authenticating", "connected",    "connfailure",
                                      "authfailure",    "destroyed"};
    const auto number = static_cast<unsigned>(status);
    return number < std::size(kNames) ? kNames[number] : "invalid";
}

CloudConnectorManager* CloudConnectorManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<CloudConnectorInterface>(phone,
                                                                      "CloudConnectorManager");
}

CloudConnectorInterface::CloudConnectorInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()),
      mPhone(phone),
      mNetwork(
          dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone))) {
    phone->addUnpumpedQueue(callbackFifo());
    mNetwork->addSdkObserver(this);
}

void CloudConnectorInterface::PreRelease() {
    for (const auto& [connector, impl] : std::exchange(mConnectors, {})) end(connector, *impl);
}

void CloudConnectorInterface::Release() {
    PreRelease();
    mNetwork->removeSdkObserver(this);
    // What waits there holds phones, and these hold ours.
    callbackFifo()->shutDown();
    callbackFifo()->removeIf([](const resip::ReadCallbackBase&) { return true; });
    delete this;
}

// ---- Connectors

CloudConnectorHandle CloudConnectorInterface::createCloudConnector() {
    static std::atomic<CloudConnectorHandle> next{1};
    const CloudConnectorHandle connector = next++;
    mPhone->getSdkReactor()->post(resip::makeStaticReadCallback([=, this] {
        mConnectors[connector] = std::make_shared<CloudConnectorImpl>(*this, connector);
    }));
    return connector;
}

int CloudConnectorInterface::post(const char* name, CloudConnectorHandle connector,
                                  std::function<void(CloudConnectorImpl&)> work) {
    mPhone->getSdkReactor()->post(resip::makeStaticReadCallback([=, this, work = std::move(work)] {
        const auto entry = mConnectors.find(connector);
        if (entry != mConnectors.end()) {
            work(*std::shared_ptr(entry->second));
        } else {
            LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
                   "CloudConnectorInterface::" << name << "Impl(): " << this
                                               << " connector handle: " << connector
                                               << " not found");
        }
    }));
    return 0;
}

int CloudConnectorInterface::setConnectionSettings(CloudConnectorHandle connector,
                                                   const CloudConnectorSettings& settings) {
    return post("setConnectionSettings", connector,
                [=](CloudConnectorImpl& impl) { impl.setConnectionSettings(settings); });
}

int CloudConnectorInterface::requestService(CloudConnectorHandle connector,
                                            const ServiceDescription& service) {
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           "CloudConnectorInterface::requestService(conn="
               << connector << ", serviceDescriptor.region=" << service.region
               << " serviceDescriptor.service=" << service.service);
    return post("requestService", connector,
                [=](CloudConnectorImpl& impl) { impl.requestService(service); });
}

int CloudConnectorInterface::connectToServices(CloudConnectorHandle connector) {
    return post("connectToServices", connector,
                [](CloudConnectorImpl& impl) { impl.connectToServices(); });
}

int CloudConnectorInterface::disconnectService(CloudConnectorHandle connector,
                                               const ServiceDescription& service) {
    return post("disconnectService", connector,
                [=](CloudConnectorImpl& impl) { impl.disconnectService(service); });
}

int CloudConnectorInterface::addUser(CloudConnectorHandle connector,
                                     const AddUserRequest& request) {
    return post("addUser", connector, [=](CloudConnectorImpl& impl) { impl.addUser(request); });
}

int CloudConnectorInterface::logout(CloudConnectorHandle connector) {
    return post("logout", connector, [](CloudConnectorImpl& impl) { impl.logout(); });
}

int CloudConnectorInterface::destroy(CloudConnectorHandle connector) {
    return post("destroy", connector, [=, this](CloudConnectorImpl& impl) {
        end(connector, impl);
        mConnectors.erase(connector);
    });
}

void CloudConnectorInterface::end(CloudConnectorHandle connector, CloudConnectorImpl& impl) {
    impl.destroy();
    queue([=](CloudPhones& phones) { phones.removeAll(connector); });
}

int CloudConnectorInterface::onNetworkChange(const NetworkChangeEvent& event) {
    const bool isOffline = event.networkTransport == TransportNone;
    for (const auto& [connector, impl] : std::map(mConnectors)) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudConnectorInterface::onNetworkChangeImpl(): "
                   << (isOffline ? "no network" : "unrestricted network")
                   << ", cloud connector handle: " << connector);
        impl->onNetworkChange(event);
    }
    return 0;
}

// ---- Phones

Phone* CloudConnectorInterface::getPhone(CloudConnectorHandle connector,
                                         const ServiceDescription& service) {
    const auto phone = mPhones->find(connector, {service.region, service.service});
    if (!phone) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
               "CloudConnectorInterface::getPhone(): " << this << " connector handle: " << connector
                                                       << " no phone mapping found for service: "
                                                       << service.service
                                                       << " region: " << service.region);
        return nullptr;
    }
    return phone->get();
}

/// Runs `work` inside `process`, after the events so far. The module may be gone by then.
void CloudConnectorInterface::queue(std::function<void(CloudPhones&)> work) {
    callbackFifo()->post(resip::makeStaticReadCallback(
        [phones = mPhones, work = std::move(work)] { work(*phones); }));
}

void CloudConnectorInterface::addPhone(CloudConnectorHandle connector, const ServiceDesc& service,
                                       const CloudPhones::Phone& phone) {
    queue([=](CloudPhones& phones) { phones.add(connector, service, phone); });
}

void CloudConnectorInterface::removePhone(CloudConnectorHandle connector,
                                          const ServiceDesc& service,
                                          const CloudPhones::Phone& phone) {
    queue([=](CloudPhones& phones) { phones.remove(connector, service, phone); });
}

}  // namespace Orvane::CloudConnector
