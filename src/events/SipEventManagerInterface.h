#pragma once

#include <orvane/SipEventManager.h>

#include "EventModule.h"

namespace Orvane {
namespace SipEvent {

class SipEventManagerImpl;

/// When the subscriptions of an account that is back begin anew, counted from 0. Servers shut out
/// for minutes whoever sends many requests in a moment: all at once would lose the account again,
/// each time anew. Kamailio's sample bears 15 in two seconds. Each subscription takes two, as the
/// server asks for the password, and the rest is for the registration, publications and calls.
constexpr std::uint32_t turnMs(std::uint32_t turn) {
    return turn / 5 * 2100;
}

#define EVENT_NAME(Event, name)                                        \
    inline std::ostream& operator<<(std::ostream& out, const Event&) { \
        return out << name;                                            \
    }
EVENT_NAME(SipEventState, "SipEventState")
EVENT_NAME(NewSubscriptionEvent, "NewSubscriptionEvent")
EVENT_NAME(SubscriptionEndedEvent, "SubscriptionEndedEvent")
EVENT_NAME(IncomingEventStateEvent, "IncomingEventStateEvent")
EVENT_NAME(IncomingResourceListEvent, "IncomingResourceListEvent")
EVENT_NAME(SubscriptionStateChangedEvent, "SubscriptionStateChangedEvent")
EVENT_NAME(NotifyFailureEvent, "NotifyFailureEvent")
EVENT_NAME(ErrorEvent, "SipEvent::ErrorEvent")
#undef EVENT_NAME

/// The module behind SipEventManager. Other modules find it with FeatureModule::get, hear of a
/// package through setHandlerInternal, and may use everything that applications use.
class SipEventManagerInterface final
    : public EventModule<SipEventManagerInterface, SipEventSubscriptionHandler,
                         SipEventManagerImpl>,
      public SipEventManager,
      public GenbandWatcherinfoExt,
      public SipEventManagerInternal {
public:
    static constexpr const char* kName = "SipEventManagerInterface";

    SipEventManagerInterface(PhoneInterface* phone, SipAccount::SipAccountInterface* accounts);

    using EventModule::fireError;

    // ---- For other modules, on the worker.

    /// Serves a package for a module that hears of it at once: `observer` is an EventSyncHandler.
    void setHandlerInternal(SipEventSubscriptionHandler* observer, SipAccountHandle account,
                            const std::string& package);
    void removeHandlerInternal(SipEventSubscriptionHandler* observer, SipAccountHandle account,
                               const std::string& package) {
        removeSyncHandler(observer, EventKey{account, package});
    }
    /// Whose subscription that is. 0: there is none of this number.
    SipAccountHandle accountOf(unsigned int subscription) const;

    /// Prepares a subscription to begin again under its number, as it was begun, with `start`. One
    /// that is still under way ends silently. False when the account cannot begin anything now.
    bool recreateSubscription(SipAccountHandle account, SipEventSubscriptionHandle subscription);
    orv::vector<SipEventSubscriptionHandle> getSubscriptionHandles(SipAccountHandle account) const;

    // The same as without Impl, but at once.
    void applySubscriptionSettingsImpl(SipEventSubscriptionHandle subscription,
                                       const SipEventSubscriptionSettings& settings);
    void addParticipantImpl(SipEventSubscriptionHandle subscription, const orv::string& address,
                            bool isEventServer);
    void acceptImpl(SipEventSubscriptionHandle subscription, const SipEventState& state,
                    bool suppressNotify = false);
    /// With `body` in the place of the state's content, when there is one.
    void notifyImpl(SipEventSubscriptionHandle subscription, const SipEventState& state,
                    const std::string* body);

    /// Any thread. Under a number that nextHandle gave.
    SipEventSubscriptionHandle createSubscription(SipAccountHandle account,
                                                  SipEventSubscriptionHandle subscription);

    // ---- SipEventManager

    int setHandler(SipAccountHandle account, const orv::string& eventPackage,
                   SipEventSubscriptionHandler* handler) override;
    SipEventSubscriptionHandle createSubscription(SipAccountHandle account) override {
        return createSubscription(account, nextHandle());
    }
    int applySubscriptionSettings(SipEventSubscriptionHandle subscription,
                                  const SipEventSubscriptionSettings& settings) override;
    int addParticipant(SipEventSubscriptionHandle subscription,
                       const orv::string& targetAddress) override;
    int setEventServer(SipEventSubscriptionHandle subscription,
                       const orv::string& eventServerAddress) override;
    int start(SipEventSubscriptionHandle subscription) override;
    int refresh(SipEventSubscriptionHandle subscription) override;
    int reject(SipEventSubscriptionHandle subscription, unsigned int statusCode) override;
    int accept(SipEventSubscriptionHandle subscription, const SipEventState& state) override {
        return accept(subscription, state, false);
    }
    int provisionalAccept(SipEventSubscriptionHandle subscription,
                          const SipEventState& state) override;
    int notify(SipEventSubscriptionHandle subscription, const SipEventState& state) override;
    int end(SipEventSubscriptionHandle subscription, SipSubscriptionTerminateReason reason,
            int retryAfter) override;

    // ---- SipEventManagerInternal, GenbandWatcherinfoExt

    int accept(SipEventSubscriptionHandle subscription, const SipEventState& state,
               bool suppressNotify) override;
    int addSupportedEowHeader(SipEventSubscriptionHandle subscription) override;

private:
    ~SipEventManagerInterface() override = default;
};

}  // namespace SipEvent
}  // namespace Orvane
