#pragma once

#include <map>

#include "EventSource2.h"

namespace Orvane {

/// The one application handler of each object of a module, by the object's handle: what stands
/// behind the `setHandler` of a manager.
template <typename Handler, typename Handle = unsigned int>
class AppHandlers {
public:
    /// `events` is the part of `source` that calls these handlers. Both outlive this.
    AppHandlers(EventSourceBase& source, EventHandler<Handler, Handle>& events)
        : mSource(source), mEvents(events) {}

    /// On the application's thread. Puts `next` in the place of the former handler, in the order of
    /// posted work, unless `admit()` says no; it runs on the worker in any case.
    ///
    /// Null runs what waits for the former handler, here, and takes it away. When this returns the
    /// handler is out of use, unless it is called from inside the handler itself.
    template <typename Admit>
    int set(const Handle& handle, Handler* next, Admit admit) {
        if (next) {
            mSource.sdkReactor()->post(resip::makeStaticReadCallback(
                [=, this]() mutable { mEvents.retire(replace(handle, next, admit)); }));
            return 0;
        }
        remove(handle, Waiting::Run, admit);
        return 0;
    }
    int set(const Handle& handle, Handler* next) {
        return set(handle, next, [] { return true; });
    }

    /// The same as null, but drops what waits for the handler.
    void remove(const Handle& handle) {
        remove(handle, Waiting::Drop, [] { return false; });
    }

    // ---- Worker only.

    bool contains(const Handle& handle) const { return mHandlers.contains(handle); }
    /// By handle.
    const std::map<Handle, Handler*>& all() const { return mHandlers; }

private:
    template <typename Admit>
    void remove(const Handle& handle, Waiting waiting, Admit admit) {
        const void* former = nullptr;
        mSource.sdkReactor()->execute(
            resip::makeStaticReadCallback([&] { former = replace(handle, nullptr, admit); }));
        mEvents.retire(former, waiting);
    }
    /// Returns whom to retire.
    template <typename Admit>
    const void* replace(const Handle& handle, Handler* next, Admit& admit) {
        const auto entry = mHandlers.find(handle);
        Handler* const former = entry == mHandlers.end() ? nullptr : entry->second;
        const void* retiree = nullptr;
        if (former && former != next) {  // first of all, since the caller may delete it
            mHandlers.erase(entry);
            retiree = mEvents.removeAppHandler(former, handle);
        }
        if (admit() && next && former != next) {
            mHandlers[handle] = next;
            mEvents.addAppHandler(next, handle);
        }
        return retiree;
    }

    EventSourceBase& mSource;
    EventHandler<Handler, Handle>& mEvents;
    std::map<Handle, Handler*> mHandlers;
};

}  // namespace Orvane
