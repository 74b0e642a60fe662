/*
 * Checks the creation of directories, with and without missing parents, and the translation
 * between DTMF characters and their codes.
 */
#include "base/Utils.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

using namespace Orvane;

TEST(Utils, CreateDirectory) {
    const std::string root = testing::TempDir() + "orvane-utils";
    // Clears what an earlier run may have left, as the first check needs the parent to be missing.
    std::filesystem::remove_all(root);
    EXPECT_FALSE(Utils::createDirectory((root + "/a").c_str(), false)) << "no parent";
    EXPECT_TRUE(Utils::createDirectory((root + "/a/b/").c_str(), true));
    EXPECT_TRUE(Utils::createDirectory((root + "/a/b").c_str(), true)) << "is there already";
    EXPECT_TRUE(Utils::createDirectory((root + "/c").c_str(), false));
    std::ofstream(root + "/file") << "x";
    EXPECT_FALSE(Utils::createDirectory((root + "/file").c_str(), false)) << "is a file";
    std::filesystem::remove_all(root);
}

TEST(Utils, Dtmf) {
    // The place in the text is the code, so '*' is 10, '#' is 11 and 'D' is 15.
    for (unsigned int code = 0; code < 16; ++code) {
        EXPECT_EQ(Utils::dtmfCodeToChar(code), "0123456789*#ABCD"[code]);
        EXPECT_EQ(Utils::dtmfCharToCode("0123456789*#ABCD"[code]), code);
    }
    for (const unsigned int code : {16u, 17u, 34u, 200u}) {
        EXPECT_EQ(Utils::dtmfCodeToChar(code), std::nullopt);
    }
    // A search that includes the closing zero of such a text would find '\0' at 16. Small letters
    // are refused too.
    for (const char character : {'a', 'x', '\0', ' '}) {
        EXPECT_EQ(Utils::dtmfCharToCode(character), std::nullopt);
    }
}

}  // namespace
