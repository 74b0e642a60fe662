#pragma once

#include <string>

namespace webrtc_recon {

/// The folder for the debug recordings that the audio processing makes when they are switched on.
/// One for the process, empty at first; any thread. Nobody creates it here.
void setAudioProcessingLogDirectory(std::string directory);
std::string audioProcessingLogDirectory();

}  // namespace webrtc_recon
