#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "CallbackFifoHolder.h"

namespace Orvane {

/// Runs the events of a phone and of its modules, in the order in which the sources were added.
/// Held by shared pointer, since a handler may release the phone from inside `process`. Any thread.
class EventPump {
public:
    void add(std::shared_ptr<CallbackFifoHolder> source);
    /// One that applications pump by themselves: only `awaitCalls` looks at it.
    void addUnpumped(std::shared_ptr<CallbackFifoHolder> source);

    /// Phone::process.
    static int process(const std::shared_ptr<EventPump>& pump, int timeout);

    /// Some source has an event. True: somebody waits for it, and has to be told with `wake`.
    bool announce();
    void wake();
    /// Every waiting `process` returns 0. When none waits, the next one does not.
    void interrupt();
    /// The phone ends: `process` returns -1, waiting calls included.
    void shutDown();
    bool isShutDown() const noexcept { return mShutDown; }
    /// Another pump has ended: `awaitCalls` waits for the handlers that are still inside its calls.
    void inherit(EventPump& ended);
    /// Returns when no other thread is inside a handler of any source; at once inside a handler.
    void awaitCalls();

private:
    bool runAll();
    std::vector<std::shared_ptr<CallbackFifoHolder>> allSources();

    std::mutex mMutex;
    std::condition_variable mCondition;
    std::vector<std::shared_ptr<CallbackFifoHolder>> mSources;
    std::vector<std::shared_ptr<CallbackFifoHolder>> mUnpumped;
    std::atomic<unsigned> mEvents{0};  ///< counts, so that none slips in between a look and a wait
    std::atomic<bool> mIsAwaited{false};  ///< somebody waits, and nobody has woken him yet
    unsigned mInterrupts = 0;
    unsigned mInterruptsSeen = 0;  ///< by the latest `process` that ended its wait
    std::atomic<bool> mShutDown{false};
};

}  // namespace Orvane
