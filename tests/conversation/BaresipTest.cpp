// Calls with a softphone of another make, with sound: what each of the two hears.

#include "Baresip.h"

#include <regex>

#include "CallingPhone.h"
#include "Pitch.h"
#include "media/engine/TestFolder.h"
#include "media/stack/MediaStackImpl.h"
#include "media/transport/Coturn.h"
#include "media/transport/MediaTransportsReactorFactoryInterface.h"
#include "reactor/Reactor.h"
#include "sip/Dnsmasq.h"

namespace recon {
namespace {

using resip::Baresip;
using resip::pitch;

/// A phone that whistles 1000 Hz and writes down what it hears. Everything is done on its worker.
class SoundPhone {
public:
    // The reactors and the worker have to run before the stack is made on them. The file layer is
    // chosen before initialize: it plays the tone as our microphone and records what we hear to
    // heard.wav.
    SoundPhone() {
        reactors->initialize();
        worker->start();
        run([&] {
            auto stack = std::make_shared<webrtc_recon::MediaStackImpl>(*worker, *reactors);
            stack->config().audioLayer = webrtc::AudioLayer::File;
            stack->setAudioDeviceFile(folder.tone(1000), folder / "heard.wav");
            EXPECT_TRUE(stack->initialize());
            phone = std::make_unique<CallingPhone>(std::move(stack));
        });
    }
    ~SoundPhone() {
        // The phone ends on the worker and before it is released. After end() there is none left,
        // and this does nothing.
        run([&] { phone.reset(); });
        worker->release();
    }

    template <typename Work>
    void run(Work work) {
        worker->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    // Asks in slices of 20 ms, so that the worker can turn to other work in between. The condition
    // is evaluated on the worker. If it doesn't come true within the given time, the result is
    // false.
    bool wait(const std::function<bool()>& done, int ms = 5000) {
        bool isDone = false;
        for (int waited = 0; !isDone && waited < ms; waited += 20) {
            run([&] { isDone = phone->wait(done, 20); });
        }
        return isDone;
    }
    // Looks at all that was heard so far, so a word from an earlier call counts as well. Tests
    // with two calls clear the log between them.
    bool waitFor(const std::string& word) {
        return wait([&] { return phone->manager->has(word); });
    }
    void talk(int ms) {
        // A condition that is never true lets the whole time pass while the call goes on: 1000 ms
        // are 50 slices.
        wait([] { return false; }, ms);
    }
    /// Ends everything and tells what was to be heard, at 48 kHz.
    std::vector<std::int16_t> end() {
        // The phone goes first, so that the recording is finished when it is read. It can't be
        // used afterwards, and neither can the fixture's heard(), so this comes last in a test.
        run([&] { phone.reset(); });
        return webrtc::TestFolder::read(folder / "heard.wav");
    }

    const webrtc::TestFolder folder;
    resip::Reactor* const worker = new resip::Reactor("worker");
    Orvane::Media::MediaTransportsReactorFactoryInterface* const reactors =
        static_cast<Orvane::Media::MediaTransportsReactorFactoryInterface*>(
            Orvane::Media::MediaTransportsReactorFactory::create());
    std::unique_ptr<CallingPhone> phone;
};

// Replaces the whole server entry, so fields not named here go back to their defaults. The host
// may be an address or a name that has to be looked up. Call it before beginConversation, so that
// the conversation starts with these settings.
void askRelay(ConversationProfile& profile, ConversationProfile::NatTraversal how, const char* host,
              int port) {
    profile.natTraversalMode = how;
    *profile.natTraversalServer = {.hostname = host,
                                   .port = static_cast<std::uint16_t>(port),
                                   .username = resip::Coturn::kUser,
                                   .password = resip::Coturn::kPassword};
}

/// A sound at a glance, a sign for each tenth of a second: '#' the tone alone, '.' silence.
std::string picture(std::span<const std::int16_t> sound, int rate, double hertz) {
    // At 48 kHz a tenth is 4,800 samples. What is left at the end and is shorter than that gets no
    // sign, so 1.27 seconds give twelve signs.
    const auto tenth = static_cast<std::size_t>(rate / 10);
    std::string signs;
    for (; sound.size() >= tenth; sound = sound.subspan(tenth)) {
        const auto piece = sound.first(tenth);
        const auto peak = std::abs(*std::max_element(piece.begin(), piece.end()));
        // Silence is decided first, by a highest sample below 100, so that pitch is asked about
        // real sound only. Sound in which the tone doesn't make up nearly everything gives '?',
        // which breaks a run of '#'.
        signs += peak < 100 ? '.' : pitch(piece, rate, hertz) > 0.97 ? '#' : '?';
    }
    return signs;
}
// The samples of the channels alternate. As they are equal, they can be read as one channel at a
// multiple of the rate, and the tone keeps its pitch: two channels at 8,000 Hz are read at 16,000,
// with 1,600 samples to a tenth. The pieces' signs are joined without a mark between them.
std::string picture(const Baresip& baresip, double hertz) {
    std::string signs;
    for (const auto& piece : baresip.heard()) {
        // Both channels say the same.
        signs += picture(piece.samples, piece.rate * piece.channels, hertz);
    }
    return signs;
}

class BaresipCall : public testing::Test {
protected:
    void SetUp() override {
        // Skipping here keeps the test's body from running. The phone exists by then, since it is
        // a member.
        if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    }
    const std::string& heard() const { return alice.phone->manager->heard; }
    // We listen for the softphone's 440 Hz and it for our 1000 Hz. The default asks for one second
    // of tone without a gap. It ends alice's phone, so nothing can be done with her afterwards.
    void expectBothHear(const Baresip& baresip, const char* what = "#{10}") {
        const std::string here = picture(alice.end(), 48'000, 440);
        EXPECT_TRUE(std::regex_search(here, std::regex(what))) << here;
        const std::string there = picture(baresip, 1000);
        EXPECT_TRUE(std::regex_search(there, std::regex(what))) << there;
    }
    // Twenty signs without a gap would match as well, but a single call of 1.5 seconds has only
    // about fifteen, so both calls must have been heard.
    void expectBothHearTwice(const Baresip& baresip) { expectBothHear(baresip, "#{10}.*#{10}"); }

    SoundPhone alice;
};

TEST_F(BaresipCall, WeCallAndHold) {
    Baresip baresip;
    ParticipantHandle call = 0;
    alice.run([&] { call = alice.phone->call(baresip.uri()); });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(1000);
    CallingPhone& phone = *alice.phone;
    // Without the device in the conversation nobody on our side speaks or listens, and the call is
    // put on hold. Adding it again resumes the call.
    alice.run([&] { phone.manager->removeParticipant(phone.conversation, phone.device); });
    alice.talk(1000);
    alice.run([&] { phone.manager->addParticipant(phone.conversation, phone.device); });
    alice.talk(1000);
    baresip.command("hangup");
    EXPECT_TRUE(alice.waitFor("terminated:RemoteBye")) << heard();

    const std::string here = picture(alice.end(), 48'000, 440);
    // The full stop stands in brackets because silence is meant, not any sign.
    EXPECT_TRUE(std::regex_search(here, std::regex("#{6,}.*[.]{6,}.*#{6,}"))) << here;
    const std::string there = picture(baresip, 1000);  // without the time in which nothing came
    EXPECT_TRUE(there.find("##########") != there.npos) << there;
    // Our recording goes on during the hold and the other one doesn't: with 30 signs here there
    // may be at most 23 there. Adding on the left avoids a subtraction that could wrap below zero.
    EXPECT_LT(there.size() + 6, here.size()) << there << '\n' << here;
}

TEST_F(BaresipCall, WeAreCalled) {
    Baresip baresip;
    // Set before the softphone dials, so that the call can't come before there is someone to
    // answer it.
    alice.run([&] { alice.phone->manager->on["incoming"] = [&] { alice.phone->answer(); }; });
    baresip.command("dial", "sip:alice@127.0.0.1:" + std::to_string(alice.phone->port()));
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(1500);
    alice.run([&] { alice.phone->manager->destroyParticipant(alice.phone->manager->asked); });
    EXPECT_TRUE(alice.waitFor("destroyed")) << heard();
    expectBothHear(baresip);
}

// The same protection in two forms: the name goes into the softphone's account as its mediaenc,
// the mode into our settings.
struct Protection {
    const char* name;
    SecureMediaMode mode;
};
class ProtectedCall : public BaresipCall, public testing::WithParamInterface<Protection> {
protected:
    ProtectedCall()
        : baresip("ausine,440", std::string(";mediaenc=") + GetParam().name,
                  "module srtp.so\nmodule dtls_srtp.so\n") {
        // Set before a call exists. As protection is required, a call in clear can't pass for a
        // success.
        CallMediaSettings& settings = alice.phone->wanted;
        settings.secureAudioMode = GetParam().mode;
        settings.secureAudioRequired = true;
        settings.secureAudioDefaultCryptoSuites = {flowmanager::AesCm128Tag80};
    }
    Baresip baresip;
};
// Runs each test of ProtectedCall twice, once with keys in the description and once with keys
// agreed over the media path.
INSTANTIATE_TEST_SUITE_P(Baresip, ProtectedCall,
                         testing::Values(Protection{"srtp-mand", SecureMediaMode::Sdes},
                                         Protection{"dtls_srtp", SecureMediaMode::Dtls}));

TEST_P(ProtectedCall, OutAndIn) {
    alice.run([&] { alice.phone->call(baresip.uri()); });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    // What was agreed is compared, not what was wished for. It is checked again for the incoming
    // call, where the other side makes the offer.
    EXPECT_EQ(alice.phone->manager->audio.secureMode, GetParam().mode);
    alice.talk(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice.waitFor("destroyed")) << heard();
    alice.run([&] {
        // The first call left "connected" and "destroyed" in the log, and the waits below would be
        // over before the second call began.
        alice.phone->manager->heard.clear();
        alice.phone->manager->on["incoming"] = [&] { alice.phone->answer(); };
    });
    baresip.command("dial", "sip:alice@127.0.0.1:" + std::to_string(alice.phone->port()));
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    EXPECT_EQ(alice.phone->manager->audio.secureMode, GetParam().mode);
    alice.talk(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice.waitFor("destroyed")) << heard();
    expectBothHearTwice(baresip);
}

/// It goes on with the keys that the call began with, whatever a later offer names.
TEST_P(ProtectedCall, OutlivesAChangeOfOurAddress) {
    ParticipantHandle call = 0;
    alice.run([&] { call = alice.phone->call(baresip.uri()); });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(500);
    alice.run([&] { alice.phone->manager->updateMediaConnection(call); });
    alice.talk(2500);
    // Only about five signs fit in before the change, so a run of fifteen has to reach well beyond
    // it, in both directions.
    expectBothHear(baresip, "#{15}");
}

/// The path is checked, and who called names it in a second offer.
TEST_F(BaresipCall, FindsAPathByIce) {
    Baresip baresip("ausine,440", ";medianat=ice", "module ice.so\n");
    alice.run([&] {
        CallingPhone& phone = *alice.phone;
        // The second offer comes within the same call as "offer" and needs an answer just as the
        // first does, so one handler serves both.
        phone.manager->on["incoming"] = phone.manager->on["offer"] = [&] { phone.answer(); };
        phone.manager->getDefaultOutgoingConversationProfile()->natTraversalMode =
            ConversationProfile::NatTraversalIce;
        // A new conversation is begun after the profile was changed, so that the call goes by the
        // changed profile.
        phone.beginConversation();
        phone.call(baresip.uri());
    });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice.waitFor("destroyed")) << heard();
    alice.run([&] { alice.phone->manager->heard.clear(); });
    baresip.command("dial", "sip:alice@127.0.0.1:" + std::to_string(alice.phone->port()));
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice.waitFor("destroyed")) << heard();
    expectBothHearTwice(baresip);
}

/// In networks with IPv6 alone descriptions name a stand-in for our address, which is no candidate.
TEST_F(BaresipCall, FindsAPathByIceThoughAnotherAddressIsShown) {
    if (!resip::Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    const int port = resip::freePort();
    const resip::Coturn relay(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    ::usleep(300'000);  // it says nowhere when it listens
    Baresip baresip("ausine,440", ";medianat=ice", "module ice.so\n");
    alice.run([&] {
        CallingPhone& phone = *alice.phone;
        const auto profile = phone.manager->getDefaultOutgoingConversationProfile();
        // This address is reserved for documentation, so no sound can arrive there. If both hear
        // each other, the path came from the candidates.
        profile->sessionAddress = "192.0.2.1";
        askRelay(*profile, ConversationProfile::NatTraversalIce, "127.0.0.1", port);
        phone.beginConversation();
        phone.call(baresip.uri());
    });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(2500);
    baresip.command("hangup");
    EXPECT_TRUE(alice.waitFor("destroyed")) << heard();
    expectBothHear(baresip);
}

TEST_F(BaresipCall, TalksThroughARelay) {
    if (!resip::Coturn::isInstalled() || !resip::Dnsmasq::isInstalled()) {
        GTEST_SKIP() << "needs coturn and dnsmasq";
    }
    // The relay is given by a name that this server alone knows, so the test covers the lookup as
    // well. The server and the relay are local objects and live until the call is over.
    const resip::Dnsmasq names({"--host-record=relay.test,127.0.0.1"});
    const int port = resip::freePort();
    const resip::Coturn relay(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    ::usleep(300'000);  // it says nowhere when it listens
    Baresip baresip;
    alice.run([&] {
        CallingPhone& phone = *alice.phone;
        // Has to come before the call, which looks up relay.test. The system's own servers don't
        // know that name.
        phone.sip.stack->dnsStub()->reInit(resip::onlyServers({names.address()}), true);
        const auto profile = phone.manager->getDefaultOutgoingConversationProfile();
        askRelay(*profile, ConversationProfile::NatTraversalTurnUdp, "relay.test", port);
        phone.beginConversation();
        phone.call(baresip.uri());
    });
    ASSERT_TRUE(alice.waitFor("connected")) << heard();
    alice.talk(2500);
    baresip.command("hangup");
    EXPECT_TRUE(alice.waitFor("destroyed")) << heard();
    expectBothHear(baresip);
}

/// Rather no call than one in clear.
TEST_F(BaresipCall, EndsWithoutTheProtectionThatWeNeed) {
    Baresip baresip;
    alice.phone->wanted.secureAudioMode = SecureMediaMode::Sdes;
    alice.phone->wanted.secureAudioRequired = true;
    alice.phone->wanted.secureAudioDefaultCryptoSuites = {flowmanager::AesCm128Tag80};
    alice.run([&] { alice.phone->call(baresip.uri()); });
    EXPECT_TRUE(alice.waitFor("destroyed")) << heard();
    // Means something only after the wait for "destroyed": before the end, "connected" might still
    // come.
    EXPECT_FALSE(alice.phone->manager->has("connected")) << heard();
}

}  // namespace
}  // namespace recon
