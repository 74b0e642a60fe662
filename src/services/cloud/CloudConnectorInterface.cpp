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

int CloudConnectorInterface::post(CloudConnectorHandle connector,
                                  std::function<void(CloudConnectorImpl&)> work) {
    mPhone->getSdkReactor()->post(resip::makeStaticReadCallback([=, this, work = std::move(work)] {
        const auto entry = mConnectors.find(connector);
        if (entry != mConnectors.end()) {
            work(*std::shared_ptr(entry->second));
        } else {
            LOG_AT(Debug, LogSubsystem::PUSH_SERVER, "there is no cloud connector " << connector);
        }
    }));
    return 0;
}

int CloudConnectorInterface::setConnectionSettings(CloudConnectorHandle connector,
                                                   const CloudConnectorSettings& settings) {
    return post(connector, [=](CloudConnectorImpl& impl) { impl.setConnectionSettings(settings); });
}

int CloudConnectorInterface::requestService(CloudConnectorHandle connector,
                                            const ServiceDescription& service) {
    return post(connector, [=](CloudConnectorImpl& impl) { impl.requestService(service); });
}

int CloudConnectorInterface::connectToServices(CloudConnectorHandle connector) {
    return post(connector, [](CloudConnectorImpl& impl) { impl.connectToServices(); });
}

int CloudConnectorInterface::disconnectService(CloudConnectorHandle connector,
                                               const ServiceDescription& service) {
    return post(connector, [=](CloudConnectorImpl& impl) { impl.disconnectService(service); });
}

int CloudConnectorInterface::addUser(CloudConnectorHandle connector,
                                     const AddUserRequest& request) {
    return post(connector, [=](CloudConnectorImpl& impl) { impl.addUser(request); });
}

int CloudConnectorInterface::logout(CloudConnectorHandle connector) {
    return post(connector, [](CloudConnectorImpl& impl) { impl.logout(); });
}

int CloudConnectorInterface::destroy(CloudConnectorHandle connector) {
    return post(connector, [=, this](CloudConnectorImpl& impl) {
        end(connector, impl);
        mConnectors.erase(connector);
    });
}

void CloudConnectorInterface::end(CloudConnectorHandle connector, CloudConnectorImpl& impl) {
    impl.destroy();
    queue([=](CloudPhones& phones) { phones.removeAll(connector); });
}

int CloudConnectorInterface::onNetworkChange(const NetworkChangeEvent& event) {
    for (const auto& [connector, impl] : std::map(mConnectors)) {
        impl->onNetworkChange(event.networkTransport);
    }
    return 0;
}

// ---- Phones

Phone* CloudConnectorInterface::getPhone(CloudConnectorHandle connector,
                                         const ServiceDescription& service) {
    const auto phone = mPhones->find(connector, {service.region, service.service});
    return phone ? phone->get() : nullptr;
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
