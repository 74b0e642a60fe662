#pragma once

#include <functional>
#include <optional>
#include <string>

namespace Orvane {

/// The proxies that the desktop's settings name, by libproxy. That fetches configuration scripts
/// and has no limit of time, so it has a thread of its own while somebody asks.
class DesktopProxies {
public:
    /// As libproxy writes it: "direct://" for none. Nothing when it fails, or when `givesUp`, which
    /// is asked again and again, says so first.
    static std::optional<std::string> find(const std::string& url,
                                           const std::function<bool()>& givesUp);
};

}  // namespace Orvane
