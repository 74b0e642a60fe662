#include "platform/DeviceUuid.h"

#include <gmock/gmock.h>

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

}  // namespace
