#include "DeviceNameTable.h"

#include <algorithm>
#include <span>

#include "base/Data.h"

namespace Orvane {
namespace Media {
namespace {

constexpr std::string_view kExcluded[] = {"(default wave in)", "(default wave out)"};

constexpr std::string_view kInadvisable[] = {
    "TotalRecorder",      "Modem ",    "WsAudio_DeviceS", "Stereo Mix", "AirPods Stereo",
    "AirPods Pro Stereo", " Virtual ",
};

constexpr std::string_view kHeadsets[] = {
    "Headset",
    "headset",
    "Headphone",
    "headphone",
    "Earphone",
    "earphone",
    "Bluetooth",
    " BT ",
    "Dongle",
    "Earpiece",
    "Sennheiser",
    "Clarisys",
    "Mobile Freedom",
    "Zalman",
    "PLT 510",
    "PLTDA60",
    "CS50/CS60",
    "DA45 Adapter",
    "Plantronics BT300",
    "BUA-200",
    "Savi Office",
    "Plantronics D100",
    "Plantronics C310",
    "Plantronics C420",
    "Plantronics C610",
    "Plantronics C620",
    "Plantronics C710",
    "Plantronics Blackwire",
    "Plantronics .Audio 400 DSP",
    "Jabra BIZ",
    "Jabra LINK",
    "Jabra GO",
    "Jabra DIAL",
    "Jabra PRO",
    "GN Netcom",
    "GN 81",
    "GN 93",
    "Handset",
    "Claritel-i750",
    " Phone",
    "Intel Slic",
    "ITA Audio for Skype",
};

constexpr std::string_view kSpeakerphones[] = {
    "SpeakerPhone",    "Speakerphone", "Polycom Communicator",
    "Polycom CX100",   "Logitech Mic", "Logitech QuickCam Microphone",
    "Logitech Camera", "LifeCam",      "WebCam",
    "Webcam",          "Web Cam",      "Quickcam",
    "QuickCam",        "TalkCam",      " Camera",
    "Chat 50",         "Jabra SPEAK",  "Plantronics P540",
};

/// Headsets and plain adapters have this name; a headset has it in both directions.
constexpr std::string_view kUsbDevice = "USB Audio Device";

bool containsAny(std::span<const std::string_view> fragments, std::string_view name) {
    return std::any_of(fragments.begin(), fragments.end(),
                       [&](std::string_view fragment) { return name.find(fragment) != name.npos; });
}

bool isHeadset(std::string_view name, const DeviceNameTable::Devices& devices) {
    if (name != kUsbDevice) return containsAny(kHeadsets, name);
    const auto isThere = [&](AudioDeviceType type) {
        return std::any_of(devices.begin(), devices.end(), [&](const AudioDeviceInfo& device) {
            return device.deviceType == type && device.friendlyName == kUsbDevice.data();
        });
    };
    return isThere(MediaDeviceType_Capture) && isThere(MediaDeviceType_Render);
}

std::string trimmed(std::string_view name) {
    constexpr std::string_view kBlanks = " \t\n\v\f\r";
    const auto first = name.find_first_not_of(kBlanks);
    if (first == name.npos) return "";
    return std::string(name.substr(first, name.find_last_not_of(kBlanks) - first + 1));
}

/// "Mic" becomes "Mic 2", and "Mic 2" becomes "Mic 3".
std::string counted(const std::string& name) {
    const auto blank = name.rfind(' ');
    const bool hasNumber = blank != name.npos && blank + 1 < name.size() &&
                           name.find_first_not_of("0123456789", blank + 1) == name.npos;
    const std::uint32_t number = hasNumber ? resip::Data(name.substr(blank + 1)).toUInt32() : 1;
    return (hasNumber ? name.substr(0, blank) : name) + ' ' + std::to_string(number + 1);
}

}  // namespace

bool DeviceNameTable::isInadvisable(std::string_view name) {
    return containsAny(kInadvisable, name);
}

void DeviceNameTable::normaliseList(Devices& devices) {
    for (auto device = devices.begin(); device != devices.end(); ++device) {
        const auto isTaken = [&](auto has) { return std::any_of(devices.begin(), device, has); };
        while (!device->defaultSystemDevice &&
               isTaken([&](const auto& other) { return other.id == device->id; })) {
            ++device->id;
        }
        std::string name = trimmed({device->friendlyName.c_str(), device->friendlyName.size()});
        while (isTaken([&](const auto& other) { return other.friendlyName == name.c_str(); })) {
            name = counted(name);
        }
        device->friendlyName = name.c_str();
    }
}

void DeviceNameTable::applyExclusionsAndRoles(Devices& devices) {
    const auto name = [](const AudioDeviceInfo& device) {
        return std::string_view(device.friendlyName.c_str(), device.friendlyName.size());
    };
    std::erase_if(devices,
                  [&](const auto& device) { return containsAny(kExcluded, name(device)); });
    for (AudioDeviceInfo& device : devices) {
        if (isHeadset(name(device), devices)) {
            device.role = AudioDeviceRole_Headset;
        } else if (containsAny(kSpeakerphones, name(device))) {
            device.role = AudioDeviceRole_SpeakerPhone;
        }
    }
}

}  // namespace Media
}  // namespace Orvane
