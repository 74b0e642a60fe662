#pragma once

#include <functional>
#include <map>
#include <optional>

#include "media/engine/Forward.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace Media {

class AudioLevelObserver {
public:
    virtual ~AudioLevelObserver() = default;

    /// 0 to 99 each: the microphone, and what a channel plays; channel -1 plays nothing.
    virtual void onAudioLevels(int channel, unsigned inputLevel, unsigned outputLevel) = 0;
};

/// Reports how loud the microphone and some channels of an engine are, whenever that changes
/// visibly. Phone's worker; ends with its destructor.
class AudioLevelMonitor final : public resip::DeadlineTimerHandler {
public:
    static constexpr int kCallIntervalMs = 200;
    static constexpr int kMeterIntervalMs = 20;

    /// Null while there is no engine. Asked at each look: the engine may be another one by then.
    using Volumes = std::function<webrtc::VoEVolumeControl*()>;

    AudioLevelMonitor(resip::Reactor& worker, Volumes volumes, int intervalMs,
                      AudioLevelObserver& observer);

    void startCaptureMonitoring();
    void stopCaptureMonitoring();

    /// A channel that ends leaves by itself.
    void addRenderChannel(int channel);
    void removeRenderChannel(int channel);

    /// Looks now, and again after the interval.
    void onTimer(unsigned short timerId, void* userData) override;

private:
    bool lookAtInput(webrtc::VoEVolumeControl& volumes);
    void lookAtOutputs(webrtc::VoEVolumeControl& volumes, bool inputChanged);
    void lookSoon();

    const Volumes mVolumes;
    const int mIntervalMs;
    AudioLevelObserver& mObserver;

    bool mCaptures = false;
    int mInput = 0;               ///< as last found different enough
    int mReportedInput = 0;       ///< in the present look
    bool mInputWasHeard = false;  ///< since it was last reported silent
    std::map<int, int> mOutputs;  ///< the last reported level of each channel
    resip::DeadlineTimer mTimer;
};

}  // namespace Media
}  // namespace Orvane
