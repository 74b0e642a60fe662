#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <string_view>

#include "media/engine/CallStatistics.h"

namespace webrtc_recon {

/// How good a received voice sounds, worked out from the packets that were missing: the rating of
/// ITU-T G.107, and the bursts and gaps of RFC 3611 4.7.2.
class VoiceQuality {
public:
    struct Delay {
        int roundTripMs = 0;
        int bufferMs = 0;  ///< in the jitter buffer
    };

    /// The codec by its name in session descriptions, and the sound in each of its packets.
    VoiceQuality(std::string_view codec, int packetMs);

    /// So many packets came since the last call, then so many were lost, or came too late.
    void lost(int received, int packets) { missed(received, packets, mLost); }
    void discarded(int received, int packets) { missed(received, packets, mDiscarded); }
    /// Packets that came since, when nothing was missed.
    void setReceived(int received) { mSinceLoss = received; }
    /// All that have come, when that is known: in a pause there are none, though time passes. Those
    /// that were too late have been counted as lost before.
    void setArrived(std::int64_t packets, std::int64_t tooLate) {
        mLate = std::clamp<std::int64_t>(tooLate, 0, mLost);
        mHeard = packets - mLate;
    }

    std::int64_t lostPackets() const { return mLost; }
    std::int64_t discardedPackets() const { return mDiscarded; }

    /// 0 to 100, and 93.2 at best.
    double rating(int oneWayDelayMs) const;
    /// The mean opinion, 1 to 4.5, that people have of such a rating.
    static double meanOpinion(double rating);

    /// As a report to the peer has it. What is not measured says so.
    webrtc::RTCPVoIPMetric metrics(const Delay& delay) const;

private:
    struct Impairment {
        double coding;      ///< "Ie"
        double robustness;  ///< "Bpl": losses, in percent, that halve what is left
    };
    static Impairment impairmentOf(std::string_view codec);
    void missed(int received, int packets, std::int64_t& count);
    void miss(int received);
    std::int64_t total() const {
        return std::min(mReceived + mSinceLoss, mHeard) + mLost + mDiscarded;
    }

    Impairment mCodec;
    int mPacketMs;
    std::int64_t mReceived = 0;  ///< before the latest loss
    std::int64_t mSinceLoss = 0;
    std::int64_t mHeard = std::numeric_limits<std::int32_t>::max();
    std::int64_t mLate = 0;
    std::int64_t mLost = 0;
    std::int64_t mDiscarded = 0;
    std::int64_t mLosses = 0;  ///< each of one packet or more in a row

    // RFC 3611 A.2: transitions between 1 received in a gap, 2 received in a burst, 3 lost in a
    // burst and 4 lost alone.
    std::int64_t mC11 = 0, mC13 = 0, mC14 = 0, mC22 = 0, mC23 = 0, mC33 = 0;
    std::int64_t mLostInARow = 1;  ///< without a gap between them
};

}  // namespace webrtc_recon
