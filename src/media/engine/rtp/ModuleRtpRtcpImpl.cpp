/*
 * Joins the sending and the receiving half of one RTP stream with the RTCP that describes them.
 * Packets go out through the sender, which hands them to Impl::send; those that arrive pass the
 * follower and feed the statistics from which reports are made. process, called again and again on
 * the module thread, sends whatever is due. One mutex guards the receiving side, and it is
 * released before the client is called, so that the client may call back in.
 */
#include "ModuleRtpRtcpImpl.h"

#include <array>
#include <atomic>
#include <cmath>
#include <mutex>

#include "ArrivalLog.h"
#include "ReceiveStatistics.h"
#include "RtcpReceiver.h"
#include "RtpSender.h"
#include "SentPackets.h"
#include "StreamFollower.h"
#include "base/Random.h"
#include "base/trace/TextLog.h"
#include "rtcp/SourceDescription.h"

namespace webrtc {
inline namespace engine {
namespace {

using rtc::TextLog;

constexpr int kBetweenReportsMs = 100;  // beside those at their time
constexpr int kBetweenArrivalsMs = 200;

/// RFC 3550 4: seconds since 1900, then their fraction.
std::uint64_t ntpAt(std::int64_t engineMs) {
    // Fixed at the first call, so a later change of the wall clock cannot make reported times jump
    // against each other. The fraction is a share of 2^32: 1500 ms give 1 in the upper half and
    // 0x80000000 in the lower.
    static const std::int64_t offset = EngineClock::ntpMs() - EngineClock::ms();
    const auto ms = static_cast<std::uint64_t>(engineMs + offset);
    return ms / 1000 << 32 | ((ms % 1000 << 32) / 1000);
}

}  // namespace

// The order of the members matters: sender calls back into client, clock and sent, and receiver
// takes its number from sender, so each stands behind what it needs. The callback keeps this
// object's address, so it must not move.
struct ModuleRtpRtcpImpl::Impl {
    Impl(Client& c, Clock now)
        : client(c),
          clock(now),
          sender([this](std::span<const std::uint8_t> packet) { return send(packet); }),
          receiver(sender.ssrc()) {}

    bool send(std::span<const std::uint8_t> packet) {
        // Noted before it is sent, so that it can be sent again even if the client fails to pass
        // it on.
        sent.add(packet, clock());
        return client.sendRtp(packet);
    }
    void sendFeedback(const Feedback& feedback);
    Report beginReport(std::int64_t nowMs);
    void addReception(Report& report, std::int64_t nowMs);
    std::vector<std::uint8_t> compound(std::int64_t nowMs);
    void sendReports(std::int64_t nowMs);
    void sendArrivals(std::int64_t nowMs);

    Client& client;
    const Clock clock;
    SentPackets sent;
    RtpSender sender;

    std::atomic<bool> isSending{false}, isReceiving{false}, isRtcpOn{true};
    std::atomic<bool> isBitrateForced{false};
    std::atomic<int> forcedBitrate{0};
    std::atomic<int> reportIntervalMs{5000};
    std::atomic<std::uint8_t> keyFrameCommand{0};
    std::atomic<int> transportNumbers{0};
    std::atomic<std::int64_t> lastRtpMs{0}, lastRtcpMs{0};
    std::atomic<std::uint32_t> packetsReceived{0}, octetsReceived{0};
    std::int64_t nextReportMs = 0;  // the module thread's; 0: nobody is to hear us
    std::int64_t arrivalsMs = 0;    // when it last told of them

    // Around what follows: packets arrive on any thread, reports leave on the module thread.
    std::mutex mutex;
    struct Type {
        // A timestampRate of 0 marks a type nobody has set. The clockRate serves to give the
        // jitter in samples.
        int timestampRate = 0, clockRate = 0;
    };
    std::array<Type, 128> types;
    int clockRate = 0;  // of what came last
    StreamFollower follower;
    std::optional<ReceiveStatistics> source;
    std::uint32_t lostBefore = 0;  // of earlier sources
    bool isHeardSinceReport = false;
    std::int64_t reportedMs = 0;  // when the peer last heard of its stream
    struct {
        std::uint32_t timestamp = 0;
        int rate = 0;  // 0: none came
        std::int64_t arrivalMs = 0;
    } latest;
    ArrivalLog arrivals;
    double jitterSum = 0, jitterMax = 0;  // ms
    std::uint32_t jitterCount = 0;
    RtcpReceiver receiver;

    std::string cname;
    std::optional<RTCPVoIPMetric> voipMetric;
    bool hasSummary = false;
};

ModuleRtpRtcpImpl::ModuleRtpRtcpImpl(Client& client, Clock clock)
    : mImpl(new Impl(client, clock)) {}
ModuleRtpRtcpImpl::~ModuleRtpRtcpImpl() = default;

void ModuleRtpRtcpImpl::setSendPayload(std::uint8_t type, int timestampRate) {
    mImpl->sender.setPayload(type, timestampRate);
}
void ModuleRtpRtcpImpl::setTimestamp(std::uint32_t timestamp) {
    mImpl->sender.setTimestamp(timestamp, mImpl->clock());
}
void ModuleRtpRtcpImpl::setSending(bool on) {
    mImpl->isSending = on;
    // A telephone event that is under way would otherwise go on after sending has stopped.
    if (!on) mImpl->sender.stopEvent();
}
void ModuleRtpRtcpImpl::setReceiving(bool on) {
    mImpl->isReceiving = on;
}

bool ModuleRtpRtcpImpl::send(std::uint8_t type, bool marker, std::uint32_t timestamp,
                             std::span<const std::uint8_t> payload, std::int64_t /*captureMs*/) {
    // Does not ask isSending, which governs telephone events and the sender's part of reports. The
    // packet comes back through Impl::send before it leaves.
    return mImpl->sender.send(type, marker, timestamp, payload, mImpl->clock());
}

bool ModuleRtpRtcpImpl::sendTelephoneEvent(std::uint8_t type, int event, int ms,
                                           int attenuationDb) {
    return mImpl->isSending &&
           mImpl->sender.startEvent(type, event, ms, attenuationDb, mImpl->clock());
}

bool ModuleRtpRtcpImpl::hasTelephoneEvent() const {
    return mImpl->sender.hasEvent();
}

void ModuleRtpRtcpImpl::setReceivePayload(std::uint8_t type, int timestampRate, int clockRate) {
    const std::lock_guard lock(mImpl->mutex);
    // The mask keeps the index within the 128 entries. A clockRate of 0 means the same rate as the
    // timestamps.
    mImpl->types[type & 127] = {timestampRate, clockRate != 0 ? clockRate : timestampRate};
}

std::optional<RtpPacket> ModuleRtpRtcpImpl::received(std::span<const std::uint8_t> bytes) {
    const auto packet = RtpPacket::parse(bytes);
    if (!packet) return std::nullopt;
    const std::int64_t nowMs = mImpl->clock();
    // These figures count every packet that can be parsed, also those that the follower turns away
    // below.
    mImpl->lastRtpMs = nowMs;
    ++mImpl->packetsReceived;
    mImpl->octetsReceived += static_cast<std::uint32_t>(packet->payload.size());

    const std::lock_guard lock(mImpl->mutex);
    const auto verdict = mImpl->follower.judge(*packet);
    if (verdict == StreamFollower::Verdict::Stray) return std::nullopt;
    if (verdict == StreamFollower::Verdict::Begins) {
        // The new source counts its losses from the start, so those of the old one are put aside;
        // the total in statistics does not fall back.
        if (mImpl->source) mImpl->lostBefore += mImpl->source->lost();
        mImpl->source.emplace(packet->ssrc);
    }
    ReceiveStatistics& source = *mImpl->source;
    // A packet without payload gets rates of 0. Thus it counts as received but changes neither
    // clockRate nor latest, from which the transit time is worked out.
    const Impl::Type type =
        packet->payload.empty() ? Impl::Type() : mImpl->types[packet->payloadType];
    if (type.clockRate != 0) mImpl->clockRate = type.clockRate;
    source.add(*packet, type.timestampRate, nowMs);
    if (type.timestampRate != 0) mImpl->latest = {packet->timestamp, type.timestampRate, nowMs};
    mImpl->isHeardSinceReport = true;
    mImpl->jitterSum += source.jitterMs();
    mImpl->jitterMax = std::max(mImpl->jitterMax, source.jitterMs());
    ++mImpl->jitterCount;
    return packet;
}

bool ModuleRtpRtcpImpl::receivedRtcp(std::span<const std::uint8_t> bytes) {
    const std::int64_t nowMs = mImpl->clock();
    std::optional<RtcpReceiver::News> news;
    {
        // The lock covers the parsing alone. The client's answers to the news, such as resend,
        // take the same mutex and would hang if it were still held.
        const std::lock_guard lock(mImpl->mutex);
        news = mImpl->receiver.receive(bytes, ntpAt(nowMs));
    }
    if (!news) return false;
    mImpl->lastRtcpMs = nowMs;
    Client& client = mImpl->client;
    if (!news->blocks.empty()) client.onReportBlocks(news->blocks);
    if (news->voipMetric) client.onVoipMetric(*news->voipMetric);
    for (const auto& data : news->application) {
        client.onApplicationData(data.subType, data.name, data.data);
    }
    if (news->hasFeedback) client.onFeedback();
    if (news->needsKeyFrame) client.onKeyFrameRequested();
    if (!news->missingPackets.empty()) client.onPacketsRequested(news->missingPackets);
    if (news->rateLimit) {
        // The peer learns that its limit was taken before the client acts on it. The confirmation
        // is the request itself with another kind, pointing back at the one who asked.
        Feedback confirmation = *news->rateLimit;
        confirmation.kind = Feedback::Kind::RateConfirmation;
        confirmation.source = confirmation.sender;  // whose limit it is
        mImpl->sendFeedback(confirmation);
        client.onRateLimit(confirmation.bitsPerSecond);
    }
    return true;
}

void ModuleRtpRtcpImpl::keepPackets(std::size_t count) {
    mImpl->sent.keep(count);
}
void ModuleRtpRtcpImpl::setRtx(int payloadType) {
    mImpl->sent.setRtx(payloadType);
}
std::uint32_t ModuleRtpRtcpImpl::rtxSsrc() const {
    return mImpl->sent.rtxSsrc();
}
std::size_t ModuleRtpRtcpImpl::resend(std::uint16_t number) {
    // A repeat is held back for three quarters of a round trip: 150 ms at 200 ms. With no round
    // trip known yet, or a very short one, 10 ms are the least.
    constexpr std::int64_t kLeastMs = 10;
    std::int64_t roundTripMs = 0;
    {
        const std::lock_guard lock(mImpl->mutex);
        roundTripMs = mImpl->receiver.roundTripMs();
    }
    // Who asks again sooner does not know yet that it is on its way.
    const auto packet =
        mImpl->sent.again(number, mImpl->clock(), std::max(kLeastMs, roundTripMs * 3 / 4));
    // Goes to the client directly and not through Impl::send, which would note the repeat as a new
    // packet. 0 means that nothing was sent.
    return !packet.empty() && mImpl->client.sendRtp(packet) ? packet.size() : 0;
}

std::optional<std::int64_t> ModuleRtpRtcpImpl::leftMs(std::uint16_t number) const {
    return mImpl->sent.leftMs(number);
}

void ModuleRtpRtcpImpl::requestPackets(std::span<const std::uint16_t> numbers) {
    Feedback feedback;
    feedback.kind = Feedback::Kind::MissingPackets;
    feedback.packets.assign(numbers.begin(), numbers.end());
    // remoteSsrc takes the mutex itself, so it must not be held here. 0 stands for a source not
    // heard yet.
    feedback.source = remoteSsrc().value_or(0);
    mImpl->sendFeedback(feedback);
}

void ModuleRtpRtcpImpl::requestKeyFrame(bool fir) {
    Feedback feedback;
    feedback.kind = fir ? Feedback::Kind::KeyFrameCommand : Feedback::Kind::PictureLoss;
    // Each command has a new number, as the peer takes an equal one for a repetition of the last.
    // It wraps after 255. A picture loss carries none.
    feedback.command = fir ? ++mImpl->keyFrameCommand : std::uint8_t{0};
    feedback.source = remoteSsrc().value_or(0);
    mImpl->sendFeedback(feedback);
}

void ModuleRtpRtcpImpl::setTransportNumbers(int extension) {
    mImpl->transportNumbers = extension;
}

void ModuleRtpRtcpImpl::noteArrival(const RtpPacket& packet) {
    const int extension = mImpl->transportNumbers;
    const auto number = extension > 0 ? packet.transportNumber(extension) : std::nullopt;
    if (!number) return;
    const std::lock_guard lock(mImpl->mutex);
    // The clock is read under the lock, so that packets from several threads are noted in the
    // order of their times.
    mImpl->arrivals.add(*number, mImpl->clock());
}

void ModuleRtpRtcpImpl::Impl::sendArrivals(std::int64_t nowMs) {
    if (nowMs - arrivalsMs < kBetweenArrivalsMs) return;
    arrivalsMs = nowMs;
    Feedback feedback;
    feedback.kind = Feedback::Kind::Arrivals;
    {
        const std::lock_guard lock(mutex);
        // Taken even when RTCP is off and sendFeedback will drop it, so that the log does not fill
        // up with old arrivals.
        feedback.arrivals = arrivals.take();
        if (source) feedback.source = source->ssrc();
    }
    if (!feedback.arrivals.empty()) sendFeedback(feedback);
}

/// Behind a report, so that many peers take it: RFC 3550 6.1. What is lost or late tells the peer
/// how much the line takes, so it hears of that at once.
void ModuleRtpRtcpImpl::Impl::sendFeedback(const Feedback& feedback) {
    if (!isRtcpOn) return;
    std::vector<std::uint8_t> buffer(1200);
    resip::ByteWriter out(buffer);
    const std::int64_t nowMs = clock();
    // Needs no lock, as it leaves the guarded members alone. The report comes first even when it
    // holds no blocks, then the name, then the feedback, all in one packet.
    Report report = beginReport(nowMs);
    {
        const std::lock_guard lock(mutex);
        // Feedback can come in quick succession. Without this pause each would take a report of
        // its own, over too few packets to say much about losses.
        if (nowMs - reportedMs >= kBetweenReportsMs) addReception(report, nowMs);
        report.write(out);
        SourceDescription{report.ssrc, cname}.write(out);
    }
    Feedback own = feedback;
    own.sender = report.ssrc;
    own.write(out);
    // Something too long for the 1200 bytes is not sent at all rather than cut off.
    if (out.ok()) client.sendRtcp(out.written());
}

void ModuleRtpRtcpImpl::process() {
    const std::int64_t nowMs = mImpl->clock();
    mImpl->sender.process(nowMs);
    mImpl->sendReports(nowMs);
    mImpl->sendArrivals(nowMs);
}

void ModuleRtpRtcpImpl::Impl::sendReports(std::int64_t nowMs) {
    if (!isRtcpOn || !(isSending || isReceiving)) {
        // Forgets the plan, so that a later start waits half an interval again and does not send
        // at once.
        nextReportMs = 0;
        return;
    }
    const int interval = reportIntervalMs;
    // With 5000 ms the first report is due after 2500 ms, the later ones 2500 to 7499 ms after the
    // one before.
    if (nextReportMs == 0) nextReportMs = nowMs + interval / 2;
    if (nowMs < nextReportMs) return;
    // RFC 3550 6.3.1: at random, so that many who started together part.
    nextReportMs = nowMs + interval / 2 + resip::Random::getRandom() % interval;
    client.sendRtcp(compound(nowMs));
}

/// With the time, so that the peer knows how long it was under way.
Report ModuleRtpRtcpImpl::Impl::beginReport(std::int64_t nowMs) {
    // Without a sender's part this is written as a receiver report. The sender fills in its
    // counts, and the time is put in here from the same nowMs.
    Report report;
    report.ssrc = sender.ssrc();
    if (isSending) report.sender = sender.report(nowMs);
    if (report.sender) report.sender->ntp = ntpAt(nowMs);
    return report;
}

/// Under the lock.
void ModuleRtpRtcpImpl::Impl::addReception(Report& report, std::int64_t nowMs) {
    // A source that was silent since the last report gets no block, as RFC 3550 wants it. The flag
    // is cleared by asking, so each call that gets past this line has to send what it adds.
    if (!source || !std::exchange(isHeardSinceReport, false)) return;
    reportedMs = nowMs;
    report.blocks.push_back(source->takeReport());
    // Adds when the peer's own report came and how long ago, from which the peer works out the
    // round trip.
    receiver.addSenderReport(report.blocks.back(), ntpAt(nowMs));
}

std::vector<std::uint8_t> ModuleRtpRtcpImpl::Impl::compound(std::int64_t nowMs) {
    const std::uint64_t ntp = ntpAt(nowMs);
    Report report = beginReport(nowMs);
    const std::lock_guard lock(mutex);
    addReception(report, nowMs);
    ExtendedReport extended;
    extended.ssrc = report.ssrc;
    // Whoever sends nothing has no sender report to carry the time. It goes into the extended
    // report instead, so that the peer can answer it and the round trip is known here too.
    if (!report.sender) extended.referenceTime = ntp;
    extended.lastReceiverReports = receiver.takeReferenceTimes(ntp);
    if (source && hasSummary) {
        if (const auto summary = source->takeSummary())
            extended.summary = {source->ssrc(), *summary};
    }
    if (voipMetric) extended.voipMetric = {source ? source->ssrc() : 0, *voipMetric};
    // Goes out once. One that is set again before the next report replaces the one that waits.
    voipMetric.reset();

    std::vector<std::uint8_t> buffer(1500);
    resip::ByteWriter out(buffer);
    report.write(out);
    SourceDescription{report.ssrc, cname}.write(out);
    if (!extended.isEmpty()) extended.write(out);
    buffer.resize(out.size());
    return buffer;
}

int ModuleRtpRtcpImpl::SetRTPKeepaliveStatus(bool on, int unknownPayloadType,
                                             int deltaTransmitTimeMS) {
    const std::string name = "ModuleRtpRtcpImpl::SetRTPKeepaliveStatus(";
    // Switching off ignores the other two arguments, so values out of range do no harm here.
    if (!on) {
        TextLog::write(TextLog::Severity::Info, name + "disable)");
        mImpl->sender.setKeepalive({}, mImpl->clock());
        return 0;
    }
    const std::string type = std::to_string(unknownPayloadType);
    const std::string interval = std::to_string(deltaTransmitTimeMS);
    TextLog::write(TextLog::Severity::Info,
                   name + "true, plType:" + type + " deltaTransmitTimeMS:" + interval + ")");
    if (deltaTransmitTimeMS < 1000 || deltaTransmitTimeMS > 60000) {
        TextLog::write(TextLog::Severity::Error,
                       name + ") invalid deltaTransmitTimeSeconds (" + interval + ")");
        return -1;
    }
    if (unknownPayloadType < 0 || unknownPayloadType > 127) {
        TextLog::write(TextLog::Severity::Error,
                       name + ") invalid unknownPayloadType (" + type + ")");
        return -1;
    }
    const RtpSender::Keepalive keepalive{true, static_cast<std::uint8_t>(unknownPayloadType),
                                         deltaTransmitTimeMS};
    // The sender may still refuse what has passed the checks of interval and type above.
    return mImpl->sender.setKeepalive(keepalive, mImpl->clock()) ? 0 : -1;
}

int ModuleRtpRtcpImpl::RTPKeepaliveStatus(bool* on, int* unknownPayloadType,
                                          int* deltaTransmitTimeMS) {
    TextLog::write(TextLog::Severity::Verbose, "ModuleRtpRtcpImpl::RTPKeepaliveStatus()");
    // One copy for all three answers, so that they belong together even if another thread changes
    // the settings. Null pointers are passed over.
    const auto keepalive = mImpl->sender.keepalive();
    if (on) *on = keepalive.on;
    if (unknownPayloadType) *unknownPayloadType = keepalive.payloadType;
    if (deltaTransmitTimeMS) *deltaTransmitTimeMS = keepalive.intervalMs;
    return 0;
}

int ModuleRtpRtcpImpl::SendRTPKeepaliveNow(int /*packetDelay*/) {
    TextLog::write(TextLog::Severity::Verbose, "ModuleRtpRtcpImpl::SendRTPKeepaliveNow()");
    mImpl->sender.openPath();
    return 0;
}

bool ModuleRtpRtcpImpl::RTPKeepalive() {
    TextLog::write(TextLog::Severity::Verbose, "ModuleRtpRtcpImpl::RTPKeepalive()");
    return mImpl->sender.keepalive().on;
}

void ModuleRtpRtcpImpl::setForcedBitrateEnabled(bool on) {
    mImpl->isBitrateForced = on;
}
bool ModuleRtpRtcpImpl::isForcedBitrateEnabled() const {
    return mImpl->isBitrateForced;
}
void ModuleRtpRtcpImpl::setForcedBitrate(int bits) {
    mImpl->forcedBitrate = bits;
}
int ModuleRtpRtcpImpl::forcedBitrate() const {
    return mImpl->forcedBitrate;
}

void ModuleRtpRtcpImpl::setCname(const std::string& name) {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->cname = name;
}
void ModuleRtpRtcpImpl::setRtcpEnabled(bool on) {
    mImpl->isRtcpOn = on;
}
void ModuleRtpRtcpImpl::setReportInterval(int ms) {
    // Counts from the next time a report is planned; the one already planned keeps its time.
    mImpl->reportIntervalMs = ms;
}
void ModuleRtpRtcpImpl::setVoipMetric(const RTCPVoIPMetric& metric) {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->voipMetric = metric;
}
void ModuleRtpRtcpImpl::setStatisticsSummaryEnabled(bool on) {
    const std::lock_guard lock(mImpl->mutex);
    mImpl->hasSummary = on;
}

std::uint32_t ModuleRtpRtcpImpl::localSsrc() const {
    return mImpl->sender.ssrc();
}
std::optional<std::uint32_t> ModuleRtpRtcpImpl::remoteSsrc() const {
    const std::lock_guard lock(mImpl->mutex);
    // Nothing until the follower has accepted a first packet. Methods that already hold the mutex
    // read the source directly.
    if (!mImpl->source) return std::nullopt;
    return mImpl->source->ssrc();
}

CallStatistics ModuleRtpRtcpImpl::statistics() const {
    const std::lock_guard lock(mImpl->mutex);
    CallStatistics figures;
    if (mImpl->source) {
        figures.fractionLost = mImpl->source->fractionLost();
        figures.cumulativeLost = mImpl->lostBefore + mImpl->source->lost();
        figures.extendedMax = mImpl->source->extendedMax();
        // From milliseconds to samples of the codec that came last: 20 ms at 8000 Hz are 160.
        figures.jitterSamples =
            static_cast<std::uint32_t>(mImpl->source->jitterMs() * mImpl->clockRate / 1000);
    }
    figures.rttMs = mImpl->receiver.roundTripMs();
    figures.packetsSent = mImpl->sender.packets();
    figures.bytesSent = mImpl->sender.octets();
    figures.packetsReceived = mImpl->packetsReceived;
    figures.bytesReceived = mImpl->octetsReceived;
    return figures;
}

void ModuleRtpRtcpImpl::jitter(unsigned& averageMs, unsigned& maxMs) const {
    const std::lock_guard lock(mImpl->mutex);
    // The average is over each accepted packet's jitter, from all sources so far; it does not
    // begin anew with a new one.
    averageMs = mImpl->jitterCount == 0
                    ? 0
                    : static_cast<unsigned>(std::lround(mImpl->jitterSum / mImpl->jitterCount));
    maxMs = static_cast<unsigned>(std::lround(mImpl->jitterMax));
}

std::vector<ReportBlock> ModuleRtpRtcpImpl::reportBlocks() const {
    const std::lock_guard lock(mImpl->mutex);
    return mImpl->receiver.reportBlocks();
}
std::optional<RTCPVoIPMetric> ModuleRtpRtcpImpl::remoteVoipMetric() const {
    const std::lock_guard lock(mImpl->mutex);
    return mImpl->receiver.voipMetric();
}
std::optional<StatisticsSummary> ModuleRtpRtcpImpl::remoteStatisticsSummary() const {
    const std::lock_guard lock(mImpl->mutex);
    return mImpl->receiver.summary();
}
std::optional<ModuleRtpRtcpImpl::Transit> ModuleRtpRtcpImpl::transit() const {
    Moment latest;
    {
        const std::lock_guard lock(mImpl->mutex);
        latest = {mImpl->latest.timestamp, mImpl->latest.arrivalMs};
    }
    // The lock is gone by now, since the other transit takes it again. If none came, the rate of 0
    // makes that one return nothing.
    return transit(latest);
}

std::optional<ModuleRtpRtcpImpl::Transit> ModuleRtpRtcpImpl::transit(const Moment& seen) const {
    const std::lock_guard lock(mImpl->mutex);
    const int rate = mImpl->latest.rate;
    if (!mImpl->source || rate == 0) return std::nullopt;
    const auto clock = mImpl->receiver.clockOf(mImpl->source->ssrc());
    if (!clock) return std::nullopt;
    const std::uint64_t ntp = clock->report.ntp;
    // The upper half is seconds, the lower a share of 2^32: 0x80000000 there gives 500 ms.
    const auto reportMs =
        static_cast<std::int64_t>((ntp >> 32) * 1000 + ((ntp & 0xffffffff) * 1000 >> 32));
    // Signed, so that a packet from before the report counts backwards, also across the wrap of
    // the timestamp.
    const auto since = static_cast<std::int32_t>(seen.timestamp - clock->report.rtpTimestamp);
    // If the report ties timestamp 8000 to 10000 ms, timestamp 8800 at 8000 Hz was sent at 10100
    // ms; seen at 10150, it gives 50. In truth the two times come from different clocks, so a
    // single value means little: what counts is the difference between streams with the same
    // cname.
    return Transit{clock->cname, seen.ms - reportMs - std::int64_t{since} * 1000 / rate};
}

std::int64_t ModuleRtpRtcpImpl::lastRtpMs() const {
    return mImpl->lastRtpMs;
}
std::int64_t ModuleRtpRtcpImpl::lastRtcpMs() const {
    return mImpl->lastRtcpMs;
}

}  // namespace engine
}  // namespace webrtc
