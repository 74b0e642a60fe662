#include "AudioDelivery.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace PeerConnection {
namespace {

constexpr int kPriority = -5;  // above normal

}  // namespace

AudioDelivery::AudioDelivery() {
    const unsigned hardware = std::thread::hardware_concurrency();
    const unsigned count = hardware == 0 ? 4 : std::clamp(hardware, 2u, 4u);
    for (unsigned i = 1; i <= count; ++i) {
        auto& thread = mThreads.emplace_back(
            std::make_unique<resip::Reactor>("AudioDelivery " + std::to_string(i)));
        thread->start();
        // Who may not ask for it does without.
        thread->post(resip::makeStaticReadCallback(
            [] { ::setpriority(PRIO_PROCESS, static_cast<id_t>(::gettid()), kPriority); }));
    }
    LOG_AT(Info, LogSubsystem::PEERCONNECTION,
           "AudioDeliveryThread: started " << count << " worker threads");
}

}  // namespace PeerConnection
}  // namespace Orvane
