#pragma once

#include <sys/socket.h>

#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "Program.h"
#include "base/Socket.h"
#include "dns/DnsStub.h"

namespace resip {

/// A socket for datagrams on a free port of this host.
inline int openLocalSocket(GenericIPAddress& address) {
    const Tuple any("127.0.0.1", 0, TransportType::UDP);
    const int fd = createSocketFor(any);
    sockaddr_storage bound{};
    socklen_t length = sizeof bound;
    bind(fd, &any.getSockaddr(), any.length());
    // Port 0 above lets the system choose, so the real port is known only after bind().
    getsockname(fd, reinterpret_cast<sockaddr*>(&bound), &length);
    address = GenericIPAddress(reinterpret_cast<const sockaddr&>(bound));
    return fd;
}

/// A name server with the given records, and none else. The options are dnsmasq's own.
class Dnsmasq {
public:
    static bool isInstalled() { return Program::isInstalled("dnsmasq"); }

    explicit Dnsmasq(std::vector<std::string> records, int port = freePort())
        : mAddress(Tuple("127.0.0.1", port, TransportType::UDP).getSockaddr()) {
        // Files of the host are kept out, so the answers come from `records`. Names under test and
        // arpa are not forwarded, and several addresses of one name keep their order.
        std::vector<std::string> options{"dnsmasq",
                                         "--keep-in-foreground",
                                         "--conf-file=/dev/null",
                                         "--pid-file=",
                                         "--user=",
                                         "--no-resolv",
                                         "--no-hosts",
                                         "--bind-interfaces",
                                         "--no-round-robin",
                                         "--listen-address=127.0.0.1",
                                         "--local=/test/arpa/",
                                         "--port=" + std::to_string(mAddress.getPort())};
        options.insert(options.end(), records.begin(), records.end());
        mProgram.emplace(std::move(options));
        waitForPort(mAddress.getPort());
    }

    void stop() { mProgram.reset(); }
    const GenericIPAddress& address() const { return mAddress; }

private:
    const GenericIPAddress mAddress;
    std::optional<Program> mProgram;
};

inline DnsStub::DnsSettings onlyServers(std::vector<GenericIPAddress> servers) {
    DnsStub::DnsSettings settings;
    settings.nameServers = std::move(servers);
    settings.includeSystemDnsServers = false;
    return settings;
}

/// Drives a resolver until `isDone`, for at most `ms`. Whether it was done.
template <typename Condition>
bool drive(DnsStub& stub, Condition isDone, int ms = 10'000) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    while (!isDone()) {
        // Looked at after `isDone`, so a condition that already holds gives true even with `ms` 0.
        if (std::chrono::steady_clock::now() > end) return false;
        FdSet fds;
        stub.buildFdSet(fds);
        // At most 50 ms, so that the condition and the deadline are looked at often: 3000 ms
        // becomes 50, 10 stays 10.
        fds.wait(static_cast<int>(std::min(stub.getTimeTillNextProcessMS(), 50u)));
        stub.process(fds);
    }
    return true;
}

}  // namespace resip
