#include "DtlsFactoryMaker.h"

#include "TransportLog.h"
#include "reactor/Reactor.h"
#include "security/BaseSecurity.h"

namespace flowmanager {
namespace {

std::shared_ptr<dtls::DtlsFactory> make(const resip::Data& aor, int tlsVersion,
                                        const resip::Data& ciphers,
                                        const resip::Data& dhParameters) {
    LOG_AT(Debug, FLOWMANAGER, "initializeDtlsFactory begin");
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
        std::lock_guard lock(mMutex);
        mWaiters.clear();
    }
    if (mThread.joinable()) mThread.join();
}

bool DtlsFactoryMaker::start(const resip::Data& aor, int tlsVersion, const resip::Data& ciphers,
                             const resip::Data& dhParameters) {
    {
        std::lock_guard lock(mMutex);
        if (mIsMaking || mFactory) return false;
        mIsMaking = true;
    }
    if (mThread.joinable()) mThread.join();  // an earlier attempt has failed
    mThread = std::thread([=, this] { finish(make(aor, tlsVersion, ciphers, dhParameters)); });
    return true;
}

void DtlsFactoryMaker::finish(std::shared_ptr<dtls::DtlsFactory> factory) {
    LOG_AT(Debug, FLOWMANAGER, "initializeDtlsFactory end");
    std::lock_guard lock(mMutex);
    mFactory = std::move(factory);
    mIsMaking = false;
    for (Waiter& waiter : std::exchange(mWaiters, {})) tell(std::move(waiter));
    mFinished.notify_all();
}

std::shared_ptr<dtls::DtlsFactory> DtlsFactoryMaker::get() {
    std::unique_lock lock(mMutex);
    mFinished.wait(lock, [this] { return !mIsMaking; });
    return mFactory;
}

void DtlsFactoryMaker::whenReady(resip::Reactor& worker, Ready ready) {
    std::lock_guard lock(mMutex);
    Waiter waiter{&worker, std::move(ready)};
    mIsMaking ? mWaiters.push_back(std::move(waiter)) : tell(std::move(waiter));
}

void DtlsFactoryMaker::tell(Waiter waiter) const {
    waiter.worker->post(resip::makeStaticReadCallback(
        [ready = std::move(waiter.ready), factory = mFactory] { ready(factory); }));
}

}  // namespace flowmanager
