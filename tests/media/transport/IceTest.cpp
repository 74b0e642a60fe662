#include "Introduction.h"

namespace flowmanager {
namespace {

TEST(Ice, FindsAPathForEachFlowAndAnotherWithoutLosingMedia) {
    const TestReactors reactors;
    FlowManager manager(*reactors.pool);
    for (const bool rtcp : {false, true}) {
        TestStream a(manager, {.mode = MediaStream::Ice, .rtcp = rtcp});
        TestStream b(manager, {.mode = MediaStream::Ice, .rtcp = rtcp});
        ASSERT_TRUE(a.log.waitFor("ready"));
        ASSERT_TRUE(b.log.waitFor("ready"));
        introduce(a, b, "1");
        ASSERT_TRUE(a.log.waitFor("ice"));
        ASSERT_TRUE(b.log.waitFor("ice"));
        a.send("one");
        b.send("two", rtcp);
        EXPECT_TRUE(b.log.waitFor("rtp one"));
        EXPECT_TRUE(a.log.waitFor(rtcp ? "rtcp two" : "rtp two"));

        introduce(a, b, "2");
        for (int i = 0; i < 100; ++i) a.send("on");
        EXPECT_TRUE(b.log.waitFor("rtp on", 100));
        EXPECT_TRUE(a.log.waitFor("ice", 2));
        EXPECT_TRUE(b.log.waitFor("ice", 2));
    }
}

}  // namespace
}  // namespace flowmanager
