#include "CallingPhone.h"
#include "sip/Sipp.h"

namespace recon {
namespace {

class SippCall : public testing::Test {
protected:
    void SetUp() override {
        if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "sipp is not installed";
    }
    CallingPhone phone;
};

TEST_F(SippCall, CallsAndIsHungUpOn) {
    resip::Sipp bob({"< INVITE", "> 180", "> 200 sdp", "< ACK", "pause 100", "> BYE", "< 200"});
    phone.call(bob.port);
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    EXPECT_EQ(phone.manager->heard, "new alerting180 connected terminated:RemoteBye destroyed");
    EXPECT_EQ(phone.network.plans.back(), "audio sendrecv PCMU 127.0.0.1:5000");
    EXPECT_TRUE(phone.isClean());
    EXPECT_EQ(bob.wait(), 0);
}

TEST_F(SippCall, IsCalledAndHangsUp) {
    phone.manager->on["incoming"] = [&] {
        phone.manager->alertParticipant(phone.manager->asked);
        phone.answer();
    };
    phone.manager->on["connected"] = [&] {
        phone.manager->destroyParticipant(phone.manager->asked);
    };
    resip::Sipp bob({"> INVITE sdp", "< 180", "< 200", "> ACK", "< BYE", "> 200"}, phone.port());
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    EXPECT_EQ(phone.manager->heard, "incoming connected terminated:LocalBye destroyed");
    EXPECT_TRUE(phone.isClean());
    EXPECT_EQ(bob.wait(), 0);
}

}  // namespace
}  // namespace recon
