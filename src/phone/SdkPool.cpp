/*
 * Hands out numbered pairs of a worker and an I/O thread from one process-wide list, which grows
 * under a lock.
 */
#include "SdkPool.h"

#include <mutex>
#include <string>
#include <vector>

#include "AsioHolder.h"
#include "reactor/Reactor.h"

namespace Orvane {

SdkPoolSlot sdkPoolSlot(unsigned index) {
    // Never destroyed: the threads run while the process exits.
    static auto& mutex = *new std::mutex;
    static auto& slots = *new std::vector<SdkPoolSlot>;
    std::lock_guard lock(mutex);
    // Asking an empty list for index 2 makes slots 0, 1 and 2.
    while (slots.size() <= index) {
        SdkPoolSlot slot{new resip::Reactor("SDK Pool " + std::to_string(slots.size())),
                         AsioHolder::create()};
        slot.worker->addRef();
        slot.worker->start();
        slot.asio->start();
        slots.push_back(std::move(slot));
    }
    return slots[index];
}

}  // namespace Orvane
