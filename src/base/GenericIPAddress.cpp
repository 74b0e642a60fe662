/*
 * Holds an IPv4 or IPv6 socket address with its port, and converts it from and to text. The
 * constructors and parse fill the sockaddr of the right family; addressBytes then gives the 4 or
 * 16 address bytes in network order, on which comparison, classification and text output build. An
 * IPv4 address mapped into IPv6 keeps its IPv6 form but is printed, and matched by isSameHost, as
 * IPv4.
 */
#include "GenericIPAddress.h"

#include <arpa/inet.h>
#include <net/if.h>

#include <charconv>
#include <cstring>
#include <iterator>
#include <ostream>

namespace resip {
namespace {

// Both families keep the port at one place, so that it is read and written without a question.
static_assert(offsetof(sockaddr_in, sin_port) == offsetof(sockaddr_in6, sin6_port));

// An interface name wins over a number: "3" is read as index 3 only if no interface has that name.
// Text that is neither gives 0.
std::uint32_t scopeId(const Data& name) {
    const unsigned int index = if_nametoindex(name.c_str());
    return index ? index : name.toUInt32();
}

/// Every message that is sent needs this text; inet_ntop takes ten times as long.
Data dottedText(std::string_view bytes) {
    char text[INET_ADDRSTRLEN];
    char* end = text;
    for (const unsigned char byte : bytes) {
        end = std::to_chars(end, std::end(text), byte).ptr;
        *end++ = '.';
    }
    return {text, static_cast<std::size_t>(end - text - 1)};
}

}  // namespace

GenericIPAddress::GenericIPAddress(in_addr address, int port) noexcept
    : mV4{.sin_family = AF_INET, .sin_addr = address} {
    setPort(port);
}

GenericIPAddress::GenericIPAddress(const in6_addr& address, int port) noexcept
    : mV6{.sin6_family = AF_INET6, .sin6_addr = address} {
    setPort(port);
}

// Any other family leaves the default address. For AF_INET6 more bytes are read than a plain
// sockaddr has, so the reference must lie in a full sockaddr_in6.
GenericIPAddress::GenericIPAddress(const sockaddr& address) noexcept : GenericIPAddress() {
    if (address.sa_family == AF_INET) std::memcpy(&mV4, &address, sizeof mV4);
    if (address.sa_family == AF_INET6) std::memcpy(&mV6, &address, sizeof mV6);
}

std::optional<GenericIPAddress> GenericIPAddress::parse(std::string_view text, int port) {
    const auto scope = text.find('%');
    const std::string_view address = text.substr(0, scope);
    char terminated[INET6_ADDRSTRLEN] = {};
    // inet_pton stops at a zero byte, so without this check whatever follows one would be ignored.
    if (address.size() >= sizeof terminated || address.find('\0') != address.npos) return {};
    address.copy(terminated, address.size());

    if (in_addr v4; scope == text.npos && inet_pton(AF_INET, terminated, &v4) == 1) {
        return GenericIPAddress(v4, port);
    }
    in6_addr v6;
    if (text.ends_with('%') || inet_pton(AF_INET6, terminated, &v6) != 1) return {};
    GenericIPAddress result(v6, port);
    if (scope != text.npos) result.mV6.sin6_scope_id = scopeId(text.substr(scope + 1));
    return result;
}

std::string_view GenericIPAddress::addressBytes() const noexcept {
    if (isV4()) return {reinterpret_cast<const char*>(&mV4.sin_addr), sizeof mV4.sin_addr};
    return {reinterpret_cast<const char*>(&mV6.sin6_addr), sizeof mV6.sin6_addr};
}

bool GenericIPAddress::isAnyAddress() const noexcept {
    return addressBytes().find_first_not_of('\0') == std::string_view::npos;
}

bool GenericIPAddress::isLoopback() const noexcept {
    return isV4() ? addressBytes().front() == IN_LOOPBACKNET : IN6_IS_ADDR_LOOPBACK(&mV6.sin6_addr);
}

bool GenericIPAddress::isMulticast() const noexcept {
    return isV4() ? IN_MULTICAST(ntohl(mV4.sin_addr.s_addr))
                  : IN6_IS_ADDR_MULTICAST(&mV6.sin6_addr);
}

bool GenericIPAddress::isPrivate() const noexcept {
    if (!isV4()) return false;
    const std::uint32_t address = ntohl(mV4.sin_addr.s_addr);
    const auto isIn = [=](std::uint32_t network, int bits) {
        return (address ^ network) >> (32 - bits) == 0;
    };
    // 10/8, 172.16/12 and 192.168/16, then 100.64/10, which carriers share among customers behind
    // their NAT.
    return isIn(0x0A000000, 8) || isIn(0xAC100000, 12) || isIn(0xC0A80000, 16) ||
           isIn(0x64400000, 10);
}

/// IPv4 inside IPv6 is IPv4, as in `addressText`.
bool GenericIPAddress::isSameHost(const GenericIPAddress& other) const noexcept {
    const auto hostOf = [](const GenericIPAddress& address) {
        const bool isMapped = !address.isV4() && IN6_IS_ADDR_V4MAPPED(&address.mV6.sin6_addr);
        return address.addressBytes().substr(isMapped ? 12 : 0);
    };
    return hostOf(*this) == hostOf(other);
}

Data GenericIPAddress::addressText() const {
    const std::string_view bytes = addressBytes();
    if (isV4()) return dottedText(bytes);
    if (IN6_IS_ADDR_V4MAPPED(&mV6.sin6_addr)) return dottedText(bytes.substr(12));
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(AF_INET6, bytes.data(), text, sizeof text);
}

void GenericIPAddress::setPort(int port) noexcept {
    // A port outside 0 to 65535 changes in the cast and becomes 0: 70000 turns into 4464, which
    // differs.
    const auto valid = static_cast<std::uint16_t>(port);
    mV4.sin_port = htons(valid == port ? valid : 0);
}

std::strong_ordering operator<=>(const GenericIPAddress& a, const GenericIPAddress& b) noexcept {
    if (const auto order = a.ipVersion() <=> b.ipVersion(); order != 0) return order;
    if (const auto order = a.addressBytes() <=> b.addressBytes(); order != 0) return order;
    return a.getPort() <=> b.getPort();
}

std::ostream& operator<<(std::ostream& out, const GenericIPAddress& address) {
    const Data text = address.addressText();
    // The text decides, not the family: a mapped address prints with dots and needs no brackets.
    if (text.find(":") == Data::npos) return out << text << ':' << address.getPort();
    return out << '[' << text << "]:" << address.getPort();
}

}  // namespace resip
