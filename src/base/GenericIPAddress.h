#pragma once

#include <netinet/in.h>

#include <compare>
#include <iosfwd>
#include <optional>

#include "Data.h"

namespace resip {

enum class IpVersion { V4 = 0, V6 = 1 };

/// An IPv4 or IPv6 address with a port, in the form that sockets take.
class GenericIPAddress {
public:
    /// Any IPv4 address, port 0.
    GenericIPAddress() noexcept : mV4{.sin_family = AF_INET} {}
    explicit GenericIPAddress(in_addr address, int port = 0) noexcept;
    explicit GenericIPAddress(const in6_addr& address, int port = 0) noexcept;
    /// `address` begins a sockaddr_in or sockaddr_in6. Another family gives the default.
    GenericIPAddress(const sockaddr& address) noexcept;

    /// Reads "192.0.2.1", "2001:db8::1" or "fe80::1%eth0".
    static std::optional<GenericIPAddress> parse(std::string_view text, int port = 0);

    bool isV4() const noexcept { return mAny.sa_family == AF_INET; }
    IpVersion ipVersion() const noexcept { return isV4() ? IpVersion::V4 : IpVersion::V6; }
    bool isAnyAddress() const noexcept;
    bool isLoopback() const noexcept;
    bool isMulticast() const noexcept;
    /// IPv4 that only a home, a company or a carrier knows, behind its NAT.
    bool isPrivate() const noexcept;

    /// Whatever the ports are.
    bool isSameHost(const GenericIPAddress& other) const noexcept;

    /// Without port, brackets and scope. IPv4 inside IPv6 comes out as IPv4.
    Data addressText() const;

    int getPort() const noexcept { return ntohs(mV4.sin_port); }
    /// A number that is no port counts as 0.
    void setPort(int port) noexcept;

    const sockaddr& getSockaddr() const noexcept { return mAny; }
    socklen_t length() const noexcept { return isV4() ? sizeof mV4 : sizeof mV6; }

    /// Family, address and port; the scope of a link-local address does not count.
    friend std::strong_ordering operator<=>(const GenericIPAddress& a,
                                            const GenericIPAddress& b) noexcept;
    friend bool operator==(const GenericIPAddress& a, const GenericIPAddress& b) noexcept {
        return a <=> b == 0;
    }

private:
    std::string_view addressBytes() const noexcept;

    union {
        sockaddr mAny;
        sockaddr_in mV4;
        sockaddr_in6 mV6;
    };
};

/// 192.0.2.1:5060 or [2001:db8::1]:5060
std::ostream& operator<<(std::ostream& out, const GenericIPAddress& address);

}  // namespace resip
