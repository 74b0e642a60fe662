#pragma once

#include <utility>

#include "MediaManagerInterface.h"
#include "phone/events/EventHandler.h"

namespace Orvane {
namespace Media {

/// The one handler that the application gives a media module, and MediaManager::process calls.
template <typename Handler>
class MediaHandler {
public:
    using Events = EventHandler<Handler, null_handle_t>;

    /// Both outlive this.
    MediaHandler(MediaManagerInterface& media, Events& events) : mMedia(media), mEvents(events) {}

    /// Null runs what waits for the former handler, here, and takes it away: it is out of use when
    /// this returns, unless it is called from inside the handler itself.
    int set(Handler* next) {
        resip::Reactor& worker = *mMedia.phone()->getSdkReactor();
        if (next) {
            worker.post(
                resip::makeStaticReadCallback([=, this] { mEvents.retire(replace(next)); }));
            return 0;
        }
        const void* former = nullptr;
        worker.execute(resip::makeStaticReadCallback([&] { former = replace(nullptr); }));
        mEvents.retire(former, Waiting::Run);
        return 0;
    }

private:
    /// Returns whom to retire.
    const void* replace(Handler* next) {
        if (next == mHandler) return nullptr;
        const void* const former = mEvents.removeAppHandler(std::exchange(mHandler, next));
        mEvents.addAppHandler(next);
        return former;
    }

    MediaManagerInterface& mMedia;
    Events& mEvents;
    Handler* mHandler = nullptr;  ///< of the worker
};

}  // namespace Media
}  // namespace Orvane
