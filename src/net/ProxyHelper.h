#pragma once

#include <orvane/String.h>

#include <functional>

namespace Orvane {

/// The HTTP proxies that this system asks for: by http_proxy, https_proxy, all_proxy and no_proxy
/// in the environment, else by the desktop's settings and their configuration script. For those
/// libproxy needs its plugins: on Debian libproxy1-plugin-gsettings and libproxy1-plugin-webkit.
class ProxyHelper {
public:
    /// What libcurl takes as a proxy; "" to go directly. `exceptions` gets the hosts to reach
    /// without it, with "," between them, where the system names any. May wait for a configuration
    /// script, until `givesUp` says that it has been long enough.
    static orv::string getProxyForUrl(const orv::string& url, orv::string& exceptions,
                                      const std::function<bool()>& givesUp);

    /// Chooses from a list as "http=a:80;https=b:443", or as "a:80;b:80" for every scheme.
    static orv::string selectProxyFromList(const orv::string& list, bool isHttps);
};

}  // namespace Orvane
