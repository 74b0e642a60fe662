/*
 * Cuts NAT64 prefixes out of IPv6 addresses and moves IPv4 addresses into and out of the space
 * behind them. findIn recognises the prefix by trying the possible lengths; extract and embed are
 * each other's reverse and share places for the byte positions. The helpers that read a sockaddr
 * do not check its family, so their callers do that first.
 */
#include "Nat64Prefix.h"

#include <ostream>

namespace resip {
namespace {

/// Always zero in an address that holds an IPv4 one.
constexpr int kUnusedByte = 8;

const in6_addr& ipv6Of(const GenericIPAddress& address) {
    return reinterpret_cast<const sockaddr_in6&>(address.getSockaddr()).sin6_addr;
}

std::uint32_t ipv4Of(const GenericIPAddress& address) {
    return ntohl(reinterpret_cast<const sockaddr_in&>(address.getSockaddr()).sin_addr.s_addr);
}

/// Where the four bytes of the IPv4 address are.
std::array<int, 4> places(int length) {
    std::array<int, 4> result{};
    int at = length / 8;
    for (int& place : result) {
        // Length 96 gives bytes 12 to 15, length 40 gives 5, 6, 7 and 9, and length 64 begins at
        // 9.
        if (at == kUnusedByte) ++at;
        place = at++;
    }
    return result;
}

bool isIn(std::uint32_t address, std::uint32_t network, int bits) {
    // bits must be from 1 to 32, as a shift by 32 is undefined.
    return (address ^ network) >> (32 - bits) == 0;
}

const Nat64Prefix& wellKnownPrefix() {
    static const Nat64Prefix prefix(*GenericIPAddress::parse("64:ff9b::"), 96);
    return prefix;
}

}  // namespace

Nat64Prefix::Nat64Prefix(const GenericIPAddress& address, int length) : mLength(length) {
    in6_addr bytes{};
    // Copies whole bytes, which suffices because the lengths are multiples of 8. The rest stays
    // zero, and embed fills it in.
    std::memcpy(&bytes, &ipv6Of(address), static_cast<std::size_t>(length / 8));
    mAddress = GenericIPAddress(bytes);
}

std::optional<Nat64Prefix> Nat64Prefix::findIn(const GenericIPAddress& wellKnown) {
    if (wellKnown.isV4()) return std::nullopt;
    for (const int length : kLengths) {
        const Nat64Prefix prefix(wellKnown, length);
        // extract cannot come back empty, since the prefix was cut from this very address. For
        // 64:ff9b::c000:aa length 64 yields 0x000000C0, and 96 yields 0xC00000AA, a match.
        const std::uint32_t ipv4 = ipv4Of(*prefix.extract(wellKnown));
        if (ipv4 == 0xC00000AA || ipv4 == 0xC00000AB) return prefix;  // 192.0.0.170 and .171
    }
    return std::nullopt;
}

bool Nat64Prefix::matches(const GenericIPAddress& address) const noexcept {
    return !address.isV4() && std::memcmp(&ipv6Of(address), &ipv6Of(mAddress),
                                          static_cast<std::size_t>(mLength / 8)) == 0;
}

std::optional<GenericIPAddress> Nat64Prefix::extract(const GenericIPAddress& address) const {
    if (!matches(address)) return std::nullopt;
    std::uint32_t ipv4 = 0;
    for (const int place : places(mLength)) ipv4 = ipv4 << 8 | ipv6Of(address).s6_addr[place];
    return GenericIPAddress(in_addr{htonl(ipv4)}, address.getPort());
}

bool Nat64Prefix::canEmbed(const GenericIPAddress& ipv4) noexcept {
    if (!ipv4.isV4()) return false;
    const std::uint32_t address = ipv4Of(ipv4);
    const bool isThisHost = isIn(address, 0, 8) || isIn(address, 0x7F000000, 8);
    const bool isLinkLocal = isIn(address, 0xA9FE0000, 16);
    const bool isMulticastOrMore = address >= 0xE0000000;
    return !isThisHost && !isLinkLocal && !isMulticastOrMore;
}

std::optional<GenericIPAddress> Nat64Prefix::embed(const GenericIPAddress& ipv4) const {
    if (!canEmbed(ipv4)) return std::nullopt;
    if (ipv4.isPrivate() && mLength == 96 && mAddress == wellKnownPrefix().mAddress) {
        return std::nullopt;
    }
    in6_addr bytes = ipv6Of(mAddress);
    int shift = 32;
    for (const int place : places(mLength)) {
        bytes.s6_addr[place] = static_cast<std::uint8_t>(ipv4Of(ipv4) >> (shift -= 8));
    }
    return GenericIPAddress(bytes, ipv4.getPort());
}

std::ostream& operator<<(std::ostream& out, const Nat64Prefix& prefix) {
    return out << prefix.address().addressText() << "/" << prefix.length();
}

}  // namespace resip
