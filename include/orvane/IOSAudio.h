#pragma once

#include <orvane/Export.h>

namespace Orvane {
namespace Media {

class MediaManager;

/// The same object as `Audio`, for applications that also run where sound belongs to one program at
/// a time. Here these calls return 0, and only `setUseQosFastlane` has an effect.
class ORVANE_API IOSAudio {
public:
    static IOSAudio* getInterface(MediaManager* manager);

    virtual int activatePlayAndRecordMode(bool activate) = 0;
    virtual int setAudioSessionActivated(bool activated) = 0;
    /// With the first alone, audio packets carry no DSCP value.
    virtual int setUseQosFastlane(bool useQosFastlane, bool markPackets) = 0;
    virtual int setAudioInterruptionsHandlingEnabled(bool enabled) = 0;
    virtual int setAVFAudioEnabled(bool enabled) = 0;

protected:
    virtual ~IOSAudio() = default;
};

}  // namespace Media
}  // namespace Orvane
