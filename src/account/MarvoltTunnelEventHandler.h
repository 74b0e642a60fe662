#pragma once

#include "base/Tuple.h"

namespace resip {

/// What a transport that leads through a tunnel tells its account, on the phone's worker.
class MarvoltTunnelEventHandler {
public:
    virtual void onTunnelStarted(const Tuple& transport) = 0;
    virtual void onTunnelStopped(const Tuple& transport, int failureReason, int signalingCode,
                                 const Data& signalingText) = 0;
    virtual void onTunnelReconnecting(const Tuple& transport, int reason) = 0;

protected:
    ~MarvoltTunnelEventHandler() = default;
};

}  // namespace resip
