#pragma once

#include <orvane/Audio.h>

#include "base/RecordLog.h"

namespace Orvane {
namespace Media {

RECORD(AudioDeviceInfo) {
    FIELDS(friendlyName, hid, id, role, deviceType, inadvisable, defaultSystemDevice,
           defaultSystemCommDevice);
}
RECORD(AudioDeviceListUpdatedEvent) {
    FIELD(deviceInfo);
}
RECORD(AudioCodecInfo) {
    FIELDS(codecName, id, enabled, samplingRate, minBandwidth, maxBandwidth, priority, payloadType);
}
RECORD(AudioCodecListUpdatedEvent) {
    FIELD(codecInfo);
}
RECORD(AudioDeviceVolumeEvent) {
    FIELDS(micMuted, speakerMuted, micVolumeLevel, speakerVolumeLevel);
}
RECORD(AudioStreamStartedEvent) {
    FIELD(streamId);
}
RECORD(AudioStreamStoppedEvent) {
    FIELD(streamId);
}
RECORD(AudioDeviceLevelChangeEvent) {
    FIELDS(inputDeviceLevel, outputDeviceLevel);
}
RECORD(SystemAudioServiceErrorEvent) {
    FIELD(errorLevel);
}

RECORD(GainSettings::Config) {
    FIELDS(mode, targetLeveldB, compressionGaindB);
}
RECORD(GainSettings::Speaker) {
    FIELDS(enabled, scale);
}
RECORD(GainSettings) {
    FIELDS(rxConfig, txConfig, spkConfig);
}
RECORD(G729Config) {
    FIELDS(useAnnexB, useRFC7261);
}
RECORD(OpusConfig) {
    FIELDS(complexity, application, enableDtx, bitrate);
}

template <typename T>
concept AudioEvent =
    (std::same_as<T, AudioDeviceListUpdatedEvent> || std::same_as<T, AudioCodecListUpdatedEvent> ||
     std::same_as<T, AudioDeviceVolumeEvent> || std::same_as<T, AudioStreamStartedEvent> ||
     std::same_as<T, AudioStreamStoppedEvent> || std::same_as<T, AudioDeviceLevelChangeEvent> ||
     std::same_as<T, SystemAudioServiceErrorEvent>);
template <AudioEvent T>
std::ostream& operator<<(std::ostream& out, const T& event) {
    return out << InLines(event);
}

}  // namespace Media
}  // namespace Orvane
