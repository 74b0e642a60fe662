#pragma once

#include <functional>
#include <memory>

#include "base/Data.h"
#include "media/engine/VoEFile.h"
#include "media/stack/EngineInterfaces.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace Media {

/// One sound for this side's user, on an engine of its own: it can come from another device than
/// calls do, and needs none. Phone's worker.
class PlaySoundHelper final : public std::enable_shared_from_this<PlaySoundHelper>,
                              public resip::DeadlineTimerHandler,
                              private webrtc::VoEFileEventObserver {
public:
    /// `onEnd` hears that the sound has come to its end by itself.
    PlaySoundHelper(resip::Reactor& worker, std::function<void()> onEnd);
    ~PlaySoundHelper() override;

    /// The resource is a tone or a file, and the device a place in the engine's list, or -1 for the
    /// system's default. False, with the reason in the log, when nothing will sound.
    bool start(const webrtc_recon::EngineInterfaces::Options& options, const resip::Data& resource,
               int device, bool repeat);
    /// Goes on at another device.
    void moveTo(int device);

private:
    enum Due : unsigned short { ToneIsOver, DeviceHasPlayedAll };
    void onTimer(unsigned short due, void* userData) override;
    void OnLocallyPlayingFileFinished(int channel) override;
    bool playTone(const resip::Data& resource, bool repeat);
    void wait(Due due, int ms);

    resip::Reactor& mWorker;
    const std::function<void()> mOnEnd;
    std::unique_ptr<webrtc_recon::EngineInterfaces> mEngine;
    int mChannel = -1;
    resip::DeadlineTimer mEndTimer;
};

}  // namespace Media
}  // namespace Orvane
