/*
 * Records what happens to presence subscriptions as snapshots, which the SubscriptionQueues base
 * keeps for the application. The object joins the manager as an SDK observer when it is built and
 * leaves it when it is destroyed. In between, each callback hands record() an event type and a
 * small function that writes the news into the snapshot of that subscription. Fields an event does
 * not mention keep what earlier events wrote.
 */
#include <orvane/SipPresenceEventManager.h>

#include "SipPresenceManagerInterface.h"
#include "events/SubscriptionQueues.h"

namespace Orvane {
namespace SipPresence {
namespace {

/// Anybody can watch us under a name as long as a message, and the last watchers are remembered.
constexpr std::size_t kLongestNames = 1000;

// Lets the shared queue template name these three kinds of event by the enumerators of this
// package.
struct SnapshotTypes {
    static constexpr SipPresenceEventType kSubscriptionEnded = EventType_SubscriptionEnded;
    static constexpr SipPresenceEventType kRefreshRequested = EventType_RefreshRequested;
    static constexpr SipPresenceEventType kCancelled = EventType_Cancelled;
};

class SipPresenceEventImpl final
    : public SipEvent::SubscriptionQueues<SipPresenceEventManager, SipPresenceSnapshot,
                                          SnapshotTypes>,
      public EventSyncHandler<SipPresenceSubscriptionHandler> {
public:
    SipPresenceEventImpl(PhoneInterface* phone, SipPresenceManagerInterface* manager)
        : SubscriptionQueues(phone, "SipPresenceEventImpl"), mManager(manager) {
        mManager->addSdkObserver(this);
    }
    ~SipPresenceEventImpl() override { mManager->removeSdkObserver(this); }

private:
    void onQueueRegistered(bool first) override {
        if (first) publishEnded();
    }

    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const NewPresenceSubscriptionEvent& event) override {
        // The function captures the event by reference, here and in the handlers below, so
        // record() has to run it before it returns.
        return record(subscription, EventType_NewSubscription, [&](SipPresenceSnapshot& state) {
            state.account = event.account;
            state.subscriptionType = event.subscriptionType;
            state.remoteAddress = event.remoteAddress;
            state.remoteDisplayName = event.remoteDisplayName;
            state.subscriptionState = SipEvent::SipSubscriptionState_Active;
        });
    }
    int onSubscriptionEnded(SipEventSubscriptionHandle subscription,
                            const PresenceSubscriptionEndedEvent& event) override {
        return record(subscription, EventType_SubscriptionEnded, [&](SipPresenceSnapshot& state) {
            state.retryTime = event.retryTime;
            state.endReason = event.endReason;
            state.statusCode = event.statusCode;
            state.subscriptionState = SipEvent::SipSubscriptionState_Terminated;
            // Both names count together: 600 and 500 bytes make 1100, so both are cleared, while
            // exactly 1000 stay. This is done only at the end, so a running subscription keeps its
            // names however long they are.
            if (state.remoteAddress.size() + state.remoteDisplayName.size() > kLongestNames) {
                state.remoteAddress = state.remoteDisplayName = "";
            }
        });
    }
    int onIncomingPresenceStatus(SipEventSubscriptionHandle subscription,
                                 const IncomingPresenceStatusEvent& event) override {
        return record(subscription, EventType_IncomingPresenceStatus,
                      [&](SipPresenceSnapshot& state) {
                          // A status without XML, such as the one sent when a contact's document
                          // has vanished, empties the text too. Otherwise an older document would
                          // stand beside the newer canned status.
                          state.hasPresenceStatus = true;
                          state.cannedStatus = event.cannedStatus;
                          state.hasXml = event.hasXml;
                          state.xml = event.hasXml ? event.xml : orv::string();
                      });
    }
    int onSubscriptionStateChanged(SipEventSubscriptionHandle subscription,
                                   const PresenceSubscriptionStateChangedEvent& event) override {
        return record(
            subscription, EventType_SubscriptionStateChanged,
            [&](SipPresenceSnapshot& state) { state.subscriptionState = event.subscriptionState; });
    }
    int onError(SipEventSubscriptionHandle subscription, const ErrorEvent& event) override {
        return record(subscription, EventType_Error, [&](SipPresenceSnapshot& state) {
            state.hasError = true;
            state.errorText = event.errorText;
        });
    }

    // Not owned, and still used in the destructor, so the manager must outlive this object.
    SipPresenceManagerInterface* const mManager;
};

}  // namespace

SipPresenceEventManager* SipPresenceEventManager::getInterface(SipPresenceManager* manager) {
    // The cast gives null both for a null manager and for another implementation of the interface,
    // and the caller then gets null. A manager of ours also supplies the phone to which the event
    // module belongs.
    auto* const module = dynamic_cast<SipPresenceManagerInterface*>(manager);
    if (!module) return nullptr;
    return PhoneInterface::getOrCreateModule<SipPresenceEventImpl>(
        module->phone(), "SipPresenceEventManager", module);
}

}  // namespace SipPresence
}  // namespace Orvane
