/*
 * Sets, walks and removes values in a tree addressed by paths, where slashes and backslashes both
 * separate and extra ones do not count.
 */
#include <gtest/gtest.h>

#include "base/PathTree.h"

namespace Orvane {
namespace {

TEST(PathTree, HoldsValuesAtPathsAndWalksThemFromTheLatest) {
    PathTree<std::string> tree;
    const auto walk = [&](const char* path) {
        std::string all;
        tree.forEach(path, [&](const std::string& value) { all += "[" + value + "]"; });
        return all;
    };
    EXPECT_FALSE(tree.set("//", "root"));
    EXPECT_TRUE(tree.set("x/z", "z"));
    EXPECT_TRUE(tree.set("\\y//", "y"));
    EXPECT_TRUE(tree.set("/x", "x"));
    // The node x exists since "x/z" was set, so y is the later one and comes first.
    EXPECT_EQ(walk(""), "[][y][x][z]");
    EXPECT_EQ(walk("x"), "[x][z]");
    EXPECT_EQ(walk("x/none"), "");
    EXPECT_EQ(*tree.get("x\\z"), "z");
    EXPECT_FALSE(tree.exists("z"));
    tree.remove("x/none");
    tree.remove("none/x");
    // Takes z along with x.
    tree.remove("x");
    EXPECT_EQ(walk("/"), "[][y]");
}

}  // namespace
}  // namespace Orvane
