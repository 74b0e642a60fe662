#pragma once

#include <cstdint>
#include <optional>

#include "DnsRecords.h"
#include "Nat64Prefix.h"
#include "base/Tuple.h"

namespace resip {

class DnsStub;

// Reaching IPv4 hosts from a network that has only IPv6 and a NAT64 gateway. What was found out of
// the network serves the whole process until resetDns64PrefixCache.

// ---- These may wait for the name servers, five seconds at most. `stub` tells which; it is not
// used itself. `timedOut`: there is no answer because they kept silent. Any thread but a stack's.

std::optional<Nat64Prefix> getDns64Prefix(const DnsStub& stub, bool& timedOut);
/// The IPv6 address of an IPv4 host, with its port and transport; none without a gateway.
std::optional<Tuple> synthesizeIpv6(const DnsStub& stub, const Tuple& ipv4, bool& timedOut);
bool isNat64Network(const DnsStub& stub, bool& timedOut);

// ---- These never wait. Any thread.

/// The form in which sockets of a version reach `address` on this network: as it is, or behind the
/// gateway. None: they do not reach it.
std::optional<GenericIPAddress> reachableForm(const GenericIPAddress& address, IpVersion sockets);
bool isDns64DiscoveryTimedOut();
/// The network has changed.
void resetDns64PrefixCache();

/// For a prefix that is kept as an address and a length. One that cannot be matches nothing.
struct IpSynthTools {
    static bool matchesPrefix(const GenericIPAddress& address, int prefixLength,
                              const GenericIPAddress& prefix);
    static std::optional<GenericIPAddress> matchesPrefixAndExtractIpv4(
        const GenericIPAddress& address, int prefixLength, const GenericIPAddress& prefix);
};

/// What the process knows of the gateway, for those who ask the name servers themselves: for the
/// AAAA records of `kQuestion`. Any thread, never waits.
class Nat64Discovery {
public:
    static constexpr std::string_view kQuestion = "ipv4only.arpa";
    static constexpr std::uint32_t kPatienceMs = 5000;

    enum class State { Unknown, Found, None, TimedOut };

    static Nat64Discovery known();
    /// Takes the answer to the question that `this` led to. It counts unless the network has
    /// changed since.
    void conclude(const DnsAnswer<DnsAAAARecord>& answer);

    State state() const noexcept { return mState; }
    const std::optional<Nat64Prefix>& prefix() const noexcept { return mPrefix; }

private:
    friend void resetDns64PrefixCache();

    State mState = State::Unknown;
    std::optional<Nat64Prefix> mPrefix;
    std::uint64_t mNetwork = 0;  ///< counts the changes
};

}  // namespace resip
