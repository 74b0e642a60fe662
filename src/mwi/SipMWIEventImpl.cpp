/*
 * Turns the callbacks of the message waiting handler into recorded events with a snapshot of their
 * subscription. Each callback writes a log line and then gives record(), which comes from the base
 * class, an event type and a lambda that changes the snapshot. The object observes the manager
 * from its constructor to its destructor. getInterface() finds or makes it for the phone to which
 * the manager belongs.
 */
#include <orvane/SipMessageWaitingIndicationEventManager.h>

#include "SipMWIManagerInterface.h"
#include "events/SubscriptionQueues.h"

namespace Orvane {
namespace SipMessageWaitingIndication {
namespace {

// Gives the base class template three event types under fixed names, so that it can use them
// without knowing the enum of this namespace.
struct SnapshotTypes {
    static constexpr EventType kSubscriptionEnded = EventType_SubscriptionEnded;
    static constexpr EventType kRefreshRequested = EventType_RefreshRequested;
    static constexpr EventType kCancelled = EventType_Cancelled;
};

// Each lambda sets only the fields that its event carries and leaves the others as record() hands
// them over. The lambdas hold the event by reference, so they must have run by the time the
// callback returns.
class SipMWIEventImpl final
    : public SipEvent::SubscriptionQueues<SipMessageWaitingIndicationEventManager,
                                          MWISubscriptionSnapshot, SnapshotTypes>,
      public EventSyncHandler<SipMessageWaitingIndicationHandler> {
public:
    SipMWIEventImpl(PhoneInterface* phone, SipMWIManagerInterface* manager)
        : SubscriptionQueues(phone, "SipMWIEventImpl"), mManager(manager) {
        // Comes last in the construction, because a callback may need the queues of the base class
        // from here on.
        mManager->addSdkObserver(this);
    }
    ~SipMWIEventImpl() override { mManager->removeSdkObserver(this); }

private:
    // Value cannot be deduced from a default argument. The default type const char* is what lets
    // the calls with only two arguments compile.
    template <typename Value = const char*>
    static void log(const char* event, SipEventSubscriptionHandle subscription,
                    const char* name = "", const Value& value = "") {
        LOG_AT(
            Debug, LogSubsystem::SIP_EVENT,
            "SipMWIEventImpl::" << event << "() - subscription: " << subscription << name << value);
    }

    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const NewMWISubscriptionEvent& event) override {
        log("onNewSubscription", subscription);
        return record(subscription, EventType_NewSubscription, [&](MWISubscriptionSnapshot& state) {
            state.account = event.account;
            state.subscriptionState = SipEvent::SipSubscriptionState_Active;
        });
    }
    int onSubscriptionEnded(SipEventSubscriptionHandle subscription,
                            const MWISubscriptionEndedEvent& event) override {
        log("onSubscriptionEnded", subscription);
        return record(subscription, EventType_SubscriptionEnded,
                      [&](MWISubscriptionSnapshot& state) {
                          state.endReason = event.endReason;
                          state.subscriptionState = SipEvent::SipSubscriptionState_Terminated;
                      });
    }
    int onIncomingMWIStatus(SipEventSubscriptionHandle subscription,
                            const IncomingMWIStatusEvent& event) override {
        log("onIncomingMWIStatus", subscription, " hasMessages: ", event.hasMessages);
        // The list of messages is replaced as a whole, not merged. The account is set here too,
        // because a summary without a subscription comes under the handle 0 and no
        // onNewSubscription goes before it.
        return record(subscription, EventType_IncomingMWIStatus,
                      [&](MWISubscriptionSnapshot& state) {
                          state.account = event.account;
                          state.hasMessages = event.hasMessages;
                          state.messages = event.messages;
                      });
    }
    int onSubscriptionStateChanged(SipEventSubscriptionHandle subscription,
                                   const MWISubscriptionStateChangedEvent& event) override {
        log("onSubscriptionStateChanged", subscription);
        return record(subscription, EventType_SubscriptionStateChanged,
                      [&](MWISubscriptionSnapshot& state) {
                          state.subscriptionState = event.subscriptionState;
                      });
    }
    int onError(SipEventSubscriptionHandle subscription, const ErrorEvent& event) override {
        log("onError", subscription, " error: ", event.errorText);
        // An error leaves subscriptionState alone; only onSubscriptionEnded and
        // onSubscriptionStateChanged report that a subscription has changed or ended.
        return record(subscription, EventType_Error, [&](MWISubscriptionSnapshot& state) {
            state.hasError = true;
            state.errorText = event.errorText;
        });
    }

    // Must outlive this object, whose destructor still calls it.
    SipMWIManagerInterface* const mManager;
};

}  // namespace

SipMessageWaitingIndicationEventManager* SipMessageWaitingIndicationEventManager::getInterface(
    SipMessageWaitingIndicationManager* manager) {
    // The cast gives null for a null manager and for one of another class; the caller gets null in
    // both cases.
    auto* const module = dynamic_cast<SipMWIManagerInterface*>(manager);
    if (!module) return nullptr;
    return PhoneInterface::getOrCreateModule<SipMWIEventImpl>(
        module->phone(), "SipMessageWaitingIndicationEventManager", module);
}

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
