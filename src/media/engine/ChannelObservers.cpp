/*
 * Brings a peer's reports from the packets' threads to the module thread and calls the observers
 * there. Each `reported` packs its data into a closure, and `tellReports` takes the whole list and
 * runs it before it empties the jitter buffer's own reports. Two locks keep the sides apart:
 * `mPosting` guards the list, `mTelling` the observers and `mHighest`.
 */
#include "ChannelObservers.h"

#include "VoEFile.h"
#include "VoENetEqStats.h"
#include "VoERTP_RTCP.h"

namespace webrtc {
inline namespace engine {

void ChannelObservers::post(std::function<void()> report) {
    constexpr std::size_t kMost = 5;  // in 20 ms, whatever a peer sends
    const std::lock_guard lock(mPosting);
    // A sixth report before the next round is dropped; the five older ones stay.
    if (mReports.size() < kMost) mReports.push_back(std::move(report));
}

void ChannelObservers::reported(const std::vector<ReportBlock>& blocks) {
    post([this, blocks] {
        // Reckoned even without an observer, so that one set later hears of the latest interval
        // only.
        const int loss = uplinkLoss(blocks);
        if (mStatistics) mStatistics->OnUplinkLoss(mChannel, loss);
    });
}

void ChannelObservers::reported(const RTCPVoIPMetric& metric) {
    post([this, metric] {
        if (mRtcp) mRtcp->OnXRVoIPMetricReceived(mChannel, metric);
    });
}

void ChannelObservers::reported(std::uint8_t subType, std::uint32_t name,
                                std::span<const std::uint8_t> data) {
    // The bytes are copied because the closure runs after the caller's span may be gone.
    post([this, subType, name, data = std::vector<std::uint8_t>(data.begin(), data.end())] {
        if (!mRtcp) return;
        mRtcp->OnApplicationDataReceived(mChannel, subType, name, data.data(),
                                         static_cast<std::uint16_t>(data.size()));
    });
}

/// The average of the sources' losses, weighted by what each has heard since its last report.
int ChannelObservers::uplinkLoss(const std::vector<ReportBlock>& blocks) {
    constexpr std::size_t kMostSources = 16;
    std::int64_t packets = 0, lost = 0;
    for (const ReportBlock& block : blocks) {
        const std::pair source(block.sender_SSRC, block.source_SSRC);
        const auto before = mHighest.find(source);
        if (before != mHighest.end()) {
            // The signed difference survives a wrap: from 0xFFFFFFFE to 3 is 5. A repeated or
            // older report gives 0 or less and has no weight.
            const auto heard = static_cast<std::int32_t>(block.extendedMax - before->second);
            if (heard > 0) {
                packets += heard;
                lost += std::int64_t{block.fractionLost} * heard;
            }
        } else if (mHighest.size() == kMostSources) {
            // Bounds the map, however many sources a peer names; those already known go on
            // counting.
            continue;
        }
        // A source's first report only sets where counting starts.
        mHighest[source] = block.extendedMax;
    }
    // Rounds to the nearest: 100 packets at 10 and 200 at 20 give (5000 + 150) / 300 = 17.
    return packets == 0 ? 0 : static_cast<int>((lost + packets / 2) / packets);
}

void ChannelObservers::tellReports(JitterBuffer& jitter) {
    std::vector<std::function<void()>> reports;
    {
        const std::lock_guard lock(mPosting);
        // Swapped out so that packets' threads need not wait for observers.
        reports.swap(mReports);
    }
    const std::lock_guard lock(mTelling);
    for (const auto& report : reports) report();
    for (JitterReport report; jitter.nextReport(report);) {
        // Reports are taken out even when nobody listens.
        if (!mStatistics) continue;
        switch (report.kind) {
            case JitterReport::Missing:
                mStatistics->OnPacketsMissing(mChannel, report.outputs, report.packets);
                break;
            case JitterReport::Discarded:
                mStatistics->OnPacketsDiscarded(mChannel, report.outputs, report.packets);
                break;
            case JitterReport::FirstDecoded:
                mStatistics->OnFirstPacketDecoded(mChannel);
                break;
            case JitterReport::Periodic:
                mStatistics->OnPeriodicReport(mChannel, report.outputs);
                break;
        }
    }
}

void ChannelObservers::tellFileEnd(const std::function<bool()>& hasEnded) {
    const std::lock_guard lock(mTelling);
    if (hasEnded() && mFiles) mFiles->OnLocallyPlayingFileFinished(mChannel);
}

}  // namespace engine
}  // namespace webrtc
