/*
 * Keeps an epoll set in step with a map from descriptor to socket. The first add creates the set.
 * Events carry descriptors, not pointers, so a socket removed after takeReady makes find return
 * null instead of a stale pointer.
 */
#include "SocketSet.h"

#include <sys/epoll.h>
#include <unistd.h>

#include <array>

namespace resip {

SocketSet::~SocketSet() {
    if (mEpoll >= 0) ::close(mEpoll);
}

bool SocketSet::add(int fd, ReactorSocket* socket) {
    if (mEpoll < 0) mEpoll = ::epoll_create1(EPOLL_CLOEXEC);
    epoll_event event{};
    event.events = EPOLLIN;
    event.data.fd = fd;
    if (::epoll_ctl(mEpoll, EPOLL_CTL_ADD, fd, &event) != 0) return false;
    mSockets[fd] = socket;
    return true;
}

void SocketSet::remove(int fd) {
    // An unknown descriptor stops at the map, so removing twice is harmless.
    if (mSockets.erase(fd) > 0) ::epoll_ctl(mEpoll, EPOLL_CTL_DEL, fd, nullptr);
}

void SocketSet::setWriting(int fd, bool on) {
    epoll_event event{};
    event.events = on ? EPOLLIN | EPOLLOUT : EPOLLIN;
    event.data.fd = fd;
    ::epoll_ctl(mEpoll, EPOLL_CTL_MOD, fd, &event);
}

std::span<const SocketSet::Ready> SocketSet::takeReady() {
    std::array<epoll_event, 128> events;
    // Timeout 0 never blocks. Sockets beyond 128 stay ready for a later call; a failure gives -1,
    // which skips the loop and leaves the list empty.
    const int count = ::epoll_wait(mEpoll, events.data(), events.size(), 0);
    mReady.clear();
    for (int i = 0; i < count; ++i) {
        // A broken socket can be read: the call tells what happened.
        const bool isReadable = (events[i].events & ~EPOLLOUT) != 0;
        mReady.push_back({events[i].data.fd, isReadable, (events[i].events & EPOLLOUT) != 0});
    }
    return mReady;
}

ReactorSocket* SocketSet::find(int fd) const {
    const auto entry = mSockets.find(fd);
    return entry == mSockets.end() ? nullptr : entry->second;
}

}  // namespace resip
