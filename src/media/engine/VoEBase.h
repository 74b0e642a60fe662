#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "Forward.h"
#include "device/AudioDevice.h"

namespace webrtc {
inline namespace engine {

class EncodedAudioObserver {
public:
    virtual ~EncodedAudioObserver() = default;

    /// A payload that a channel sends, on an encoder's thread: copy and return.
    virtual void OnEncodedAudio(int channel, std::uint32_t timestamp, const std::uint8_t* payload,
                                std::size_t size) = 0;
};

/// Channels, and what starts and stops them. Starting what runs and stopping what stands returns 0.
class VoEBase {
public:
    /// Null for null.
    static VoEBase* GetInterface(VoiceEngine* engine);

    /// Without a device, that of the layer chosen by `VoEHardware::SetAudioDeviceLayer`.
    virtual int Init(std::unique_ptr<AudioDevice> device = nullptr) = 0;

    /// 0, 1, 2 and so on; no number comes twice in one engine.
    virtual int CreateChannel() = 0;

    /// Stops the channel and takes it out of everything; needs nothing before it. Unless
    /// `keepDeviceOpen`, it also closes a device that was kept open and that no channel uses.
    virtual int DeleteChannel(int channel, bool keepDeviceOpen = false) = 0;

    virtual int StartReceive(int channel) = 0;

    /// Drops the packets that wait to be played. Figures stay readable until `DeleteChannel`.
    virtual int StopReceive(int channel) = 0;

    /// The first channel that plays opens the device, the last that stops closes it.
    virtual int StartPlayout(int channel) = 0;
    virtual int StopPlayout(int channel, bool keepDeviceOpen = false) = 0;

    /// The first channel that sends opens the microphone, the last that stops closes it. Needs
    /// neither codec (then it is PCMU) nor transport.
    virtual int StartSend(int channel) = 0;

    /// Ends tones and queued digits. A later start continues the same RTP stream.
    virtual int StopSend(int channel) = 0;

    /// Mode 1: only keepalive and RTCP leave. Mode 2: nothing is heard, and all else goes on.
    virtual int SetOnHoldStatus(int channel, bool on, int mode) = 0;

    /// Without it a channel is heard neither at the speaker nor in its conference; streams and
    /// recorders go on.
    virtual int SetOutputMixerEnabled(int channel, bool on) = 0;

    /// Stays until the channel ends.
    virtual int SetEncodedAudioObserver(int channel, EncodedAudioObserver&) = 0;

    /// Null without the channel; ends with it.
    virtual ModuleRtpRtcpImpl* rtpModule(int channel) = 0;

    /// Close the device, open it, and go on with every channel.
    virtual int RestartRecording() = 0;
    virtual int RestartPlayout() = 0;

    /// Why the latest call failed. Any thread.
    virtual int LastError() = 0;

protected:
    ~VoEBase() = default;
};

}  // namespace engine
}  // namespace webrtc
