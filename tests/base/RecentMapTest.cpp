/*
 * Checks which entry a full map gives up.
 */
#include "base/RecentMap.h"

#include <gtest/gtest.h>

namespace Orvane {
namespace {

TEST(RecentMap, TheOldestLeaves) {
    RecentMap<std::string, int> map(2);
    map.set("friend", 1);
    map.set("a", 2);
    // Setting "friend" again makes "a" the oldest, so "b" pushes out "a".
    map.set("friend", 3);
    map.set("b", 4);
    ASSERT_TRUE(map.find("friend"));
    EXPECT_EQ(*map.find("friend"), 3);
    EXPECT_FALSE(map.find("a"));
    EXPECT_TRUE(map.find("b"));
}

}  // namespace
}  // namespace Orvane
