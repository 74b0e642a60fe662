#pragma once

#include <cstdint>
#include <vector>

namespace webrtc {
inline namespace engine {

enum class VideoCodecType {
    H263,
    H263_1998,
    VP8,
    VP9,
    H264,
    H265,
    I420,
    Red,
    Ulpfec,
    Rtx,
    Unknown
};

/// How a channel sends, or what it takes. Rates are in kbit/s.
struct VideoCodec {
    VideoCodecType codecType = VideoCodecType::Unknown;
    char plName[32] = {};
    int plType = 0;
    /// Set: the largest picture. Larger ones are scaled down and keep their shape; upright ones
    /// turn the limits. Get: what goes out now.
    int width = 0;
    int height = 0;
    int startBitrate = 0;
    int maxBitrate = 0;
    int minBitrate = 0;
    int targetBitrate = 0;
    int maxFramerate = 30;
    bool screenSharing = false;
    int keyFrameInterval = 0;  ///< in pictures; 0: on request

    // H.264
    int packetizationMode = 0;
    int profile = 1;  ///< 1 baseline, 2 main
    int level = 0;    ///< 31 is level 3.1
    /// Received: those that the peer tells beside the stream, with start codes.
    std::vector<std::uint8_t> parameterSets;

    int repairs = -1;  ///< RTX: the payload type that it repairs

    friend bool operator==(const VideoCodec&, const VideoCodec&) = default;
};

}  // namespace engine
}  // namespace webrtc
