/*
 * Names the fields of the public video structs for the record macros and makes the three video
 * events printable, so that they can go straight into a log line.
 */
#pragma once

#include <orvane/Video.h>

#include "base/Record.h"
#include "base/RecordLog.h"

namespace Orvane {
namespace Media {

RECORD(VideoDeviceInfo) {
    FIELDS(friendlyName, id, index, orientation);
}
RECORD(VideoDeviceListUpdatedEvent) {
    FIELD(deviceInfo);
}
RECORD(VideoCodecInfo) {
    FIELDS(codecName, id, enabled, minBandwidth, maxBandwidth, priority, payloadType);
}
RECORD(VideoCodecListUpdatedEvent) {
    FIELD(codecInfo);
}
RECORD(VideoCaptureStateChangedEvent) {
    FIELD(state);
}

// Keeps the operator below to these events; unconstrained, it would compete for any type.
template <typename T>
concept VideoEvent = std::same_as<T, VideoDeviceListUpdatedEvent> ||
    std::same_as<T, VideoCodecListUpdatedEvent> || std::same_as<T, VideoCaptureStateChangedEvent>;
template <VideoEvent T>
std::ostream& operator<<(std::ostream& out, const T& event) {
    return out << InLines(event);
}

}  // namespace Media
}  // namespace Orvane
