#include <gmock/gmock.h>

#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

using Xmpp::Prosody;

using XmppAccountTest = WithProsody;

TEST_F(XmppAccountTest, LogsInAndOut) {
    Prosody server;
    TestXmppPhone alice("alice", server.port);
    ASSERT_TRUE(alice.enable()) << server.log();
    EXPECT_EQ(alice.statuses.back().tlsInfo.certificateStatus, 0);
    EXPECT_EQ(alice.statuses.back().remote.view(), "127.0.0.1:" + std::to_string(server.port));
    alice.accounts->disable(alice.account);
    EXPECT_TRUE(
        alice.until([&] { return alice.isIn(TestXmppPhone::Status::Status_Disconnected); }));
}

}  // namespace
}  // namespace Orvane
