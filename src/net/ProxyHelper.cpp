#include "ProxyHelper.h"

#include <cstdlib>
#include <initializer_list>

#include "DesktopProxies.h"
#include "base/Data.h"
#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

/// The first of these variables that says something. Like libcurl we do not know HTTP_PROXY: in a
/// CGI program a client could set it.
std::string_view fromEnvironment(std::initializer_list<const char*> names) {
    for (const char* const name : names) {
        const char* const value = std::getenv(name);
        if (value && *value) return value;
    }
    return {};
}

orv::string fromDesktop(const orv::string& url, const std::function<bool()>& givesUp) {
    const auto answer = DesktopProxies::find(std::string(url), givesUp);
    if (!answer) {
        LOG_AT(Err, LogSubsystem::PHONE, "Could not retrieve proxy configuration for current user");
        return {};
    }
    const std::string_view first = *answer;
    if (first.substr(0, 7) == "direct:") return {};
    // Any version of SOCKS; libcurl takes that for the oldest.
    if (first.substr(0, 6) == "socks:") return "socks5" + std::string(first.substr(5));
    return first;
}

}  // namespace

orv::string ProxyHelper::getProxyForUrl(const orv::string& url, orv::string& exceptions,
                                        const std::function<bool()>& givesUp) {
    const bool isHttps = url.view().substr(0, 6) == "https:";
    const std::string_view proxy =
        isHttps ? fromEnvironment({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
                : fromEnvironment({"http_proxy", "all_proxy", "ALL_PROXY"});
    if (proxy.empty()) return fromDesktop(url, givesUp);
    resip::Data hosts = fromEnvironment({"no_proxy", "NO_PROXY"});
    hosts.replace("*.", ".");  // libcurl knows no other "*" than the one for all
    exceptions = hosts;
    return proxy;
}

orv::string ProxyHelper::selectProxyFromList(const orv::string& list, bool isHttps) {
    std::string_view entry = list.view();
    if (entry.find('=') != std::string_view::npos) {
        const std::string_view scheme = isHttps ? "https=" : "http=";
        const std::size_t found = entry.find(scheme);
        entry = found == std::string_view::npos ? "" : entry.substr(found + scheme.size());
    }
    return entry.substr(0, entry.find(';'));
}

}  // namespace Orvane
