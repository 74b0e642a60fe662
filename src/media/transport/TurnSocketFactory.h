#pragma once

#include <memory>

#include "StunTuple.h"
#include "TurnPeriods.h"

namespace resip {
class Reactor;
class Resolver;
}  // namespace resip
namespace reTurn {
class TurnAsyncSocket;
class TurnAsyncSocketHandler;
}  // namespace reTurn

namespace flowmanager {

/// Makes the sockets of flows. On the flow's reactor.
struct TurnSocketFactory {
    reTurn::TurnPeriods periods;

    virtual ~TurnSocketFactory() = default;
    /// Null for anything but UDP: the flow stays inactive.
    virtual std::shared_ptr<reTurn::TurnAsyncSocket> createSocket(
        resip::Reactor& reactor, std::shared_ptr<resip::Resolver> resolver,
        reTurn::TurnAsyncSocketHandler& handler, const reTurn::StunTuple& local,
        unsigned mediaKind);
};

/// For media that take another way than the network: no flow gets a socket.
struct UnixDomainSocketFactory final : TurnSocketFactory {
    std::shared_ptr<reTurn::TurnAsyncSocket> createSocket(resip::Reactor&,
                                                          std::shared_ptr<resip::Resolver>,
                                                          reTurn::TurnAsyncSocketHandler&,
                                                          const reTurn::StunTuple&,
                                                          unsigned) override;
};

}  // namespace flowmanager
