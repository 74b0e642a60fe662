#pragma once

#include <optional>

#include "RtpPacket.h"

namespace webrtc {
inline namespace engine {

/// Chooses the one stream that is heard of all that arrives. Another source, or a jump in the
/// numbers (RFC 3550 A.1), takes over with two packets in a row: a transferred call is heard on,
/// and a stray packet does no harm.
class StreamFollower {
public:
    enum class Verdict { Stray, Continues, Begins };

    Verdict judge(const RtpPacket& packet);

    /// Whether a number can stand in one stream with the highest before it.
    static bool isNear(std::uint16_t highest, std::uint16_t number);

private:
    struct Place {
        std::uint32_t ssrc;
        std::uint16_t number;
    };
    std::optional<Place> mHighest, mCandidate;
};

}  // namespace engine
}  // namespace webrtc
