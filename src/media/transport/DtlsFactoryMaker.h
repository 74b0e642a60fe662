#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "DtlsFactory.h"

namespace resip {
class Reactor;
}

namespace flowmanager {

/// Makes the DtlsFactory of a flow manager on a thread of its own: a key takes up to half a second.
class DtlsFactoryMaker {
public:
    DtlsFactoryMaker() = default;
    /// Waits for the thread. Whoever still waits for the factory hears nothing.
    ~DtlsFactoryMaker();
    DtlsFactoryMaker(const DtlsFactoryMaker&) = delete;
    DtlsFactoryMaker& operator=(const DtlsFactoryMaker&) = delete;

    /// False when there is a factory, or one is being made.
    bool start(const resip::Data& aor, int tlsVersion, const resip::Data& ciphers,
               const resip::Data& dhParameters);
    /// Waits when it is being made. Null: none.
    std::shared_ptr<dtls::DtlsFactory> get();
    /// Calls `ready` with it on `worker`, at the next turn when none is being made.
    using Ready = std::function<void(const std::shared_ptr<dtls::DtlsFactory>&)>;
    void whenReady(resip::Reactor& worker, Ready ready);

private:
    struct Waiter {
        resip::Reactor* worker;
        Ready ready;
    };

    void finish(std::shared_ptr<dtls::DtlsFactory> factory);
    void tell(Waiter waiter) const;

    std::mutex mMutex;  ///< guards the rest but the thread
    std::condition_variable mFinished;
    bool mIsMaking = false;
    std::shared_ptr<dtls::DtlsFactory> mFactory;
    std::vector<Waiter> mWaiters;
    std::thread mThread;
};

}  // namespace flowmanager
