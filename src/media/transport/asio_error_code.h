#pragma once

#include <iosfwd>

namespace reTurn {

/// Why something on a media socket failed: the code of a STUN error response (401, 437, ...), or
/// one of the values below, or -1 with the system's error number.
struct asio_error_code {
    enum Value {
        Success = 0,
        IntegrityCheckFailed = 8003,
        InvalidStunMessage = 8004,
        NoAllocation = 8005,
        ResponseTimeout = 8008,
        FrameTooShort = 8009,
        UnknownChannel = 8010,
        MissingAttributes = 8011,
        UnknownRemotePeer = 8012,
        InvalidRequestedTransport = 8013,
        NotConnected = 8014,
        AlreadyAllocated = 8015,
        StrayResponse = 8016,
        UnknownRequiredAttributes = 8017,
        NotReadyToSend = 9003,
        ProtectionFailed = 9004,
        HostNotFound = 11001,
    };

    int value = Success;
    int socketError = 0;

    friend bool operator==(const asio_error_code&, const asio_error_code&) = default;
};

std::ostream& operator<<(std::ostream& out, const asio_error_code& error);

}  // namespace reTurn
