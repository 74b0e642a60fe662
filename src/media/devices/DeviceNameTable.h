#pragma once

#include <orvane/AudioHandler.h>

#include <vector>

namespace Orvane {
namespace Media {

/// What the name of a sound device tells about it.
namespace DeviceNameTable {

using Devices = std::vector<AudioDeviceInfo>;

/// Whether people hardly mean this device.
bool isInadvisable(std::string_view name);

/// Gives each device of one direction a name and an id of its own. The id of a default device
/// stays: the system lists it twice.
void normaliseList(Devices& devices);

/// Takes out what is no device and finds headsets and speakerphones among the rest. Speakers and
/// microphones go in together: some headsets are known by having both.
void applyExclusionsAndRoles(Devices& devices);

}  // namespace DeviceNameTable
}  // namespace Media
}  // namespace Orvane
