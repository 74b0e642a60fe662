/*
 * Logs at a steady interval what the streams of a connection have received, and rates how audio
 * sounds. start() arms a timer, and at each expiry onTimer() arms it again and calls write(),
 * until stop() cancels it. write() goes through the shared media table, skips media without a live
 * stream, and hands audio streams that have started to record(). That method asks the engine for
 * its counters, turns them into NetworkFigures for callQuality(), and writes both the raw and the
 * derived values as JSON.
 */
#include "MediaStatisticsLog.h"

#include <cmath>
#include <ctime>

#include "MediaInfoJson.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "base/json/JsonFunctionSerializer.h"
#include "base/json/WriteMember.h"
#include "media/engine/EngineClock.h"
#include "media/engine/VoECodec.h"
#include "media/engine/VoENetEqStats.h"
#include "media/engine/VoERTP_RTCP.h"
#include "media/stack/CallQuality.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane {
namespace PeerConnection {
namespace {

// The floor that setPeriod() puts under a requested period.
constexpr int kShortestPeriodMs = 2000;
// From this long without a packet on, callQuality() answers 0, unknown.
constexpr std::int64_t kSilentMs = 1000;

// The full range of 255 stands for 100 percent, so 51 gives 20.
double percentLost(unsigned fractionLost) {
    return fractionLost * 100.0 / 255;
}
// The rate is a fraction of 16384, rounded here to a whole percent: 8192 gives 50, and 819 gives
// 5.
double percentOfBuffer(unsigned rate) {
    return std::round(rate * 100.0 / (1 << 14));
}

// Counts whole seconds, so 25000 bytes in 10500 ms are 200000 bits over 10 s, that is 20000. Less
// than one second gives 0 instead of a division by zero. The bytes are widened before the
// multiplication, as eight times a 32-bit count may not fit into 32 bits.
double bitsPerSecond(std::uint32_t bytes, std::int64_t ms) {
    const std::int64_t seconds = ms / 1000;
    return seconds > 0
               ? static_cast<double>(std::uint64_t{bytes} * 8) / static_cast<double>(seconds)
               : 0;
}

// Expects milliseconds since 1970 and drops the fraction of a second. gmtime_r fills the local
// struct, not one shared with other threads.
std::string utc(std::int64_t unixMs) {
    const std::time_t seconds = static_cast<std::time_t>(unixMs / 1000);
    std::tm parts{};
    char text[32] = "";
    std::strftime(text, sizeof text, "%Y-%m-%d %X", gmtime_r(&seconds, &parts));
    return text;
}

std::string endpoint(const resip::Tuple& tuple) {
    return tuple.addressText().toString() + ':' + std::to_string(tuple.getPort());
}

/// "decoderPlName" and so on.
void writeCodec(Json::CommandWriter& json, const std::string& kind,
                const webrtc::CodecInst& codec) {
    Json::WriteMember(json, (kind + "PlName").c_str(), std::string(codec.plname));
    Json::WriteMember(json, (kind + "Frequency").c_str(), codec.plfreq);
    Json::WriteMember(json, (kind + "PacketSize").c_str(), codec.pacsize);
    Json::WriteMember(json, (kind + "Rate").c_str(), codec.rate);
}

}  // namespace

// Takes the loss and delay off a rating r, maps r to a score from 1 to 4.5, and sorts that into
// three classes. With no loss, 3 ms jitter and 40 ms round trip, latency is 6 + 40 + 10 = 56,
// impairment 1.4, r 91.8 and the score about 4.38, which is 1, good. With fractionLost 13, about
// 5.1 percent, r falls to about 71.4 and the score to about 3.66, which is 2, fair.
int callQuality(const NetworkFigures& figures) {
    if (figures.packetsReceived == 0 || figures.sinceLastPacketMs >= kSilentMs) return 0;
    const double lost = percentLost(figures.fractionLost);
    // 30 ms of jitter or more count as 100 percent; this share serves the delay estimate below.
    const double jitter = std::min(figures.jitterMs / 30.0 * 100, 100.0);
    const double lostInBuffer = std::min(percentOfBuffer(figures.bufferLossRate), 100.0);
    // Without a measured round trip the delay is estimated between 50 and 100 ms. The three shares
    // are capped at 100, so their sum over 300 stays within 0 and 1. Jitter of 15 ms alone is a
    // share of 50 and gives 58.
    const double delay =
        figures.rttMs > 0
            ? static_cast<double>(figures.rttMs)
            : std::floor(50 * (1 + (std::min(lost, 100.0) + lostInBuffer + jitter) / 300));
    const double latency = 2.0 * figures.jitterMs + delay + 10;
    // Both branches give 4 at 160 ms, so the curve has no jump there; beyond it the impairment
    // grows four times as fast.
    const double impairment = latency < 160 ? latency / 40 : (latency - 120) / 10;
    const double r = 93.2 - impairment - 4 * lost;
    const double score = r < 0     ? 1
                         : r > 100 ? 4.5
                                   : 1 + 0.035 * r + 0.000007 * r * (r - 60) * (100 - r);
    // The order is reversed: a high score gives a low class. Exactly 2 is still poor, and exactly
    // 4 is already good.
    return score <= 2 ? 3 : score < 4 ? 2 : 1;
}

// A request of 500 or of a negative number becomes 2000, so the cast cannot wrap. wait() reads the
// period anew each time, so a running timer takes the change at its next round.
void MediaStatisticsLog::setPeriod(int ms) {
    mPeriodMs = static_cast<std::uint32_t>(std::max(ms, kShortestPeriodMs));
}

void MediaStatisticsLog::start() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerImpl::startLoggingMediaStatistics(): peer connection: "
               << mConnection << " enabling logging media statistics, frequency: " << mPeriodMs
               << " msecs");
    // The first output comes after one whole period, not at once.
    wait();
}

void MediaStatisticsLog::stop() {
    LOG_AT(Debug, LogSubsystem::PEERCONNECTION,
           "PeerConnectionManagerImpl::stopLoggingMediaStatistics(): peer connection: "
               << mConnection << " disabling logging media statistics, frequency: " << mPeriodMs
               << " msecs");
    mTimer.cancel();
}

void MediaStatisticsLog::wait() {
    mTimer.expires_from_now(mPeriodMs);
    mTimer.async_wait(this, 0, nullptr);
}

void MediaStatisticsLog::onTimer(unsigned short, void*) {
    // Armed before writing, so that the time write() takes is not added to the period.
    wait();
    write();
}

void MediaStatisticsLog::write() {
    const auto* const engine = mStack->engine();
    if (!engine) return;
    for (const auto& [handle, medium] : mMedia) {
        // The table holds weak references; the lock keeps the stream alive until this round of the
        // loop ends.
        const auto stream = medium.stream.lock();
        if (!stream) continue;
        const auto received = stream->getReceivedPacketCounts();
        LOG_AT(Info, LogSubsystem::PEERCONNECTION,
               "PeerConnectionManagerImpl::logMediaStatistics(): pc: "
                   << mConnection << " rtp channel: " << stream->channel()
                   << " media-stream: " << handle << " stream-id: " << medium.info.mediaStreamId
                   << " media-direction: " << medium.info.mediaDirection
                   << " RTP packets received: " << received.rtp
                   << ", RTCP packets received: " << received.rtcp);
        // Type 0 is audio. A start time of 0 means there is no start to count from, and record()
        // would report the whole clock value as the call's duration.
        if (stream->mediaType() != 0 || stream->startTimeNtpMs() == 0) continue;
        LOG_AT(Info, LogSubsystem::PEERCONNECTION,
               "PeerConnectionManagerImpl::logMediaStatistics(): pc: "
                   << mConnection << " stream: " << handle << " version: 1.0.0 data: "
                   << record(handle, medium, *stream, *engine) << " log-id: 1000");
    }
}

// Needs a stream whose start time is set, which write() checks. The figures that are derived
// twice, for the quality and for the JSON, come from the same engine answers, so a record agrees
// with itself.
std::string MediaStatisticsLog::record(MediaStreamHandle handle, const Medium& medium,
                                       const webrtc_recon::RtpStreamImpl& stream,
                                       const webrtc_recon::EngineInterfaces& engine) const {
    // What the engine does not tell stays 0.
    const int channel = stream.channel();
    webrtc::CodecInst encoder{}, decoder{};
    engine.codec->GetSendCodec(channel, encoder);
    engine.codec->GetRecCodec(channel, decoder);
    webrtc::CallStatistics rtcp;
    engine.rtpRtcp->GetRTCPStatistics(channel, rtcp);
    webrtc::NetworkStatistics buffer;
    engine.netEqStats->GetNetworkStatistics(channel, buffer);
    unsigned averageJitterMs = 0, maxJitterMs = 0, discarded = 0;
    engine.rtpRtcp->GetRTPStatistics(channel, averageJitterMs, maxJitterMs, discarded);
    const auto received = stream.getReceivedPacketCounts();

    // Both operands are NTP milliseconds, so the difference is a plain duration and the NTP epoch
    // drops out.
    const std::int64_t duration = webrtc::EngineClock::ntpMs() - stream.startTimeNtpMs();
    // Moved to the Unix epoch, which utc() expects. The start of the call is then now minus the
    // duration, without converting an NTP time.
    const auto now = static_cast<std::int64_t>(resip::Clock::wallMs() - resip::Clock::kUnixEpochMs);
    // A negative frequency would become a huge unsigned number; as 0 it makes the jitter 0 below
    // and avoids a division by zero.
    const unsigned rate = static_cast<unsigned>(std::max(decoder.plfreq, 0));
    // Jitter arrives in samples: 160 samples at 8000 Hz are 20 ms. If no packet has come yet,
    // sinceLastPacketMs is the plain engine clock value.
    const NetworkFigures figures{
        .fractionLost = rtcp.fractionLost,
        .bufferLossRate = buffer.currentEffectivePacketLossRate,
        .jitterMs =
            rate ? static_cast<unsigned>(std::uint64_t{rtcp.jitterSamples} * 1000 / rate) : 0,
        .packetsReceived = rtcp.packetsReceived,
        .rttMs = rtcp.rttMs,
        .sinceLastPacketMs =
            webrtc::EngineClock::ms() - stream.getLastReceivedRtpTime().value_or(0)};

    const Json::JsonDataPtr message;
    Json::JsonFunctionSerializer json(message, false, "", "logMediaStatistics", true);
    const auto add = [&](const char* key, const auto& value) {
        Json::WriteMember(json, key, value);
    };
    add("peerConnection", mConnection);
    add("stream", handle);
    add("mediaType", std::string(shortName(medium.info.mediaType)));
    add("mediaDirection", std::string(shortName(medium.info.mediaDirection)));
    add("callQuality", std::string(SipConversation::getCallQualityText(callQuality(figures))));
    add("callDurationMs", static_cast<std::uint64_t>(duration));
    add("callStartTime", utc(now - duration));
    add("currentTime", utc(now));
    add("noRxPacketUpdateMs", figures.sinceLastPacketMs);
    add("cumulativeLost", rtcp.cumulativeLost);
    add("currentPacketLoss", percentLost(rtcp.fractionLost));
    add("currentJbPacketLossRate", percentOfBuffer(buffer.currentEffectivePacketLossRate));
    add("currentDiscardRate", percentOfBuffer(buffer.currentDiscardRate));
    add("currentJbSizeMs", buffer.currentBufferSizeMs);
    add("discarded", discarded);
    add("jitterMs", figures.jitterMs);
    add("rttMs", rtcp.rttMs);
    add("packetsRx", rtcp.packetsReceived);
    add("packetsTx", rtcp.packetsSent);
    add("reflowRtpPacketsRx", static_cast<std::int32_t>(received.rtp));
    add("reflowRtcpPacketsRx", static_cast<std::int32_t>(received.rtcp));
    add("bytesRx", rtcp.bytesReceived);
    // An average over the whole call, not over the last logging period.
    add("bpsRx", bitsPerSecond(rtcp.bytesReceived, duration));
    add("bytesTx", rtcp.bytesSent);
    add("bpsTx", bitsPerSecond(rtcp.bytesSent, duration));
    writeCodec(json, "decoder", decoder);
    writeCodec(json, "encoder", encoder);
    add("localEndpoint", endpoint(stream.getLocalTuple()));
    add("remoteEndpoint", endpoint(stream.getRemoteTuple()));
    // Must come before the text is read from message, which the serializer fills.
    json.finalize();
    return message->getMessage();
}

}  // namespace PeerConnection
}  // namespace Orvane
