/*
 * Counts how voice packets went missing and turns the counts into a quality rating, an opinion
 * score and the voice metrics of an RTCP report. Each loss or discard adds to the totals, then its
 * packets go one by one through a small state machine that counts bursts and gaps. The rating
 * needs only the totals and the number of runs. Events must be reported in packet order, since
 * each brings the number received since the one before.
 */
#include "VoiceQuality.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/Data.h"

namespace webrtc_recon {
namespace {

constexpr int kGapMinimum = 16;  // packets between two bursts, as RFC 3611 recommends
constexpr std::uint8_t kUnavailable = 127;
constexpr double kBestRating = 93.2;

// Rounds, then keeps the value within the type: a share of 1, scaled to 256, becomes 255 in a
// byte.
template <typename Number>
Number limited(double value) {
    return static_cast<Number>(
        std::clamp<double>(std::lround(value), 0, std::numeric_limits<Number>::max()));
}

}  // namespace

// ITU-T G.113, appendix I, with concealment. It has no values on this scale for G.722 and Opus,
// which are no worse than G.711.
VoiceQuality::Impairment VoiceQuality::impairmentOf(std::string_view codec) {
    if (resip::equalsNoCase(codec, "G729")) return {11, 19};
    return {0, 25.1};
}

VoiceQuality::VoiceQuality(std::string_view codec, int packetMs)
    : mCodec(impairmentOf(codec)), mPacketMs(std::max(packetMs, 10)) {}

void VoiceQuality::missed(int received, int packets, std::int64_t& count) {
    if (packets < 1) return;
    received = std::max(received, 0);
    count += packets;
    mReceived += received;
    mSinceLoss = 0;
    if (received > 0 || mLosses == 0) ++mLosses;
    // Only the first missing packet has received ones before it. With 20 received and 3 lost,
    // `miss` sees 20, 0, 0, and all three are one run.
    for (int i = 0; i < packets; ++i) miss(std::exchange(received, 0));
}

void VoiceQuality::miss(int received) {
    // So long a gap settles what came before it: a loss alone goes to mC14, a longer burst to
    // mC13. The present loss starts a new count at 1.
    if (received >= kGapMinimum) {
        ++(mLostInARow == 1 ? mC14 : mC13);
        mLostInARow = 1;
        mC11 += received;
        return;
    }
    ++mLostInARow;
    if (received == 0) {
        ++mC33;
    } else {
        ++mC23;
        mC22 += received - 1;
    }
}

double VoiceQuality::rating(int oneWayDelayMs) const {
    const auto missing = static_cast<double>(mLost + mDiscarded);
    double coding = mCodec.coding;
    // With 0 and 25.1 for the codec and 5 of 100 packets missing one at a time, 95 * 5 / (5 +
    // 25.1) adds 15.8, which leaves 77.4 without delay. As a single run the ratio is 4.75 and 75.0
    // is left.
    if (missing > 0) {
        const double share = missing / static_cast<double>(total());
        // How much longer losses last than they would if they fell by chance.
        const double burstRatio =
            std::max(1.0, missing / static_cast<double>(mLosses) * (1 - share));
        const double percent = share * 100;
        coding += (95 - coding) * percent / (percent / burstRatio + mCodec.robustness);
    }
    const double delay = oneWayDelayMs;
    const double waiting = 0.024 * delay + (delay > 177.3 ? 0.11 * (delay - 177.3) : 0);
    return std::clamp(kBestRating - coding - waiting, 0.0, 100.0);
}

// G.107, annex B.
double VoiceQuality::meanOpinion(double rating) {
    if (rating <= 0) return 1;
    // Just above 0 the cubic dips below 1, to 0.99 at a rating of 5, hence the lower bound.
    return std::max(1.0, 1 + 0.035 * rating + rating * (rating - 60) * (100 - rating) * 7e-6);
}

webrtc::RTCPVoIPMetric VoiceQuality::metrics(const Delay& delay) const {
    webrtc::RTCPVoIPMetric metrics;
    const auto packets = static_cast<double>(std::max<std::int64_t>(total(), 1));
    // Late packets were counted as lost and move to the discards here. Of 1000 packets with 50
    // lost, 10 of them late, the rates are 10 and 3.
    metrics.lossRate = limited<std::uint8_t>(256 * static_cast<double>(mLost - mLate) / packets);
    metrics.discardRate =
        limited<std::uint8_t>(256 * static_cast<double>(mDiscarded + mLate) / packets);

    const auto c11 = static_cast<double>(mC11 + mSinceLoss);
    const auto c13 = static_cast<double>(mC13), c14 = static_cast<double>(mC14);
    const auto c22 = static_cast<double>(mC22), c23 = static_cast<double>(mC23);
    const auto c33 = static_cast<double>(mC33);
    const double inBurst = c13 + c23 + c33;
    if (inBurst > 0) {
        const double toReceived = c23 / inBurst;
        const double toLost = c22 + c23 < 1 ? 1 : 1 - c22 / (c22 + c23);
        metrics.burstDensity = limited<std::uint8_t>(256 * toLost / (toLost + toReceived));
        // mC13 grows only when a gap closes a burst, so a first burst that still lasts is counted
        // as one.
        const double bursts = std::max(c13, 1.0);
        const double burstPackets = c13 + c22 + 2 * c23 + c33;
        metrics.burstDuration = limited<std::uint16_t>(burstPackets * mPacketMs / bursts);
        metrics.gapDuration = limited<std::uint16_t>((c11 + c14 + c13) * mPacketMs / bursts);
    } else {
        metrics.gapDuration = limited<std::uint16_t>((c11 + c14) * mPacketMs);
    }
    if (c11 + c14 > 0) metrics.gapDensity = limited<std::uint8_t>(256 * c14 / (c11 + c14));

    metrics.roundTripDelay = limited<std::uint16_t>(delay.roundTripMs);
    const int inThisEnd = delay.bufferMs + mPacketMs;
    metrics.endSystemDelay = limited<std::uint16_t>(inThisEnd);
    metrics.signalLevel = metrics.noiseLevel = metrics.RERL = kUnavailable;
    metrics.Gmin = kGapMinimum;

    const double heard = rating(0);
    // A round trip of 100 ms, 40 ms of buffer and packets of 20 ms make 110 ms, which costs 2.64
    // points.
    const double inConversation = rating(delay.roundTripMs / 2 + inThisEnd);
    metrics.Rfactor = limited<std::uint8_t>(inConversation);
    metrics.extRfactor = kUnavailable;
    metrics.MOSLQ = limited<std::uint8_t>(10 * meanOpinion(heard));
    metrics.MOSCQ = limited<std::uint8_t>(10 * meanOpinion(inConversation));

    // RFC 3611 4.7.6: enhanced concealment, an adaptive jitter buffer.
    metrics.RXconfig = 3 << 6 | 3 << 4;
    metrics.JBnominal = limited<std::uint16_t>(delay.bufferMs);
    metrics.JBmax = metrics.JBnominal;
    metrics.JBabsMax = 500;
    return metrics;
}

}  // namespace webrtc_recon
