// What an application may ask for at any time, and what it gets wrong.

#include <orvane/SipConversationEventManager.h>
#include <orvane/SipConversationStateManager.h>

#include "CallingPerson.h"
#include "call/CallProfile.h"
#include "call/CallStatistics.h"

namespace Orvane::SipConversation {
namespace {

class CallManagers : public OnNetwork {};

// Wrong requests must be reported as errors while the calls around them carry on.
TEST_F(CallManagers, MistakesAreToldAndCostNothing) {
    Using<CallingPerson> alice("alice"), bob("bob");
    alice->enable();
    bob->enable();
    // Two of these three are mistakes: 200 is no refusal, and the second accept comes too late.
    // The accept between them must still connect the call.
    bob->on["called"] = [&](auto call) {
        bob->calls->reject(call, 200);
        bob->calls->accept(call);
        bob->calls->accept(call);
    };
    const auto nobody = alice->calls->createConversation(alice->account);
    // An address without a host is not added, so the start fails for want of participants. Ending
    // the conversation works even so.
    alice->calls->addParticipant(nobody, "sip:");
    alice->calls->start(nobody);
    alice->calls->end(nobody);
    ASSERT_TRUE(alice->hears("ended")) << alice->heard;
    EXPECT_EQ(alice->heard,
              "error(Failed to parse participant URI 'sip:') "
              "error(Cannot start conversation. No participants have been added) ended");

    const auto call = alice->call(bob->uri);
    // alice->call() has started the call already, so this second start brings one error.
    alice->calls->start(call);
    ASSERT_TRUE(alice->until([&] { return alice->count("connected") && bob->count("connected"); },
                             5000, [&] { bob->phone->process(-1); }))
        << alice->heard << " / " << bob->heard;
    EXPECT_EQ(bob->count("error"), 2u) << bob->heard;
    EXPECT_EQ(alice->count("has begun"), 1u) << alice->heard;
    // The conversation nobody has ended above, hence 481, the SIP code for a call that does not
    // exist.
    alice->calls->transfer(nobody, call);
    EXPECT_TRUE(alice->hears("transfer481")) << alice->heard;

    // Who is disabled during a call waits until it is over.
    alice->accounts->disable(alice->account, false);
    // Long enough for a disable that did not wait for the call to show.
    alice->pass(200);
    EXPECT_TRUE(alice->isEnabled);
    alice->calls->end(call);
    EXPECT_TRUE(alice->until([&] { return !alice->isEnabled; }));
}

// Follows one call through the handlers, the state manager and an event queue, which must agree.
TEST_F(CallManagers, ReadersSeeWhatHandlersHear) {
    Using<CallingPerson> alice("alice"), bob("bob");
    auto* const events = SipConversationEventManager::getInterface(alice->calls);
    auto* const states = SipConversationStateManager::getInterface(alice->calls);
    EventQueueRegistration queue;
    // Registered before the call is made, so that the queue holds its first event as well as its
    // last.
    events->registerEventQueue(queue, {});
    alice->enable();
    bob->enable();
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    const auto call = alice->call(bob->uri);
    // Waits for a word of alice's, while bob's events are handled in between.
    const auto both = [&](const char* word) {
        return alice->until([&] { return alice->count(word) > 0; }, 5000,
                            [&] { bob->phone->process(-1); });
    };
    ASSERT_TRUE(both("connected")) << alice->heard;
    SipConversationState state;
    ASSERT_EQ(states->getState(call, state), 0);
    EXPECT_EQ(state.conversationState, ConversationState_Connected);
    EXPECT_EQ(state.remoteAddress, bob->uri.c_str());

    alice->pass(500);
    alice->calls->refreshConversationStatistics(call, true, true, true);
    ASSERT_TRUE(both("statistics")) << alice->heard;
    const auto& figures = alice->statistics.conversationStatistics;
    ASSERT_EQ(figures.audioChannels.size(), 1u);
    // Half a second of sound in packets of 20 ms would be about 25, so more than 10 leaves room
    // for a slow start.
    EXPECT_GT(figures.audioChannels[0].streamDataCounters.packetsReceived, 10u);
    EXPECT_EQ(figures.callQuality, CallQuality_Good);
    EXPECT_EQ(alice->statistics.jitterBufferStatistics.audioChannels.size(), 1u);

    alice->calls->end(call);
    ASSERT_TRUE(both("ended")) << alice->heard;
    const std::string report(alice->ended.callQualityReport);
    const std::string callId(alice->state.dialogId.callId);
    EXPECT_NE(report.find("CallID: " + callId + "\r\n"), report.npos) << report;
    // An ended call can still be read, with its reason and its statistics, though it no longer
    // counts among the active ones.
    ASSERT_EQ(states->getState(call, state), 0);
    EXPECT_EQ(state.endReason, ConversationEndReason_UserTerminatedLocally);
    EXPECT_EQ(state.statistics.audioChannels.size(), 1u);
    orv::vector<SipConversationState> active;
    states->getStateAllActiveConversations(active);
    EXPECT_TRUE(active.empty());

    orv::vector<ConversationSnapshot> snapshots;
    events->getEvents(queue.queueId, 0, snapshots, -1);
    ASSERT_FALSE(snapshots.empty());
    EXPECT_EQ(snapshots.front().triggerEvent, EventType_NewConversation);
    EXPECT_EQ(snapshots.back().triggerEvent, EventType_ConversationEnded);
    EXPECT_EQ(snapshots.back().remoteAddress, bob->uri.c_str());
}

// Without a port, or with nothing after the colon, 3478 is used. An IPv6 address may stand without
// brackets, and then its last group is not taken for a port. A missing host or a port that is no
// number gives an empty host and port 0.
TEST(CallProfile, NatServers) {
    const struct {
        const char* text;
        const char* host;
        int port;
    } cases[] = {
        {"stun.example.org", "stun.example.org", 3478},
        {"192.0.2.10:3479", "192.0.2.10", 3479},
        {"[2001:db8::1]:5349", "2001:db8::1", 5349},
        {"[2001:db8::1]", "2001:db8::1", 3478},
        {"2001:db8::1", "2001:db8::1", 3478},
        {"host:", "host", 3478},
        {":3478", "", 0},
        {"host:none", "", 0},
        {"", "", 0},
    };
    for (const auto& test : cases) {
        const auto server = parseNatServer(test.text);
        EXPECT_EQ(server.host, test.host) << test.text;
        EXPECT_EQ(server.port, test.port) << test.text;
    }
}

// The cases sit on the limits. For either of the first two figures 12 is good, 13 and 40 are fair
// and 41 is poor; for the fifth, 499 is good, 500 fair and 751 poor. Figures that are all zero
// give unknown and not good, and a 4 in the last place is poor by itself.
TEST(CallStatistics, Quality) {
    const struct {
        CallStatistics::Figures figures;
        CallQuality quality;
    } cases[] = {
        {{12, 0, 9, 9, 499, 0}, CallQuality_Good}, {{0, 13, 9, 9, 0, 0}, CallQuality_Fair},
        {{40, 0, 9, 9, 0, 0}, CallQuality_Fair},   {{41, 0, 9, 9, 0, 0}, CallQuality_Poor},
        {{0, 0, 9, 9, 500, 0}, CallQuality_Fair},  {{0, 0, 9, 9, 751, 0}, CallQuality_Poor},
        {{0, 0, 0, 0, 0, 0}, CallQuality_Unknown}, {{0, 0, 9, 9, 0, 4}, CallQuality_Poor},
    };
    for (const auto& test : cases) EXPECT_EQ(CallStatistics::rate(test.figures), test.quality);
}

}  // namespace
}  // namespace Orvane::SipConversation
