/*
 * Takes a server's address apart into host, port and encryption, and builds a URL from host and
 * port again. Parsing removes the scheme, then the path, then the port, and what is left has to
 * pass as a host; a failure on the way gives no server at all.
 */
#include "LdapServer.h"

#include <strings.h>

#include <charconv>

namespace Orvane::OpenLdap {
namespace {

constexpr std::string_view kSecureScheme = "ldaps";

/// What may stand in a name or an address; with anything else libldap might see a second server.
bool isHost(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](unsigned char c) {
        return std::isalnum(c) || c >= 0x80 || std::strchr("-._:%", c);
    });
}

// The number has to fill the whole text: "389x" ends too late, and "65536" is out of range. The
// port may be overwritten even then, but parse() gives that server up.
bool readPort(std::string_view text, int& port) {
    const auto [end, error] = std::from_chars(text.begin(), text.end(), port);
    return error == std::errc() && end == text.end() && port >= 1 && port <= 65535;
}

}  // namespace

std::optional<LdapServer> LdapServer::parse(std::string_view url, LdapEncryption encryption) {
    LdapServer server{{}, 0, encryption};
    if (const auto end = url.find("://"); end != url.npos) {
        // Other schemes are dropped as well, but leave the encryption as the caller wants it.
        if (end == kSecureScheme.size() &&
            ::strncasecmp(url.data(), kSecureScheme.data(), kSecureScheme.size()) == 0) {
            server.encryption = LdapEncryption_TLS;
        }
        url.remove_prefix(end + 3);
    }
    url = url.substr(0, url.find_first_of("/?"));
    server.port = server.encryption == LdapEncryption_TLS ? 636 : 389;

    std::string_view port;
    if (url.starts_with('[')) {
        const auto end = url.find(']');
        if (end == url.npos) return {};
        port = url.substr(end + 1);
        url = url.substr(1, end - 1);
    } else if (const auto colon = url.find(':'); colon == url.rfind(':') && colon != url.npos) {
        // A single colon starts a port. "2001:db8::1" has several, so it stays whole and gets the
        // default port.
        port = url.substr(colon);
        url = url.substr(0, colon);
    }
    if (!port.empty() && (port[0] != ':' || !readPort(port.substr(1), server.port))) return {};
    if (!isHost(url)) return {};
    server.host = url;
    return server;
}

std::string LdapServer::url() const {
    const bool isIpv6 = host.find(':') != host.npos;
    // The scheme is the same with TLS, so the encryption has to be passed on separately.
    return "ldap://" + (isIpv6 ? "[" + host + "]" : host) + ":" + std::to_string(port);
}

}  // namespace Orvane::OpenLdap
