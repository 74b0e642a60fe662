// A call that only a TURN server can carry.

#include "CallingPerson.h"
#include "OwnNetwork.h"
#include "Pitch.h"
#include "media/transport/Coturn.h"

namespace Orvane::SipConversation {
namespace {

// Lets two phones talk across a TURN relay, then takes the relay away, changes its password or
// refuses the login, and listens to what becomes of the call. Each person accepts calls and offers
// and plays a tone of his own, so that either one's recording tells whether the other gets
// through. Signalling runs over TCP between the two addresses, while the media settings name the
// relay. The tests drive both phones in one loop: Alice's waits, and Bob's is served at each turn.
class Secluded final : public CallingPerson {
public:
    Secluded(const char* user, double hertz, const std::string& address, int relay)
        : CallingPerson(user, hertz) {
        SipAccount::SipAccountSettings settings;
        settings.username = user;
        settings.domain = address + ":" + std::to_string(port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_TCP;
        settings.sourceAddress = address;
        // Nobody registers, so the phone has to listen on the very port that the URI below names.
        settings.minSipPort = settings.maxSipPort = port;
        accounts->configureDefaultAccountSettings(account, settings);
        accounts->applySettings(account);
        uri = "sip:" + std::string(user) + "@" + std::string(settings.domain) + ";transport=tcp";
        media.natTraversalMode = NatTraversalMode_ICE;
        media.natTraversalServer = resip::kOwnAddress + (":" + std::to_string(relay));
        media.turnUsername = resip::Coturn::kUser;
        logInAtRelay(resip::Coturn::kPassword);
        on["called"] = on["offer"] = [this](auto call) { calls->accept(call); };
    }
    // Hands over the whole of `media` anew, so the other fields must be filled first, as the
    // constructor does.
    void logInAtRelay(const char* password) {
        media.turnPassword = password;
        calls->setDefaultSettings(account, media);
    }
    // At 48,000 samples a second this judges half a second that ended a tenth of a second ago: of
    // the last 28,800 samples the first 24,000. The size is checked first, since `last` must not
    // ask for more samples than there are.
    bool isHearing(int hertz) const {
        const auto heard = sound();
        return heard.size() > 48'000 &&
               resip::pitch(std::span(heard).last(28'800).first(24'000), 48'000, hertz) > 0.9;
    }

private:
    SipConversationSettings media;
};

TEST(Relay, MayForgetACall) {
    if (!resip::Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    if (!resip::enterOwnNetwork() || !resip::addSecludedHosts()) {
        GTEST_SKIP() << "needs a network of its own";
    }
    const int port = resip::freePort();
    const std::vector<std::string> arguments{"--listening-ip=10.9.9.1", "--relay-ip=10.9.9.1"};
    // Held by pointer so that the test can stop the relay and start another on the same port
    // during the call.
    auto relay = std::make_unique<resip::Coturn>(port, arguments);
    Using<Secluded> alice("alice", 1000.0, resip::kSecluded[0], port);
    Using<Secluded> bob("bob", 440.0, resip::kSecluded[1], port);
    alice->enable();
    bob->enable();
    const auto both = [&](const std::function<bool()>& done, int ms) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    const auto doTalk = [&] { return alice->isHearing(440) && bob->isHearing(1000); };
    const auto heard = [&] { return alice->heard + " / " + bob->heard; };
    alice->call(bob->uri);
    ASSERT_TRUE(both(doTalk, 10'000)) << heard();

    // The call's next relay wants the latest credentials.
    std::vector<std::string> withOtherPassword = arguments;
    withOtherPassword.push_back(std::string("--user=") + resip::Coturn::kUser + ":other");
    alice->logInAtRelay("other");
    bob->logInAtRelay("other");
    relay = nullptr;
    // Silence has to come first, or the next check could pass on sound that the old relay carried.
    EXPECT_TRUE(both([&] { return !doTalk(); }, 5000));
    relay = std::make_unique<resip::Coturn>(port, withOtherPassword);
    EXPECT_TRUE(both(doTalk, 30'000)) << heard();

    // The old relay must be gone before the next is built: `make_unique` alone would start the
    // second while the first still had the port. The phones keep the password "other", which these
    // arguments don't name.
    relay = nullptr;
    relay = std::make_unique<resip::Coturn>(port, arguments);
    const auto isTold = [&] { return heard().find("error(nobody is heard") != std::string::npos; };
    EXPECT_TRUE(both(isTold, 40'000)) << heard();
}

/// What matters is whether its peer can be heard without it, be it that he answers no checks.
TEST(Relay, MayRefuseACall) {
    if (!resip::Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    // Matches UDP by 32 bits that begin 96 bits into the transport header. The UDP header takes
    // 64, so these are bytes 4 to 7 of the payload, where STUN has its magic cookie.
    constexpr const char* kChecks = "meta l4proto udp @th,96,32 0x2112a442";
    if (!resip::enterOwnNetwork() || !resip::addSecludedHosts(kChecks)) {
        GTEST_SKIP() << "needs a network of its own";
    }
    const int port = resip::freePort();
    const resip::Coturn relay(port, {"--listening-ip=10.9.9.1", "--relay-ip=10.9.9.1"});
    Using<Secluded> alice("alice", 1000.0, resip::kSecluded[0], port);
    Using<Secluded> bob("bob", 440.0, resip::kSecluded[1], port);
    for (auto* const one : {&*alice, &*bob}) {
        one->logInAtRelay("wrong");
        one->enable();
    }
    const auto both = [&](const std::function<bool()>& done, int ms) {
        return alice->until(done, ms, [&] { bob->phone->process(-1); });
    };
    const auto isTold = [](const Secluded& one) { return one.count("error(nobody is heard") > 0; };
    const auto call = alice->call(bob->uri);
    // Runs for the full 18 seconds when things go well, because success is that neither is told
    // anything.
    EXPECT_FALSE(both([&] { return isTold(*alice) || isTold(*bob); }, 18'000));
    EXPECT_TRUE(alice->isHearing(440) && bob->isHearing(1000));
    alice->calls->end(call);

    // Drops UDP between the two hosts but not TCP, so the next call can be set up and yet stay
    // silent.
    ASSERT_EQ(std::system(
                  "nft add rule ip wall in ip saddr @hosts ip daddr @hosts meta l4proto udp drop"),
              0);
    alice->call(bob->uri);
    EXPECT_TRUE(both([&] { return isTold(*alice) && isTold(*bob); }, 30'000))
        << alice->heard << " / " << bob->heard;
}

}  // namespace
}  // namespace Orvane::SipConversation
