/*
 * Moves bytes over a plain TCP socket and turns what the system calls return into the results that
 * a connection acts on, keeping the errno behind Failed for failure().
 */
#include "Channel.h"

#include <sys/socket.h>

#include <cerrno>

namespace resip {

Channel::Result PlainChannel::read(char* buffer, std::size_t& size) {
    const auto received = ::recv(mSocket, buffer, size, 0);
    if (received == 0) return Result::Closed;
    if (received > 0) {
        size = static_cast<std::size_t>(received);
        return Result::Done;
    }
    if (errno == EAGAIN || errno == EINTR) return Result::WantRead;
    mError = errno;
    return Result::Failed;
}

Channel::Result PlainChannel::write(std::string_view bytes, std::size_t& written) {
    // Without MSG_NOSIGNAL a peer that is gone would raise SIGPIPE instead of giving EPIPE.
    const auto sent = ::send(mSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent >= 0) {
        written = static_cast<std::size_t>(sent);
        return Result::Done;
    }
    if (errno == EAGAIN || errno == EINTR) return Result::WantWrite;
    mError = errno;
    return Result::Failed;
}

}  // namespace resip
