#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// How things stand when a jitter buffer is to play 10 ms. Times count samples of 48 kHz.
struct Outlook {
    enum class Packet { Unknown, None, Here };

    std::int64_t line = 0;    ///< sound that is ready to be played
    std::int64_t excess = 0;  ///< how much longer it waits than it has to; below 0: too short
    bool isTalking = false;   ///< else the peer sends no voice
    bool mayStretch = false;  ///< the sound may become longer or shorter here
    Packet next = Packet::Unknown;
    std::int64_t gap = 0;  ///< from the end of the line to the next packet; below 0: they overlap
    bool isLoss = false;   ///< because packets are missing there
};

struct Step {
    enum Kind {
        Fetch,     ///< the next packet
        Wait,      ///< let that time pass: nothing was said
        Fill,      ///< put something in place of what is missing
        Decode,    ///< the next packet, without its first samples
        Shorten,   ///< by as much at most
        Lengthen,  ///< by a period
        Play,
    };
    Kind kind;
    std::int64_t samples = 0;

    bool operator==(const Step&) const = default;
};

/// What brings the buffer nearer to playing. Each step but `Play` is followed by another.
Step nextStep(const Outlook& outlook);

}  // namespace engine
}  // namespace webrtc
