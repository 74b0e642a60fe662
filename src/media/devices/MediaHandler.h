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
            worker.post(resip::makeStaticReadCallback([=, this] { replace(next); }));
            return 0;
        }
        CallbackFifoHolder::runQueued(mMedia.callbackFifo());
        Handler* former = nullptr;
        worker.execute(resip::makeStaticReadCallback([&] { former = replace(nullptr); }));
        mEvents.awaitHandler(former);
        return 0;
    }

private:
    Handler* replace(Handler* next) {
        Handler* const former = std::exchange(mHandler, next);
        if (former) mEvents.removeAppHandler(former);
        if (next) mEvents.addAppHandler(next);
        return former;
    }

    MediaManagerInterface& mMedia;
    Events& mEvents;
    Handler* mHandler = nullptr;  ///< of the worker
};

}  // namespace Media
}  // namespace Orvane
