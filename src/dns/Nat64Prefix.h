#pragma once

#include <netinet/in.h>

#include <array>
#include <iosfwd>
#include <optional>

#include "base/GenericIPAddress.h"

namespace resip {

/// The part of the IPv6 addresses under which a network's NAT64 gateway shows the IPv4 world, and
/// the way they hold the IPv4 address (RFC 6052).
class Nat64Prefix {
public:
    static constexpr std::array kLengths{32, 40, 48, 56, 64, 96};

    /// The first `length` bits of `address`; one of kLengths.
    Nat64Prefix(const GenericIPAddress& address, int length);
    /// From an address that the network gives for a name which has only IPv4 addresses (RFC 7050).
    static std::optional<Nat64Prefix> findIn(const GenericIPAddress& wellKnown);

    const GenericIPAddress& address() const noexcept { return mAddress; }  ///< the rest is zero
    int length() const noexcept { return mLength; }

    bool matches(const GenericIPAddress& address) const noexcept;
    /// The IPv4 address inside; none when the prefix does not match. Keeps the port.
    std::optional<GenericIPAddress> extract(const GenericIPAddress& address) const;
    /// None for addresses that no gateway forwards: of this host, its link, or, by RFC 6052 3.1, a
    /// private network behind the well-known prefix. Keeps the port.
    std::optional<GenericIPAddress> embed(const GenericIPAddress& ipv4) const;
    /// Whether any prefix could hold it.
    static bool canEmbed(const GenericIPAddress& ipv4) noexcept;

private:
    GenericIPAddress mAddress;
    int mLength;
};

/// 64:ff9b::/96
std::ostream& operator<<(std::ostream& out, const Nat64Prefix& prefix);

}  // namespace resip
