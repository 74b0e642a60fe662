/*
 * Checks how loud one bridge port is heard at another when their participants share none, one or
 * two conversations. Members with fixed ports stand in for calls, so no media are needed.
 */
#include "conversation/BridgeMixer.h"

#include "CallingPhone.h"
#include "conversation/Conversation.h"
#include "conversation/Participant.h"

namespace recon {
namespace {

struct Member final : Participant {
    Member(ConversationManager& manager, int port) : Participant(manager, 0), port(port) {}
    // Leaves while the manager still exists: the test declares its phone first, so it is destroyed
    // last.
    ~Member() override { leaveConversations(); }
    int getConnectionPortOnBridge() const override { return port; }
    // Does nothing, since members live on the stack.
    void destroy(const resip::Data&) override {}
    const int port;
};

TEST(BridgeMixer, TheLoudestCommonConversationCounts) {
    CallingPhone phone;
    const BridgeMixer& bridge = phone.manager->bridgeMixer();
    Member quiet(*phone.manager, 2), other(*phone.manager, 5), stranger(*phone.manager, 10);
    Conversation& first = *phone.manager->getConversation(phone.manager->createConversation());
    Conversation& second = *phone.manager->getConversation(phone.manager->createConversation());
    first.add(quiet, {.input = 50, .output = 100});
    first.add(other);
    first.add(stranger);  // there are ports 0 to 9
    EXPECT_EQ(bridge.weight(2, 5), 500);
    EXPECT_EQ(bridge.weight(5, 2), 1000);
    // Both conversations now join the two at 500 and 1000. The larger counts, not the sum of 1500,
    // and leaving the second brings back 500.
    second.add(quiet);
    second.add(other);
    EXPECT_EQ(bridge.weight(2, 5), 1000);
    second.remove(quiet);
    EXPECT_EQ(bridge.weight(2, 5), 500);
    first.remove(quiet);
    EXPECT_EQ(bridge.weight(5, 2), 0);
}

}  // namespace
}  // namespace recon
