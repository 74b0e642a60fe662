#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace webrtc {
inline namespace engine {

/// Turns payloads into sound, in order. Two channels are interleaved.
class AudioDecoder {
public:
    /// What the jitter buffer does beside decoding: noise until the next voice, or a tone in the
    /// hole that the sender of an event leaves.
    enum class Content { Voice, ComfortNoise, TelephoneEvent };

    virtual ~AudioDecoder() = default;

    virtual Content content() const { return Content::Voice; }
    virtual int sampleRate() const = 0;
    virtual int channels() const { return 1; }

    /// What RTP timestamps count.
    virtual int timestampRate() const { return sampleRate(); }

    /// In samples of one channel; 0 when it is not known.
    virtual int packetDuration(std::span<const std::uint8_t> payload) const = 0;

    /// What 10 ms take of a payload that may be cut there; 0: it is one piece, of 120 ms at most.
    virtual std::size_t bytesOf10Ms() const { return 0; }

    /// Samples written, of one channel; -1 for a broken payload or too little room. `speech` is
    /// false for a payload that describes silence.
    virtual int decode(std::span<const std::uint8_t> payload, std::span<std::int16_t> out,
                       bool& speech) = 0;

    /// Forgets what it has heard: the sender may have begun anew, too. Allocates nothing.
    virtual void beginAnew() {}

    /// Whether packets may repeat those before them, so that it pays to wait for the next.
    virtual bool hasRedundancy() const { return false; }

    /// Restores the lost packet from what the one after it repeats (FEC); 0 when that holds
    /// nothing.
    virtual int decodeLost(std::span<const std::uint8_t> /*next*/,
                           std::span<std::int16_t> /*out*/) {
        return 0;
    }

    /// Guesses what was lost; 0 leaves it to the jitter buffer.
    virtual int conceal(std::span<std::int16_t> /*out*/) { return 0; }
};

/// By the codec's number in `CodecTable`; null for what cannot be decoded.
std::unique_ptr<AudioDecoder> CreateAudioDecoder(int identifier);

}  // namespace engine
}  // namespace webrtc
