#pragma once

#include <span>
#include <unordered_map>
#include <vector>

namespace resip {

/// A socket in a reactor's set: while nothing comes, it costs the reactor nothing.
class ReactorSocket {
public:
    /// Something has come, or the socket is broken. Read until nothing is left, 16 datagrams at
    /// most: the rest is told of in the next turn.
    virtual void onReadable() = 0;
    /// There is room to write: called at every turn while that is asked for.
    virtual void onWritable() {}

protected:
    ~ReactorSocket() = default;
};

/// The sockets of a reactor, in one epoll set. Lives on the reactor's thread.
class SocketSet {
public:
    SocketSet() = default;
    ~SocketSet();
    SocketSet(const SocketSet&) = delete;
    SocketSet& operator=(const SocketSet&) = delete;

    /// False when the system refuses the descriptor (errno).
    bool add(int fd, ReactorSocket* socket);
    void remove(int fd);
    void setWriting(int fd, bool on);

    struct Ready {
        int fd;
        bool readable, writable;
    };

    /// Can be read when one of the sockets is ready; -1 before the first one came.
    int descriptor() const { return mEpoll; }
    /// Those with something to do now. Holds until the next call.
    std::span<const Ready> takeReady();
    /// Null when the descriptor has been taken out meanwhile.
    ReactorSocket* find(int fd) const;

private:
    int mEpoll = -1;
    std::unordered_map<int, ReactorSocket*> mSockets;
    std::vector<Ready> mReady;
};

}  // namespace resip
