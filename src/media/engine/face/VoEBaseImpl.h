/*
 * Declares the class that puts the VoEBase interface on top of an EngineCore. Channels are named
 * by integer id, and receiving, playout and sending are started and stopped separately for a
 * channel. The core reference is its only data member, so the error code that LastError() returns
 * is read from the core and not kept here.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoEBase.h"

namespace webrtc {
inline namespace engine {

class VoEBaseImpl final : public VoEBase {
public:
    explicit VoEBaseImpl(EngineCore& core) : mCore(core) {}

    int Init(std::unique_ptr<AudioDevice> device) override;
    int CreateChannel() override;
    int DeleteChannel(int channel, bool keepDeviceOpen) override;
    int StartReceive(int channel) override;
    int StopReceive(int channel) override;
    int StartPlayout(int channel) override;
    int StopPlayout(int channel, bool keepDeviceOpen) override;
    int StartSend(int channel) override;
    int StopSend(int channel) override;
    int SetOnHoldStatus(int channel, bool on, int mode) override;
    int SetOutputMixerEnabled(int channel, bool on) override;
    int SetEncodedAudioObserver(int channel, EncodedAudioObserver& observer) override;
    ModuleRtpRtcpImpl* rtpModule(int channel) override;
    int RestartRecording() override;
    int RestartPlayout() override;
    int LastError() override { return mCore.lastError(); }

private:
    std::unique_ptr<AudioDevice> makeDevice();
    int restart(AudioDevice::Direction direction);
    void closeUnusedDevices();
    void closeUnusedMicrophone();

    // A reference and not an owner: the core must outlive this object.
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
