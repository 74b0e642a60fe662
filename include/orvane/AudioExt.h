#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane {
namespace Media {

class MediaManager;

/// Audio for tests and servers. An `Audio` object is one too: `dynamic_cast<AudioExt*>(audio)`.
class ORVANE_API AudioExt {
public:
    /// Answers null.
    static AudioExt* getInterface(MediaManager* manager);

    /// With AudioLayers_File: a WAV file that speaks in place of the microphone, over and over, and
    /// one that gets what the speaker would play. Set them before the media are started.
    /// Audio::playSound writes nothing there.
    virtual int setAudioDeviceFile(const orv::string& inputAudiofileNameUtf8,
                                   const orv::string& outputAudiofileNameUtf8) = 0;
    virtual int setMicAGCEnabled(bool enabled) = 0;

protected:
    virtual ~AudioExt() = default;
};

}  // namespace Media
}  // namespace Orvane
