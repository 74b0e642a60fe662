#pragma once

#include <cstddef>

#include "BaseException.h"
#include "GenericIPAddress.h"

namespace resip {

class WinCompat {
public:
    /// There is no way to the destination.
    class Exception final : public BaseException {
    public:
        using BaseException::BaseException;
        const char* name() const noexcept override { return "WinCompat::Exception"; }
    };

    /// The local address, with port 0, from which the system would send to `destination`. For the
    /// any-address that is the address of the default route. Sends nothing, but takes five system
    /// calls: keep the answer where many messages go one way.
    static GenericIPAddress determineSourceInterface(const GenericIPAddress& destination);

    /// How long a packet to `destination` can be, its headers included, as far as the system knows.
    /// 0: there is no way.
    static std::size_t pathMtu(const GenericIPAddress& destination);
};

}  // namespace resip
