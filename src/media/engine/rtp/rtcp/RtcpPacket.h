#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/ByteReader.h"
#include "base/ByteWriter.h"

namespace webrtc {
inline namespace engine {

/// One of the packets that a compound is made of (RFC 3550 6.1); a view over the received bytes.
struct RtcpPacket {
    /// Null when the bytes are no compound from their beginning to their end.
    static std::optional<std::vector<RtcpPacket>> parse(std::span<const std::uint8_t> compound);

    std::uint8_t type = 0;
    std::uint8_t count = 0;              ///< the five bits whose meaning is the type's
    std::span<const std::uint8_t> body;  ///< what follows the first four bytes, without padding

    /// Writes a header, and its length when it goes out of scope: 32-bit words, filled with zeros.
    class Writer {
    public:
        Writer(resip::ByteWriter& out, std::uint8_t type, std::size_t count);
        ~Writer();
        Writer(const Writer&) = delete;
        Writer& operator=(const Writer&) = delete;

    private:
        resip::ByteWriter& mOut;
        const std::size_t mBegin;
    };
};

}  // namespace engine
}  // namespace webrtc
