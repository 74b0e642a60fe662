#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "CallbackFifoHolder.h"
#include "HandlerCall.h"
#include "reactor/Reactor.h"

namespace Orvane {

/// The queue of an EventSource, which tells somebody of every event.
struct HookedQueue final : CallbackFifoHolder {
    std::function<void()> hook;  ///< of the worker
    void onQueued() override {
        if (hook) hook();
    }
};

/// The simpler source of modules that serve one application handler per handle. A handler or
/// observer that also implements `SyncHandler` is called at once, on the worker. Somebody who is
/// registered twice hears an event twice. The phone does not pump these sources: the application
/// calls their own `process`.
template <typename Handle, typename Handler, typename SyncHandler>
class EventSource {
public:
    explicit EventSource(resip::Reactor* sdkReactor)
        : mSdkReactor(sdkReactor),
          mOwnsQueue(true),
          mCallbackFifo(std::make_shared<HookedQueue>()) {}
    /// On the queue of another source, which runs these events and ends with its owner.
    EventSource(resip::Reactor* sdkReactor, std::shared_ptr<HookedQueue> queue)
        : mSdkReactor(sdkReactor), mOwnsQueue(false), mCallbackFifo(std::move(queue)) {}
    virtual ~EventSource() {
        if (mOwnsQueue) mCallbackFifo->shutDown();
    }
    EventSource(const EventSource&) = delete;
    EventSource& operator=(const EventSource&) = delete;

    // ---- Any thread.

    virtual int process(int timeout) { return CallbackFifoHolder::process(mCallbackFifo, timeout); }
    virtual void interruptProcess() {
        mCallbackFifo->interruptWaiters();
        mSdkReactor->interrupt();
    }

    /// Calls `function(context)` on the worker after every queued event. The first hook stays until
    /// a null function takes it away.
    virtual void setCallbackHook(void (*function)(void*), void* context) {
        onWorker(!function, [=, this] {
            auto& hook = mCallbackFifo->hook;
            if (!function) {
                hook = nullptr;
            } else if (!hook || !context) {
                hook = [=] { function(context); };
            }
        });
    }

    /// Replaces the handle's handler; null takes it away. What is queued for the former one by then
    /// runs on this thread before the call returns, and then the handler is out of use. On the
    /// worker it is dropped.
    virtual int setHandler(Handle handle, Handler* handler) {
        return exchange(handler, [&] { return std::exchange(mHandlers[handle], handler); });
    }
    int addObserver(Handle handle, Handler* observer) {
        if (observer) onWorker(false, [=, this] { mObserversByHandle[handle].insert(observer); });
        return 0;
    }
    int removeObserver(Handle handle, Handler* observer) {
        if (!observer) return 0;
        return exchange(static_cast<Handler*>(nullptr), [&] {
            const auto entry = mObserversByHandle.find(handle);
            if (entry != mObserversByHandle.end()) {
                entry->second.erase(observer);
                if (entry->second.empty()) mObserversByHandle.erase(entry);
            }
            return observer;
        });
    }

    // ---- Worker only.

    void addObserver(Handler* observer) { mObservers.insert(observer); }
    void removeObserver(Handler* observer) {
        mObservers.erase(observer);
        retire(retireeOf(observer));
    }
    void addSharedObserver(const std::shared_ptr<Handler>& observer) {
        mSharedObservers.insert(observer);
    }
    void removeSharedObserver(const std::shared_ptr<Handler>& observer) {
        mSharedObservers.erase(std::weak_ptr(observer));
    }
    bool hasObserver(Handle handle, Handler* observer) const {
        return getObservers(handle).contains(observer);
    }
    std::set<Handler*> getObservers(Handle handle) const {
        const auto entry = mObserversByHandle.find(handle);
        return entry == mObserversByHandle.end() ? std::set<Handler*>() : entry->second;
    }

protected:
    /// An argument that is given away is moved to the handler.
    template <typename Member, typename... Args>
    void fireEvent(const char* name, Member member, Handle handle, Args&&... args) {
        if (mCallbackFifo->isShutDown()) return;
        onFireEvent(handle, name);
        for (const auto& weak : std::vector(mSharedObservers.begin(), mSharedObservers.end())) {
            if (const auto observer = weak.lock()) deliver(observer.get(), member, args...);
        }
        // Copies: whoever is called may add or remove others. One that has left is not called.
        for (Handler* observer : std::vector(mObservers.begin(), mObservers.end())) {
            if (mObservers.contains(observer)) deliver(observer, member, args...);
        }
        for (Handler* observer : getObservers(handle)) {
            if (hasObserver(handle, observer)) deliver(observer, member, args...);
        }
        if (const auto entry = mHandlers.find(handle); entry != mHandlers.end()) {
            deliver(entry->second, member, std::forward<Args>(args)...);
        }
    }

    /// Worker only. Whether the application listens.
    bool hasHandler(Handle handle) const {
        const auto entry = mHandlers.find(handle);
        return entry != mHandlers.end() && isCallableHandler(entry->second);
    }

    /// At the start of every firing.
    virtual void onFireEvent(Handle, const char* /*name*/) {}

    resip::Reactor* sdkReactor() const { return mSdkReactor; }
    const std::shared_ptr<HookedQueue>& callbackFifo() const { return mCallbackFifo; }

    // ---- For handlers of other interfaces that a module has besides.

    /// Worker only.
    template <typename Listener, typename Member, typename... Args>
    void deliver(Listener* listener, Member member, Args&&... args) {
        if (!isCallableHandler(listener)) return;
        if (dynamic_cast<SyncHandler*>(listener)) {
            (listener->*member)(args...);
        } else {
            mCallbackFifo->post(new TypedHandlerCall<Listener, Member, std::decay_t<Args>...>(
                this, listener, member,
                std::tuple<std::decay_t<Args>...>(std::forward<Args>(args)...)));
        }
    }
    /// Like `setHandler`, for a handler that the worker finds in `current`.
    template <typename Listener>
    int replace(Listener*& current, Listener* next) {
        return exchange(next, [&] { return std::exchange(current, next); });
    }

private:
    template <typename Work>
    void onWorker(bool await, Work work) {
        if (mSdkReactor->isCurrentThread()) {
            work();
        } else if (await) {
            mSdkReactor->execute(resip::makeStaticReadCallback(std::move(work)));
        } else {
            mSdkReactor->post(resip::makeStaticReadCallback(std::move(work)));
        }
    }
    /// `replace` runs on the worker and gives back the handler whose place `next` has now: nothing
    /// reaches it any more.
    template <typename Listener, typename Replace>
    int exchange(Listener* next, Replace replace) {
        Listener* former = nullptr;
        const void* retiree = nullptr;
        onWorker(true, [&] {
            former = replace();
            if (former != next) retiree = retireeOf(former);
        });
        if (!next || (former && former != next)) retire(retiree);
        return 0;
    }
    /// Null while the source still needs the handler for something else.
    template <typename Listener>
    const void* retireeOf(Listener* former) const {
        const void* const object = objectOf(former);
        // Nothing else is looked into: applications forget handlers of what has ended.
        const auto* const handler = object ? dynamic_cast<Handler*>(former) : nullptr;
        const auto isIt = [=](const Handler* other) { return other && other == handler; };
        const auto hasIt = [=](const auto& entry) {
            return std::ranges::any_of(entry.second, isIt);
        };
        const auto isItsHandler = [=](const auto& entry) { return isIt(entry.second); };
        const bool isNeeded = std::ranges::any_of(mHandlers, isItsHandler) ||
                              std::ranges::any_of(mObservers, isIt) ||
                              std::ranges::any_of(mObserversByHandle, hasIt);
        return isNeeded ? nullptr : object;
    }
    void retire(const void* object) {
        CallbackFifoHolder::retire(
            mCallbackFifo, this, object,
            mSdkReactor->isCurrentThread() ? Waiting::DropOnWorker : Waiting::Run);
    }

    resip::Reactor* const mSdkReactor;
    const bool mOwnsQueue;
    const std::shared_ptr<HookedQueue> mCallbackFifo;
    std::map<Handle, Handler*> mHandlers;
    std::map<Handle, std::set<Handler*>> mObserversByHandle;
    std::set<Handler*> mObservers;
    std::set<std::weak_ptr<Handler>, std::owner_less<>> mSharedObservers;
};

}  // namespace Orvane
