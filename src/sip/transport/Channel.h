#pragma once

#include <cstddef>
#include <string_view>

#include "Transport.h"

namespace resip {

/// How bytes pass over a connected socket: as they are, or through TLS. Never waits. Its connection
/// owns it.
class Channel {
public:
    enum class Result { Done, WantRead, WantWrite, Closed, Failed };

    virtual ~Channel() = default;

    /// Until it is Done nothing can be read or written.
    virtual Result handshake() = 0;
    /// Done: `size` bytes were read. `size` is the room in `buffer` before.
    virtual Result read(char* buffer, std::size_t& size) = 0;
    /// Done: `written` of them have gone out, perhaps not all. The others come again.
    virtual Result write(std::string_view bytes, std::size_t& written) = 0;
    /// Tells the peer that nothing more comes, when that is possible at once.
    virtual void shutdown() {}

    /// Whether the peer has proven to be of that name.
    virtual bool isPeer(std::string_view) const { return false; }

    /// Behind Failed.
    struct Failure {
        TransportFailure reason = TransportFailure::ConnectionException;
        int detail = 0;  ///< errno
    };
    virtual Failure failure() const = 0;
};

/// TCP by itself.
class PlainChannel final : public Channel {
public:
    explicit PlainChannel(int socket) : mSocket(socket) {}

    Result handshake() override { return Result::Done; }
    Result read(char* buffer, std::size_t& size) override;
    Result write(std::string_view bytes, std::size_t& written) override;
    Failure failure() const override { return {TransportFailure::ConnectionException, mError}; }

private:
    const int mSocket;
    int mError = 0;
};

}  // namespace resip
