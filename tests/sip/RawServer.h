#pragma once

#include <netinet/tcp.h>
#include <sys/socket.h>

#include "Peer.h"
#include "base/Socket.h"

namespace resip {

/// A listening socket of this host without any SIP behind it.
class RawServer {
public:
    RawServer() : address("127.0.0.1", 0, TransportType::TCP), mListener(createSocketFor(address)) {
        ::bind(mListener, &address.getSockaddr(), address.length());
        ::listen(mListener, 5);
        sockaddr_in bound;
        socklen_t length = sizeof bound;
        ::getsockname(mListener, reinterpret_cast<sockaddr*>(&bound), &length);
        address.setPort(ntohs(bound.sin_port));
    }
    ~RawServer() {
        hangUp();
        closeSocket(mListener);
    }

    /// What one connection says, "" when nothing comes.
    std::string read(Peer& client) {
        char buffer[4096];
        for (int i = 0; i < 100; ++i) {
            await(client, client, 10);
            if (mSocket < 0) mSocket = ::accept(mListener, nullptr, nullptr);
            const auto size =
                mSocket < 0 ? -1 : ::recv(mSocket, buffer, sizeof buffer, MSG_DONTWAIT);
            if (size > 0) return {buffer, static_cast<std::size_t>(size)};
        }
        return {};
    }
    void write(std::string_view text) { ::send(mSocket, text.data(), text.size(), MSG_NOSIGNAL); }
    /// The open connection, which is the caller's from now on.
    int release() { return std::exchange(mSocket, -1); }
    void hangUp() {
        if (mSocket >= 0) closeSocket(std::exchange(mSocket, -1));
    }
    /// As when its plug is pulled: it says nothing, and knows nothing of the connection later.
    bool vanish() {
        const int on = 1;
        const bool isSilent = ::setsockopt(mSocket, IPPROTO_TCP, TCP_REPAIR, &on, sizeof on) == 0;
        hangUp();
        return isSilent;
    }

    Tuple address;

private:
    int mListener;
    int mSocket = -1;
};

}  // namespace resip
