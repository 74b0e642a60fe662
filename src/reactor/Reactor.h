#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "CallbackList.h"
#include "ReactorEventHandler.h"
#include "ReadCallback.h"
#include "base/Data.h"
#include "base/SelectInterruptor.h"
#include "base/ThreadIf.h"

namespace resip {

/// A thread on which work runs that must not race: posted callbacks in posting order, sockets and
/// timers of the registered handlers in between.
///
/// Users hold it by reference count; the last `release` ends and deletes it.
class Reactor final : public ThreadIf {
public:
    explicit Reactor(Data name);
    ~Reactor() override;

    void start();
    /// Any thread; does not wait. Work posted before the loop ends still runs.
    void stop();
    void addRef();
    /// Drops one reference. The last one ends the thread and deletes the reactor.
    void release();

    bool isRunning() const noexcept { return mState.load() == State::Running; }
    bool isCurrentThread() const noexcept;
    const Data& name() const noexcept { return mName; }
    /// Wakes the loop for a turn.
    void interrupt() { mInterruptor->interrupt(); }
    SelectInterruptor& interruptor() noexcept { return *mInterruptor; }

    // ---- Work. Any thread; the reactor owns the callback from here on.

    /// Never waits. False when the reactor has ended: the callback is deleted without running.
    bool post(ReadCallbackBase* callback);
    /// Runs the callback on the reactor's thread and waits for it; at once when called there.
    /// What the callback throws comes out here. False when the reactor ended first.
    bool execute(ReadCallbackBase* callback);
    /// Runs the callback after `ms` milliseconds, or never when the reactor ends before.
    void postMS(ReadCallbackBase* callback, int ms);
    /// Returns when everything posted before has run, with all that it posted in turn.
    void flush();

    // ---- Handlers. Not owned, unless handed over for deletion.

    /// Reactor's thread only.
    void registerEventHandler(ReactorEventHandler* handler);
    void unregisterEventHandler(ReactorEventHandler* handler);
    /// Any thread. From another thread the handler stays in use, and must live, until a callback
    /// posted after this call has run.
    void safeUnregisterEventHandler(ReactorEventHandler* handler);
    /// Any thread: unregisters the handler and deletes it on the reactor's thread.
    void safeDeleteEventHandler(ReactorEventHandler* handler);

    /// Reactor's thread only. Called before every wait of at least `thresholdMs`.
    void setSelectTimeoutHandler(ReactorSelectTimeoutHandler* handler, std::uint32_t thresholdMs);

private:
    enum class State { Constructed, Running, Stopping };
    class FlushMark;
    enum class Drain { OneTurn, Everything };

    void thread() override;
    void turn();
    std::uint32_t prepareWait();
    bool mayWait();
    void reportWait(int result);
    void serveHandlers();
    void runDelayed();
    void processCallbacks(Drain how);
    bool takeBatch();
    void runOne(std::unique_ptr<ReadCallbackBase> callback);
    void finishFlushing(bool ran);
    void close();
    bool closeIfIdle();
    bool push(std::unique_ptr<ReadCallbackBase> callback);

    const Data mName;
    const std::shared_ptr<SelectInterruptor> mInterruptor = std::make_shared<SelectInterruptor>();
    std::atomic<State> mState{State::Constructed};
    std::atomic<unsigned> mThreadId{0};  ///< 0 while no loop runs
    std::atomic<unsigned> mRefCount{0};

    std::mutex mQueueMutex;  ///< guards the next three
    CallbackList mQueue;
    bool mAsleep = false;  ///< the loop waits, or is about to: a post must wake it
    bool mClosed = false;  ///< the loop has ended for good

    // Of the reactor's thread alone.
    CallbackList mBatch;     ///< taken from mQueue, not run yet
    CallbackList mDeferred;  ///< callbacks that end their target
    std::vector<ReactorWaiter*> mFlushing;
    int mRunning = 0;  ///< callbacks under way, one inside the other
    std::multimap<std::uint64_t, std::unique_ptr<ReadCallbackBase>> mDelayed;  ///< by due time
    std::map<ReactorEventHandler*, bool> mHandlers;  ///< false: leaves at the next turn
    FdSet mFds;
    bool mWaitFailed = false;
    bool mDeleteOnExit = false;
    ReactorSelectTimeoutHandler* mSelectTimeoutHandler = nullptr;
    std::uint32_t mSelectTimeoutThresholdMs = 120'000;
};

}  // namespace resip
