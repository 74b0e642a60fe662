#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "CallStatistics.h"
#include "Forward.h"
#include "jitter/JitterBuffer.h"

namespace webrtc {
inline namespace engine {

/// Tells a channel's observers what happens, always on the module thread.
class ChannelObservers {
public:
    explicit ChannelObservers(int channel) : mChannel(channel) {}

    // The owner's thread. Null takes an observer away and returns when it is not being called.
    void set(VoERTCPPacketObserver* observer) { exchange(mRtcp, observer); }
    void set(VoENetEqStatsObserver* observer) { exchange(mStatistics, observer); }
    void set(VoEFileEventObserver* observer) { exchange(mFiles, observer); }
    bool hasRtcpObserver() const { return mRtcp != nullptr; }
    bool hasStatisticsObserver() const { return mStatistics != nullptr; }
    bool hasFileObserver() const { return mFiles != nullptr; }

    // Any thread: what the peer reports, for the next round.
    void reported(const std::vector<ReportBlock>& blocks);
    void reported(const RTCPVoIPMetric& metric);
    void reported(std::uint8_t subType, std::uint32_t name, std::span<const std::uint8_t> data);

    // The module thread.
    void tellReports(JitterBuffer& jitter);

    /// Tells of the end if `hasEnded`, which is asked while nobody can take the observer or the
    /// file away.
    void tellFileEnd(const std::function<bool()>& hasEnded);

    /// Runs while no observer is called.
    template <class Change>
    void whileQuiet(Change change) {
        const std::lock_guard lock(mTelling);
        change();
    }

private:
    template <class Observer>
    void exchange(Observer*& slot, Observer* observer) {
        const std::lock_guard lock(mTelling);
        slot = observer;
    }
    void post(std::function<void()> report);
    int uplinkLoss(const std::vector<ReportBlock>& blocks);

    const int mChannel;
    std::mutex mTelling;  // held while observers are called
    VoERTCPPacketObserver* mRtcp = nullptr;
    VoENetEqStatsObserver* mStatistics = nullptr;
    VoEFileEventObserver* mFiles = nullptr;

    std::mutex mPosting;
    std::vector<std::function<void()>> mReports;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t>
        mHighest;  // by reporter and stream
};

}  // namespace engine
}  // namespace webrtc
