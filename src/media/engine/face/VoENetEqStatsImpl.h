/*
 * Declares the statistics interface for channels that are looked up by number in a borrowed
 * `EngineCore`, which must outlive it; no state of its own is kept here.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoENetEqStats.h"

namespace webrtc {
inline namespace engine {

class VoENetEqStatsImpl final : public VoENetEqStats {
public:
    explicit VoENetEqStatsImpl(EngineCore& core) : mCore(core) {}

    int RegisterStatsObserver(int channel, VoENetEqStatsObserver& observer) override;
    int DeRegisterStatsObserver(int channel) override;
    int GetNetworkStatistics(int channel, NetworkStatistics& statistics) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
