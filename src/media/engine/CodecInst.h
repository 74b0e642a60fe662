#pragma once

#include <optional>

namespace webrtc {
inline namespace engine {

/// A codec with its settings, as it is sent or bound to a payload type.
struct CodecInst {
    int pltype = -1;
    char plname[32] = {};
    int plfreq = 0;   ///< clock rate, Hz
    int pacsize = 0;  ///< samples in a packet
    int channels = 1;
    int rate = 0;  ///< bit/s

    std::optional<int> complexity;       ///< Opus, 0 to 10
    int application = 0;                 ///< Opus: 0 voice, 1 music, 2 lowest delay
    bool dtx = false;                    ///< Opus
    std::optional<int> maxPlaybackRate;  ///< Opus, Hz
    bool annexB = false;                 ///< G.729: silence is not sent
    bool rfc7261 = false;                ///< G.729

    bool operator==(const CodecInst&) const = default;
};

}  // namespace engine
}  // namespace webrtc
