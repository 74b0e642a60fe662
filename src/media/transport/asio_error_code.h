#pragma once

#include <iosfwd>

namespace reTurn {

/// Why something on a media socket failed: the code of a STUN error response (401, 437, ...), or
/// one of the values below, or -1 with the system's error number.
struct asio_error_code {
    enum Value {
        Success = 0,
        ResponseTimeout = 8008,
        MissingAttributes = 8011,
        HostNotFound = 11001,
    };

    int value = Success;
    int socketError = 0;

    friend bool operator==(const asio_error_code&, const asio_error_code&) = default;
};

std::ostream& operator<<(std::ostream& out, const asio_error_code& error);

}  // namespace reTurn
