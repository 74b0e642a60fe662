#pragma once

#include <orvane/String.h>

#include <string_view>

namespace Orvane {

/// Tells this machine from others, for as long as it is installed. From any thread.
class DeviceUuid {
public:
    static constexpr unsigned int kSuccess = 0;
    static constexpr unsigned int kFailure = 0x80000001;

    /// Made once per process: from the address of the first Ethernet adapter, else from
    /// /etc/machine-id and the WiFi adapter, else from a random text that is kept in the user's
    /// state folder.
    /// On failure `uuid` is empty.
    static unsigned int get(orv::string& uuid);

    /// "00:11:22:33:44:55", upper case. On failure `address` is as before.
    static unsigned int getMacAddress(orv::string& address);

    /// Version 5 in form, but without a namespace: the SHA-1 digest of `name` alone.
    static orv::string fromName(std::string_view name);
};

}  // namespace Orvane
