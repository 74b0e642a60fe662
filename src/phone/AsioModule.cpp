/*
 * Moves work between the application's threads and the thread of an AsioHolder: `post` and `run`
 * lead to that thread, `runInProcess` leads back through the module's queue. The end has two
 * steps: PreRelease lets the objects end, then Release closes the queue and deletes the module
 * from its own thread.
 */
#include "AsioModule.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>

#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane {

class AsioModule::NetworkEar final : public EventSyncHandler<NetworkChangeHandler> {
public:
    NetworkEar(AsioModule& module, std::function<void()> work)
        : mModule(module), mWork(std::move(work)) {}

private:
    int onNetworkChange(const NetworkChangeEvent&) override {
        mModule.post(mWork);
        return 0;
    }

    AsioModule& mModule;
    const std::function<void()> mWork;
};

AsioModule::AsioModule(PhoneInterface* phone, const std::shared_ptr<AsioHolder>& asio)
    : mPhone(phone), mAsio(asio ? asio : phone->asioHolder()), mQueue(std::make_shared<Queue>()) {
    phone->addUnpumpedQueue(mQueue);
}

// Release has done this already; it matters when a derived constructor throws and Release is never
// called.
AsioModule::~AsioModule() {
    mQueue->shutDown();
}

void AsioModule::PreRelease() {
    mNetworkEar.reset();
    post([this] {
        endObjects();
        // Set after endObjects in the same handler, so PreReleaseCompleted cannot report true
        // while it still runs.
        mHasEnded = true;
    });
}

void AsioModule::Release() {
    mNetworkEar.reset();
    mQueue->shutDown();
    // The module may have gone before `post` returns, and its thread with it.
    const auto kept = mAsio;
    // Handlers run in the order they were posted, so those already waiting still find the module
    // alive.
    post([this] {
        // A thread cannot wait for its own end. The phone's is there until the module has gone.
        const auto phoneAsio = mPhone->asioHolder();
        if (mAsio != phoneAsio) {
            // The captured holder stays alive until `stop` has run, even though the module has let
            // go of its share by then.
            boost::asio::post(phoneAsio->ioContext(), [own = mAsio] { own->stop(); });
        }
        delete this;
    });
}

boost::asio::io_context& AsioModule::ioContext() const {
    return mAsio->ioContext();
}

void AsioModule::post(std::function<void()> work) {
    boost::asio::post(ioContext(), std::move(work));
}

bool AsioModule::isOwnThread() const {
    return ioContext().get_executor().running_in_this_thread();
}

void AsioModule::run(const std::function<void()>& work) {
    // Waiting here for a handler of the same thread would never end.
    if (isOwnThread()) return work();
    std::promise<void> done;
    post([&] {
        work();
        done.set_value();
    });
    done.get_future().wait();
}

void AsioModule::setCallbackHook(void (*function)(void*), void* context) {
    // The hook is changed on the module's thread, so it needs no lock.
    run([=, this] {
        mQueue->hook = function ? std::function<void()>([=] { function(context); }) : nullptr;
    });
}

void AsioModule::postToProcessThread(void (*function)(void*), void* context) {
    if (function) runInProcess([=] { function(context); });
}

void AsioModule::runInProcess(std::function<void()> work) {
    mQueue->postSilently(resip::makeStaticReadCallback(std::move(work)));
}

void AsioModule::onNetworkChange(std::function<void()> work) {
    mNetworkEar = std::make_shared<NetworkEar>(*this, std::move(work));
    dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(mPhone))
        ->addSharedSdkObserver(mNetworkEar);
}

}  // namespace Orvane
