/*
 * Finds the default route with the lowest metric in the kernel's routing table, then looks its
 * gateway up in the ARP table for a hardware address. An empty string is a final answer, while
 * `nullopt` means that no finished ARP entry exists yet, so asking again later can succeed.
 */
#include "Router.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <climits>
#include <fstream>
#include <sstream>

namespace Orvane {
namespace {

/// Whether those behind it have hardware addresses. In a VPN they have none.
bool isCable(const std::string& interface) {
    ifreq request{};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    const int fd = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isKnown = ::ioctl(fd, SIOCGIFFLAGS, &request) == 0;
    if (fd >= 0) ::close(fd);
    // An interface that cannot be queried counts as a cable, so the search goes on to the ARP
    // table.
    return !isKnown || !(request.ifr_flags & IFF_NOARP);
}

}  // namespace

std::optional<std::string> findRouter() {
    std::string line, interface, router;
    unsigned long least = ULONG_MAX;
    std::ifstream routes("/proc/thread-self/net/route");
    std::getline(routes, line);  // names of the columns
    while (std::getline(routes, line)) {
        std::istringstream words(line);
        std::string name, destination, gateway, flags, references, uses, mask;
        unsigned long metric = 0;
        words >> name >> destination >> gateway >> flags >> references >> uses >> metric >> mask;
        // With equal metrics the route listed first stays.
        if (destination != "00000000" || mask != "00000000" || metric >= least) continue;
        least = metric;
        interface = name;
        // The kernel prints the address as it lies in memory, so the number is `s_addr` without
        // any swapping: on a little-endian machine "0101A8C0" becomes 192.168.1.1.
        const in_addr address{static_cast<in_addr_t>(std::strtoul(gateway.c_str(), nullptr, 16))};
        router = address.s_addr ? ::inet_ntoa(address) : "";
    }
    if (router.empty() || !isCable(interface)) return "";
    std::ifstream neighbours("/proc/thread-self/net/arp");
    if (!neighbours) return "";  // sandboxes may hide it
    while (std::getline(neighbours, line)) {
        std::istringstream words(line);
        std::string address, type, flags, hardware, mask, name;
        words >> address >> type >> flags >> hardware >> mask >> name;
        if (address == router && name == interface && flags != "0x0") return hardware;
    }
    return std::nullopt;
}

}  // namespace Orvane
