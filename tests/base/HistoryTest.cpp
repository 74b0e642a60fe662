/*
 * Fills a History with small and then very large records and checks that old entries make room
 * while the newest can still be found.
 */
#include "base/History.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Orvane {
namespace {

struct Caller {
    int code = 0;
    std::string name;
    std::vector<std::string> diversions;
};
RECORD(Caller) {
    FIELDS(code, name, diversions);
}

/// Anybody can ring a thousand times.
TEST(History, ForgetsTheOldestOfThoseThatFillTheMemory) {
    History<Caller> history;
    unsigned call = 0;
    const auto ring = [&](const Caller& caller) {
        history.begin(++call) = caller;
        history.end(call);
    };
    for (int i = 0; i < 900; ++i) ring({486, "Ann", {"Bob"}});
    EXPECT_TRUE(history.find(1));
    // Adds 1800 large records, half with one long text and half with a thousand short ones, so
    // both kinds of size must count.
    for (int i = 0; i < 900; ++i) {
        ring({486, std::string(50'000, 'x'), {}});
        ring({486, "", std::vector<std::string>(1000, "Bob")});
    }
    EXPECT_LT(history.all().size(), 300u);
    EXPECT_TRUE(history.find(call));
}

}  // namespace
}  // namespace Orvane
