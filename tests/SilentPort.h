#pragma once

#include <poll.h>

#include <vector>

#include "Program.h"
#include "base/Socket.h"

namespace resip {

/// A port of this host to which nobody can connect, and which refuses nobody either.
class SilentPort {
public:
    explicit SilentPort(const char* address = "127.0.0.1", int port = freePort()) : port(port) {
        const Tuple own(address, port, TransportType::TCP);
        mSockets.push_back(createSocketFor(own));
        ::bind(mSockets[0], &own.getSockaddr(), own.length());
        ::listen(mSockets[0], 0);
        // The system keeps a few who are never accepted, and then answers no more.
        for (bool isFull = false; !isFull;) {
            pollfd guest{createSocketFor(own), POLLOUT, 0};
            mSockets.push_back(guest.fd);
            ::connect(guest.fd, &own.getSockaddr(), own.length());
            isFull = ::poll(&guest, 1, 100) == 0;
        }
    }
    ~SilentPort() {
        for (const int socket : mSockets) closeSocket(socket);
    }
    SilentPort(const SilentPort&) = delete;
    SilentPort& operator=(const SilentPort&) = delete;

    const int port;

private:
    std::vector<int> mSockets;
};

}  // namespace resip
