// How a phone ends. Everything here runs on the worker, but for Phone::release itself and
// Remains::end.

#include <openssl/crypto.h>
#include <orvane/AddressTransformer.h>

#include "AsioHolder.h"
#include "LibxmlSharedUsage.h"
#include "PhoneInterface.h"
#include "phone/logs/PhoneLogging.h"
#include "reactor/BackgroundManager.h"

namespace Orvane {
namespace {

constexpr std::uint32_t kPreReleasePeriodMs = 500;
constexpr int kPreReleaseChecks = 13;
constexpr std::uint32_t kAsioPeriodMs = 10;
constexpr int kAsioChecks = 500;

}  // namespace

void Phone::release(Phone* phone) {
    LOG_AT(Debug, LogSubsystem::PHONE, "Phone::release(): phone: " << phone);
    auto* self = PhoneInterface::from(phone);
    if (!self) return;
    if (self->getSdkReactor()->isCurrentThread() || self->mLogging->isLoggerThread()) {
        LOG_AT(Err, LogSubsystem::PHONE,
               "Phone::release() on a thread of the phone does not wait for its end");
        return self->releaseLater();
    }
    std::promise<PhoneInterface::Remains> waiter;
    auto remains = waiter.get_future();
    self->getSdkReactor()->post(
        resip::makeStaticReadCallback([self, waiter = std::move(waiter)]() mutable {
            self->mReleaseWaiter = std::move(waiter);
            self->preReleaseModules();
        }));
    remains.get().end();
}

void PhoneInterface::releaseLater() {
    getSdkReactor()->post(resip::makeReadCallback(&PhoneInterface::preReleaseModules, this));
}

void PhoneInterface::preReleaseModules() {
    if (mLife != Life::Alive) return;
    mLife = Life::PreReleasing;
    wakeAfter(kPreReleasePeriodMs);
    for (PhoneModule* module : mModules.latestFirst()) {
        try {
            module->PreRelease();
        } catch (const std::exception& error) {  // the others say goodbye all the same
            LOG_AT(Err, LogSubsystem::PHONE, "a module cannot prepare its end: " << error.what());
        }
    }
}

void PhoneInterface::wakeAfter(std::uint32_t ms) {
    mShutdownTimer.expires_from_now(ms);
    mShutdownTimer.async_wait(this, 1, nullptr);
}

void PhoneInterface::onTimer(unsigned short, void*) {
    if (mLife == Life::PreReleasing)
        checkPreRelease();
    else if (mLife == Life::DrainingAsio)
        checkAsio();
}

void PhoneInterface::checkPreRelease() {
    const auto modules = mModules.latestFirst();
    const bool completed = std::all_of(modules.begin(), modules.end(), [](PhoneModule* module) {
        return module->PreReleaseCompleted();
    });
    if (!completed && ++mShutdownChecks < kPreReleaseChecks) return wakeAfter(kPreReleasePeriodMs);
    drainAsio();
}

/// Waits for what the modules gave to the asynchronous-I/O thread. The worker keeps turning
/// meanwhile: that thread may be waiting for it.
void PhoneInterface::drainAsio() {
    mLife = Life::DrainingAsio;
    mShutdownChecks = 0;
    getSdkReactor()->flush();
    mAsioDrained = mAsio->mark();
    checkAsio();
}

void PhoneInterface::checkAsio() {
    if (!*mAsioDrained && ++mShutdownChecks < kAsioChecks) return wakeAfter(kAsioPeriodMs);
    releaseImpl();
}

void PhoneInterface::releaseImpl() {
    if (mLife == Life::Releasing) return;
    mLife = Life::Releasing;
    mModules.close();
    for (const Hook& hook : mShutdownHooks) hook.callAtEnd();
    for (PhoneModule* module : mModules.latestFirst()) {
        // What a hook, or a module that has ended, asked of this one still finds it.
        getSdkReactor()->flush();
        module->Release();
        mModules.dropLatest();
    }
    getSdkReactor()->flush();
    releaseRef();
}

void PhoneInterface::releaseRef() {
    if (--mRefCount > 0) return;
    // In a later turn: the module whose destructor brings us here still has its bases to destroy.
    // And not while a logger is inside a call: it may be using the phone.
    mLogging->stopCallbacks([this] {
        if (!getSdkReactor()->post(resip::makeReadCallback(&PhoneInterface::teardown, this))) {
            teardown();
        }
    });
}

void PhoneInterface::teardown() {
    if (mOwnsWorker) BackgroundManager::instance().removeReactor(getSdkReactor());
    Remains remains{
        {mCallbackReactor, getSdkReactor()}, std::move(mAsio), std::move(mLogging), mPump};
    auto waiter = std::move(mReleaseWaiter);
    PhoneInterface* const outer = mOuter;
    delete this;
    if (outer) {
        // All but the handlers' calls is the outer phone's too, so nothing ends here.
        const auto pump = std::exchange(remains.pump, std::make_shared<EventPump>());
        remains.end();
        if (waiter) {
            waiter->set_value({{}, nullptr, nullptr, pump});
        } else {
            outer->mPump->inherit(*pump);
        }
        outer->releaseRef();
    } else if (waiter) {
        waiter->set_value(std::move(remains));
    } else {
        // Those threads may be waiting for the worker, so the worker may not wait for them.
        std::thread([remains = std::move(remains)]() mutable { remains.end(); }).detach();
    }
}

void PhoneInterface::Hook::callAtEnd() const noexcept {
    try {
        function(context);
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::PHONE, "a hook threw " << error.what());
    } catch (...) {
        LOG_AT(Err, LogSubsystem::PHONE, "a hook threw something that is no exception");
    }
}

void PhoneInterface::Remains::end() {
    pump->awaitCalls();
    logging.reset();
    LOG_AT(Debug, LogSubsystem::PHONE, "About to reset shared asio service pointer");
    asio.reset();
    LOG_AT(Debug, LogSubsystem::PHONE, "Done reset of shared asio service pointer");
    for (resip::Reactor* reactor : reactors) reactor->release();
}

PhoneInterface::~PhoneInterface() {
    LOG_AT(Debug, LogSubsystem::PHONE, "PhoneInterface::~PhoneInterface(): " << this);
    mPump->shutDown();
    removeSdkObserver(&mDefaultPhoneHandler);
    removeSdkObserver(&mDefaultErrorHandler);
    LibxmlSharedUsage::release();
    for (const Hook& hook : mHooks) hook.callAtEnd();
}

}  // namespace Orvane
