/*
 * Generates a certificate and its DtlsFactory on a background thread, at most one attempt at a
 * time, and hands the result to reactors. `prepare` only stores the recipe; `get` or `whenReady`
 * starts the thread, which ends in `finish`. That publishes the result under the mutex, wakes
 * those blocked in `get` and posts to the others.
 */
#include "DtlsFactoryMaker.h"

#include "TransportLog.h"
#include "reactor/Reactor.h"
#include "security/BaseSecurity.h"
#include "security/OpenSsl.h"

namespace flowmanager {
namespace {

std::shared_ptr<dtls::DtlsFactory> make(const resip::Data& aor, int tlsVersion,
                                        const resip::Data& ciphers,
                                        const resip::Data& dhParameters) {
    LOG_AT(Debug, FLOWMANAGER, "initializeDtlsFactory begin");
    const auto held = resip::holdOpenSsl();
    if (!held) return nullptr;
    // Nothing derived from std::exception may leave here: it would escape the thread's function
    // and terminate the process.
    try {
        const auto identity = resip::BaseSecurity::generateUserCert(aor, 365, 2048);
        if (identity.isComplete()) {
            return std::make_shared<dtls::DtlsFactory>(identity, tlsVersion, ciphers, dhParameters);
        }
        LOG_AT(Err, FLOWMANAGER, "Unable to create a client cert, cannot use Dtls-Srtp.");
    } catch (const std::exception& error) {
        LOG_AT(Err, FLOWMANAGER,
               "Caught BaseSecurity::Exception "
                   << error.what() << " while trying to create client cert, cannot use Dtls-Srtp");
    }
    return nullptr;
}

}  // namespace

DtlsFactoryMaker::~DtlsFactoryMaker() {
    {
        // The lock is released before the join, because `finish` needs it to end the thread.
        std::lock_guard lock(mMutex);
        mWaiters.clear();
        mListeners.clear();
    }
    if (mThread.joinable()) mThread.join();
}

bool DtlsFactoryMaker::prepare(const resip::Data& aor, int tlsVersion, const resip::Data& ciphers,
                               const resip::Data& dhParameters) {
    std::lock_guard lock(mMutex);
    // After a failure all three are empty, so a new recipe is taken and another attempt can
    // follow.
    if (mMake || mIsMaking || mFactory) return false;
    mMake = [=] { return make(aor, tlsVersion, ciphers, dhParameters); };
    return true;
}

/// With the lock.
void DtlsFactoryMaker::begin() {
    if (!mMake) return;
    // Cannot deadlock although the lock is held: a new recipe is accepted only once `finish` has
    // cleared mIsMaking, and it takes no lock after that.
    if (mThread.joinable()) mThread.join();  // an earlier attempt has failed
    mThread = std::thread([this, make = std::exchange(mMake, nullptr)] { finish(make()); });
    // In time even if the thread is quick: `finish` waits for the lock that the caller holds.
    mIsMaking = true;
}

void DtlsFactoryMaker::finish(std::shared_ptr<dtls::DtlsFactory> factory) {
    LOG_AT(Debug, FLOWMANAGER, "initializeDtlsFactory end");
    std::lock_guard lock(mMutex);
    mFactory = std::move(factory);
    mIsMaking = false;
    // After a failure the listeners stay for a later attempt, while the waiters are told null.
    if (mFactory) {
        for (Waiter& listener : std::exchange(mListeners, {})) tell(std::move(listener));
    }
    for (Waiter& waiter : std::exchange(mWaiters, {})) tell(std::move(waiter));
    mFinished.notify_all();
}

std::shared_ptr<dtls::DtlsFactory> DtlsFactoryMaker::get() {
    std::unique_lock lock(mMutex);
    begin();
    // The wait gives up the lock, so that `finish` can get in. With nothing prepared it returns at
    // once, with null.
    mFinished.wait(lock, [this] { return !mIsMaking; });
    return mFactory;
}

void DtlsFactoryMaker::whenReady(resip::Reactor& worker, Ready ready) {
    std::lock_guard lock(mMutex);
    begin();
    Waiter waiter{&worker, std::move(ready), {}};
    mIsMaking ? mWaiters.push_back(std::move(waiter)) : tell(std::move(waiter));
}

void DtlsFactoryMaker::ifMade(resip::Reactor& worker, std::weak_ptr<const void> listener,
                              Ready ready) {
    std::lock_guard lock(mMutex);
    std::erase_if(mListeners, [](const Waiter& other) { return other.listener.expired(); });
    Waiter waiter{&worker, std::move(ready), std::move(listener)};
    mFactory ? tell(std::move(waiter)) : mListeners.push_back(std::move(waiter));
}

// Called with the lock held. Posting instead of calling lets `ready` run without the lock, so it
// may use this object again.
void DtlsFactoryMaker::tell(Waiter waiter) const {
    waiter.worker->post(resip::makeStaticReadCallback(
        [ready = std::move(waiter.ready), factory = mFactory] { ready(factory); }));
}

}  // namespace flowmanager
