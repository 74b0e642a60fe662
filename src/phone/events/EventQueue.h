#pragma once

#include <orvane/EventQueueRegistration.h>
#include <orvane/Vector.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <iterator>
#include <memory>
#include <mutex>

#include "base/Mutex.h"
#include "reactor/Reactor.h"

namespace Orvane {

/// The snapshots that wait for one reader, or are on their way to its callback. Any thread.
///
/// Held by shared pointer: a reader may wait in a queue that another thread deletes.
template <typename Snapshot>
class EventQueue : public std::enable_shared_from_this<EventQueue<Snapshot>> {
public:
    using EventType = decltype(Snapshot::triggerEvent);
    using Clock = std::chrono::steady_clock;

    EventQueue(const orv::vector<EventType>& eventTypes, resip::Reactor* callbackReactor)
        : mEventTypes(eventTypes), mCallbackReactor(callbackReactor) {}

    /// Numbers the snapshot and takes it in, if the queue is for its type.
    void add(Snapshot snapshot) {
        if (!admits(snapshot.triggerEvent)) return;
        std::lock_guard lock(mMutex);
        snapshot.eventId = mNextEventId++;
        if (mCallback) {
            mForCallback.push_back(std::move(snapshot));
            mCallbackReactor->post(resip::makeStaticReadCallback(
                [self = this->shared_from_this()] { self->callBack(); }));
        } else {
            mSnapshots.push_back(std::move(snapshot));
            mArrived.notify_all();
        }
    }

    int getEvent(EventId lastEventId, Snapshot& snapshot, int timeoutMs) {
        std::unique_lock lock(mMutex);
        const int result = awaitNewer(lock, lastEventId, timeoutMs);
        if (result == 0) snapshot = takeFirst(mSnapshots);
        return result;
    }

    int getEvents(EventId lastEventId, orv::vector<Snapshot>& snapshots, int timeoutMs) {
        std::unique_lock lock(mMutex);
        const int result = awaitNewer(lock, lastEventId, timeoutMs);
        while (!mSnapshots.empty()) snapshots.push_back(takeFirst(mSnapshots));
        // Who does not wait is told whether there is anything to look at.
        if (result == kEventQueueNoEvent && timeoutMs < 0 && !snapshots.empty()) return 0;
        return result;
    }

    bool hasEvents() const {
        std::lock_guard lock(mMutex);
        return !mSnapshots.empty();
    }

    /// The former callback is out of use when this returns. What it has not heard goes to the next
    /// one, or back to the readers.
    void setCallback(EventQueueCallback<Snapshot> function, void* context) {
        std::shared_ptr<Callback> callback;
        if (function) callback = std::make_shared<Callback>(function, context);
        {
            std::lock_guard lock(mMutex);
            mLastUse = Clock::now();
            mCallback.swap(callback);
            if (!mCallback) returnToReaders();
        }
        if (callback) resip::Lock afterItsLastCall(callback->running);
    }

    /// Drops everything and ends the waits. A call that is under way goes on.
    void close() {
        std::lock_guard lock(mMutex);
        closeLocked();
    }
    /// A queue with a callback, or with a reader in it, is in use. True when it is closed now.
    bool closeIfUnusedSince(Clock::time_point time) {
        std::lock_guard lock(mMutex);
        if (mCallback || mReaders > 0 || mLastUse >= time) return false;
        closeLocked();
        return true;
    }

private:
    struct Callback {
        Callback(EventQueueCallback<Snapshot> function, void* context)
            : function(function), context(context) {}
        const EventQueueCallback<Snapshot> function;
        void* const context;
        resip::Mutex running;  ///< held during a call; taken before mMutex
    };

    void closeLocked() {
        mClosed = true;
        mSnapshots.clear();
        mForCallback.clear();
        mArrived.notify_all();
    }

    bool admits(EventType type) const {
        return mEventTypes.empty() ||
               std::find(mEventTypes.begin(), mEventTypes.end(), type) != mEventTypes.end();
    }

    static Snapshot takeFirst(std::deque<Snapshot>& from) {
        Snapshot first = std::move(from.front());
        from.pop_front();
        return first;
    }

    /// 0 once the first snapshot is newer than `lastEventId`.
    int awaitNewer(std::unique_lock<std::mutex>& lock, EventId lastEventId, int timeoutMs) {
        constexpr int kDefaultTimeoutMs = 30'000;
        const std::chrono::milliseconds timeout(timeoutMs == 0 ? kDefaultTimeoutMs
                                                               : std::max(timeoutMs, 0));
        ++mReaders;
        const bool arrived = mArrived.wait_for(lock, timeout, [&] {
            while (!mSnapshots.empty() && mSnapshots.front().eventId <= lastEventId) {
                mSnapshots.pop_front();
            }
            return !mSnapshots.empty() || mClosed;
        });
        --mReaders;
        mLastUse = Clock::now();
        if (mClosed) return kEventQueueNotFound;
        return arrived ? 0 : kEventQueueNoEvent;
    }

    void returnToReaders() {
        std::move(mForCallback.begin(), mForCallback.end(), std::back_inserter(mSnapshots));
        mForCallback.clear();
        mArrived.notify_all();
    }

    /// On the callbacks' thread, once for each snapshot that was meant for one.
    void callBack() {
        while (const auto callback = currentCallback()) {
            resip::Lock running(callback->running);
            std::unique_lock lock(mMutex);
            if (callback != mCallback) continue;  // replaced just before the call
            if (mForCallback.empty()) return;
            Snapshot snapshot = takeFirst(mForCallback);
            lock.unlock();
            return callback->function(&snapshot, callback->context);
        }
    }
    std::shared_ptr<Callback> currentCallback() const {
        std::lock_guard lock(mMutex);
        return mCallback;
    }

    const orv::vector<EventType> mEventTypes;
    resip::Reactor* const mCallbackReactor;

    mutable std::mutex mMutex;  ///< guards the rest
    std::condition_variable mArrived;
    std::deque<Snapshot> mSnapshots;
    std::deque<Snapshot> mForCallback;
    EventId mNextEventId = 1;
    std::shared_ptr<Callback> mCallback;
    Clock::time_point mLastUse = Clock::now();
    int mReaders = 0;
    bool mClosed = false;
};

}  // namespace Orvane
