/*
 * Passes network changes on to event queues. The module observes NetworkChangeManagerInterface,
 * turns each event into a snapshot and publishes that to the queues. Watching the network begins
 * when a queue registers, not when the module is made.
 */
#include <orvane/NetworkChangeEventManager.h>

#include "NetworkChangeManagerInterface.h"
#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace {

class NetworkChangeEventImpl final
    : public EventQueueModule<NetworkChangeEventManager, NetworkChangeSnapshot>,
      public EventSyncHandler<NetworkChangeHandler> {
public:
    NetworkChangeEventImpl(PhoneInterface* phone, NetworkChangeManagerInterface* network)
        : EventQueueModule(phone, "NetworkChangeEventImpl", LogSubsystem::PHONE),
          mNetwork(network) {
        mNetwork->addSdkObserver(this);
    }
    // Undoes the constructor's registration, so `mNetwork` must still exist when this object goes.
    ~NetworkChangeEventImpl() override { mNetwork->removeSdkObserver(this); }

    bool hasPendingEvents(const EventQueueId& queueId) override { return holdsEvents(queueId); }
    bool isEventQueueRegistered(const EventQueueId& queueId) override {
        return isRegistered(queueId);
    }

private:
    // A start() while the watching runs does nothing, so each registration may ask for it.
    void onQueueRegistered(bool) override { mNetwork->start(); }

    int onNetworkChange(const NetworkChangeEvent& event) override {
        LOG_AT(Debug, LogSubsystem::PHONE, "NetworkChangeEventImpl::onNetworkChange() called");
        NetworkChangeSnapshot snapshot;
        snapshot.networkTransport = event.networkTransport;
        snapshot.interfacesUp = event.interfacesUp;
        snapshot.interfacesDown = event.interfacesDown;
        publish(std::move(snapshot), NetworkChangeEventType_NetworkChanged);
        return 0;
    }

    NetworkChangeManagerInterface* const mNetwork;
};

}  // namespace

NetworkChangeEventManager* NetworkChangeEventManager::getInterface(NetworkChangeManager* manager) {
    // A null manager, or one of another class, gives null here and ends in a null result.
    auto* network = dynamic_cast<NetworkChangeManagerInterface*>(manager);
    if (!network) return nullptr;
    return PhoneInterface::getOrCreateModule<NetworkChangeEventImpl>(
        network->phone(), "NetworkChangeEventManager", network);
}

}  // namespace Orvane
