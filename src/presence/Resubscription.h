#pragma once

#include <orvane/SipPresenceManager.h>

#include <map>
#include <memory>
#include <string>

#include "events/SipEventManagerInterface.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace SipPresence {

/// Begins subscriptions to contacts again that the network has ended, each when the way in which it
/// ended says so. What ended with "deactivated" or "timeout" goes on by itself. On the worker.
class Resubscription final : private resip::DeadlineTimerHandler {
public:
    Resubscription(resip::Reactor* reactor, SipEvent::SipEventManagerInterface& events)
        : mReactor(reactor), mEvents(events) {}

    /// Only subscriptions with settings begin again.
    void setSettings(SipEventSubscriptionHandle subscription,
                     const SipPresenceSubscriptionSettings& settings);
    void setList(SipEventSubscriptionHandle subscription) { mWatched[subscription].isList = true; }

    void onEnded(SipAccountHandle account, SipEventSubscriptionHandle subscription,
                 const SipEvent::SubscriptionEndedEvent& event);
    /// It has ended with its account, which will be back.
    void onCutOff(SipAccountHandle account, SipEventSubscriptionHandle subscription,
                  const orv::string& remoteAddress);
    void onAccountBack(SipAccountHandle account);
    /// Somebody has subscribed to us: he can be reached again.
    void onWatcher(SipAccountHandle account, const orv::string& address);
    /// Ends the wait of this one, if it waits.
    void resubscribe(SipEventSubscriptionHandle subscription);

    void forget(SipEventSubscriptionHandle subscription);
    bool isForgotten(SipEventSubscriptionHandle subscription) const {
        return !mWatched.contains(subscription);
    }
    void forgetAccount(SipAccountHandle account);

private:
    struct Watched {
        SipPresenceSubscriptionSettings settings;
        bool isList = false;
    };
    struct Waiting {
        SipEventSubscriptionHandle subscription;
        SipAccountHandle account;
        orv::string remoteAddress;
        std::unique_ptr<resip::DeadlineTimer> timer;  ///< null: until the account is back
    };

    void resubscribeIn(std::uint64_t ms, Waiting& waiting);
    void onTimer(unsigned short, void* waiting) override {
        resubscribe(static_cast<const Waiting*>(waiting)->subscription);
    }

    resip::Reactor* const mReactor;
    SipEvent::SipEventManagerInterface& mEvents;
    std::map<SipEventSubscriptionHandle, Watched> mWatched;
    std::map<SipEventSubscriptionHandle, Waiting> mWaiting;
};

}  // namespace SipPresence
}  // namespace Orvane
