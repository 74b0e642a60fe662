#pragma once

#include <atomic>
#include <functional>
#include <future>

#include "AsioHolder.h"
#include "PhoneInterface.h"

namespace Orvane {

/// Base of a module whose objects live on the phone's asynchronous-I/O thread.
///
/// It has a queue of events of its own, which only the module's own `process` runs. A manager hands
/// its operations on to the ones here:
///
///     int process(int timeout) override { return AsioModule::process(timeout); }
///     int setHandler(Handle handle, Handler* handler) override {
///         return replaceHandler(handler, [=, this](Handler* next) {
///             return std::exchange(mHandlers[handle], next);
///         });
///     }
///     fire(mHandlers[handle], &Handler::onThing, handle, event);
class AsioModule : public PhoneModule {
public:
    void PreRelease() final;
    bool PreReleaseCompleted() final { return mHasEnded; }
    /// Deletes the module on its own thread, after all that waits there.
    void Release() final;

protected:
    /// `asio`: a thread of the module's own, which has been started, in place of the phone's.
    explicit AsioModule(PhoneInterface* phone, const std::shared_ptr<AsioHolder>& asio = nullptr);
    ~AsioModule() override;

    /// Ends all objects, on their thread: the phone is about to end.
    virtual void endObjects() = 0;

    PhoneInterface* phone() const { return mPhone; }
    boost::asio::io_context& ioContext() const;

    // ---- Any thread.

    /// In order, never at once.
    void post(std::function<void()> work);
    /// Waits until it has run; on the module's own thread it runs at once.
    void run(const std::function<void()>& work);
    bool isOwnThread() const;

    int process(int timeout) { return CallbackFifoHolder::process(mQueue, timeout); }
    void interruptProcess() { mQueue->interruptWaiters(); }
    /// Calls `function(context)` inside `process`, after the events so far. No hook is called.
    void postToProcessThread(void (*function)(void*), void* context);
    void runInProcess(std::function<void()> work);
    /// Calls `function(context)` after every queued event, on the module's thread. Null takes it
    /// away; it is out of use when this returns.
    void setCallbackHook(void (*function)(void*), void* context);

    /// On the application's thread. `exchange` runs on the module's: it puts the new handler in its
    /// place and gives back the former one, which is out of use when this returns, unless it is
    /// called from inside the handler. What waits for the handler is run first, here.
    template <typename Handler, typename Exchange>
    int replaceHandler(Handler* next, Exchange exchange) {
        Handler* former = nullptr;
        run([&] { former = exchange(next); });
        if (!next || (former && former != next)) {
            // Run, not dropped: it may serve other objects, whose events wait there too.
            retire(former == next ? nullptr : objectOf(former), Waiting::Run);
        }
        return 0;
    }
    /// For one that hears of all objects: `erase` runs on the module's thread, and the observer is
    /// out of use when this returns, unless it is called from inside the observer.
    template <typename Handler, typename Erase>
    void removeObserver(Handler* observer, Erase erase) {
        run(erase);
        retire(objectOf(observer), Waiting::Drop);
    }

    /// For the constructor: `work` runs on the module's thread after each change of the network.
    void onNetworkChange(std::function<void()> work);

    // ---- The module's thread.

    /// Calls the handler: one that is an EventSyncHandler at once, others inside `process`.
    template <typename Handler>
    static bool isHeardAtOnce(Handler* handler) {
        return isCallableHandler(handler) && dynamic_cast<EventSyncHandlerBase*>(handler);
    }
    template <typename Handler, typename Member, typename... Args>
    void fire(Handler* handler, Member member, const Args&... args) {
        if (!isCallableHandler(handler) || mQueue->isShutDown()) return;
        if (isHeardAtOnce(handler)) {
            (handler->*member)(args...);
        } else {
            mQueue->post(
                new TypedHandlerCall<Handler, Member, Args...>(this, handler, member, args...));
        }
    }

private:
    struct Queue final : CallbackFifoHolder {
        std::function<void()> hook;  ///< of the module's thread
        void onQueued() override {
            if (hook) hook();
        }
    };

    class NetworkEar;

    void retire(const void* object, Waiting waiting) {
        if (isOwnThread()) waiting = Waiting::DropOnWorker;
        CallbackFifoHolder::retire(mQueue, this, object, waiting);
    }

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};
    const std::shared_ptr<AsioHolder> mAsio;
    const std::shared_ptr<Queue> mQueue;
    std::shared_ptr<NetworkEar> mNetworkEar;  ///< of the worker
    std::atomic<bool> mHasEnded{false};
};

}  // namespace Orvane
