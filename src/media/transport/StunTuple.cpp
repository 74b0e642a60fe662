#include "StunTuple.h"

namespace reTurn {

StunTuple::StunTuple(TransportType type, const resip::Data& address, unsigned port)
    : mType(type), mAddress(resip::Tuple(address, static_cast<int>(port))) {}

std::ostream& operator<<(std::ostream& out, const StunTuple& tuple) {
    static constexpr const char* kNames[] = {"[None ", "[UDP ", "[TCP ", "[TLS "};
    return out << kNames[tuple.getTransportType()] << tuple.getAddress() << ']';
}

resip::Tuple toResipTuple(const StunTuple& tuple) {
    return resip::Tuple(tuple.getAddress());
}

}  // namespace reTurn
