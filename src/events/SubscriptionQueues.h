#pragma once

#include <orvane/SipEventSubscriptionHandler.h>

#include <deque>

#include "phone/events/EventQueueModule.h"

namespace Orvane {
namespace SipEvent {

/// Base of the event queues that tell of subscriptions. It remembers those that live, and the last
/// ones that ended: strangers could begin any number.
///
/// `Types` names the three snapshots that are made here.
template <typename Manager, typename Snapshot, typename Types>
class SubscriptionQueues : public EventQueueModule<Manager, Snapshot> {
public:
    using EventType = typename EventQueueModule<Manager, Snapshot>::EventType;

    bool hasEvents(const EventQueueId& queueId) override { return this->holdsEvents(queueId); }
    bool isEventQueueRegistered(const EventQueueId& queueId) override {
        return this->isRegistered(queueId);
    }
    int requestRefresh(const EventQueueId&) override {
        return post([this] {
            for (const auto& [handle, state] : mStates) {
                const bool lives = state.subscriptionState != SipSubscriptionState_Terminated &&
                                   state.subscriptionState != SipSubscriptionState_NotStarted;
                if (lives) this->publish(state, Types::kRefreshRequested);
            }
        });
    }
    int injectCancellationEvent(const EventQueueId& queueId) override {
        LOG_AT(Debug, LogSubsystem::SIP_EVENT,
               mName << "::injectCancellationEvent() called for queueId: " << queueId);
        return post([this] { this->publish({}, Types::kCancelled); });
    }

protected:
    SubscriptionQueues(PhoneInterface* phone, const char* name)
        : EventQueueModule<Manager, Snapshot>(phone, name, LogSubsystem::SIP_EVENT),
          mName(name),
          mReactor(phone->getSdkReactor()) {}

    /// Changes what is known of a subscription and tells it.
    template <typename Change>
    int record(SipEventSubscriptionHandle handle, EventType type, Change change) {
        Snapshot& state = mStates[handle];
        const auto before = state.subscriptionState;
        state.subscriptionHandle = handle;
        change(state);
        this->publish(state, type);
        if (state.subscriptionState == SipSubscriptionState_Terminated &&
            before != SipSubscriptionState_Terminated) {
            mEnded.push_back(handle);
            forgetOldest();
        }
        return 0;
    }
    /// Gives every queue what is known of the subscriptions that have ended.
    void publishEnded() {
        for (const auto& [handle, state] : mStates) {
            if (state.subscriptionState == SipSubscriptionState_Terminated) {
                this->publish(state, Types::kSubscriptionEnded);
            }
        }
    }

private:
    static constexpr std::size_t kMostEnded = 1000;

    void forgetOldest() {
        if (mEnded.size() <= kMostEnded) return;
        const auto oldest = mStates.find(mEnded.front());
        mEnded.pop_front();
        // One that has begun again lives.
        if (oldest != mStates.end() &&
            oldest->second.subscriptionState == SipSubscriptionState_Terminated) {
            mStates.erase(oldest);
        }
    }
    template <typename Work>
    int post(Work work) {
        mReactor->post(resip::makeStaticReadCallback(std::move(work)));
        return 0;
    }

    const char* const mName;  ///< begins the lines of the log
    resip::Reactor* const mReactor;
    std::map<SipEventSubscriptionHandle, Snapshot> mStates;  ///< of the worker, as the next
    std::deque<SipEventSubscriptionHandle> mEnded;           ///< the oldest first
};

}  // namespace SipEvent
}  // namespace Orvane
