/*
 * Connects the watching of the network with its handlers. Changes are found on the watching
 * thread, posted to the SDK reactor and fired from there, first to `onNetworkChange` and then to
 * each application's handler with its handle. Watching starts at initialize() if wanted or if
 * there is no network, else when somebody needs it.
 */
#include "NetworkChangeManagerInterface.h"

#include "phone/PhoneInterface.h"

namespace Orvane {

NetworkChangeManager* NetworkChangeManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<NetworkChangeManagerInterface>(
        phone, "NetworkChangeManagerInterface");
}

NetworkChangeManagerInterface::NetworkChangeManagerInterface(
    PhoneInterface* phone, NetworkChangeManagerImpl::Source source)
    : EventSource2(phone, false, LogSubsystem::PHONE),
      mPhone(phone),
      mImpl(std::move(source), [this](const NetworkChangeEvent& event) {
          sdkReactor()->post(resip::makeReadCallback(
              &NetworkChangeManagerInterface::fireNetworkChangeEvent, this, event));
      }) {}

void NetworkChangeManagerInterface::Release() {
    // Joins the watching thread first, so no change can be posted behind the deletion below.
    mImpl.stop();
    // A change that is on its way to the worker must still find this module.
    sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
}

void NetworkChangeManagerInterface::initialize(bool startPolling) {
    sdkReactor()->execute(resip::makeStaticReadCallback([=, this] {
        // Comes before the test, which needs the transport of this moment.
        mImpl.refresh();
        // Accounts that find no network wait until they hear of one.
        if (startPolling || networkTransport() == TransportNone) mImpl.start();
    }));
}

int NetworkChangeManagerInterface::setHandler(int handle, NetworkChangeHandler* handler) {
    // The former handler goes in either case; a null one leaves it at that and does not start the
    // watching.
    mHandlers.remove(handle);
    if (!handler) return 0;
    return mHandlers.set(handle, handler, [this] {
        start();
        return true;
    });
}

int NetworkChangeManagerInterface::destroy(int handle) {
    return mHandlers.set(handle, nullptr);
}

void NetworkChangeManagerInterface::fireNetworkChangeEvent(const NetworkChangeEvent& event) {
    fireEvent({}, "NetworkChangeHandler::onNetworkChange", &NetworkChangeHandler::onNetworkChange,
              event);
    for (const auto& [handle, handler] : mHandlers.all()) {
        fireEvent({}, "NetworkChangeHandler::onNetworkChangeEx",
                  &NetworkChangeHandler::onNetworkChangeEx, handle, handle, event);
    }
}

}  // namespace Orvane
