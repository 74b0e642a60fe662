#pragma once

#include <orvane/AudioHandler.h>
#include <orvane/Result.h>

namespace Orvane {
namespace Media {

class MediaManager;

/// The same object as `Audio`, with what only some devices have.
class ORVANE_API AndroidAudio {
public:
    static AndroidAudio* getInterface(MediaManager* manager);

    /// `audioUsage` tells the platform what the sound is for.
    virtual unsigned int playSound(AudioDeviceRole role, int audioUsage,
                                   const orv::string& resourceUri, bool repeat) = 0;

    // ---- The platform's own processing in place of the library's, after the media have started.

    virtual int setHardwareEchoCancellationEnabled(bool enabled) = 0;
    virtual int setHardwareAutomaticGainControlEnabled(bool enabled) = 0;
    virtual int setHardwareNoiseSuppressionEnabled(bool enabled) = 0;

    /// Half the delay in the speaker, for more work. Calls go on.
    virtual int setLowLatencyPlayoutEnabled(bool enabled) = 0;
    virtual int setLowLatencyAudioTrackEnabled(bool enabled) = 0;
    /// Not on this platform: kFailed.
    virtual int setAudioSource(int audioSource) = 0;

protected:
    virtual ~AndroidAudio() = default;
};

}  // namespace Media
}  // namespace Orvane
