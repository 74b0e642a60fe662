#pragma once

#include "../EngineCore.h"
#include "../VoEHardware.h"

namespace webrtc {
inline namespace engine {

class VoEHardwareImpl final : public VoEHardware {
public:
    explicit VoEHardwareImpl(EngineCore& core) : mCore(core) {}

    int SetAudioDeviceLayer(AudioLayer layer) override;
    int SetAudioDeviceFile(const std::string& input, const std::string& output) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
