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
#include "NextStep.h"
#include "PacketBuffer.h"
#include "SoundDecoder.h"
#include "SoundLine.h"
#include "Timeline.h"
#include "base/ByteReader.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint8_t kComfortNoise = 13;  // RFC 3551 6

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

    void use(std::size_t payloadType, const Type& type, std::unique_ptr<SoundDecoder> codec);
    void report(JitterReport::Kind kind, int count = 0);
    std::int64_t place(const RtpPacket& packet, const Type& type);

    /// How far the sound is behind the clock.
    std::int64_t lag() const { return clock - (end - static_cast<std::int64_t>(line.size())); }

    /// With a cross-fade behind what the line has made up itself.
    void addOrJoin(std::span<const std::int16_t> sound) {
        line.isConcealed() ? static_cast<void>(line.join(sound)) : line.add(sound);
    }

    Outlook outlook() const;
    void take(const Step& step);
    void fetch();
    void fill(std::size_t samples);
    std::span<const std::int16_t> guess(std::span<std::int16_t> room);
    void conceal(std::size_t samples);
    bool restore(std::size_t samples);
    void decode(std::size_t leaveOut);
    void readEvent();
    void playEvent();
    void stretch(const Step& step);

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
    bool hasBegunAnew = false;  // since the playout thread looked
    unsigned late = 0;          // since the playout thread looked

    std::atomic<std::int64_t> clock{0}, minimumDelay{0};
    std::atomic<unsigned> discarded{0};
    std::atomic<int> lastPayloadType{-1};

    // Around the sound; held for a block.
    mutable std::mutex playing;
    std::array<std::unique_ptr<SoundDecoder>, 128> codecs;
    const std::function<void(const RtpPacket&)>& onPayload;
    SoundLine line;
    std::int64_t end = 0;          // of the line, on the timeline
    std::int64_t wanted = 0;       // how far the sound should be behind
    std::int64_t longestWait = 0;  // of a packet, then

    Outlook::Packet next = Outlook::Packet::Unknown;
    PacketBuffer::Packet packet;    // the next one; its payload becomes shorter as it is decoded
    int missing = 0;                // before it
    SoundDecoder* voice = nullptr;  // what was heard last
    std::uint32_t speaker = 0;      // its SSRC
    SoundDecoder* noise = nullptr;  // while silence is described

    enum class State { Pause, Voice };
    State state = State::Pause;
    std::size_t concealed = 0;        // samples in a row
    unsigned guessed = 0;             // of them, in place of a voice
    std::int64_t packetDuration = 0;  // of the latest
    int untilStretch = 0;             // blocks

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
    mImpl->use(payloadType & 127, type, std::make_unique<SoundDecoder>(std::move(decoder)));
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
                             std::unique_ptr<SoundDecoder> codec) {
    const std::scoped_lock lock(playing, arriving);
    types[payloadType] = type;
    codecs[payloadType].swap(codec);
    if (!codecs[payloadType] && packet.header.payloadType == payloadType) {
        next = Outlook::Packet::Unknown;
    }
    if (voice == codec.get()) voice = nullptr;
    if (noise == codec.get()) noise = nullptr;
}

void JitterBuffer::clear() {
    const std::scoped_lock lock(mImpl->playing, mImpl->arriving);
    mImpl->packets.clear();
    mImpl->isNewStream = true;
    mImpl->next = Outlook::Packet::Unknown;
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
        impl.hasBegunAnew = true;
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
        // What the former stream has left for later would hold up the new one until then.
        if (std::exchange(impl.hasBegunAnew, false) && impl.packet.position > impl.end) {
            impl.next = Outlook::Packet::Unknown;
        }
        impl.longestWait = std::max<std::int64_t>(impl.arrivals.longestWait(), impl.minimumDelay);
        if (impl.voice && impl.voice->decoder->hasRedundancy() && impl.figures.isLossy()) {
            impl.longestWait += impl.packetDuration;  // until the one that repeats it is here, too
        }
        impl.wanted = impl.longestWait - impl.arrivals.soonest();
    }
    if (impl.untilStretch > 0) --impl.untilStretch;
    if (impl.next == Outlook::Packet::None) impl.next = Outlook::Packet::Unknown;
    for (Step step = nextStep(impl.outlook()); step.kind != Step::Play;
         step = nextStep(impl.outlook())) {
        impl.take(step);
    }
    impl.line.play(block);
    impl.clock += static_cast<std::int64_t>(block.size());
    impl.figures.next();
    const bool isRound = impl.outputs != 0 && impl.outputs % 1000 == 0;
    if (isRound || impl.decodedUntil - impl.periodicMark > 10 * kSampleRate) {
        impl.periodicMark = impl.decodedUntil;
        impl.report(JitterReport::Periodic);
    }
}

Outlook JitterBuffer::Impl::outlook() const {
    return {.line = static_cast<std::int64_t>(line.size()),
            .excess = lag() - wanted,
            .isTalking = state == State::Voice,
            .mayStretch = state == State::Voice && untilStretch == 0,
            .next = next,
            .gap = packet.position - end,
            .isLoss = missing != 0};
}

void JitterBuffer::Impl::take(const Step& step) {
    const auto samples = static_cast<std::size_t>(step.samples);
    if (step.kind == Step::Fetch) return fetch();
    if (step.kind == Step::Shorten || step.kind == Step::Lengthen) return stretch(step);
    if (event && event->isOn) return playEvent();
    if (step.kind == Step::Decode) return decode(samples);
    if (step.kind == Step::Fill) return fill(samples);
    state = State::Pause;
    conceal(samples);
}

/// Takes the next packet: the sound before it ends now, so whatever is missing is lost.
void JitterBuffer::Impl::fetch() {
    int overflow = 0;
    {
        const std::lock_guard lock(arriving);
        overflow = packets.takeOverflow();
        figures.now().discarded += std::exchange(late, 0);
        next = packets.size() != 0 ? Outlook::Packet::Here : Outlook::Packet::None;
        if (next == Outlook::Packet::Here) {
            missing = packets.missing();
            packets.take(packet);
            packet.header.payload = packet.payload;
        }
    }
    if (overflow != 0) {
        discarded += static_cast<unsigned>(overflow);
        figures.now().discarded += static_cast<unsigned>(overflow);
        report(JitterReport::Discarded, overflow);
        outputs = 0;
    }
    if (next == Outlook::Packet::None) return;
    if (onPayload) onPayload(packet.header);
    if (missing != 0) {
        figures.now().lost += static_cast<unsigned>(missing);
        report(JitterReport::Missing, missing);
        outputs = 0;
    }
    ++figures.now().packets;

    const SoundDecoder* const codec = codecs[packet.header.payloadType].get();
    const bool isEvent = codec && codec->decoder->content() == Content::TelephoneEvent;
    if (isEvent) readEvent();
    if (isEvent || !codec) {  // unbound meanwhile
        next = Outlook::Packet::Unknown;
    } else if (codec->decoder->content() == Content::Voice) {
        packetDuration = static_cast<std::int64_t>(codec->duration(packet.payload));
    }
}

/// Puts something in the place of what is missing before the next packet.
void JitterBuffer::Impl::fill(std::size_t samples) {
    const bool canRestore = next == Outlook::Packet::Here && missing == 1 &&
                            codecs[packet.header.payloadType].get() == voice && !line.isSteady();
    if (canRestore && restore(samples)) return;
    conceal(std::min(samples, kBlockSize));
}

/// From what the packet after it repeats.
bool JitterBuffer::Impl::restore(std::size_t samples) {
    if (samples > SoundDecoder::kLongest) return false;
    const auto sound = voice->decodeLost(packet.payload, samples);
    addOrJoin(sound);
    end += static_cast<std::int64_t>(sound.size());
    return !sound.empty();
}

/// What the decoder thinks goes on. When nothing has come for seconds, nobody is there: that fades
/// away. Noise that the peer has described stays.
std::span<const std::int16_t> JitterBuffer::Impl::guess(std::span<std::int16_t> room) {
    constexpr std::size_t kFrame = 120;  // decoders guess multiples of 2.5 ms
    constexpr float kBelieved = 3 * kSampleRate, kFading = 2 * kSampleRate;
    if (noise) return noise->conceal(room.size());
    if (!voice || room.size() < kFrame) return {};
    const float gain =
        voice->isSilenceDescribed()
            ? 1
            : std::min(1 - (static_cast<float>(concealed) - kBelieved) / kFading, 1.f);
    if (gain <= 0) return {};
    const auto sound = voice->conceal(room.size() / kFrame * kFrame);
    std::transform(sound.begin(), sound.end(), room.begin(), [&](std::int16_t sample) {
        return toSample(gain * static_cast<float>(sample));
    });
    return room.first(sound.size());
}

/// Goes on without a packet, by so much at most.
void JitterBuffer::Impl::conceal(std::size_t samples) {
    constexpr std::size_t kLongestGuess = 9600;
    Block room;
    const auto sound = guess(std::span(room).first(samples));
    if (!sound.empty()) samples = sound.size();
    // A decoder has to know of the loss, but the line goes on better by itself. In a pause it is
    // the decoder that knows the noise.
    if (sound.empty() || state == State::Voice) {
        line.conceal(samples);
    } else {
        addOrJoin(sound);
    }
    end += static_cast<std::int64_t>(samples);
    if (noise) return;
    concealed += samples;
    if (state == State::Voice) guessed += static_cast<unsigned>(samples);
    if (concealed > kLongestGuess) state = State::Pause;
}

void JitterBuffer::Impl::decode(std::size_t leaveOut) {
    constexpr std::size_t kAlignment = 240;
    SoundDecoder& codec = *codecs[packet.header.payloadType];
    if (!std::exchange(hasDecoded, true)) {
        report(JitterReport::FirstDecoded);
        outputs = 0;
        periodicMark = packet.position;
    }
    // Only now it is known whether the sender has left out silence, as Opus does.
    const bool wasSilent = missing == 0 && packet.position > decodedUntil + packetDuration;
    const unsigned made = std::exchange(guessed, 0);
    if (!wasSilent) figures.now().concealed += made;
    decodedUntil = packet.position;
    const std::int64_t begin = packet.position;
    const bool isSameVoice = voice == &codec && speaker == packet.header.ssrc;
    if (!isSameVoice) codec.decoder->beginAnew();
    const auto sound = codec.decode(packet.header.payload);
    packet.position += static_cast<std::int64_t>(sound.size());
    if (packet.header.payload.empty()) next = Outlook::Packet::Unknown;
    if (codec.decoder->content() == Content::ComfortNoise) {
        noise = &codec;
        state = State::Pause;
        end = begin;
        return;
    }
    if (sound.empty()) return;
    lastPayloadType = packet.header.payloadType;
    figures.waited(static_cast<int>((clock - packet.arrival) * 1000 / kSampleRate));

    const bool isVoice = state == State::Voice;
    if (isVoice && voice == &codec && end == begin && !line.isConcealed()) {
        line.add(sound);
    } else if (leaveOut >= sound.size()) {
        ++figures.now().discarded;
        ++discarded;
        return;
    } else {
        const std::size_t spare = isVoice && end > begin ? 2 * kAlignment : 0;
        line.join(sound.subspan(leaveOut - std::min(leaveOut, kAlignment)), spare);
    }
    end = packet.position;
    state = State::Voice;
    concealed = 0;
    voice = &codec;
    speaker = packet.header.ssrc;
    noise = nullptr;
}

/// Makes the sound longer or shorter, so that it is as far behind as packets need.
void JitterBuffer::Impl::stretch(const Step& step) {
    constexpr int kRest = 5, kShortRest = 2;
    constexpr std::int64_t kNoticed = 1920;
    constexpr std::int64_t kLate = 4800;  // worse than a voice that hurries for a moment
    constexpr double kSimilar = 0.7, kAny = -1;
    const bool isLonger = step.kind == Step::Lengthen;
    const bool isLate = !isLonger && step.samples > kLate;
    const double alike = isLate ? kAny : step.samples > kNoticed ? kSimilar : SoundLine::kAlike;
    const std::size_t changed =
        isLonger ? line.lengthen() : line.shorten(static_cast<std::size_t>(step.samples), alike);
    auto& counted = isLonger ? figures.now().added : figures.now().removed;
    counted += static_cast<unsigned>(changed);
    untilStretch = changed == 0 ? 1 : isLate ? kShortRest : kRest;
}

/// RFC 4733 2.3: a digit, how loud it is, and how long it has lasted.
void JitterBuffer::Impl::readEvent() {
    constexpr int kDigits = 16;
    constexpr std::int64_t kUntilNextUpdate = 4800, kCatchUp = 4800;
    resip::ByteReader reader(packet.payload);
    const int digit = reader.u8();
    const int second = reader.u8();
    const std::int64_t duration = std::int64_t{reader.u16()} * kSampleRate / 8000;
    if (!reader.ok() || digit >= kDigits) return;
    const bool isOver = second & 0x80;
    if (!event || event->timestamp != packet.header.timestamp) {
        tone.StopTone();
        tone.StartTone(digit, std::min(second & 0x3f, 36));
        // What was not heard of it in time is over.
        event = Event{packet.header.timestamp, end - std::max(duration - kCatchUp, std::int64_t{0}),
                      0, true};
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
