#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace webrtc {
inline namespace engine {

/// The latest packets of one stream, for a peer that misses some. Any thread.
class SentPackets {
public:
    SentPackets();

    void keep(std::size_t count);  ///< 0 at first
    void setRtx(int payloadType);
    std::uint32_t rtxSsrc() const { return mRtxSsrc; }

    void add(std::span<const std::uint8_t> packet, std::int64_t nowMs);

    /// The packet as it leaves again: byte for byte the same, or as RTX. Empty when it is not kept,
    /// and when it left less than `justNowMs` ago: a peer may ask twice before it comes.
    std::vector<std::uint8_t> again(std::uint16_t number, std::int64_t nowMs,
                                    std::int64_t justNowMs);

    /// When this packet left; null when it is not kept.
    std::optional<std::int64_t> leftMs(std::uint16_t number);

private:
    struct Kept {
        std::vector<std::uint8_t> bytes;
        std::uint16_t number = 0;
        std::int64_t sentMs = 0;
    };

    const std::uint32_t mRtxSsrc;
    std::mutex mMutex;
    std::vector<Kept> mKept;  // by number, round and round
    int mRtxType = -1;
    std::uint16_t mRtxNumber;
};

}  // namespace engine
}  // namespace webrtc
