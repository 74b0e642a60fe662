#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace webrtc {
inline namespace engine {

struct EncodedInfo {
    std::size_t bytes = 0;        ///< 0: the packet is not full yet, or silence
    std::uint32_t timestamp = 0;  ///< of the packet's first sample
    int payloadType = 0;
    bool sendEvenIfEmpty = false;
    bool speech = false;
};

/// Takes blocks of 10 ms and gives a payload when a packet is full. Two channels are interleaved.
class AudioEncoder {
public:
    virtual ~AudioEncoder() = default;

    virtual int sampleRate() const = 0;
    virtual int channels() const { return 1; }

    /// What RTP timestamps count; 8000 for G.722 (RFC 3551 4.5.2).
    virtual int timestampRate() const { return sampleRate(); }

    virtual std::size_t maxEncodedBytes() const = 0;

    /// In blocks of 10 ms.
    virtual int blocksInPacket() const = 0;

    virtual void setTargetBitrate(int /*bitsPerSecond*/) {}
    virtual void setProjectedPacketLoss(double /*share*/) {}

    /// `out` has room for `maxEncodedBytes`.
    virtual EncodedInfo encode(std::uint32_t timestamp, std::span<const std::int16_t> block,
                               std::span<std::uint8_t> out) = 0;
};

}  // namespace engine
}  // namespace webrtc
