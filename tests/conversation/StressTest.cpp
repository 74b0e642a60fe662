// Calls that end at the worst moment.

#include "CallingPhone.h"

namespace recon {
namespace {

/// Their media bring news from another thread all the while.
TEST(Stress, CallsEndWhileTheirMediaAreUnderWay) {
    CallingPhone alice, bob;
    bob.manager->on["incoming"] = [&] { bob.answer(); };
    const auto goOn = [&](int ms) {
        resip::drive(
            {&alice.sip, &bob.sip}, [] { return false; }, ms);
    };
    constexpr int kCalls = 500;
    std::deque<ParticipantHandle> calls;
    for (int i = 0; i < kCalls; ++i) {
        // Runs through 0, 1 and 2 ms, so that news are queued with changing delays while other
        // calls start and end.
        alice.network.delayMs = i % 3;
        calls.push_back(alice.call(bob.port()));
        if (i % 7 == 0) alice.manager->updateMediaConnection(calls.front());
        if (i % 5 == 0) goOn(i % 4);
        // From the 20th call on, each round ends the oldest. That makes 481 in the loop and leaves
        // 19 for shutdown().
        if (calls.size() < 20) continue;
        alice.manager->destroyParticipant(calls.front());
        calls.pop_front();
    }
    alice.manager->shutdown();
    EXPECT_TRUE(resip::drive(
        {&alice.sip, &bob.sip},
        [&] {
            // More than 500, so at least one participant besides the calls must go too, while
            // "terminated" below has to match the calls exactly.
            return alice.manager->count("destroyed") > kCalls && alice.network.openPorts == 0 &&
                   bob.network.openPorts == 0;
        },
        20'000))
        << alice.manager->count("destroyed") << ' ' << alice.network.openPorts;
    EXPECT_EQ(alice.manager->count("terminated"), static_cast<std::size_t>(kCalls));
    EXPECT_EQ(alice.media->mixer->devices, 0);
}

}  // namespace
}  // namespace recon
