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
    mImpl.stop();
    // A change that is on its way to the worker must still find this module.
    sdkReactor()->post(resip::makeStaticReadCallback([this] { delete this; }));
}

void NetworkChangeManagerInterface::initialize(bool startPolling) {
    sdkReactor()->execute(resip::makeStaticReadCallback([=, this] {
        mImpl.refresh();
        if (startPolling) mImpl.start();
    }));
}

int NetworkChangeManagerInterface::setHandler(int handle, NetworkChangeHandler* handler) {
    sdkReactor()->execute(resip::makeReadCallback(&NetworkChangeManagerInterface::setHandlerImpl,
                                                  this, handle, handler));
    return 0;
}

void NetworkChangeManagerInterface::setHandlerImpl(int handle, NetworkChangeHandler* handler) {
    NetworkChangeHandler* const former = std::exchange(mHandlers[handle], handler);
    if (former != handler) removeAppHandler(former, handle);
    if (handler) {
        addAppHandler(handler, handle);
        start();
    } else {
        mHandlers.erase(handle);
    }
}

int NetworkChangeManagerInterface::destroy(int handle) {
    process(kBlockingModeNonBlocking);
    return setHandler(handle, nullptr);
}

void NetworkChangeManagerInterface::fireNetworkChangeEvent(const NetworkChangeEvent& event) {
    fireEvent({}, "NetworkChangeHandler::onNetworkChange", &NetworkChangeHandler::onNetworkChange,
              event);
    for (const auto& [handle, handler] : mHandlers) {
        fireEvent({}, "NetworkChangeHandler::onNetworkChangeEx",
                  &NetworkChangeHandler::onNetworkChangeEx, handle, handle, event);
    }
}

}  // namespace Orvane
