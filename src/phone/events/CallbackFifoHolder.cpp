/*
 * Carries calls from the thread that queues them to the application threads that run them. A call
 * moves from the queue into the list of running calls, is run without the list's lock, and is then
 * taken off the list and destroyed. Retiring a handler relies on both places: it clears the queue
 * of the handler's calls, then waits for those still running.
 */
#include "CallbackFifoHolder.h"

#include <algorithm>

#include "HandlerCall.h"

namespace Orvane {

void CallbackFifoHolder::post(resip::ReadCallbackBase* callback) {
    mFifo.add(callback);
    onQueued();
}

void CallbackFifoHolder::postNothing() {
    mFifo.interruptWaiters();
    onQueued();
}

void CallbackFifoHolder::shutDown() {
    // Set before the queue closes, so that a waiter let go by the closing finds it and process
    // returns -1.
    mShutDown = true;
    mFifo.close();
}

int CallbackFifoHolder::process(const std::shared_ptr<CallbackFifoHolder>& holder, int timeout) {
    // The caller's own pointer may die in a callback.
    const auto kept = holder;
    if (!kept->mShutDown) runFrom(kept, kept->take(timeout));
    return kept->mShutDown ? -1 : 0;
}

bool CallbackFifoHolder::runQueued(const std::shared_ptr<CallbackFifoHolder>& holder) {
    return !holder->mShutDown && runFrom(holder, holder->take(-1));
}

std::unique_ptr<resip::ReadCallbackBase> CallbackFifoHolder::take(int ms) {
    // The call is listed as running while the queue hands it over. A retiring thread that no
    // longer finds it in the queue therefore finds it here.
    return mFifo.getNext(ms, [this](const resip::ReadCallbackBase* callback) {
        const std::lock_guard lock(mRunningMutex);
        mRunning.push_back({callback, std::this_thread::get_id()});
    });
}

void CallbackFifoHolder::finish(std::unique_ptr<resip::ReadCallbackBase> callback) {
    const std::lock_guard lock(mRunningMutex);
    // The entry goes while the callback still exists, since awaitCalls looks into every listed
    // callback.
    std::erase_if(mRunning, [&](const Running& one) { return one.callback == callback.get(); });
    mFinished.notify_all();
}

void CallbackFifoHolder::retire(const std::shared_ptr<CallbackFifoHolder>& holder,
                                const void* source, const void* object, Waiting waiting) {
    const auto kept = holder;  // the source may end in a call that is run here
    if (waiting == Waiting::Run) runQueued(kept);
    if (!object) return;
    const auto isForHim = [=](const resip::ReadCallbackBase& callback) {
        const auto* const call = dynamic_cast<const HandlerCall*>(&callback);
        return call && call->isFor(source, object);
    };
    // Dropping comes before waiting: the other way round, a waiting call could start just after
    // the wait had ended.
    if (waiting != Waiting::Run) kept->removeIf(isForHim);
    if (waiting != Waiting::DropOnWorker) kept->awaitCalls(isForHim);
}

bool CallbackFifoHolder::isInCall() {
    const std::lock_guard lock(mRunningMutex);
    return std::any_of(mRunning.begin(), mRunning.end(),
                       [](const Running& one) { return one.thread == std::this_thread::get_id(); });
}

bool CallbackFifoHolder::isBusy() {
    const std::lock_guard lock(mRunningMutex);
    return !mRunning.empty();
}

void CallbackFifoHolder::awaitCalls(const Matches& matches) {
    std::unique_lock lock(mRunningMutex);
    const auto isOurs = [&](const Running& one) {
        return one.thread == std::this_thread::get_id() && matches(*one.callback);
    };
    // Waiting here would never end, as this thread would wait for its own call to finish.
    if (std::any_of(mRunning.begin(), mRunning.end(), isOurs)) return;
    mFinished.wait(lock, [&] {
        return std::none_of(mRunning.begin(), mRunning.end(),
                            [&](const Running& one) { return matches(*one.callback); });
    });
}

bool CallbackFifoHolder::runFrom(const std::shared_ptr<CallbackFifoHolder>& holder,
                                 std::unique_ptr<resip::ReadCallbackBase> callback) {
    const bool any = callback != nullptr;
    // What comes meanwhile has to wait: a peer may see to it that there is always more, and other
    // sources have their events as well.
    std::size_t left = holder->mFifo.size();
    while (callback) {
        try {
            (*callback)();
        } catch (...) {
            // A call left in the list after an exception would block awaitCalls forever.
            holder->finish(std::move(callback));
            throw;
        }
        holder->finish(std::move(callback));
        // If two calls wait behind the first, left goes from 2 to 1 to 0 and the loop ends after
        // the third.
        if (holder->mShutDown || left-- == 0) break;
        callback = holder->take(-1);
    }
    return any;
}

}  // namespace Orvane
