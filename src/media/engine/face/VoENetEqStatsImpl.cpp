/*
 * Connects a statistics observer to a channel and reads the statistics of its jitter buffer. A
 * channel takes one such observer at a time, so another has to wait for the first to be
 * deregistered.
 */
#include "VoENetEqStatsImpl.h"

namespace webrtc {
inline namespace engine {

int VoENetEqStatsImpl::RegisterStatsObserver(int id, VoENetEqStatsObserver& observer) {
    const auto channel = mCore.channel(id, "RegisterStatsObserver");
    if (!channel) return -1;
    if (channel->observers().hasStatisticsObserver()) {
        return mCore.fail(8088, "RegisterNetEqStatsObserver() already enabled");
    }
    channel->observers().set(&observer);
    return 0;
}

int VoENetEqStatsImpl::DeRegisterStatsObserver(int id) {
    const auto channel = mCore.channel(id, "DeRegisterStatsObserver");
    if (!channel) return -1;
    // The type of the null pointer picks the overload of `set`, so the RTCP observer keeps its
    // place.
    channel->observers().set(static_cast<VoENetEqStatsObserver*>(nullptr));
    return 0;
}

int VoENetEqStatsImpl::GetNetworkStatistics(int id, NetworkStatistics& statistics) {
    const auto channel = mCore.channel(id, "GetNetworkStatistics");
    if (!channel) return -1;
    statistics = channel->jitter().statistics();
    return 0;
}

}  // namespace engine
}  // namespace webrtc
