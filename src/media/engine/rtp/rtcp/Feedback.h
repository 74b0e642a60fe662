#pragma once

#include <optional>

#include "RtcpPacket.h"

namespace webrtc {
inline namespace engine {

/// What one side wants of the other's stream at once: RFC 4585, RFC 5104.
struct Feedback {
    static constexpr std::uint8_t kTransport = 205, kPayload = 206;

    enum class Kind {
        MissingPackets,    ///< NACK
        RateLimit,         ///< TMMBR
        RateConfirmation,  ///< TMMBN
        PictureLoss,       ///< PLI
        KeyFrameCommand,   ///< FIR
        Arrivals,          ///< as an ArrivalLog gives them; not read
    };

    /// Null for other kinds, and when it is malformed.
    static std::optional<Feedback> read(const RtcpPacket& packet);
    void write(resip::ByteWriter& out) const;

    Kind kind = Kind::PictureLoss;
    std::uint32_t sender = 0;
    std::uint32_t source = 0;  ///< whose stream it is about
    std::vector<std::uint16_t> packets;
    std::vector<std::uint8_t> arrivals;
    int bitsPerSecond = 0;
    std::uint8_t command = 0;  ///< the same number repeats a command
};

}  // namespace engine
}  // namespace webrtc
