#pragma once

#include <orvane/Export.h>
#include <orvane/Result.h>

namespace Orvane {

class Phone;

namespace Media {

enum AudioLayers : int {
    AudioLayers_PlatformDefault = 0,
    AudioLayers_WindowsWave = 1,
    AudioLayers_WindowsCore = 2,
    AudioLayers_LinuxAlsa = 3,  ///< the sound server's devices, as for the next one
    AudioLayers_LinuxPulse = 4,
    AudioLayers_Dummy = 5,  ///< no sound devices; everything else works
    AudioLayers_File = 6,   ///< WAV files in place of them: see AudioExt
    AudioLayers_AAudio = 7,
};

enum DevicePerformanceProfile : int {
    DevicePerformanceProfile_SlowMobile = 0,
    DevicePerformanceProfile_Mobile = 1,
    DevicePerformanceProfile_Desktop = 2,
};

struct MediaStackSettings {
    /// Phones that share a worker thread share the sound devices. What the platform prefers is then
    /// what the others use; a layer that would open other devices is refused with an error event.
    AudioLayers audioLayer = AudioLayers_PlatformDefault;
    int streamType = 0;
    int audioSource = 1;
    /// For servers: calls are not played and do not hear each other. The application gets the sound
    /// of each by itself.
    bool audioOutputDisabled = false;
    int numAudioEncoderThreads = 0;  ///< 0: one thread encodes for all calls
};

/// The media of a phone: what all its calls share. Audio devices and sounds are behind `Audio`.
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order.
class ORVANE_API MediaManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    /// What `process` returns once the phone ends.
    static constexpr int kMediaModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static MediaManager* getInterface(Phone* phone);

    /// Starts the media, which accounts with calls and peer connections otherwise do by themselves:
    /// settings that come after that count as long as nobody talks. A second time does nothing.
    virtual int initializeMediaStack() = 0;
    virtual int initializeMediaStack(const MediaStackSettings& settings) = 0;
    /// A new audio layer, stream type or source starts the media again, which is refused with an
    /// error event while there are calls. The rest is in force from the next start on.
    virtual int updateMediaSettings(const MediaStackSettings& settings) = 0;

    // ---- For calls that begin afterwards

    /// 1 to 60 seconds between packets that keep the way through a NAT open while nothing is said;
    /// 0 and -1 switch them off. Other values are refused with kFailed. 5 at first.
    virtual int setRtpKeepAliveInterval(int seconds) = 0;
    virtual int setRtcpXrStatisticsSummaryEnabled(bool enabled) = 0;
    /// Whether the quality of calls is measured and reported.
    virtual int setVQmonEnabled(bool enabled) = 0;
    /// Whether who is on hold hears what is played to him. At first he hears nothing.
    virtual int setMoHEnabled(bool enabled) = 0;
    virtual int setDevicePerformanceProfile(DevicePerformanceProfile profile) = 0;

    /// Runs the handlers of the media managers, and nobody else does: they may be on another thread
    /// than those of calls. Waits for the first event as Phone::process does. Also starts the media
    /// when nobody has yet.
    virtual int process(int timeout) = 0;
    virtual void interruptProcess() = 0;

protected:
    virtual ~MediaManager() = default;
};

}  // namespace Media
}  // namespace Orvane
