#pragma once

#include <string>

namespace Orvane {

class AsioHolder;

namespace OpenLdap {

class DirectoryCall;
struct LdapServer;

/// Connects to a server by name, and waits for it: until `call` is cut, at most. Gives back a
/// blocking socket of the caller's, or -1 and what the problem is.
int connectTo(const LdapServer& server, AsioHolder& asio, DirectoryCall& call,
              std::string& problem);

}  // namespace OpenLdap
}  // namespace Orvane
