/*
 * Takes in the peer's RTCP and remembers, by source, what later reports and figures need. A
 * compound packet is split and each part read into that state; what the caller has to act on comes
 * back as News. Arrival times noted here are used again when our own reports are built, to tell
 * the peer how long his lay with us. The caller passes the current NTP time, 32 bits of seconds
 * and 32 of fraction, and it has to come from the same clock as the times in our reports, or round
 * trips mean nothing.
 */
#include "RtcpReceiver.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::uint8_t kBye = 203;

/// What travels of an NTP time: 16 bits of the seconds, 16 of their fraction.
std::uint32_t middle(std::uint64_t ntp) {
    // 1.5 seconds, 0x1'80000000, become 0x18000. The value wraps after 65536 seconds, about 18
    // hours, so it serves for differences.
    return static_cast<std::uint32_t>(ntp >> 16);
}

std::int64_t toMs(std::int32_t middle) {
    // Signed, since a difference of two such times may be negative; 0x4000 is 250 ms.
    return std::int64_t{middle} * 1000 / 0x1'0000;
}

/// RFC 3550 6.4.1: the time since a packet of ours, less that which it lay at the peer. Null when
/// the peer has had none, or says that it lay there longer: his clock was set meanwhile.
std::optional<std::int64_t> roundTrip(std::uint32_t sent, std::uint32_t delay, std::uint64_t ntp) {
    constexpr std::uint32_t kRounding = 0x1'0000 / 100;
    const std::uint32_t away = middle(ntp) - sent;
    // Allows the delay to exceed the time away by 655 units, about 10 ms, for clocks that round.
    if (sent == 0 || delay > away + kRounding) return std::nullopt;
    const auto trip = static_cast<std::int32_t>(away - delay);
    // Away 0x18000 with a delay of 0x14000 leaves 0x4000, 250 ms. At least 1 is given, because 0
    // in a report block stands for an unknown trip.
    return std::max<std::int64_t>(1, toMs(trip));
}

std::int64_t wholeMs(std::uint64_t ntp) {
    // Keeps all the seconds, so unlike the middle bits it does not wrap after 18 hours.
    return static_cast<std::int64_t>((ntp >> 16) * 1000 >> 16);
}

}  // namespace

std::optional<RtcpReceiver::News> RtcpReceiver::receive(std::span<const std::uint8_t> compound,
                                                        std::uint64_t ntp) {
    const auto packets = RtcpPacket::parse(compound);
    if (!packets) return std::nullopt;
    News news;
    for (const auto& packet : *packets) {
        if (packet.type == Report::kSender || packet.type == Report::kReceiver) {
            const auto report = Report::read(packet);
            // `read` is true when a block was about us, and has then set the source's block, so
            // there is one to copy.
            if (report && read(*report, ntp)) news.blocks.push_back(*mSources[report->ssrc].block);
        } else if (packet.type == ExtendedReport::kType) {
            const auto report = ExtendedReport::read(packet);
            if (!report) continue;
            read(*report, ntp);
            if (report->voipMetric) news.voipMetric = mVoipMetric;
        } else if (packet.type == ApplicationData::kType) {
            const auto data = ApplicationData::read(packet);
            if (data) news.application.push_back(*data);
        } else if (packet.type == Feedback::kTransport || packet.type == Feedback::kPayload) {
            // Set before the feedback is read or its target compared: it shows that feedback gets
            // through, whomever it concerns.
            news.hasFeedback = true;
            const auto feedback = Feedback::read(packet);
            if (feedback && feedback->source == mLocalSsrc) read(*feedback, news);
        } else if (packet.type == SourceDescription::kType) {
            for (auto& described : SourceDescription::read(packet)) {
                source(described.ssrc, ntp).cname = std::move(described.cname);
            }
        } else if (packet.type == kBye) {
            resip::ByteReader reader(packet.body);
            // The count comes from the packet's header, so the bytes left are checked as well. A
            // source that returns after this starts with no history.
            for (int i = 0; i < packet.count && reader.left() >= 4; ++i) {
                mSources.erase(reader.u32());
            }
        }
    }
    return news;
}

RtcpReceiver::Source& RtcpReceiver::source(std::uint32_t ssrc, std::uint64_t ntp) {
    constexpr std::size_t kMost = 16;
    // At the limit a new source displaces the one unheard for longest; a known one displaces none.
    // The reference should not be kept across calls, as a later one may drop its entry.
    if (mSources.size() >= kMost && !mSources.count(ssrc)) {
        mSources.erase(std::min_element(
            mSources.begin(), mSources.end(),
            [](const auto& a, const auto& b) { return a.second.lastHeard < b.second.lastHeard; }));
    }
    Source& source = mSources[ssrc];
    source.lastHeard = ntp;
    return source;
}

/// Notes how long it waited on its way, too.
RtcpReceiver::Arrival RtcpReceiver::arrive(Source& source, std::uint64_t sent, std::uint64_t ntp) {
    // The two clocks need not agree, so this holds an unknown offset. Taking off the first trip
    // leaves the change: 0x30000 at first and 0x34000 now are 250 ms more.
    const std::uint32_t trip = middle(ntp) - middle(sent);
    if (!source.firstTrip) source.firstTrip = trip;
    source.waitMs =
        source.trips.add(toMs(static_cast<std::int32_t>(trip - *source.firstTrip)), wholeMs(ntp));
    return {middle(sent), ntp};
}

bool RtcpReceiver::read(const Report& report, std::uint64_t ntp) {
    Source& sender = source(report.ssrc, ntp);
    if (report.sender) {
        // Comes before the blocks, which copy the waitMs that this updates.
        sender.senderReport = arrive(sender, report.sender->ntp, ntp);
        sender.sent = report.sender;
    }
    bool isAboutUs = false;
    for (const auto& block : report.blocks) {
        if (block.source != mLocalSsrc) continue;
        const auto trip = roundTrip(block.lastSenderReport, block.delaySinceSenderReport, ntp);
        if (trip) mRoundTripMs = *trip;
        // The loss may be negative when duplicates arrive, and is then shown as 0.
        sender.block = ReportBlock{
            report.ssrc,        block.source,
            block.fractionLost, static_cast<std::uint32_t>(std::max(block.cumulativeLost, 0)),
            block.extendedMax,  block.jitter,
            trip.value_or(0),   sender.waitMs};
        isAboutUs = true;
        if (!trip) continue;
        // Browsers do not say when such a report left, and what an earlier one waited for may be
        // gone. It waited no longer than both ways together.
        sender.block->returnWaitMs =
            std::min(sender.waitMs, sender.roundTrips.add(*trip, wholeMs(ntp)));
        // Counts from when our report left, so the delay at the peer is included: 1500 ms where
        // the trip above took 250.
        sender.block->sinceReportMs =
            toMs(static_cast<std::int32_t>(middle(ntp) - block.lastSenderReport));
    }
    return isAboutUs;
}

void RtcpReceiver::read(const ExtendedReport& report, std::uint64_t ntp) {
    if (report.referenceTime) {
        Source& sender = source(report.ssrc, ntp);
        sender.referenceTime = arrive(sender, *report.referenceTime, ntp);
    }
    // Answers to our own reference times give a round trip without any sender report of ours.
    for (const auto& answer : report.lastReceiverReports) {
        if (answer.ssrc != mLocalSsrc) continue;
        const auto trip = roundTrip(answer.lastReference, answer.delay, ntp);
        if (trip) mRoundTripMs = *trip;
    }
    if (report.summary) mSummary = report.summary->block;
    if (report.voipMetric) mVoipMetric = report.voipMetric->block;
}

void RtcpReceiver::read(const Feedback& feedback, News& news) {
    switch (feedback.kind) {
        case Feedback::Kind::MissingPackets:
            // Appended, as one compound may hold several such requests.
            news.missingPackets.insert(news.missingPackets.end(), feedback.packets.begin(),
                                       feedback.packets.end());
            break;
        case Feedback::Kind::PictureLoss:
            news.needsKeyFrame = true;
            break;
        case Feedback::Kind::KeyFrameCommand:  // repeated until it has been followed
            // A repeated command must not clear what a picture loss in the same compound has set.
            // After command 4, another 4 asks for nothing new, while 5 does.
            news.needsKeyFrame |= mKeyFrameCommand != feedback.command;
            mKeyFrameCommand = feedback.command;
            break;
        case Feedback::Kind::RateLimit:
            news.rateLimit = feedback;
            break;
        case Feedback::Kind::RateConfirmation:
        case Feedback::Kind::Arrivals:
            break;
    }
}

void RtcpReceiver::addSenderReport(ReceptionReport& report, std::uint64_t ntp) const {
    const auto source = mSources.find(report.source);
    // Without a sender report from that source, both fields stay as the caller had them.
    if (source == mSources.end() || !source->second.senderReport) return;
    report.lastSenderReport = source->second.senderReport->sent;
    report.delaySinceSenderReport = middle(ntp - source->second.senderReport->received);
}

std::vector<ExtendedReport::LastReceiverReport> RtcpReceiver::takeReferenceTimes(
    std::uint64_t ntp) {
    std::vector<ExtendedReport::LastReceiverReport> answers;
    for (auto& [ssrc, source] : mSources) {
        if (!source.referenceTime) continue;
        answers.push_back(
            {ssrc, source.referenceTime->sent, middle(ntp - source.referenceTime->received)});
        // Each reference time is answered once, whereas a sender report stays and is told again
        // with a longer delay.
        source.referenceTime.reset();
    }
    return answers;
}

std::optional<RtcpReceiver::Clock> RtcpReceiver::clockOf(std::uint32_t ssrc) const {
    const auto source = mSources.find(ssrc);
    // Needs both the name and a sender report, which may come in different packets.
    if (source == mSources.end() || !source->second.sent || source->second.cname.empty()) {
        return std::nullopt;
    }
    return Clock{source->second.cname, *source->second.sent};
}

std::vector<ReportBlock> RtcpReceiver::reportBlocks() const {
    std::vector<const Source*> heard;
    for (const auto& [ssrc, source] : mSources) {
        if (source.block) heard.push_back(&source);
    }
    // Latest heard first. Descriptions and reference times refresh lastHeard too, so this is not
    // strictly the order of the blocks' arrival.
    std::ranges::stable_sort(heard, std::greater(), &Source::lastHeard);
    std::vector<ReportBlock> blocks;
    for (const Source* const source : heard) blocks.push_back(*source->block);
    return blocks;
}

}  // namespace engine
}  // namespace webrtc
