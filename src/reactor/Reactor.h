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
#include "SocketSet.h"
#include "base/Data.h"
#include "base/SelectInterruptor.h"
#include "base/ThreadIf.h"

namespace resip {

class DeadlineTimer;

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
    /// For what can wait: a sleeping loop sleeps on, and runs the callback when something else,
    /// such as `interrupt`, wakes it.
    bool postQuietly(ReadCallbackBase* callback);
    /// Runs the callback on the reactor's thread and waits for it; at once when called there, or
    /// before the thread has been started.
    /// What the callback throws comes out here. False when the reactor ended first.
    bool execute(ReadCallbackBase* callback);
    /// Runs the callback after `ms` milliseconds, or never when the reactor ends before.
    void postMS(ReadCallbackBase* callback, int ms);
    /// Returns when everything posted before has run, with all that it posted in turn.
    void flush();

    // ---- Handlers, asked at every turn. Not owned. Reactor's thread only.

    void registerEventHandler(ReactorEventHandler* handler);
    void unregisterEventHandler(ReactorEventHandler* handler);

    // ---- Sockets. Reactor's thread only.

    /// Calls `socket` whenever there is something to read. False when the system refuses (errno).
    bool watch(int fd, ReactorSocket* socket) { return mSockets.add(fd, socket); }
    /// Before the descriptor is closed. No call comes afterwards.
    void unwatch(int fd) { mSockets.remove(fd); }
    /// Whether `socket` hears of room to write as well: only while there is something to write.
    void watchWriting(int fd, bool on) { mSockets.setWriting(fd, on); }

    /// Reactor's thread only. Called before every wait of at least `thresholdMs`.
    void setSelectTimeoutHandler(ReactorSelectTimeoutHandler* handler, std::uint32_t thresholdMs);

private:
    friend class DeadlineTimer;
    /// What has a time: a posted callback or an armed timer.
    struct Due {
        std::unique_ptr<ReadCallbackBase> callback;
        DeadlineTimer* timer = nullptr;
    };
    using TimerQueue = std::multimap<std::uint64_t, Due>;

    enum class State { Constructed, Running, Stopping };
    class FlushMark;
    enum class Drain { OneTurn, Everything };

    void thread() override;
    void turn();
    std::uint32_t prepareWait();
    bool mayWait();
    void reportWait(int result);
    void serveHandlers();
    void serveSockets();
    void runTimers();
    void clearTimers();
    void processCallbacks(Drain how);
    bool takeBatch();
    void runOne(std::unique_ptr<ReadCallbackBase> callback);
    void finishFlushing(bool ran);
    void close();
    bool closeIfIdle();
    bool push(std::unique_ptr<ReadCallbackBase> callback, bool wakes = true);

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
    TimerQueue mTimers;
    SocketSet mSockets;
    std::map<ReactorEventHandler*, bool> mHandlers;  ///< false: leaves at the next turn
    FdSet mFds;
    bool mWaitFailed = false;
    bool mDeleteOnExit = false;
    ReactorSelectTimeoutHandler* mSelectTimeoutHandler = nullptr;
    std::uint32_t mSelectTimeoutThresholdMs = 120'000;
};

}  // namespace resip
