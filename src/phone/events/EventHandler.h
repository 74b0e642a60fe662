#pragma once

#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "CallbackFifoHolder.h"
#include "HandlerCall.h"
#include "base/LogSubsystem.h"
#include "base/TypeName.h"
#include "reactor/Reactor.h"

namespace Orvane {

/// For sources whose events concern no object, or that tell events apart by no further key.
struct null_handle_t {
    friend bool operator<(null_handle_t, null_handle_t) { return false; }
    friend std::ostream& operator<<(std::ostream& out, null_handle_t) { return out; }
};
struct null_filter_t {
    friend bool operator<(null_filter_t, null_filter_t) { return false; }
};

/// Who hears the events of one handler interface, and the firing of them.
///
/// There are application handlers, called from the application's `process`, and observers, other
/// modules of the library; of either kind, an EventSyncHandler is called at once. Each registers
/// for every handle, for one handle, or for one handle and filter. All of it lives on the worker;
/// operations that say so can be called elsewhere and then wait for the worker. Handlers are not
/// owned: they live until they have been removed.
template <typename Handler, typename Handle = unsigned int, typename Filter = null_filter_t>
class EventHandler {
public:
    using HandlerType = Handler;
    using HandleType = Handle;
    using FilterType = Filter;

    EventHandler(resip::Reactor* sdkReactor, std::shared_ptr<CallbackFifoHolder> callbackFifo,
                 bool logEvents, const LogSubsystem& logSubsystem)
        : mSdkReactor(sdkReactor),
          mCallbackFifo(std::move(callbackFifo)),
          mLogEvents(logEvents),
          mLogSubsystem(logSubsystem) {}

    // ---- Application handlers. Worker only.

    void addAppHandler(Handler* handler) { add(mApps.all, handler); }
    void addAppHandler(Handler* handler, const Handle& handle) {
        if (isCallableHandler(handler)) add(mApps.byHandle[handle], handler);
    }
    void addAppHandler(Handler* handler, const Handle& handle, const Filter& filter) {
        if (isCallableHandler(handler)) add(mApps.byFilter[{handle, filter}], handler);
    }
    /// These return whom to `retire` next: nobody while the handler is still registered somewhere.
    using Retiree = const void*;
    [[nodiscard]] Retiree removeAppHandler(Handler* handler) { return remove(mApps.all, handler); }
    [[nodiscard]] Retiree removeAppHandler(Handler* handler, const Handle& handle) {
        return remove(mApps.byHandle, handle, handler);
    }
    [[nodiscard]] Retiree removeAppHandler(Handler* handler, const Handle& handle,
                                           const Filter& filter) {
        return remove(mApps.byFilter, {handle, filter}, handler);
    }

    /// Any thread: CallbackFifoHolder::retire. On the worker what waits is dropped in any case.
    void retire(Retiree handler, Waiting waiting = Waiting::Drop) {
        if (mSdkReactor->isCurrentThread()) waiting = Waiting::DropOnWorker;
        CallbackFifoHolder::retire(mCallbackFifo, this, handler, waiting);
    }

    // ---- Observers. Adding: any thread, takes effect in the order of posted work. Removing: any
    // thread, and the observer is out of use when the call returns.

    void addSdkObserver(Handler* observer) {
        onWorker([this, observer] { add(mObservers.all, observer); });
    }
    void addSdkObserver(Handler* observer, const Handle& handle) {
        onWorker([=, this] {
            if (isCallableHandler(observer)) add(mObservers.byHandle[handle], observer);
        });
    }
    void addSdkObserver(Handler* observer, const Handle& handle, const Filter& filter) {
        onWorker([=, this] {
            if (isCallableHandler(observer)) add(mObservers.byFilter[{handle, filter}], observer);
        });
    }
    void removeSdkObserver(Handler* observer) {
        removeAwaited([&] { return remove(mObservers.all, observer); });
    }
    void removeSyncHandler(Handler* observer, const Handle& handle) {
        removeAwaited([&] { return remove(mObservers.byHandle, handle, observer); });
    }
    void removeSyncHandler(Handler* observer, const Handle& handle, const Filter& filter) {
        removeAwaited([&] { return remove(mObservers.byFilter, {handle, filter}, observer); });
    }

    /// Observers that others own: they are held weakly and leave when they die.
    void addSharedSdkObserver(std::shared_ptr<Handler> observer) {
        onWorker([this, weak = std::weak_ptr(observer)] { mObservers.all.shared.insert(weak); });
    }
    void removeSharedSdkObserver(const std::shared_ptr<Handler>& observer) {
        removeAwaited([&] {
            if (mObservers.all.shared.erase(std::weak_ptr(observer))) ++mRemovals;
            return retireeOf(observer.get());
        });
    }

    // ---- Firing. Worker only. `name` tells the log which member is called. An event that is given
    // away is moved to the last who hears it.

    /// An event that concerns `handle`; `first` and `event` are the member's arguments.
    template <typename Member, typename First, typename Event>
    void fireEvent(const Filter& filter, const char* name, Member member, const Handle& handle,
                   const First& first, Event&& event) {
        if (!admits(name, &handle, &first, event)) return;
        std::vector<Recipient> recipients;
        for (auto* registry : {&mObservers, &mApps}) {
            if constexpr (!std::is_same_v<Filter, null_filter_t>) {
                collect(find(registry->byFilter, {handle, filter}), recipients);
            }
            collect(find(registry->byHandle, handle), recipients);
            collect(&registry->all, recipients);
        }
        deliver(recipients, member, first, std::forward<Event>(event));
    }

    /// An event that concerns no single handle, for those who registered for all.
    template <typename Member, typename First, typename Event>
    void fireEvent(const Filter&, const char* name, Member member, const First& first,
                   const Event& event) {
        if (!admits(name, nullptr, &first, event)) return;
        deliver(everybody(), member, first, event);
    }
    template <typename Member, typename Event>
    void fireEvent(const Filter&, const char* name, Member member, const Event& event) {
        if (!admits<const char*>(name, nullptr, nullptr, event)) return;
        deliver(everybody(), member, event);
    }

private:
    struct Registrations {
        std::set<Handler*> plain;
        std::set<std::weak_ptr<Handler>, std::owner_less<>> shared;

        bool empty() const { return plain.empty() && shared.empty(); }
        bool has(Handler* handler) const {
            return plain.contains(handler) ||
                   std::any_of(shared.begin(), shared.end(), [&](const auto& observer) {
                       return observer.lock().get() == handler;
                   });
        }
    };
    using Key = std::pair<Handle, Filter>;
    struct Registry {
        Registrations all;
        std::map<Handle, Registrations> byHandle;
        std::map<Key, Registrations> byFilter;

        bool has(Handler* handler) const {
            const auto hasIt = [&](const auto& entry) { return entry.second.has(handler); };
            return all.has(handler) || std::any_of(byHandle.begin(), byHandle.end(), hasIt) ||
                   std::any_of(byFilter.begin(), byFilter.end(), hasIt);
        }
    };
    struct Recipient {
        Handler* handler;
        std::shared_ptr<Handler> kept;  ///< keeps a shared observer alive through its call
    };

    template <typename Work>
    void onWorker(Work work) {
        if (mSdkReactor->isCurrentThread()) {
            work();
        } else {
            mSdkReactor->post(resip::makeStaticReadCallback(std::move(work)));
        }
    }
    template <typename Remove>
    void removeAwaited(Remove remove) {
        Retiree observer = nullptr;
        mSdkReactor->execute(resip::makeStaticReadCallback([&] { observer = remove(); }));
        retire(observer);
    }

    static void add(Registrations& to, Handler* handler) {
        if (isCallableHandler(handler)) to.plain.insert(handler);
    }
    Retiree remove(Registrations& from, Handler* handler) {
        if (from.plain.erase(handler)) ++mRemovals;
        return retireeOf(handler);
    }
    template <typename Map>
    Retiree remove(Map& map, const typename Map::key_type& key, Handler* handler) {
        const auto entry = map.find(key);
        if (entry == map.end()) return nullptr;
        const Retiree retiree = remove(entry->second, handler);
        if (entry->second.empty()) map.erase(entry);
        return retiree;
    }
    Retiree retireeOf(Handler* handler) const {
        return isRegistered(handler) ? nullptr : objectOf(handler);
    }
    bool isRegistered(Handler* handler) const {
        return mObservers.has(handler) || mApps.has(handler);
    }

    template <typename Map>
    static Registrations* find(Map& map, const typename Map::key_type& key) {
        const auto entry = map.find(key);
        return entry == map.end() ? nullptr : &entry->second;
    }
    std::vector<Recipient> everybody() {
        std::vector<Recipient> recipients;
        collect(&mObservers.all, recipients);
        collect(&mApps.all, recipients);
        return recipients;
    }
    /// Adds whoever is in `from` and not in `to` yet: nobody hears an event twice.
    void collect(Registrations* from, std::vector<Recipient>& to) {
        if (!from) return;
        const auto addOnce = [&](Recipient recipient) {
            const auto same = [&](const Recipient& r) { return r.handler == recipient.handler; };
            if (std::none_of(to.begin(), to.end(), same)) to.push_back(std::move(recipient));
        };
        std::erase_if(from->shared, [](const auto& observer) { return observer.expired(); });
        for (const auto& observer : from->shared) {
            if (auto kept = observer.lock()) addOnce({kept.get(), kept});
        }
        for (Handler* handler : from->plain) addOnce({handler, nullptr});
    }

    template <typename Member, typename... Args>
    void deliver(const std::vector<Recipient>& recipients, Member member, Args&&... args) {
        using Interface = typename MemberClass<Member>::type;
        const auto removals = mRemovals;
        for (const auto& recipient : recipients) {
            // A handler called before this one may have removed it, and its owner deleted it.
            if (removals != mRemovals && !isRegistered(recipient.handler)) continue;
            Interface* handler = nullptr;
            if constexpr (std::is_base_of_v<Interface, Handler>) {
                handler = recipient.handler;
            } else {
                handler = dynamic_cast<Interface*>(recipient.handler);
            }
            if (!handler) continue;
            if (dynamic_cast<EventSyncHandlerBase*>(handler)) {
                (handler->*member)(args...);
            } else {
                using Copies = std::tuple<std::decay_t<Args>...>;
                const bool isLast = &recipient == &recipients.back();
                Copies copies = isLast ? Copies(std::forward<Args>(args)...) : Copies(args...);
                mCallbackFifo->post(new TypedHandlerCall<Interface, Member, std::decay_t<Args>...>(
                    this, handler, member, std::move(copies)));
            }
        }
    }

    /// Writes the event to the log and tells whether the source still fires.
    template <typename First, typename Event>
    bool admits(const char* name, const Handle* handle, const First* first, const Event& event) {
        const bool shutDown = mCallbackFifo->isShutDown();
        if (mLogEvents && resip::Log::isOn(resip::Log::Debug, mLogSubsystem)) {
            static const std::string type = resip::readableTypeName(typeid(const Handler*));
            resip::LogLine line(resip::Log::Debug, mLogSubsystem, __FILE__, __LINE__);
            auto& out = line.stream();
            out << "EventSource2::fireEvent(): " << (shutDown ? "ignoring event " : "") << type
                << "::" << name;
            if (handle) out << " handle: " << *handle;
            if (first) out << " arg1: " << *first;
            out << " arg2: " << event;
            if (shutDown) out << " as fifo shutdown is enabled";
        }
        return !shutDown;
    }

    resip::Reactor* const mSdkReactor;
    const std::shared_ptr<CallbackFifoHolder> mCallbackFifo;
    const bool mLogEvents;
    const LogSubsystem& mLogSubsystem;
    Registry mObservers;
    Registry mApps;
    unsigned mRemovals = 0;  ///< counts, so that a firing notices that someone left during it
};

}  // namespace Orvane
