#include "JitterBuffer.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "../Block.h"
#include "../Resampler.h"

namespace webrtc {
inline namespace engine {

/// Plays packets in their order, two of them behind the network.
struct JitterBuffer::Impl {
    struct Packet {
        RtpPacket header;
        std::vector<std::uint8_t> payload;
    };
    struct Codec {
        explicit Codec(std::unique_ptr<AudioDecoder> d)
            : decoder(std::move(d)), resampler(decoder->sampleRate(), kSampleRate) {}
        std::unique_ptr<AudioDecoder> decoder;
        Resampler resampler;
    };

    static constexpr std::size_t kMost = 240;
    static constexpr std::size_t kWaiting = 2;

    std::mutex mutex;
    std::map<std::uint8_t, Codec> codecs;
    std::vector<Packet> packets;  // in the order of their numbers
    std::vector<std::int16_t> sound;
    std::array<std::int16_t, 5760> decoded{};
    std::array<std::int16_t, 5760> resampled{};
    bool playing = false;
    std::atomic<unsigned> discarded{0};
    std::atomic<int> lastPayloadType{-1};

    void decodeNext(const std::function<void(const RtpPacket&)>& onPayload) {
        Packet packet = std::move(packets.front());
        packets.erase(packets.begin());
        packet.header.payload = packet.payload;
        if (onPayload) onPayload(packet.header);
        const auto codec = codecs.find(packet.header.payloadType);
        if (codec == codecs.end()) return;
        bool speech = false;
        const int channels = codec->second.decoder->channels();
        const int samples = codec->second.decoder->decode(packet.payload, decoded, speech);
        if (samples <= 0) return;
        for (int i = 0; channels == 2 && i < samples; ++i) {
            const auto at = static_cast<std::size_t>(i);
            decoded[at] = static_cast<std::int16_t>((decoded[2 * at] + decoded[2 * at + 1]) / 2);
        }
        lastPayloadType = packet.header.payloadType;
        const auto count = codec->second.resampler.process(
            {decoded.data(), static_cast<std::size_t>(samples)}, resampled);
        sound.insert(sound.end(), resampled.data(), resampled.data() + count);
    }
};

JitterBuffer::JitterBuffer() : mImpl(new Impl) {}
JitterBuffer::~JitterBuffer() = default;

void JitterBuffer::insert(const RtpPacket& packet, std::int64_t) {
    const std::lock_guard lock(mImpl->mutex);
    if (packet.payload.empty() || !mImpl->codecs.count(packet.payloadType)) return;
    const auto after =
        std::find_if(mImpl->packets.begin(), mImpl->packets.end(), [&](const Impl::Packet& other) {
            return static_cast<std::int16_t>(other.header.sequenceNumber - packet.sequenceNumber) >=
                   0;
        });
    if (after != mImpl->packets.end() && after->header.sequenceNumber == packet.sequenceNumber) {
        return;
    }
    mImpl->packets.insert(after, {packet, {packet.payload.begin(), packet.payload.end()}});
    if (mImpl->packets.size() <= Impl::kMost) return;
    mImpl->packets.erase(mImpl->packets.begin());
    ++mImpl->discarded;
}

void JitterBuffer::bind(std::uint8_t payloadType, std::unique_ptr<AudioDecoder> decoder) {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->codecs.erase(payloadType);
    mImpl->codecs.emplace(payloadType, std::move(decoder));
}

void JitterBuffer::unbind(std::uint8_t payloadType) {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->codecs.erase(payloadType);
}

void JitterBuffer::clear() {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->packets.clear();
    mImpl->sound.clear();
    mImpl->playing = false;
}

void JitterBuffer::setMinimumDelay(int) {}

void JitterBuffer::pull(std::span<std::int16_t, 480> block) {
    const std::lock_guard lock(mImpl->mutex);
    if (mImpl->packets.size() > Impl::kWaiting) mImpl->playing = true;
    while (mImpl->playing && mImpl->sound.size() < block.size()) {
        if (mImpl->packets.empty()) {
            mImpl->playing = false;
        } else {
            mImpl->decodeNext(onPayload);
        }
    }
    const auto count = std::min(mImpl->sound.size(), block.size());
    const auto end = std::copy_n(mImpl->sound.begin(), count, block.begin());
    std::fill(end, block.end(), std::int16_t{0});
    mImpl->sound.erase(mImpl->sound.begin(),
                       mImpl->sound.begin() + static_cast<std::ptrdiff_t>(count));
}

bool JitterBuffer::nextReport(JitterReport&) {
    return false;
}
NetworkStatistics JitterBuffer::statistics() const {
    return {};
}
unsigned JitterBuffer::discardedPackets() const {
    return mImpl->discarded;
}
int JitterBuffer::lastPayloadType() const {
    return mImpl->lastPayloadType;
}

}  // namespace engine
}  // namespace webrtc
