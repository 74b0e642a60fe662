#include "Reactor.h"

#include <cerrno>
#include <system_error>

#include "DeadlineTimer.h"
#include "base/Clock.h"
#include "base/Log.h"

namespace resip {
namespace {

constexpr std::uint32_t kLongestWaitMs = 60'000;

// A stream of posts must not keep sockets and timers waiting: after so many batches the loop looks
// at them again.
constexpr int kBatchesPerTurn = 16;

// What a callback posts while the reactor ends still runs, but not for ever.
constexpr int kClosingTurns = 64;

void logEscaped(const Data& reactor, const char* what) {
    LOG_AT(Crit, Subsystem::RESIP, "Reactor " << reactor << ": a callback threw " << what);
}

/// Runs `work` and keeps the reactor's thread alive when it throws.
template <typename Work>
void guarded(const Data& reactor, Work work) {
    try {
        work();
    } catch (const std::exception& error) {
        logEscaped(reactor, error.what());
    } catch (...) {
        logEscaped(reactor, "something that is no exception");
    }
}

}  // namespace

/// The caller's end of one `execute` or `flush`. Lives on the caller's stack.
class ReactorWaiter {
public:
    void finish(bool ran, std::exception_ptr thrown = nullptr) {
        std::lock_guard lock(mMutex);
        mRan = ran;
        mThrown = std::move(thrown);
        mFinished = true;
        // Under the lock: the caller may not leave, and take this object along, before.
        mCondition.notify_one();
    }

    bool wait() {
        std::unique_lock lock(mMutex);
        mCondition.wait(lock, [this] { return mFinished; });
        if (mThrown) std::rethrow_exception(mThrown);
        return mRan;
    }

private:
    std::mutex mMutex;
    std::condition_variable mCondition;
    std::exception_ptr mThrown;
    bool mFinished = false;
    bool mRan = false;
};

/// Where a `flush` stands in the queue.
class Reactor::FlushMark final : public ReadCallbackBase {
    void operator()() override {}
};

Reactor::Reactor(Data name) : mName(std::move(name)) {}

Reactor::~Reactor() {
    stop();
    join();
    close();
}

void Reactor::start() {
    mState = State::Running;
    run();
}

void Reactor::stop() {
    mState = State::Stopping;
    interrupt();
}

void Reactor::addRef() {
    ++mRefCount;
}

void Reactor::release() {
    if (--mRefCount > 0) return;
    if (isCurrentThread()) {
        mDeleteOnExit = true;
        stop();
    } else {
        delete this;
    }
}

bool Reactor::isCurrentThread() const noexcept {
    return mThreadId == thisThreadId();
}

// ---- Posting

bool Reactor::push(std::unique_ptr<ReadCallbackBase> callback, bool wakes) {
    std::unique_lock lock(mQueueMutex);
    if (mClosed) return false;
    mQueue.push(std::move(callback));
    if (!wakes || !std::exchange(mAsleep, false)) return true;
    // Kept, since the callback may be the one that ends this reactor.
    const auto interruptor = mInterruptor;
    lock.unlock();
    interruptor->interrupt();
    return true;
}

bool Reactor::post(ReadCallbackBase* callback) {
    return push(std::unique_ptr<ReadCallbackBase>(callback));
}

bool Reactor::postQuietly(ReadCallbackBase* callback) {
    return push(std::unique_ptr<ReadCallbackBase>(callback), false);
}

bool Reactor::execute(ReadCallbackBase* callback) {
    std::unique_ptr<ReadCallbackBase> owned(callback);
    if (isCurrentThread() || mState == State::Constructed) {
        (*owned)();
        return true;
    }
    ReactorWaiter waiter;
    callback->mWaiter = &waiter;
    return push(std::move(owned)) && waiter.wait();
}

void Reactor::postMS(ReadCallbackBase* callback, int ms) {
    const std::uint64_t due = Clock::monoMs() + static_cast<std::uint64_t>(std::max(ms, 0));
    std::unique_ptr<ReadCallbackBase> owned(callback);
    if (isCurrentThread()) {
        mTimers.emplace(due, Due{std::move(owned)});
        return;
    }
    post(makeStaticReadCallback([this, due, owned = std::move(owned)]() mutable {
        mTimers.emplace(due, Due{std::move(owned)});
    }));
}

void Reactor::flush() {
    if (isCurrentThread()) return processCallbacks(Drain::Everything);
    ReactorWaiter waiter;
    auto mark = std::make_unique<FlushMark>();
    mark->mWaiter = &waiter;
    if (push(std::move(mark))) waiter.wait();
}

// ---- Handlers

void Reactor::registerEventHandler(ReactorEventHandler* handler) {
    mHandlers[handler] = true;
}

void Reactor::unregisterEventHandler(ReactorEventHandler* handler) {
    // The loop may be walking the map: the entry stays until the next turn.
    if (const auto entry = mHandlers.find(handler); entry != mHandlers.end()) entry->second = false;
}

void Reactor::setSelectTimeoutHandler(ReactorSelectTimeoutHandler* handler,
                                      std::uint32_t thresholdMs) {
    mSelectTimeoutHandler = handler;
    mSelectTimeoutThresholdMs = thresholdMs;
}

// ---- The loop

void Reactor::thread() {
    mThreadId = thisThreadId();
    nameThisThread(mName.c_str());
    processCallbacks(Drain::OneTurn);
    while (mState == State::Running) turn();
    close();
    mThreadId = 0;
    if (mDeleteOnExit) delete this;
}

void Reactor::turn() {
    const int result = mFds.wait(static_cast<int>(prepareWait()));
    reportWait(result);
    mInterruptor->process(mFds);
    serveSockets();
    serveHandlers();
    runTimers();
    processCallbacks(Drain::OneTurn);
    // A closed socket makes every wait fail, until somebody takes its handler out.
    if (result < 0) std::this_thread::yield();
}

std::uint32_t Reactor::prepareWait() {
    mFds.clear();
    mInterruptor->buildFdSet(mFds);
    mFds.setRead(mSockets.descriptor());
    std::uint32_t wait = kLongestWaitMs;
    for (auto entry = mHandlers.begin(); entry != mHandlers.end();) {
        if (!entry->second) {
            entry = mHandlers.erase(entry);
            continue;
        }
        entry->first->buildFdSet(mFds);
        wait = std::min(wait, entry->first->timeTillNext());
        ++entry;
    }
    if (!mTimers.empty()) {
        const auto now = Clock::monoMs();
        const auto due = mTimers.begin()->first;
        wait = due > now ? static_cast<std::uint32_t>(std::min<std::uint64_t>(wait, due - now)) : 0;
    }
    if (!mayWait()) return 0;
    if (mSelectTimeoutHandler && wait >= mSelectTimeoutThresholdMs) {
        mSelectTimeoutHandler->onSelectTimeout(wait);
    }
    return wait;
}

bool Reactor::mayWait() {
    if (!mBatch.empty() || !mDeferred.empty()) return false;
    std::lock_guard lock(mQueueMutex);
    mAsleep = mQueue.empty();
    return mAsleep;
}

void Reactor::reportWait(int result) {
    if (result < 0 && !mWaitFailed) {
        LOG_AT(Err, Subsystem::RESIP,
               "Reactor::thread() " << mName << " (" << mThreadId
                                    << ") select result count: " << result
                                    << " with error: " << std::generic_category().message(errno)
                                    << ". Further contiguous select failures for this reactor will "
                                       "not be logged to avoid log spam; check the log for select "
                                       "success for this reactor");
    } else if (result >= 0 && mWaitFailed) {
        LOG_AT(Err, Subsystem::RESIP,
               "Reactor::thread() " << mName << " (" << mThreadId
                                    << ") select success after previously failed select (bad fd "
                                       "cleared?)");
    }
    mWaitFailed = result < 0;
}

void Reactor::serveHandlers() {
    for (const auto& [handler, active] : mHandlers) {
        if (active) guarded(mName, [&, handler = handler] { handler->process(mFds); });
    }
}

void Reactor::serveSockets() {
    if (!mFds.canRead(mSockets.descriptor())) return;
    for (const auto& [fd, readable, writable] : mSockets.takeReady()) {
        // A socket may take out others, and itself.
        if (ReactorSocket* const socket = readable ? mSockets.find(fd) : nullptr) {
            guarded(mName, [&] { socket->onReadable(); });
        }
        if (ReactorSocket* const socket = writable ? mSockets.find(fd) : nullptr) {
            guarded(mName, [&] { socket->onWritable(); });
        }
    }
}

void Reactor::runTimers() {
    const auto now = Clock::monoMs();
    // As many as there were: one that is armed again meanwhile waits for the next turn.
    for (auto left = mTimers.size(); left > 0 && !mTimers.empty(); --left) {
        const auto next = mTimers.begin();
        if (next->first > now) return;
        if (DeadlineTimer* const timer = next->second.timer) {
            guarded(mName, [&] { timer->fire(); });
        } else {
            runOne(std::move(mTimers.extract(next).mapped().callback));
        }
    }
}

void Reactor::clearTimers() {
    while (!mTimers.empty()) {
        const auto next = mTimers.begin();
        if (DeadlineTimer* const timer = next->second.timer) {
            timer->disarm();
        } else {
            mTimers.erase(next);
        }
    }
}

/// Runs posted callbacks in order. One that ends its target waits until nothing else is queued.
/// A callback may call this again, by `flush`: the inner call goes on where the outer one stands.
void Reactor::processCallbacks(Drain how) {
    for (int batches = 0; how == Drain::Everything || batches < kBatchesPerTurn;) {
        if (!mBatch.empty()) {
            auto callback = mBatch.pop();
            if (callback->releasesTarget()) {
                mDeferred.push(std::move(callback));
            } else {
                runOne(std::move(callback));
            }
        } else if (takeBatch()) {
            ++batches;
        } else if (!mDeferred.empty()) {
            runOne(mDeferred.pop());
        } else {
            // Inside a callback the work posted before it is not done yet.
            if (mRunning == 0) finishFlushing(true);
            return;
        }
    }
}

void Reactor::finishFlushing(bool ran) {
    for (ReactorWaiter* waiter : std::exchange(mFlushing, {})) waiter->finish(ran);
}

bool Reactor::takeBatch() {
    std::lock_guard lock(mQueueMutex);
    mAsleep = false;
    mBatch.swap(mQueue);
    return !mBatch.empty();
}

void Reactor::runOne(std::unique_ptr<ReadCallbackBase> callback) {
    ReactorWaiter* const waiter = callback->mWaiter;
    if (waiter && typeid(*callback) == typeid(FlushMark)) return mFlushing.push_back(waiter);
    std::exception_ptr thrown;
    ++mRunning;
    if (waiter) {
        try {
            (*callback)();
        } catch (...) {
            thrown = std::current_exception();
        }
    } else {
        guarded(mName, [&] { (*callback)(); });
    }
    --mRunning;
    callback.reset();  // it may refer to the waiting caller's variables
    if (waiter) waiter->finish(true, std::move(thrown));
}

/// Ends the queue: whoever posts afterwards is told, and whoever still waits is let go.
void Reactor::close() {
    for (int turns = 0; mThreadId != 0 && turns < kClosingTurns && !closeIfIdle(); ++turns) {
        processCallbacks(Drain::OneTurn);
    }
    CallbackList queued;
    {
        std::lock_guard lock(mQueueMutex);
        mClosed = true;
        queued.swap(mQueue);
    }
    for (CallbackList* dropped : {&mBatch, &mDeferred, &queued}) {
        while (!dropped->empty()) {
            ReactorWaiter* const waiter = dropped->pop()->mWaiter;
            if (waiter) waiter->finish(false);
        }
    }
    finishFlushing(false);
    clearTimers();
}

bool Reactor::closeIfIdle() {
    if (!mBatch.empty() || !mDeferred.empty()) return false;
    std::lock_guard lock(mQueueMutex);
    mClosed = mQueue.empty();
    return mClosed;
}

}  // namespace resip
