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

/// Makes the DtlsFactory of a flow manager, on a thread of its own, once somebody wants it: a key
/// takes up to half a second of a processor, and most accounts never need theirs.
class DtlsFactoryMaker {
public:
    DtlsFactoryMaker() = default;
    /// Waits for the thread. Whoever still waits for the factory hears nothing.
    ~DtlsFactoryMaker();
    DtlsFactoryMaker(const DtlsFactoryMaker&) = delete;
    DtlsFactoryMaker& operator=(const DtlsFactoryMaker&) = delete;

    /// Says how. False when that is known, unless it has failed.
    bool prepare(const resip::Data& aor, int tlsVersion, const resip::Data& ciphers,
                 const resip::Data& dhParameters);
    /// Waits until it is made. Null: none.
    std::shared_ptr<dtls::DtlsFactory> get();
    /// Calls `ready` with it on `worker`, at the next turn when none can be made.
    using Ready = std::function<void(const std::shared_ptr<dtls::DtlsFactory>&)>;
    void whenReady(resip::Reactor& worker, Ready ready);
    /// For who uses it but does not want it by himself: hears nothing unless somebody does, and
    /// once `listener` is gone. Before all others.
    void ifMade(resip::Reactor& worker, std::weak_ptr<const void> listener, Ready ready);

private:
    struct Waiter {
        resip::Reactor* worker;
        Ready ready;
        std::weak_ptr<const void> listener;  // of `ifMade`
    };

    void begin();
    void finish(std::shared_ptr<dtls::DtlsFactory> factory);
    void tell(Waiter waiter) const;

    std::mutex mMutex;  ///< guards the rest but the thread
    std::condition_variable mFinished;
    std::function<std::shared_ptr<dtls::DtlsFactory>()> mMake;  ///< until somebody wants it
    bool mIsMaking = false;
    std::shared_ptr<dtls::DtlsFactory> mFactory;
    std::vector<Waiter> mWaiters, mListeners;
    std::thread mThread;
};

}  // namespace flowmanager
