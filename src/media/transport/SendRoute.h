#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/GenericIPAddress.h"

namespace flowmanager {

class DatagramSocket;
class SrtpSession;

/// Another address that gets a copy of each packet.
struct FurtherDestination {
    std::shared_ptr<DatagramSocket> socket;
    resip::GenericIPAddress to;
    unsigned copies = 1;  ///< 0: paused
};

/// Where the next packet goes and what protects it. Never changes: the reactor publishes a new one.
struct SendRoute {
    /// Sends bytes as they are. Allocates nothing.
    void send(std::span<const std::uint8_t> data) const;

    std::shared_ptr<DatagramSocket> socket;  ///< closes its descriptor when the last holder lets go
    resip::GenericIPAddress to;              ///< the peer, or the TURN server
    std::uint16_t channel = 0;               ///< TURN channel; 0: none
    /// Relay without a channel yet: a Send indication up to its DATA, whose attribute header ends
    /// the text. Each packet patches the lengths in a copy, and pads.
    std::string indication;
    std::shared_ptr<SrtpSession> srtp;  ///< null: in clear
    unsigned copies = 1;                ///< 0: paused
    std::vector<FurtherDestination> further;
};

}  // namespace flowmanager
