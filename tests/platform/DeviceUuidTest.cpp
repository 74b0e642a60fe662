/*
 * Checks that a machine's identifier stays the same between calls and is derived from a name,
 * which is the hardware address where one can be read. The second test prepares a machine of its
 * own under /sys/class.
 */
#include "platform/DeviceUuid.h"

#include <gmock/gmock.h>
#include <sched.h>

#include <cstdlib>
#include <fstream>

namespace {

using Orvane::DeviceUuid;

TEST(DeviceUuid, NamesTheMachine) {
    EXPECT_EQ(DeviceUuid::fromName("00:11:22:33:44:55"), "dc65c133-8865-5b1d-9851-d97295d29de9");

    orv::string first;
    orv::string second;
    ASSERT_EQ(DeviceUuid::get(first), DeviceUuid::kSuccess);
    ASSERT_EQ(DeviceUuid::get(second), DeviceUuid::kSuccess);
    EXPECT_EQ(first, second);
    EXPECT_EQ(first.size(), 36u);
    EXPECT_NE(first, DeviceUuid::fromName("")) << "the same for every machine";

    orv::string address;
    if (DeviceUuid::getMacAddress(address) == DeviceUuid::kSuccess) {
        EXPECT_THAT(std::string(address), testing::MatchesRegex("([0-9A-F]{2}:){5}[0-9A-F]{2}"));
        EXPECT_EQ(first, DeviceUuid::fromName(address.view()));
    }
}

TEST(DeviceUuid, TellsLaptopsOfOneImageApart) {
    // The mounts stay within this process: it leaves the shared namespace, then makes the mount
    // tree private so that nothing spreads back.
    if (::unshare(CLONE_NEWNS) != 0 ||
        std::system("mount --make-rprivate / && mount -t tmpfs none /sys/class &&"
                    "mkdir -p /sys/class/ieee80211/phy0 &&"
                    "echo 02:00:00:00:00:01 > /sys/class/ieee80211/phy0/macaddress") != 0) {
        GTEST_SKIP() << "no mount namespaces here";
    }
    std::string machineId;
    std::getline(std::ifstream("/etc/machine-id"), machineId);
    orv::string uuid;
    ASSERT_EQ(DeviceUuid::get(uuid), DeviceUuid::kSuccess);
    // Laptops cloned from one image share this file, so an identifier made from it would be equal
    // on them.
    EXPECT_NE(uuid, DeviceUuid::fromName("orvane " + machineId));
}

}  // namespace
