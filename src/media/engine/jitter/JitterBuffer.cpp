#include "JitterBuffer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include "../Block.h"
#include "../DtmfInbandExt.h"
#include "../Resampler.h"
#include "../coding/AudioDecoderCn.h"
#include "../rtp/StreamFollower.h"
#include "ArrivalTimes.h"
#include "JitterFigures.h"
#include "PacketBuffer.h"
#include "SoundLine.h"
#include "Timeline.h"
#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kLongestPacket = 5760;  // 120 ms
constexpr std::uint8_t kComfortNoise = 13;    // RFC 3551 6

/// A decoder with the way from its rate to ours. All sound comes out as 48 kHz, one channel.
class Codec {
public:
    explicit Codec(std::unique_ptr<AudioDecoder> decoder)
        : decoder(std::move(decoder)), mResampler(this->decoder->sampleRate(), kSampleRate) {}

    std::span<const std::int16_t> decode(std::span<const std::uint8_t> payload) {
        bool speech = false;
        return convert(decoder->decode(payload, mDecoded, speech));
    }
    /// Both take samples of 48 kHz, and may give nothing.
    std::span<const std::int16_t> decodeLost(std::span<const std::uint8_t> next,
                                             std::size_t samples) {
        return convert(decoder->decodeLost(next, room(samples)));
    }
    std::span<const std::int16_t> conceal(std::size_t samples) {
        return convert(decoder->conceal(room(samples)));
    }
    std::size_t duration(std::span<const std::uint8_t> payload) const {
        const std::int64_t samples = decoder->packetDuration(payload);
        return static_cast<std::size_t>(samples * kSampleRate / decoder->sampleRate());
    }

    const std::unique_ptr<AudioDecoder> decoder;

private:
    std::span<std::int16_t> room(std::size_t samples) {
        const auto rate = static_cast<std::size_t>(decoder->sampleRate());
        const auto channels = static_cast<std::size_t>(decoder->channels());
        return std::span(mDecoded).first(
            std::min(samples * rate / kSampleRate * channels, mDecoded.size()));
    }
    std::span<const std::int16_t> convert(int samples) {
        if (samples <= 0) return {};
        const auto count = static_cast<std::size_t>(samples);
        for (std::size_t i = 0; decoder->channels() == 2 && i < count; ++i) {
            mDecoded[i] = static_cast<std::int16_t>((mDecoded[2 * i] + mDecoded[2 * i + 1]) / 2);
        }
        if (decoder->sampleRate() == kSampleRate) return {mDecoded.data(), count};
        return {mResampled.data(), mResampler.process({mDecoded.data(), count}, mResampled)};
    }

    Resampler mResampler;
    std::array<std::int16_t, kLongestPacket> mDecoded, mResampled;
};

}  // namespace

/// Two sides that meet at the packets. On a common line of samples (`Timeline`) each packet has its
/// place; `clock` counts what was played, and the sound lags behind it by as much as packets have
/// to wait.
struct JitterBuffer::Impl {
    using Content = AudioDecoder::Content;
    struct Type {
        int timestampRate = 0;  // 0: not bound
        Content content = Content::Voice;
    };

    explicit Impl(const std::function<void(const RtpPacket&)>& payload) : onPayload(payload) {}

    void use(std::size_t payloadType, const Type& type, std::unique_ptr<Codec> codec);
    void report(JitterReport::Kind kind, int count = 0);
    std::int64_t place(const RtpPacket& packet, const Type& type);

    /// How far the sound is behind the clock.
    std::int64_t lag() const { return clock - (end - static_cast<std::int64_t>(line.size())); }

    /// With a cross-fade behind what the line has made up itself.
    void addOrJoin(std::span<const std::int16_t> sound) {
        line.isConcealed() ? static_cast<void>(line.join(sound)) : line.add(sound);
    }

    void fetch();
    void fill();
    void wait(std::size_t samples);
    void conceal(std::size_t samples);
    bool restore(std::size_t samples);
    void decode();
    void readEvent();
    void playEvent();
    void stretch();

    // Around the packets; held for a copy.
    std::mutex arriving;
    std::array<Type, 128> types;
    PacketBuffer packets;
    Timeline timeline;
    ArrivalTimes arrivals;
    int voiceRate = 0;  // what all timestamps of the stream count
    std::uint32_t ssrc = 0;
    std::uint16_t highest = 0;
    bool isNewStream = true;
    unsigned late = 0;  // since the playout thread looked

    std::atomic<std::int64_t> clock{0}, minimumDelay{0};
    std::atomic<unsigned> discarded{0};
    std::atomic<int> lastPayloadType{-1};

    // Around the sound; held for a block.
    mutable std::mutex playing;
    std::array<std::unique_ptr<Codec>, 128> codecs;
    const std::function<void(const RtpPacket&)>& onPayload;
    SoundLine line;
    std::int64_t end = 0;          // of the line, on the timeline
    std::int64_t wanted = 0;       // how far the sound should be behind
    std::int64_t longestWait = 0;  // of a packet, then

    PacketBuffer::Packet packet;
    bool hasPacket = false;  // taken, and its time has not come
    int missing = 0;         // before it
    Codec* voice = nullptr;  // what was heard last
    Codec* noise = nullptr;  // while silence is described

    enum class State { Pause, Voice };
    State state = State::Pause;
    std::size_t concealed = 0;        // samples in a row
    std::int64_t packetDuration = 0;  // of the latest
    int blocksSinceStretch = 0;

    struct Event {
        std::uint32_t timestamp;
        std::int64_t begin, end;
        bool isOn;
    };
    std::optional<Event> event;
    DtmfInbandExt tone{-1};

    bool hasDecoded = false;
    int outputs = 0;
    std::int64_t decodedUntil = 0, periodicMark = 0;
    JitterFigures figures;

    std::mutex reporting;
    std::array<JitterReport, 100> reports;  // beyond these nobody asks
    std::size_t firstReport = 0, reportCount = 0;
};

JitterBuffer::JitterBuffer() : mImpl(new Impl(onPayload)) {}
JitterBuffer::~JitterBuffer() = default;

void JitterBuffer::bind(std::uint8_t payloadType, std::unique_ptr<AudioDecoder> decoder) {
    const Impl::Type type{decoder->timestampRate(), decoder->content()};
    mImpl->use(payloadType & 127, type, std::make_unique<Codec>(std::move(decoder)));
    // Comes with the first codec: a stream that stays silent from its first offer on needs none.
    if (!mImpl->codecs[kComfortNoise]) unbind(kComfortNoise);
}

void JitterBuffer::unbind(std::uint8_t payloadType) {
    if (payloadType == kComfortNoise) {
        bind(kComfortNoise, std::make_unique<AudioDecoderCn>(8000));
    } else {
        mImpl->use(payloadType & 127, {}, nullptr);
    }
}

void JitterBuffer::Impl::use(std::size_t payloadType, const Type& type,
                             std::unique_ptr<Codec> codec) {
    const std::scoped_lock lock(playing, arriving);
    types[payloadType] = type;
    codecs[payloadType].swap(codec);
    if (voice == codec.get()) voice = nullptr;
    if (noise == codec.get()) noise = nullptr;
}

void JitterBuffer::clear() {
    const std::scoped_lock lock(mImpl->playing, mImpl->arriving);
    mImpl->packets.clear();
    mImpl->isNewStream = true;
    mImpl->hasPacket = false;
    mImpl->hasDecoded = false;
    mImpl->voice = mImpl->noise = nullptr;
    mImpl->event.reset();
}

void JitterBuffer::setMinimumDelay(int ms) {
    mImpl->minimumDelay = std::int64_t{ms} * kSampleRate / 1000;
}

void JitterBuffer::insert(const RtpPacket& packet) {
    Impl& impl = *mImpl;
    const std::lock_guard lock(impl.arriving);
    const std::uint16_t number = packet.sequenceNumber;
    if (impl.isNewStream || impl.ssrc != packet.ssrc ||
        !StreamFollower::isNear(impl.highest, number)) {
        impl.isNewStream = false;
        impl.packets.clear();
        impl.arrivals.clear();
        impl.timeline = {};
        impl.ssrc = packet.ssrc;
        impl.highest = number;
    }
    if (static_cast<std::int16_t>(number - impl.highest) > 0) impl.highest = number;

    const Impl::Type& type = impl.types[packet.payloadType];
    if (type.timestampRate == 0 || packet.payload.empty()) {
        RtpPacket mark = packet;
        mark.payload = {};
        impl.packets.insert(mark, 0, 0);
        return;
    }
    const std::int64_t position = impl.place(packet, type);
    const auto outcome = impl.packets.insert(packet, position, impl.clock);
    if (outcome == PacketBuffer::Outcome::Late) {
        ++impl.discarded;
        ++impl.late;
    }
    if (outcome != PacketBuffer::Outcome::Double && type.content == Impl::Content::Voice) {
        impl.arrivals.add(position - impl.clock, impl.clock);
    }
}

std::int64_t JitterBuffer::Impl::place(const RtpPacket& packet, const Type& type) {
    if (type.content == Content::Voice) voiceRate = type.timestampRate;
    const int rate = voiceRate != 0 ? voiceRate : type.timestampRate;
    return type.content == Content::TelephoneEvent ? timeline.find(packet.timestamp, rate, clock)
                                                   : timeline.place(packet.timestamp, rate, clock);
}

void JitterBuffer::pull(std::span<std::int16_t, 480> block) {
    Impl& impl = *mImpl;
    const std::lock_guard lock(impl.playing);
    ++impl.outputs;
    {
        const std::lock_guard arriving(impl.arriving);
        impl.longestWait = std::max<std::int64_t>(impl.arrivals.longestWait(), impl.minimumDelay);
        if (impl.voice && impl.voice->decoder->hasRedundancy() && impl.figures.isLossy()) {
            impl.longestWait += impl.packetDuration;  // until the one that repeats it is here, too
        }
        impl.wanted = impl.longestWait - impl.arrivals.soonest();
    }
    while (impl.line.size() < block.size()) impl.fill();
    impl.stretch();
    while (impl.line.size() < block.size()) impl.fill();
    impl.line.play(block);
    impl.clock += static_cast<std::int64_t>(block.size());
    impl.figures.next();
    const bool isRound = impl.outputs != 0 && impl.outputs % 1000 == 0;
    if (isRound || impl.decodedUntil - impl.periodicMark > 10 * kSampleRate) {
        impl.periodicMark = impl.decodedUntil;
        impl.report(JitterReport::Periodic);
    }
}

/// Takes the next packet: the sound before it ends now, so whatever is missing is lost.
void JitterBuffer::Impl::fetch() {
    int overflow = 0;
    {
        const std::lock_guard lock(arriving);
        overflow = packets.takeOverflow();
        figures.now().discarded += std::exchange(late, 0);
        if (packets.size() != 0) {
            missing = packets.missing();
            packets.take(packet);
            packet.header.payload = packet.payload;
            hasPacket = true;
        }
    }
    if (overflow != 0) {
        discarded += static_cast<unsigned>(overflow);
        figures.now().discarded += static_cast<unsigned>(overflow);
        report(JitterReport::Discarded, overflow);
        outputs = 0;
    }
    if (!hasPacket) return;
    if (onPayload) onPayload(packet.header);
    if (missing != 0) {
        figures.now().lost += static_cast<unsigned>(missing);
        report(JitterReport::Missing, missing);
        outputs = 0;
    }
    ++figures.now().packets;
}

/// Makes the line longer by what comes next, however little that is.
void JitterBuffer::Impl::fill() {
    constexpr std::size_t kBlock = kBlockSize, kLongestGuess = 9600;
    if (!hasPacket) fetch();
    Codec* const codec = hasPacket ? codecs[packet.header.payloadType].get() : nullptr;
    if (hasPacket && !codec) {
        hasPacket = false;  // unbound meanwhile
        return;
    }
    if (codec && codec->decoder->content() == Content::TelephoneEvent) return readEvent();
    if (event && event->isOn) return playEvent();
    if (concealed > kLongestGuess) state = State::Pause;
    if (!hasPacket) return conceal(kBlock);

    const std::int64_t gap = packet.position - end;
    if (state == State::Voice && gap > 0 && missing == 0) state = State::Pause;  // nothing was sent
    if (state == State::Pause) {
        // Nobody hears a pause become longer or shorter: the voice begins when it should.
        const auto played = clock + static_cast<std::int64_t>(line.size());
        const std::int64_t early = packet.position + wanted - played;
        constexpr std::int64_t kSoon = 120;
        if (early >= kSoon) return wait(std::min(static_cast<std::size_t>(early), kBlock));
    } else if (gap > 0) {
        const auto samples = static_cast<std::size_t>(gap);
        const bool canRestore = missing == 1 && codec == voice && !line.isSteady();
        if (canRestore && restore(samples)) return;
        return conceal(std::min(samples, kBlock));
    }
    decode();
}

/// What is heard until the next packet is due.
void JitterBuffer::Impl::wait(std::size_t samples) {
    if (!noise) return conceal(samples);
    const auto sound = noise->conceal(samples);
    addOrJoin(sound);
    end += static_cast<std::int64_t>(sound.size());
}

void JitterBuffer::Impl::conceal(std::size_t samples) {
    if (noise) return wait(samples);
    // A decoder has to know of the loss, but the line goes on better by itself. In a pause it is
    // the decoder that knows the noise.
    constexpr std::size_t kFrame = 120;  // decoders guess multiples of 2.5 ms
    const auto guess = voice && samples >= kFrame ? voice->conceal(samples / kFrame * kFrame)
                                                  : std::span<const std::int16_t>();
    if (!guess.empty()) samples = guess.size();
    if (guess.empty() || state == State::Voice) {
        line.conceal(samples);
    } else {
        addOrJoin(guess);
    }
    end += static_cast<std::int64_t>(samples);
    concealed += samples;
    if (state == State::Voice) figures.now().concealed += static_cast<unsigned>(samples);
}

/// From what the packet after it repeats.
bool JitterBuffer::Impl::restore(std::size_t samples) {
    if (samples > kLongestPacket) return false;
    const auto sound = voice->decodeLost(packet.payload, samples);
    addOrJoin(sound);
    end += static_cast<std::int64_t>(sound.size());
    return !sound.empty();
}

void JitterBuffer::Impl::decode() {
    constexpr std::int64_t kAlignment = 240;
    hasPacket = false;
    Codec& codec = *codecs[packet.header.payloadType];
    if (!std::exchange(hasDecoded, true)) {
        report(JitterReport::FirstDecoded);
        periodicMark = packet.position;
    }
    decodedUntil = packet.position;
    if (codec.duration(packet.payload) > kLongestPacket) return;
    const auto sound = codec.decode(packet.payload);
    if (codec.decoder->content() == Content::ComfortNoise) {
        noise = &codec;
        state = State::Pause;
        end = packet.position;
        return;
    }
    if (sound.empty()) return;
    lastPayloadType = packet.header.payloadType;
    figures.waited(static_cast<int>((clock - packet.arrival) * 1000 / kSampleRate));

    const bool goesOn =
        state == State::Voice && voice == &codec && end == packet.position && !line.isConcealed();
    if (goesOn) {
        line.add(sound);
    } else {
        // What came too late is played whole if packets have to wait longer anyway.
        const std::int64_t lateness =
            clock + static_cast<std::int64_t>(line.size()) - packet.position;
        const std::int64_t late =
            state == State::Voice ? std::max<std::int64_t>(end - packet.position, 0) : 0;
        const std::int64_t skipped = std::clamp<std::int64_t>(lateness - wanted, 0, late);
        if (skipped >= static_cast<std::int64_t>(sound.size())) {
            ++figures.now().discarded;
            ++discarded;
            return;
        }
        const std::int64_t from = std::max<std::int64_t>(skipped - kAlignment, 0);
        line.join(sound.subspan(static_cast<std::size_t>(from)), late == 0 ? 0 : 2 * kAlignment);
    }
    end = packet.position + static_cast<std::int64_t>(sound.size());
    packetDuration = static_cast<std::int64_t>(sound.size());
    state = State::Voice;
    concealed = 0;
    voice = &codec;
    noise = nullptr;
}

/// Makes the sound longer or shorter until it is as far behind as packets need.
void JitterBuffer::Impl::stretch() {
    constexpr int kRest = 5;  // blocks between two of these
    constexpr std::int64_t kTooShort = 120;
    if (state != State::Voice || ++blocksSinceStretch < kRest) return;
    const std::int64_t excess = lag() - wanted;
    std::size_t changed = 0;
    if (excess < -kTooShort) {
        changed = line.lengthen();
        figures.now().added += static_cast<unsigned>(changed);
    } else if (excess > 0) {
        changed = line.shorten(static_cast<std::size_t>(excess));
        figures.now().removed += static_cast<unsigned>(changed);
    }
    if (changed != 0) blocksSinceStretch = 0;
}

/// RFC 4733 2.3: a digit, how loud it is, and how long it has lasted.
void JitterBuffer::Impl::readEvent() {
    constexpr int kDigits = 16;
    constexpr std::int64_t kUntilNextUpdate = 4800;
    hasPacket = false;
    resip::ByteReader reader(packet.payload);
    const int digit = reader.u8();
    const int second = reader.u8();
    const std::int64_t duration = std::int64_t{reader.u16()} * kSampleRate / 8000;
    if (!reader.ok() || digit >= kDigits) return;
    const bool isOver = second & 0x80;
    if (!event || event->timestamp != packet.header.timestamp) {
        tone.StopTone();
        tone.StartTone(digit, std::min(second & 0x3f, 36));
        event = Event{packet.header.timestamp, end, 0, true};
    }
    event->end = event->begin + duration + (isOver ? 0 : kUntilNextUpdate);
}

void JitterBuffer::Impl::playEvent() {
    if (end >= event->end) {
        tone.StopTone();
        event->isOn = false;
        line.join(Block{});
        end += kBlockSize;
        return;
    }
    Block block;
    tone.Get10msTone(block);
    state == State::Pause ? line.add(block) : static_cast<void>(line.join(block));
    state = State::Pause;
    end += kBlockSize;
    noise = nullptr;
}

void JitterBuffer::Impl::report(JitterReport::Kind kind, int count) {
    const std::lock_guard lock(reporting);
    if (reportCount == reports.size()) return;
    reports[(firstReport + reportCount++) % reports.size()] = {kind, outputs, count};
}

bool JitterBuffer::nextReport(JitterReport& report) {
    const std::lock_guard lock(mImpl->reporting);
    if (mImpl->reportCount == 0) return false;
    report = mImpl->reports[mImpl->firstReport++ % mImpl->reports.size()];
    --mImpl->reportCount;
    return true;
}

NetworkStatistics JitterBuffer::statistics() const {
    const auto ms = [](std::int64_t samples) {
        return static_cast<std::uint16_t>(std::max<std::int64_t>(samples, 0) * 1000 / kSampleRate);
    };
    NetworkStatistics statistics;
    const std::scoped_lock lock(mImpl->playing, mImpl->arriving);
    mImpl->figures.fill(statistics);
    statistics.jitterBurstsFound = mImpl->arrivals.hasBursts();
    statistics.clockDriftPPM = mImpl->arrivals.drift();
    statistics.currentBufferSizeMs =
        ms(mImpl->packets.span() + static_cast<std::int64_t>(mImpl->line.size()));
    statistics.preferredBufferSizeMs = ms(mImpl->longestWait + mImpl->packetDuration);
    return statistics;
}

unsigned JitterBuffer::discardedPackets() const {
    return mImpl->discarded;
}

int JitterBuffer::lastPayloadType() const {
    return mImpl->lastPayloadType;
}

}  // namespace engine
}  // namespace webrtc
