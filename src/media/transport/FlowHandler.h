#pragma once

#include <cstdint>
#include <span>

#include "asio_error_code.h"
#include "base/Tuple.h"

namespace flowmanager {

class Flow;

/// Takes what arrives on a flow. On the flow's reactor: keep it short.
class FlowHandler {
public:
    virtual ~FlowHandler() = default;
    /// RTP or RTCP in clear. The bytes are good for the time of the call.
    virtual void onReceiveSuccess(Flow& flow, const resip::Tuple& source,
                                  std::span<const std::uint8_t> packet, bool isRtcp) = 0;
    /// What leaves from now on arrives, at somebody who has had nothing before or has missed some.
    virtual void onWayOpened(Flow&) {}
    virtual void onReceiveFailure(Flow& flow, const reTurn::asio_error_code& error) = 0;
    /// The last call.
    virtual void onFlowDestroyed(Flow& flow) = 0;
};

}  // namespace flowmanager
