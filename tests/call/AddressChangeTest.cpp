// A call whose host moves to another address.

#include "CallingPerson.h"
#include "OwnNetwork.h"
#include "Pitch.h"

namespace Orvane::SipConversation {
namespace {

/// Somebody whose account takes the address that the host has.
class Traveller final : public CallingPerson {
public:
    Traveller(const char* user, double hertz, const char* address) : CallingPerson(user, hertz) {
        SipAccount::SipAccountSettings settings;
        settings.username = user;
        settings.domain = *address ? address : "192.0.2.99";  // by way of the cable
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        settings.sourceAddress = address;
        settings.minSipPort = settings.maxSipPort = port;
        accounts->configureDefaultAccountSettings(account, settings);
        accounts->applySettings(account);
        uri = "sip:" + std::string(user) + "@192.0.2.1:" + std::to_string(port);
    }
};

TEST(AddressChange, TheCallGoesOn) {
    const auto run = [](const char* command) { return std::system(command) == 0; };
    if (!resip::enterOwnNetwork() ||
        !run("ip link add cable type veth peer name socket && ip link set socket up && ip address "
             "add 192.0.2.1/32 dev lo &&"
             "ip address add 192.0.2.10/24 dev cable && ip link set cable up &&"
             "ip route add default dev cable src 192.0.2.10")) {
        GTEST_SKIP() << "needs a network of its own";
    }
    TestPhone::watchesNetwork = true;
    Using<Traveller> alice("alice", 1000.0, ""), bob("bob", 440.0, "192.0.2.1");
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    bob->on["offer"] = bob->on["called"];
    alice->enable();
    bob->enable();
    const auto both = [&](const std::function<bool()>& done, int ms) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    alice->call(bob->uri);
    ASSERT_TRUE(both([&] { return alice->count("connected") && bob->count("connected"); }, 5000))
        << alice->heard << " / " << bob->heard;
    // The old address takes those of its subnet along.
    ASSERT_TRUE(
        run("ip address del 192.0.2.10/24 dev cable;"
            "ip address add 192.0.2.11/24 dev cable;"
            "ip route replace default dev cable src 192.0.2.11"));
    ASSERT_TRUE(both([&] { return alice->count("media") > 1; }, 20'000)) << alice->heard;
    both([] { return false; }, 2500);
    for (const auto& [person, hertz] :
         {std::pair<CallingPerson*, int>{&*alice, 440}, {&*bob, 1000}}) {
        const auto sound = person->sound();
        ASSERT_GT(sound.size(), 96'000u);
        EXPECT_GT(resip::pitch(std::span(sound).last(52'800).first(48'000), 48'000, hertz), 0.9);
    }
}

}  // namespace
}  // namespace Orvane::SipConversation
