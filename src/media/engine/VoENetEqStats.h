#pragma once

#include "Forward.h"
#include "NetworkStatistics.h"

namespace webrtc {
inline namespace engine {

/// Hears how packets fare on their way. `outputs` counts the blocks of 10 ms that were played since
/// the latest report of missing or discarded packets.
class VoENetEqStatsObserver {
public:
    virtual ~VoENetEqStatsObserver() = default;
    virtual void OnPacketsMissing(int channel, int outputs, int missing) = 0;
    virtual void OnPacketsDiscarded(int channel, int outputs, int discarded) = 0;

    /// Once after each `StartReceive`.
    virtual void OnFirstPacketDecoded(int channel) = 0;

    /// Every 10 s.
    virtual void OnPeriodicReport(int channel, int outputs) = 0;

    /// What the peer lost of ours, in 1/256.
    virtual void OnUplinkLoss(int channel, int fractionLost) = 0;
};

class VoENetEqStats {
public:
    static VoENetEqStats* GetInterface(VoiceEngine* engine);

    virtual int RegisterStatsObserver(int channel, VoENetEqStatsObserver&) = 0;
    virtual int DeRegisterStatsObserver(int channel) = 0;
    virtual int GetNetworkStatistics(int channel, NetworkStatistics&) = 0;

protected:
    ~VoENetEqStats() = default;
};

}  // namespace engine
}  // namespace webrtc
