#include "CallbackFifoHolder.h"

namespace Orvane {

void CallbackFifoHolder::post(resip::ReadCallbackBase* callback) {
    mFifo.add(callback);
    onQueued();
}

void CallbackFifoHolder::shutDown() {
    mShutDown = true;
    mFifo.close();
}

int CallbackFifoHolder::process(const std::shared_ptr<CallbackFifoHolder>& holder, int timeout) {
    // The caller's own pointer may die in a callback.
    const auto kept = holder;
    if (!kept->mShutDown) runFrom(kept, kept->mFifo.getNext(timeout));
    return kept->mShutDown ? -1 : 0;
}

bool CallbackFifoHolder::runQueued(const std::shared_ptr<CallbackFifoHolder>& holder) {
    return !holder->mShutDown && runFrom(holder, holder->mFifo.getNext(-1));
}

bool CallbackFifoHolder::runFrom(const std::shared_ptr<CallbackFifoHolder>& holder,
                                 std::unique_ptr<resip::ReadCallbackBase> callback) {
    const bool any = callback != nullptr;
    while (callback) {
        (*callback)();
        callback.reset();
        if (holder->mShutDown) break;
        callback = holder->mFifo.getNext(-1);
    }
    return any;
}

}  // namespace Orvane
