#pragma once

#include <orvane/LdapHandler.h>

#include <optional>
#include <string>
#include <string_view>

namespace Orvane::OpenLdap {

/// Where a directory server is, and how the way there is protected.
struct LdapServer {
    std::string host;  ///< an IPv6 address without brackets
    int port = 0;
    LdapEncryption encryption = LdapEncryption_None;

    /// As people write it: "ldap.example.org", "ldaps://[2001:db8::1]:1636/". None when there is no
    /// host, or no port that exists.
    static std::optional<LdapServer> parse(std::string_view url, LdapEncryption encryption);

    std::string url() const;
};

}  // namespace Orvane::OpenLdap
