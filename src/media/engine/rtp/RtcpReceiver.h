#pragma once

#include <map>
#include <optional>
#include <vector>

#include "../CallStatistics.h"
#include "WaitMeter.h"
#include "rtcp/ApplicationData.h"
#include "rtcp/ExtendedReport.h"
#include "rtcp/Feedback.h"
#include "rtcp/Report.h"
#include "rtcp/SourceDescription.h"

namespace webrtc {
inline namespace engine {

/// What peers have told by RTCP about themselves and about our stream. Remembers 16 of them.
class RtcpReceiver {
public:
    /// What a compound packet says to others.
    struct News {
        std::vector<ReportBlock> blocks;
        std::optional<RTCPVoIPMetric> voipMetric;
        std::vector<ApplicationData> application;
        bool hasFeedback = false;  ///< of whatever kind
        bool needsKeyFrame = false;
        std::vector<std::uint16_t> missingPackets;
        std::optional<Feedback> rateLimit;
    };

    explicit RtcpReceiver(std::uint32_t localSsrc) : mLocalSsrc(localSsrc) {}

    /// Null for what is no compound packet; then nothing of it counts.
    std::optional<News> receive(std::span<const std::uint8_t> compound, std::uint64_t ntp);

    /// Completes our report about a source by what makes it know the round trip.
    void addSenderReport(ReceptionReport& report, std::uint64_t ntp) const;

    /// The same for sources that only receive.
    std::vector<ExtendedReport::LastReceiverReport> takeReferenceTimes(std::uint64_t ntp);

    /// How a peer's stream and its clock belong together, and whose it is. Null until both are
    /// told.
    struct Clock {
        std::string cname;
        SenderInfo report;
    };
    std::optional<Clock> clockOf(std::uint32_t ssrc) const;

    std::int64_t roundTripMs() const { return mRoundTripMs; }
    /// The one that was heard last comes first: a peer that goes on as another source, as behind a
    /// PBX that has transferred the call, leaves its old report behind.
    std::vector<ReportBlock> reportBlocks() const;
    const std::optional<RTCPVoIPMetric>& voipMetric() const { return mVoipMetric; }
    const std::optional<StatisticsSummary>& summary() const { return mSummary; }

private:
    struct Arrival {
        std::uint32_t sent;      // the middle bits of the peer's NTP time
        std::uint64_t received;  // by our own
    };
    struct Source {
        std::optional<Arrival> senderReport, referenceTime;
        std::optional<ReportBlock> block;
        std::optional<SenderInfo> sent;
        std::string cname;
        std::uint64_t lastHeard = 0;
        std::optional<std::uint32_t> firstTrip;  // its clock is not ours
        WaitMeter trips;                         // from there to us
        WaitMeter roundTrips;                    // of ours there and theirs back
        std::int64_t waitMs = 0;                 // the latest packet's
    };

    Source& source(std::uint32_t ssrc, std::uint64_t ntp);
    static Arrival arrive(Source& source, std::uint64_t sent, std::uint64_t ntp);
    /// True when it speaks of our stream.
    bool read(const Report& report, std::uint64_t ntp);
    void read(const ExtendedReport& report, std::uint64_t ntp);
    void read(const Feedback& feedback, News& news);

    const std::uint32_t mLocalSsrc;
    std::map<std::uint32_t, Source> mSources;
    std::int64_t mRoundTripMs = 0;
    std::optional<RTCPVoIPMetric> mVoipMetric;
    std::optional<StatisticsSummary> mSummary;
    std::optional<std::uint8_t> mKeyFrameCommand;  // the number of the latest
};

}  // namespace engine
}  // namespace webrtc
