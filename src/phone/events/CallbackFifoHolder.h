#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/Fifo.h"
#include "reactor/ReadCallback.h"

namespace resip {
class Reactor;
}

namespace Orvane {

/// What becomes of the calls that wait for a handler when it leaves its source.
enum class Waiting {
    Run,           ///< here, and those for others with them: on a thread of the application
    Drop,          ///< on any other thread but the worker
    DropOnWorker,  ///< where nobody can wait for a call, since the call may be waiting for him
};

/// The calls to application handlers that one event source has made and the application has not
/// heard yet. Filled on the worker, emptied by `process` on the application's threads.
///
/// Held by shared pointer: a handler may release the phone, and with it the source, from inside
/// `process`.
class CallbackFifoHolder {
public:
    virtual ~CallbackFifoHolder() = default;

    /// Queues a call.
    void post(resip::ReadCallbackBase* callback);
    /// An event that nobody hears: wakes the application as one that is queued.
    void postNothing();
    /// The same from any thread, and without `onQueued`.
    void postSilently(resip::ReadCallbackBase* callback) { mFifo.add(callback); }

    /// Waits for the first call as `timeout` says (milliseconds; 0 without limit, below 0 not at
    /// all), runs it and all that are queued by then. -1 once the source has shut down, else 0.
    static int process(const std::shared_ptr<CallbackFifoHolder>& holder, int timeout);

    /// Runs what is queued and gives back whether there was anything.
    static bool runQueued(const std::shared_ptr<CallbackFifoHolder>& holder);

    /// Lets every waiting `process` go, or else the next one; it returns 0.
    void interruptWaiters() { mFifo.interruptWaiters(); }
    /// The source ends: `process` returns -1 from now on, waiting calls included.
    void shutDown();
    bool isShutDown() const noexcept { return mShutDown; }

    /// The way out for every handler. Its `source` has forgotten it; `object` is its complete
    /// object, or null when there was none, or when it still hears of something else. When this
    /// returns the handler is out of use, but for a call that this very thread is inside, and on
    /// the worker also for those of other threads.
    static void retire(const std::shared_ptr<CallbackFifoHolder>& holder, const void* source,
                       const void* object, Waiting waiting);

    /// Drops the calls that `matches`.
    template <typename Predicate>
    void removeIf(Predicate matches) {
        mFifo.removeIf(matches);
    }
    /// Returns when no other thread is inside a call that `matches`. At once on a thread that is
    /// inside such a call itself, since somebody may wait for it.
    using Matches = std::function<bool(const resip::ReadCallbackBase&)>;
    void awaitCalls(const Matches& matches);
    /// Whether this thread is inside one of the calls.
    bool isInCall();
    /// Whether any thread is.
    bool isBusy();

protected:
    /// After every queued call, on the thread that queued it.
    virtual void onQueued() = 0;

private:
    /// A call that some thread has taken from the queue and not finished.
    struct Running {
        const resip::ReadCallbackBase* callback;
        std::thread::id thread;
    };

    std::unique_ptr<resip::ReadCallbackBase> take(int ms);
    void finish(std::unique_ptr<resip::ReadCallbackBase> callback);
    static bool runFrom(const std::shared_ptr<CallbackFifoHolder>& holder,
                        std::unique_ptr<resip::ReadCallbackBase> callback);

    std::atomic<bool> mShutDown{false};
    resip::Fifo<resip::ReadCallbackBase> mFifo;

    std::mutex mRunningMutex;  ///< guards the next two; taken inside the queue's own
    std::vector<Running> mRunning;
    std::condition_variable mFinished;
};

/// What a phone offers to its event sources.
class EventSourcePhone {
public:
    virtual resip::Reactor* getSdkReactor() = 0;
    /// A source has queued a call for the application.
    virtual void onCallbackQueued() = 0;

protected:
    ~EventSourcePhone() = default;
};

/// The queue of a source that the phone itself pumps.
class CallbackFifoHolder2 final : public CallbackFifoHolder {
public:
    explicit CallbackFifoHolder2(EventSourcePhone* phone) : mPhone(phone) {}

private:
    void onQueued() override { mPhone->onCallbackQueued(); }

    EventSourcePhone* const mPhone;
};

}  // namespace Orvane
