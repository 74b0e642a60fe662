#pragma once

#include <atomic>
#include <map>

#include "EventQueue.h"
#include "base/Clock.h"
#include "phone/PhoneInterface.h"

namespace Orvane {

/// How long a queue may go without a reader, and how often that is looked at.
struct EventQueueLimits {
    std::chrono::milliseconds idle{300'000};
    std::chrono::milliseconds sweep{60'000};
};

/// The event queues of one manager. A module that offers such queues derives from this and from
/// the EventSyncHandler of what it records:
///
///     class ThingEventImpl : public EventQueueModule<ThingEventManager, ThingSnapshot>,
///                            public EventSyncHandler<ThingHandler> { ... };
///
/// It turns each event into a snapshot and publishes it. `Snapshot` has the members eventId,
/// triggerEvent and snapshotTimestamp, which are filled in here. What the managers name differently
/// is left to them: the two questions about a queue, a refresh and a cancellation, which publish
/// what they find, or an empty snapshot, to all queues.
template <typename Manager, typename Snapshot>
class EventQueueModule : public Manager, public PhoneModule {
public:
    using EventType = typename EventQueue<Snapshot>::EventType;

    int registerEventQueue(EventQueueRegistration& registration,
                           const orv::vector<EventType>& eventTypes) override {
        LOG_AT(Debug, mLogSubsystem, mName << "::registerEventQueue() called");
        mPhone->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            const bool first = add(registration, eventTypes);
            onQueueRegistered(first);
        }));
        return 0;
    }

    int getEvent(const EventQueueId& queueId, EventId lastEventId, Snapshot& snapshot,
                 int timeoutMs) override {
        const auto queue = find(queueId);
        return queue ? queue->getEvent(lastEventId, snapshot, timeoutMs) : kEventQueueNotFound;
    }

    int getEvents(const EventQueueId& queueId, EventId lastEventId,
                  orv::vector<Snapshot>& snapshots, int timeoutMs) override {
        const auto queue = find(queueId);
        return queue ? queue->getEvents(lastEventId, snapshots, timeoutMs) : kEventQueueNotFound;
    }

    int deleteEventQueue(const EventQueueId& queueId) override {
        LOG_AT(Debug, mLogSubsystem,
               mName << "::deleteEventQueue() called for queueId: " << queueId);
        std::unique_lock lock(mMutex);
        const auto entry = mQueues.extract(queueId);
        lock.unlock();
        if (!entry) return 0;
        entry.mapped()->close();
        entry.mapped()->setCallback(nullptr, nullptr);
        return 0;
    }

    int setEventQueueCallback(const EventQueueId& queueId, EventQueueCallback<Snapshot> callback,
                              void* context) override {
        LOG_AT(Debug, mLogSubsystem,
               mName << "::setEventQueueCallback() called for queueId: " << queueId);
        const auto queue = find(queueId);
        if (!queue) return kEventQueueNotFound;
        queue->setCallback(callback, context);
        return 0;
    }

    void Release() override { delete this; }

protected:
    /// `name` begins the lines of the log.
    EventQueueModule(PhoneInterface* phone, const char* name, const LogSubsystem& logSubsystem,
                     EventQueueLimits limits = {})
        : mPhone(phone), mName(name), mLogSubsystem(logSubsystem), mLimits(limits) {}
    ~EventQueueModule() override {
        for (const auto& [id, queue] : mQueues) queue->close();
    }

    /// On the worker, after each registration. `first`: there was no queue before.
    virtual void onQueueRegistered(bool /*first*/) {}

    /// Gives every queue that is for this type its copy. Any thread.
    void publish(Snapshot snapshot, EventType type) {
        snapshot.triggerEvent = type;
        snapshot.snapshotTimestamp = resip::Clock::wallMs();
        std::lock_guard lock(mMutex);
        deleteIdle();
        for (const auto& [id, queue] : mQueues) queue->add(snapshot);
    }

    // The answers to the managers' two questions. Any thread.

    bool isRegistered(const EventQueueId& queueId) { return find(queueId) != nullptr; }
    bool holdsEvents(const EventQueueId& queueId) {
        const auto queue = find(queueId);
        return queue && queue->hasEvents();
    }

private:
    using Queue = EventQueue<Snapshot>;

    bool add(EventQueueRegistration& registration, const orv::vector<EventType>& eventTypes) {
        static std::atomic<int> count{0};
        registration.queueId =
            "queue_" + std::to_string(resip::Clock::wallMs()) + "_" + std::to_string(++count);
        registration.lastEventId = 0;
        std::lock_guard lock(mMutex);
        mQueues[registration.queueId] =
            std::make_shared<Queue>(eventTypes, mPhone->callbackReactor());
        return mQueues.size() == 1;
    }

    std::shared_ptr<Queue> find(const EventQueueId& queueId) {
        std::lock_guard lock(mMutex);
        deleteIdle();
        const auto entry = mQueues.find(queueId);
        return entry == mQueues.end() ? nullptr : entry->second;
    }

    /// Readers that went away without a word would let their queues grow for ever.
    void deleteIdle() {
        const auto now = Queue::Clock::now();
        if (now < mNextSweep) return;
        mNextSweep = now + mLimits.sweep;
        std::erase_if(mQueues, [&](const auto& entry) {
            return entry.second->closeIfUnusedSince(now - mLimits.idle);
        });
    }

    PhoneInterface* const mPhone;
    const char* const mName;
    const LogSubsystem& mLogSubsystem;
    const EventQueueLimits mLimits;
    std::mutex mMutex;  ///< guards the rest
    std::map<EventQueueId, std::shared_ptr<Queue>> mQueues;
    typename Queue::Clock::time_point mNextSweep{};
};

}  // namespace Orvane
