// A call whose host moves to another address.

#include "CallingPerson.h"
#include "OwnNetwork.h"
#include "Pitch.h"
#include "account/ScriptedRegistrar.h"
#include "base/Clock.h"
#include "services/ChangeNetwork.h"

namespace Orvane::SipConversation {
namespace {

/// Somebody whose account takes the address that the host has.
class Traveller final : public CallingPerson {
public:
    // Alice gives an empty address, so none is fixed for her and it can change with that of the
    // host. Bob names his own, which is also his domain then.
    Traveller(const char* user, double hertz, const char* address) : CallingPerson(user, hertz) {
        SipAccount::SipAccountSettings settings;
        settings.username = user;
        settings.domain = *address ? address : "192.0.2.99";  // by way of the cable
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        settings.sourceAddress = address;
        // One port alone is allowed, because the URI below and the tests that call Alice by hand
        // both name it.
        settings.minSipPort = settings.maxSipPort = port;
        accounts->configureDefaultAccountSettings(account, settings);
        accounts->applySettings(account);
        uri = "sip:" + std::string(user) + "@192.0.2.1:" + std::to_string(port);
    }
};

/// Alice travels, and Bob has one address for ever.
class AddressChange : public testing::Test {
protected:
    // Both ends of the veth pair must be up before the cable carries anything, and the address
    // must be there before a route can name it as its source. Bob's address is on lo, so moving
    // the cable's address leaves it alone. The "&&" lets a single failing command skip the test.
    void SetUp() override {
        if (!resip::enterOwnNetwork() ||
            !run("ip link add cable type veth peer name socket && ip link set socket up && "
                 "ip address add 192.0.2.1/32 dev lo &&"
                 "ip address add 192.0.2.10/24 dev cable && ip link set cable up &&"
                 "ip route add default dev cable src 192.0.2.10")) {
            GTEST_SKIP() << "needs a network of its own";
        }
        // Set before the two phones are made, so that they find it from the beginning.
        TestPhone::watchesNetwork = true;
        mAlice.emplace("alice", 1000.0, "");
        mBob.emplace("bob", 440.0, "192.0.2.1");
        alice().enable();
        bob().enable();
    }
    static bool run(const char* command) { return std::system(command) == 0; }
    // Both phones live in this process and have to be processed in turn: until() sees to Alice,
    // and the callback to Bob. With a condition that is always false it simply lets both run for
    // that time.
    bool both(const std::function<bool()>& done, int ms = 5000) {
        return alice().until(done, ms, [&] { bob().phone->process(-1); });
    }
    // The new address is added after the old one is gone, as otherwise it would be a secondary one
    // and vanish with it. The route is replaced since it names the old address as its source. With
    // ";" between the commands, only the status of the last one is checked.
    void travel() {
        // The old address takes those of its subnet along.
        ASSERT_TRUE(
            run("ip address del 192.0.2.10/24 dev cable;"
                "ip address add 192.0.2.11/24 dev cable;"
                "ip route replace default dev cable src 192.0.2.11"));
    }
    /// For half a minute more.
    void expectToRingOnBriefly() {
        // Counts from what has ended already, so earlier calls do not matter. The clock jumps
        // twice by 15 s: before each jump nothing more may have ended, and after both, 30 s on,
        // something must have.
        const std::size_t ended = alice().count("ended");
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(alice().count("ended"), ended) << heard();
            resip::Clock::skip(15'000);  // at once it would be a sleep
            both([] { return false; }, 100);
        }
        EXPECT_TRUE(both([&] { return alice().count("ended") > ended; })) << heard();
    }
    std::string heard() { return alice().heard + " / " + bob().heard; }
    void expectSound() {
        both([] { return false; }, 2500);
        for (const auto& [person, hertz] :
             {std::pair<CallingPerson*, int>{&alice(), 440}, {&bob(), 1000}}) {
            // Each hears the tone of the other. Of the last 52'800 samples the first 48'000 are
            // measured, which is one second that ends a tenth of a second before the recording
            // does.
            const auto sound = person->sound();
            ASSERT_GT(sound.size(), 96'000u);
            EXPECT_GT(resip::pitch(std::span(sound).last(52'800).first(48'000), 48'000, hertz),
                      0.9);
        }
    }

    Traveller& alice() { return **mAlice; }
    Traveller& bob() { return **mBob; }

private:
    // Empty until SetUp() has built the network, since the phones must find it there. If SetUp()
    // skips, the test body does not run and nobody reaches into them.
    std::optional<Using<Traveller>> mAlice, mBob;
};

TEST_F(AddressChange, TheCallGoesOn) {
    // After the move Alice sends a new offer within the call, and Bob has to accept that as well
    // as the call itself.
    bob().on["called"] = bob().on["offer"] = [&](auto call) { bob().calls->accept(call); };
    alice().call(bob().uri);
    ASSERT_TRUE(both([&] { return alice().count("connected") && bob().count("connected"); }))
        << heard();
    // The reference stays good when the statistics are emptied, as the object is assigned to and
    // not replaced. Emptying them first makes sure that the figures returned were asked for just
    // now.
    const auto figures = [&] {
        const auto& channels = alice().statistics.conversationStatistics.audioChannels;
        alice().statistics = {};
        both([&] {
            alice().calls->refreshConversationStatistics(alice().latest);
            return !channels.empty();
        });
        return channels.empty() ? AudioStatistics() : channels.front();
    };
    both([] { return false; }, 3000);
    const AudioStatistics before = figures();
    travel();
    // The first "media" came with the call, so a second one tells that the media were agreed on
    // again after the move.
    ASSERT_TRUE(both([&] { return alice().count("media") > 1; }, 20'000)) << heard();
    expectSound();
    const AudioStatistics after = figures();
    // Shows that packets flowed before the move at all. Afterwards the counters must be higher by
    // more than 80 and the start time the same, so the stream has gone on and was not begun anew.
    EXPECT_GT(before.streamDataCounters.packetsSent, 80u);
    EXPECT_GT(after.streamDataCounters.packetsSent, before.streamDataCounters.packetsSent + 80);
    EXPECT_GT(after.streamDataCounters.packetsReceived,
              before.streamDataCounters.packetsReceived + 80);
    EXPECT_EQ(after.callStartTimeNTP, before.callStartTimeNTP);
}

/// As before a VPN is back.
TEST_F(AddressChange, WhoIsCalledTheWrongWayHearsWhereWeAre) {
    bob().on["called"] = bob().on["offer"] = [&](auto call) { bob().calls->accept(call); };
    ASSERT_TRUE(run("ip route del local 192.0.2.1 dev lo table local"));
    alice().call(bob().uri);
    // Over UDP, SIP repeats an unanswered INVITE after 500 ms, so within this time more than the
    // first one is lost.
    both([] { return false; }, 700);
    ASSERT_TRUE(run("ip route add local 192.0.2.1 dev lo table local src 192.0.2.1"));
    ASSERT_TRUE(both([&] { return bob().count("offer") > 0; })) << heard();
    both([] { return false; }, 1000);
    expectSound();
}

TEST_F(AddressChange, ASoundThatIsOverDoesNotComeAgain) {
    bob().on["called"] = bob().on["offer"] = [&](auto call) { bob().calls->accept(call); };
    alice().call(bob().uri);
    ASSERT_TRUE(both([&] { return alice().count("connected") && bob().count("connected"); }))
        << heard();
    const std::string greeting = "file:" + alice().folder.tone(700, 48'000, 500);
    alice().calls->playSound(alice().latest, greeting.c_str(), false);
    both([] { return false; }, 1500);
    // Taken after the greeting, so that only what Bob hears from here on is searched for it.
    const std::size_t before = bob().sound().size();
    travel();
    ASSERT_TRUE(both([&] { return alice().count("media") > 1; }, 20'000)) << heard();
    expectSound();
    const auto sound = bob().sound();
    double greeted = 0;
    // Looks at pieces of a tenth of a second and keeps the strongest, as a short greeting would be
    // lost in a measure over the whole.
    for (std::size_t at = before; at + 4800 <= sound.size(); at += 4800) {
        greeted = std::max(greeted, resip::pitch(std::span(sound).subspan(at, 4800), 48'000, 700));
    }
    EXPECT_LT(greeted, 0.5);
}

TEST_F(AddressChange, OnlyWhoCallsCannotWaitForAnAnswer) {
    std::vector<SipConversationHandle> incoming;
    alice().on["called"] = [&](auto call) {
        alice().calls->sendRingingResponse(call);
        incoming.push_back(call);
    };
    bob().on["called"] = [&](auto call) { bob().calls->sendRingingResponse(call); };
    bob().on["offer"] = [&](auto call) { bob().calls->accept(call); };
    alice().call(bob().uri);
    // Two calls to Alice ring beside the one she makes. One of them is accepted after the move,
    // and the other is left to ring.
    for (int i = 0; i < 2; ++i) bob().call("sip:alice@192.0.2.10:" + std::to_string(alice().port));
    ASSERT_TRUE(both([&] { return alice().count("ringing") && bob().count("ringing") == 2; }))
        << heard();
    travel();
    ASSERT_TRUE(both([&] { return alice().count("ended") && bob().count("ended"); }, 20'000))
        << heard();
    EXPECT_EQ(alice().count("error(the call has ended: the network"), 1u) << heard();
    // Her own call has ended with the move, but an incoming one can still be answered: the answer
    // tells Bob where she is now.
    alice().calls->accept(incoming.at(0));
    ASSERT_TRUE(both([&] { return alice().count("connected") > 0; })) << heard();
    expectSound();

    // That Bob gives up can only be told to the old address.
    expectToRingOnBriefly();
}

TEST_F(AddressChange, WhoWasAwayMayHaveMissedThatTheCallerGaveUp) {
    alice().on["called"] = [&](auto call) { alice().calls->sendRingingResponse(call); };
    bob().call("sip:alice@192.0.2.10:" + std::to_string(alice().port));
    ASSERT_TRUE(both([&] { return bob().count("ringing") > 0; })) << heard();
    changeNetwork(alice().phone, {TransportWiFi, {}, {}});  // the address is the same again
    both([] { return false; }, 500);
    expectToRingOnBriefly();
}

TEST_F(AddressChange, ACallMayNotGoOnWhereTheOtherIpIsSpoken) {
    alice().on["called"] = [&](auto call) { alice().calls->accept(call); };
    bob().call("sip:alice@192.0.2.10:" + std::to_string(alice().port));
    ASSERT_TRUE(both([&] { return alice().count("connected") > 0; })) << heard();
    // "nodad" makes the new address usable at once, without the wait for duplicate address
    // detection. Alice is left with IPv6 alone, while the call was made over IPv4.
    ASSERT_TRUE(
        run("ip address del 192.0.2.10/24 dev cable && "
            "ip -6 address add 2001:db8::10/64 dev cable nodad && "
            "ip -6 route replace default dev cable"));
    EXPECT_TRUE(both([&] { return alice().count("error(the call cannot go on") > 0; }, 20'000))
        << heard();
}

/// The host keeps its own address, as between two phones that lend their connection.
TEST(RouterChange, EndsACallWhoseAnswerWouldGoToTheFormerRouter) {
    SipAccount::ScriptedRegistrar server({.seenHost = "203.0.113.1"});
    server.answer(resip::INVITE, 180);
    Using<CallingPerson> alice("alice", 1000.0, server.port);
    alice->enable();
    alice->call("bob");
    ASSERT_TRUE(alice->hears("ringing")) << alice->heard;
    // The first change is the control: the server still sees the same host, so the call must go on
    // ringing. Only after seeHost() does the same report of a change have to end it.
    changeNetwork(alice->phone, {TransportWiFi, {}, {}});
    alice->pass(500);
    EXPECT_EQ(alice->count("ended"), 0u) << alice->heard;
    server.seeHost("203.0.113.2");
    changeNetwork(alice->phone, {TransportWiFi, {}, {}});
    EXPECT_TRUE(alice->hears("ended")) << alice->heard;
}

}  // namespace
}  // namespace Orvane::SipConversation
