/*
 * Starts a small set of reactor threads with raised priority, which are then handed out in turn;
 * when there are more takers than threads, they share.
 */
#include "AudioDelivery.h"

#include <algorithm>
#include <thread>

#include "base/LogSubsystem.h"
#include "base/ThreadPriority.h"

namespace Orvane {
namespace PeerConnection {
namespace {

constexpr int kPriority = -5;  // above normal

}  // namespace

AudioDelivery::AudioDelivery() {
    const unsigned hardware = std::thread::hardware_concurrency();
    // 0 means that the number is unknown. One core gives 2 threads, three give 3, sixteen give 4.
    const unsigned count = hardware == 0 ? 4 : std::clamp(hardware, 2u, 4u);
    for (unsigned i = 1; i <= count; ++i) {
        auto& thread = mThreads.emplace_back(
            std::make_unique<resip::Reactor>("AudioDelivery " + std::to_string(i)));
        thread->start();
        // Posted, so that it runs on the new thread and not on the one constructing.
        thread->post(resip::makeStaticReadCallback([] { resip::raiseThisThread(kPriority); }));
    }
    LOG_AT(Info, LogSubsystem::PEERCONNECTION,
           "AudioDeliveryThread: started " << count << " worker threads");
}

}  // namespace PeerConnection
}  // namespace Orvane
