/*
 * Puts together the command line of turnserver and hands it to a Program, which lives as long as
 * the object.
 */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Program.h"

namespace resip {

/// A TURN server of another make. It lets nonces grow old within two seconds.
class Coturn {
public:
    // The constructor registers this pair with the server as its user, so a client that logs in
    // must take both from here.
    static constexpr const char* kUser = "alice";
    static constexpr const char* kPassword = "secret";

    Coturn(int port, const std::vector<std::string>& arguments)
        : mServer([&] {
              // The list has to be complete before mServer is made from it, hence the lambda that
              // is called on the spot. The caller's arguments come after the fixed ones; port 3478
              // becomes "--listening-port=3478".
              std::vector<std::string> all{"turnserver",
                                           "-n",
                                           "--no-tls",
                                           "--no-dtls",
                                           "--no-cli",
                                           "--log-file=stdout",
                                           "--listening-port=" + std::to_string(port),
                                           "--lt-cred-mech",
                                           "--stale-nonce=2",
                                           "--allow-loopback-peers",
                                           "--realm=example.org",
                                           std::string("--user=") + kUser + ":" + kPassword};
              all.insert(all.end(), arguments.begin(), arguments.end());
              return all;
          }()) {}

    static bool isInstalled() { return Program::isInstalled("turnserver"); }

private:
    Program mServer;
};

}  // namespace resip
