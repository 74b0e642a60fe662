/*
 * Checks that random values differ between calls and between a process and its fork, and that
 * jitter stays within its percentages.
 */
#include "base/Random.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "base/Helper.h"

namespace {

using resip::Data;
using resip::Random;

TEST(Random, NeverRepeats) {
    std::set<Data> seen;
    for (int i = 0; i < 1000; ++i) {
        EXPECT_TRUE(seen.insert(Random::cryptoHex(8)).second);
        EXPECT_GE(Random::getRandom(), 0);
    }
    EXPECT_EQ(seen.begin()->size(), 16u);
    // Looks at the tail, so that a long request filled only at its start is noticed.
    EXPECT_NE(Random::getCryptoRandom(1000).substr(900), Data(std::string(100, '\0')));
}

TEST(Random, ForkedProcessHasItsOwn) {
    // Draws before the fork, so the child inherits a generator already in use.
    Random::getCryptoRandom();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    const Data number = Random::getCryptoRandom(16);
    if (child == 0) {
        // _exit keeps the child from running the remaining tests.
        _exit(write(ends[1], number.data(), number.size()) == 16 ? 0 : 1);
    }
    char fromChild[16];
    ASSERT_EQ(read(ends[0], fromChild, sizeof fromChild), 16);
    EXPECT_NE(number, Data(fromChild, sizeof fromChild));
    waitpid(child, nullptr, 0);
    close(ends[0]);
    close(ends[1]);
}

TEST(Helper, SpreadsAPeriod) {
    std::set<int> seen;
    // 80 to 120 percent of 100, without the upper end, gives the 40 values 80 to 119.
    for (int i = 0; i < 5000; ++i) seen.insert(resip::Helper::jitterValue(100, 80, 120, 6));
    EXPECT_EQ(seen.size(), 40u);
    EXPECT_EQ(*seen.begin(), 80);
    EXPECT_EQ(*seen.rbegin(), 119);
    EXPECT_EQ(resip::Helper::jitterValue(5, 80, 120, 6), 5);
    // Multiplying INT_MAX by a percentage would overflow an int.
    EXPECT_GE(resip::Helper::jitterValue(INT_MAX, 80, 81, 6), INT_MAX / 5 * 4);
}

}  // namespace
