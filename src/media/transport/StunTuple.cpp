/*
 * Builds transport addresses, prints them and turns them into other forms, leaving the choice of a
 * reachable form to the resip function of the same name.
 */
#include "StunTuple.h"

#include "dns/IpSynth.h"

namespace reTurn {

StunTuple::StunTuple(TransportType type, const resip::Data& address, unsigned port)
    : mType(type), mAddress(resip::Tuple(address, static_cast<int>(port))) {}

std::ostream& operator<<(std::ostream& out, const StunTuple& tuple) {
    // Indexed by the enum value, so the order must follow TransportType: UDP is 1 and gives "[UDP
    // ".
    static constexpr const char* kNames[] = {"[None ", "[UDP ", "[TCP ", "[TLS "};
    return out << kNames[tuple.getTransportType()] << tuple.getAddress() << ']';
}

StunTuple reachableForm(const StunTuple& peer, const StunTuple& local) {
    const auto form = resip::reachableForm(peer.getAddress(), local.getAddress().ipVersion());
    return form ? StunTuple(peer.getTransportType(), *form) : peer;
}

resip::Tuple toResipTuple(const StunTuple& tuple) {
    return resip::Tuple(tuple.getAddress());
}

}  // namespace reTurn
