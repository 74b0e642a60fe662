#pragma once

namespace Orvane {

/// Which addresses to use where a host may have both kinds.
enum IpVersion : int {
    IpVersion_V4 = 0,
    IpVersion_V6 = 1,
    IpVersion_Auto = 2,           ///< both; IPv4 when there is a choice
    IpVersion_Auto_PreferV6 = 3,  ///< both; IPv6 when there is a choice
};

}  // namespace Orvane
