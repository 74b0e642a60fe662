/*
 * Builds short device lists by hand and checks how DeviceNameTable rewrites them in place: one
 * test looks at names and ids after normaliseList, the other at roles and dropped entries after
 * applyExclusionsAndRoles. No sound system is involved, so a case is just a type and a name.
 */
#include "media/devices/DeviceNameTable.h"

#include <gtest/gtest.h>

namespace Orvane::Media {
namespace {

DeviceNameTable::Devices devices(AudioDeviceType type, std::initializer_list<const char*> names) {
    DeviceNameTable::Devices list;
    for (const char* name : names) {
        AudioDeviceInfo device;
        device.friendlyName = name;
        device.deviceType = type;
        list.push_back(device);
    }
    return list;
}

TEST(DeviceNameTable, GivesEachDeviceANameAndAnId) {
    auto list = devices(MediaDeviceType_Capture, {"Mic 2", " Mic\t", "Mic", "Mic"});
    // The first and the last entry collide on id 5; the last one is the system default and has to
    // keep it.
    list.front().id = list.back().id = 5;
    list.back().defaultSystemDevice = true;
    DeviceNameTable::normaliseList(list);
    std::string names;
    for (const auto& device : list) names += std::string(device.friendlyName.view()) + ',';
    // The blanks around the second name go, which makes three devices called Mic. The later two
    // get numbers, starting at 3 because Mic 2 is taken.
    EXPECT_EQ(names, "Mic 2,Mic,Mic 3,Mic 4,");
    EXPECT_NE(list[1].id, list[2].id);
    EXPECT_EQ(list[3].id, 5u);
}

TEST(DeviceNameTable, GuessesWhatADeviceIsFor) {
    const struct {
        const char* name;
        AudioDeviceRole role;
    } cases[] = {
        {"HEADSET (USB)", AudioDeviceRole_None},
        {"Jabra BT", AudioDeviceRole_None},
        {"Jabra BT Adapter", AudioDeviceRole_Headset},
        {"Headset Earphone (Jabra SPEAK 510)", AudioDeviceRole_Headset},
        {"HD Camera Microphone", AudioDeviceRole_SpeakerPhone},
        {"Camera Mic", AudioDeviceRole_None},
        {"USB Audio Device", AudioDeviceRole_None},
        {"", AudioDeviceRole_None},
    };
    for (const auto& c : cases) {
        // The default wave entry has to be dropped, which leaves one device in each case, even
        // where its name is empty.
        auto list = devices(MediaDeviceType_Capture, {"(default wave in)", c.name});
        DeviceNameTable::applyExclusionsAndRoles(list);
        ASSERT_EQ(list.size(), 1u);
        EXPECT_EQ(list.front().role, c.role) << c.name;
    }
    // This name is a headset's when it stands for both directions.
    auto both = devices(MediaDeviceType_Render, {"USB Audio Device"});
    both.push_back(devices(MediaDeviceType_Capture, {"USB Audio Device"}).front());
    DeviceNameTable::applyExclusionsAndRoles(both);
    EXPECT_EQ(both.front().role, AudioDeviceRole_Headset);

    EXPECT_TRUE(DeviceNameTable::isInadvisable("Speakers (VB-Audio Virtual Cable)"));
    EXPECT_FALSE(DeviceNameTable::isInadvisable("Speakers (Virtual Audio)"));
}

}  // namespace
}  // namespace Orvane::Media
