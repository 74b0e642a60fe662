/*
 * Gives the machine an identifier that stays the same between starts. machineText() picks the best
 * text it can find, from the wired adapter's address down to a stored random text, and fromName()
 * hashes that into the form of a UUID. get() does this once per process and keeps the result, a
 * failure too. Another order of the sources, or another text from one of them, would give machines
 * a new identifier.
 */
#include "DeviceUuid.h"

#include <ifaddrs.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>
#include <openssl/sha.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <set>

#include "base/LocalFile.h"

namespace Orvane {
namespace {

namespace fs = std::filesystem;

// Empty for a file that is missing, unreadable or has an empty first line; callers go by that
// alone.
std::string firstLine(const fs::path& file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

/// Bridges, containers and tunnels have Ethernet addresses too, but new ones after every start.
bool isWiredAdapter(const std::string& interface) {
    const fs::path folder = fs::path("/sys/class/net") / interface;
    // With an error code, exists() answers false instead of throwing.
    std::error_code error;
    return fs::exists(folder / "device", error) && !fs::exists(folder / "wireless", error);
}

fs::path stateFolder() {
    // A variable that is set but empty counts as not set.
    if (const char* folder = std::getenv("XDG_STATE_HOME"); folder && *folder) return folder;
    if (const char* home = std::getenv("HOME"); home && *home)
        return fs::path(home) / ".local/state";
    return "/var/lib";
}

/// The same text at every start, if the folder can be written.
std::string storedRandomText() {
    const fs::path folder = stateFolder() / "orvane";
    const fs::path file = folder / "device-id";
    if (std::string stored = firstLine(file); !stored.empty()) return stored;

    std::string text = firstLine("/proc/sys/kernel/random/uuid");
    std::error_code error;
    fs::create_directories(folder, error);
    // Every reading of the kernel's file gives another text, so processes that start together
    // write different drafts.
    const fs::path draft = folder / text;
    // The rename puts the finished file in place in one step; nobody reads half a text. If writing
    // fails, the text still serves this process.
    if (std::ofstream out(draft); out << text << std::flush) fs::rename(draft, file, error);
    return text;
}

/// Tells laptops apart that were installed from one image, with its machine-id. It is the address
/// that the maker gave the adapter: what networks see may change each day.
std::string wifiAddress() {
    std::error_code none;
    // The empty entry sorts first and keeps rbegin() valid without any adapter. With several, the
    // greatest address wins, whatever order the folder lists them in.
    std::set<std::string> addresses{""};
    for (const auto& adapter : entriesOf("/sys/class/ieee80211", none)) {
        addresses.insert(firstLine(adapter.path() / "macaddress"));
    }
    return *addresses.rbegin();
}

std::string machineText() {
    constexpr std::size_t kMachineIdLength = 32;
    orv::string address;
    if (DeviceUuid::getMacAddress(address) == DeviceUuid::kSuccess) return std::string(address);
    const std::string machineId = firstLine("/etc/machine-id");
    // machine-id(5): what leaves the machine must not be comparable with other programs' digests.
    if (machineId.size() == kMachineIdLength) return "orvane " + machineId + wifiAddress();
    return storedRandomText();
}

}  // namespace

unsigned int DeviceUuid::get(orv::string& uuid) {
    // Other threads wait here until the first has finished, as the language promises for local
    // statics.
    static const orv::string once = [] {
        const std::string text = machineText();
        // The hash of an empty text would be the same on every machine, so it counts as failure.
        return text.empty() ? orv::string() : fromName(text);
    }();
    uuid = once;
    return uuid.empty() ? kFailure : kSuccess;
}

unsigned int DeviceUuid::getMacAddress(orv::string& address) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return kFailure;
    // Frees the list on every return. `adapters` points into it and must not outlive it.
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(list, &freeifaddrs);

    // Sorted, so that begin() is the adapter with the lowest index, however the list is ordered.
    std::map<int, const sockaddr_ll*> adapters;  // by index
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_PACKET) continue;
        const auto* link = reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
        // Six bytes are printed below, so other lengths are left out.
        if (link->sll_hatype != ARPHRD_ETHER || link->sll_halen != 6) continue;
        if (isWiredAdapter(entry->ifa_name)) adapters[link->sll_ifindex] = link;
    }
    if (adapters.empty()) return kFailure;

    const unsigned char* bytes = adapters.begin()->second->sll_addr;
    // Twelve digits, five colons and the final zero.
    char text[18];
    std::snprintf(text, sizeof text, "%02X:%02X:%02X:%02X:%02X:%02X", bytes[0], bytes[1], bytes[2],
                  bytes[3], bytes[4], bytes[5]);
    address = text;
    return kSuccess;
}

orv::string DeviceUuid::fromName(std::string_view name) {
    unsigned char digest[SHA_DIGEST_LENGTH];
    SHA1(reinterpret_cast<const unsigned char*>(name.data()), name.size(), digest);
    // The upper half of this byte holds the version: 0xA7 becomes 0x57. The next line sets the two
    // variant bits in the same way: 0xFF becomes 0xBF.
    digest[6] = (digest[6] & 0x0F) | 0x50;
    digest[8] = (digest[8] & 0x3F) | 0x80;

    orv::string uuid;
    // Takes 16 of the digest's 20 bytes and puts dashes so that groups of 8, 4, 4, 4 and 12 digits
    // result.
    for (int i = 0; i < 16; ++i) {
        char byte[4];
        const bool groupBegins = i == 4 || i == 6 || i == 8 || i == 10;
        std::snprintf(byte, sizeof byte, groupBegins ? "-%02x" : "%02x", digest[i]);
        uuid += byte;
    }
    return uuid;
}

}  // namespace Orvane
