#pragma once

#include <span>
#include <unordered_map>
#include <vector>

namespace resip {

/// A socket that only wants to be read: what waits for it costs a reactor nothing.
class ReactorSocket {
public:
    /// Something has come, or the socket is broken. Read until nothing is left, 16 datagrams at
    /// most: the rest is told of in the next turn.
    virtual void onReadable() = 0;

protected:
    ~ReactorSocket() = default;
};

/// The sockets that a reactor reads, in one epoll set. Lives on the reactor's thread.
class SocketSet {
public:
    SocketSet() = default;
    ~SocketSet();
    SocketSet(const SocketSet&) = delete;
    SocketSet& operator=(const SocketSet&) = delete;

    /// False when the system refuses the descriptor (errno).
    bool add(int fd, ReactorSocket* socket);
    void remove(int fd);

    /// Can be read when one of the sockets can; -1 before the first one came.
    int descriptor() const { return mEpoll; }
    /// The descriptors that can be read now. Holds until the next call.
    std::span<const int> takeReady();
    /// Null when the descriptor has been taken out meanwhile.
    ReactorSocket* find(int fd) const;

private:
    int mEpoll = -1;
    std::unordered_map<int, ReactorSocket*> mSockets;
    std::vector<int> mReady;
};

}  // namespace resip
