#pragma once

#include <cstdint>

namespace webrtc {
inline namespace engine {

/// How a channel's jitter buffer fares. Rates are shares of 2^14 over the last 10 s.
struct NetworkStatistics {
    std::uint16_t currentBufferSizeMs = 0;
    std::uint16_t preferredBufferSizeMs = 0;
    bool jitterBurstsFound = false;
    std::uint16_t currentEffectivePacketLossRate = 0;
    std::uint16_t currentDiscardRate = 0;
    std::uint16_t currentSynthesizedAudioInsertRate = 0;            ///< concealed
    std::uint16_t currentSynthesizedAudioPreemptiveInsertRate = 0;  ///< added by stretching
    std::uint16_t currentAccelerateRate = 0;                        ///< left out by stretching
    int clockDriftPPM = 0;
    int meanWaitingTimeMs = 0;  ///< of the last 100 packets, here and below
    int medianWaitingTimeMs = 0;
    int minWaitingTimeMs = 0;
    int maxWaitingTimeMs = 0;
    int addedSamples = 0;
};

}  // namespace engine
}  // namespace webrtc
