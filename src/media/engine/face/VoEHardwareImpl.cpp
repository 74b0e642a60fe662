#include "VoEHardwareImpl.h"

namespace webrtc {
inline namespace engine {

int VoEHardwareImpl::SetAudioDeviceLayer(AudioLayer layer) {
    if (mCore.isInitialised()) return mCore.fail(8112, "SetAudioDeviceLayer() engine is running");
    mCore.audioLayer = layer;
    return 0;
}

int VoEHardwareImpl::SetAudioDeviceFile(const std::string& input, const std::string& output) {
    if (mCore.isInitialised()) return mCore.fail(8112, "SetAudioDeviceFile() engine is running");
    mCore.inputFile = input;
    mCore.outputFile = output;
    return 0;
}

}  // namespace engine
}  // namespace webrtc
