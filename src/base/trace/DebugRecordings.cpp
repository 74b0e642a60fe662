#include "DebugRecordings.h"

#include <mutex>

namespace webrtc_recon {
namespace {

std::mutex sMutex;

std::string& directory() {
    static auto& text = *new std::string;
    return text;
}

}  // namespace

void setAudioProcessingLogDirectory(std::string text) {
    std::lock_guard lock(sMutex);
    directory() = std::move(text);
}

std::string audioProcessingLogDirectory() {
    std::lock_guard lock(sMutex);
    return directory();
}

}  // namespace webrtc_recon
