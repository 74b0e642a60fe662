#pragma once

#include <compare>
#include <iosfwd>

#include "base/Tuple.h"

namespace reTurn {

/// An address with the transport that leads there. A value; the default one names nothing.
class StunTuple {
public:
    enum TransportType { None, UDP, TCP, TLS };

    StunTuple() = default;
    /// A text that is no address gives the any-address.
    StunTuple(TransportType type, const resip::Data& address, unsigned port);
    StunTuple(TransportType type, const resip::GenericIPAddress& address)
        : mType(type), mAddress(address) {}

    TransportType getTransportType() const noexcept { return mType; }
    const resip::GenericIPAddress& getAddress() const noexcept { return mAddress; }
    unsigned getPort() const noexcept { return static_cast<unsigned>(mAddress.getPort()); }

    friend auto operator<=>(const StunTuple&, const StunTuple&) = default;
    friend bool operator==(const StunTuple&, const StunTuple&) = default;

private:
    TransportType mType = None;
    resip::GenericIPAddress mAddress;
};

/// [UDP 192.0.2.10:3478]
std::ostream& operator<<(std::ostream& out, const StunTuple& tuple);

/// The form in which the socket at `local` reaches a peer on this network, be it through a gateway.
/// As it is, when there is no way there.
StunTuple reachableForm(const StunTuple& peer, const StunTuple& local);

/// The address; its transport is unknown. An empty tuple gives an empty one.
resip::Tuple toResipTuple(const StunTuple& tuple);

}  // namespace reTurn
