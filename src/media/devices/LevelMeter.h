#pragma once

#include "AudioLevelMonitor.h"
#include "media/stack/EngineInterfaces.h"

namespace Orvane {
namespace Media {

/// The levels of a microphone and a speaker without a call, for a page where people choose them.
/// It has an engine of its own. Phone's worker.
class LevelMeter {
public:
    /// Null when the engine does not start.
    static std::unique_ptr<LevelMeter> create(
        resip::Reactor& worker, const webrtc_recon::EngineInterfaces::Options& options,
        AudioLevelObserver& observer);

    /// A place in the engine's list, or below 0 for the system's default. A second time changes
    /// the device.
    bool startCapture(int device);
    void stopCapture();
    /// Plays the file over and over.
    bool startRender(int device, const std::string& file);
    void stopRender();

    bool isIdle() const { return mCapture < 0 && mRender < 0; }

private:
    LevelMeter(std::unique_ptr<webrtc_recon::EngineInterfaces> engine, resip::Reactor& worker,
               AudioLevelObserver& observer);
    void end(int& channel);

    const std::unique_ptr<webrtc_recon::EngineInterfaces> mEngine;
    int mCapture = -1;
    int mRender = -1;
    AudioLevelMonitor mMonitor;
};

}  // namespace Media
}  // namespace Orvane
