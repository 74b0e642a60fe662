#include "TurnSocketFactory.h"

#include "TurnAsyncUdpSocket.h"

namespace flowmanager {

std::shared_ptr<reTurn::TurnAsyncSocket> TurnSocketFactory::createSocket(
    resip::Reactor& reactor, std::shared_ptr<resip::Resolver> resolver,
    reTurn::TurnAsyncSocketHandler& handler, const reTurn::StunTuple& local, unsigned) {
    if (local.getTransportType() != reTurn::StunTuple::UDP) return nullptr;
    return reTurn::TurnAsyncUdpSocket::create(reactor, std::move(resolver), handler, local,
                                              periods);
}

std::shared_ptr<reTurn::TurnAsyncSocket> UnixDomainSocketFactory::createSocket(
    resip::Reactor&, std::shared_ptr<resip::Resolver>, reTurn::TurnAsyncSocketHandler&,
    const reTurn::StunTuple&, unsigned) {
    return nullptr;
}

}  // namespace flowmanager
