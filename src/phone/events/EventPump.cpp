/*
 * Lets application threads serve many sources through one process call. Each round runs what the
 * sources have queued, and the thread sleeps only if nothing ran. Event and interrupt counters,
 * compared with values noted earlier, keep a wakeup from being lost between looking and sleeping.
 * Unpumped sources are never run here, but awaitCalls waits for their running calls too.
 */
#include "EventPump.h"

#include <algorithm>
#include <chrono>

namespace Orvane {

void EventPump::add(std::shared_ptr<CallbackFifoHolder> source) {
    std::lock_guard lock(mMutex);
    std::erase_if(mSources, [](const auto& old) { return old->isShutDown(); });
    mSources.push_back(std::move(source));
}

void EventPump::addUnpumped(std::shared_ptr<CallbackFifoHolder> source) {
    std::lock_guard lock(mMutex);
    mUnpumped.push_back(std::move(source));
}

int EventPump::process(const std::shared_ptr<EventPump>& pump, int timeout) {
    const auto self = pump;  // the caller's own pointer may die in a handler
    // Fixed once, so that rounds which find nothing to run don't prolong the wait. Unused for a
    // timeout of 0 or below.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout);
    for (;;) {
        // Read before the sources are run: an event announced during the run then differs from it,
        // and the wait ends at once.
        const unsigned seen = self->mEvents;
        if (self->mShutDown) return -1;
        const bool ranAny = self->runAll();
        if (self->mShutDown) return -1;
        if (ranAny || timeout < 0) return 0;

        std::unique_lock lock(self->mMutex);
        // An interrupt that came while nobody waited still differs from this count, so it ends the
        // next wait.
        const auto interrupts = self->mInterruptsSeen;
        const auto done = [&] {
            return self->mEvents != seen || self->mShutDown || self->mInterrupts != interrupts;
        };
        // Set before done is checked, while announce counts before it looks at this flag, so one
        // of the two notices the other.
        self->mIsAwaited = true;
        bool inTime = true;
        if (timeout == 0) {
            self->mCondition.wait(lock, done);
        } else {
            inTime = self->mCondition.wait_until(lock, deadline, done);
        }
        self->mInterruptsSeen = self->mInterrupts;
        if (!inTime || self->mInterrupts != interrupts) return self->mShutDown ? -1 : 0;
    }
}

bool EventPump::runAll() {
    std::vector<std::shared_ptr<CallbackFifoHolder>> sources;
    {
        std::lock_guard lock(mMutex);
        // Handlers run from the copy, without the lock, so they can add sources themselves.
        sources = mSources;
    }
    bool ranAny = false;
    for (const auto& source : sources) {
        ranAny |= CallbackFifoHolder::runQueued(source);
        if (mShutDown) break;
    }
    return ranAny;
}

bool EventPump::announce() {
    ++mEvents;
    // Of several events during one wait, only the first gets true, so one wake is enough.
    return mIsAwaited.exchange(false);
}

void EventPump::wake() {
    // Whoever looked before has begun to wait when the lock is free. To tell him under it would
    // have him wake up only to wait for it.
    { const std::lock_guard lock(mMutex); }
    mCondition.notify_all();
}

void EventPump::interrupt() {
    std::lock_guard lock(mMutex);
    ++mInterrupts;
    mCondition.notify_all();
}

std::vector<std::shared_ptr<CallbackFifoHolder>> EventPump::allSources() {
    std::lock_guard lock(mMutex);
    auto sources = mSources;
    sources.insert(sources.end(), mUnpumped.begin(), mUnpumped.end());
    return sources;
}

void EventPump::inherit(EventPump& ended) {
    // Copied before the own lock is taken, so that the two pumps' locks are never held together.
    const auto sources = ended.allSources();
    std::lock_guard lock(mMutex);
    mUnpumped.insert(mUnpumped.end(), sources.begin(), sources.end());
    // A source that has shut down stays while a call is running, so that awaitCalls can still wait
    // for it.
    std::erase_if(mUnpumped, [](const auto& old) { return old->isShutDown() && !old->isBusy(); });
}

void EventPump::awaitCalls() {
    const auto sources = allSources();
    const auto any = [](const resip::ReadCallbackBase&) { return true; };
    const bool isInside = std::any_of(sources.begin(), sources.end(),
                                      [](const auto& source) { return source->isInCall(); });
    for (const auto& source : sources) {
        // Inside a call of any source it waits for none, not even the others, whose calls may be
        // waiting for this thread.
        if (!isInside) source->awaitCalls(any);
    }
}

void EventPump::shutDown() {
    std::lock_guard lock(mMutex);
    mShutDown = true;
    mCondition.notify_all();
}

}  // namespace Orvane
