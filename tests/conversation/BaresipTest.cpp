// Calls with a softphone of another make, with sound: what each of the two hears.

#include "Baresip.h"

#include "CallingPhone.h"
#include "Pitch.h"
#include "media/engine/TestFolder.h"
#include "media/stack/MediaStackImpl.h"
#include "media/transport/MediaTransportsReactorFactoryInterface.h"
#include "reactor/Reactor.h"

namespace recon {
namespace {

using resip::Baresip;
using resip::pitch;

/// A phone that whistles 1000 Hz and writes down what it hears. Everything is done on its worker.
class SoundPhone {
public:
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
        run([&] { phone.reset(); });
        worker->release();
    }

    template <typename Work>
    void run(Work work) {
        worker->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    bool wait(const std::function<bool()>& done, int ms = 5000) {
        bool isDone = false;
        for (int waited = 0; !isDone && waited < ms; waited += 20) {
            run([&] { isDone = phone->wait(done, 20); });
        }
        return isDone;
    }
    bool waitFor(const std::string& word) {
        return wait([&] { return phone->manager->has(word); });
    }
    void talk(int ms) {
        wait([] { return false; }, ms);
    }
    /// Ends everything and tells what was to be heard, at 48 kHz.
    std::vector<std::int16_t> end() {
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

void expectBothHear(const std::vector<std::int16_t>& heard, const Baresip& baresip) {
    ASSERT_GT(heard.size(), 60'000u);
    EXPECT_GT(pitch(std::span(heard).subspan(12'000, 48'000), 48'000, 440), 0.99);
    ASSERT_FALSE(baresip.heard().empty());
    const Baresip::Sound sound = baresip.heard().back();
    const int rate = sound.rate * sound.channels;  // in both channels the same
    const auto begin = static_cast<std::size_t>(rate / 4);
    ASSERT_GT(sound.samples.size(), 4 * begin);
    EXPECT_GT(pitch(std::span(sound.samples).subspan(begin, 3 * begin), rate, 1000), 0.97);
}

/// The kinds of protection that both know.
const struct {
    const char* name;
    SecureMediaMode mode;
} kProtections[] = {{"", SecureMediaMode::None},
                    {"srtp-mand", SecureMediaMode::Sdes},
                    {"dtls_srtp", SecureMediaMode::Dtls}};

class BaresipCall : public testing::TestWithParam<int> {
protected:
    void SetUp() override {
        if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
        const auto& [name, mode] = kProtections[GetParam()];
        const std::string account = *name ? std::string(";mediaenc=") + name : "";
        baresip = std::make_unique<Baresip>("ausine,440", account,
                                            "module srtp.so\nmodule dtls_srtp.so\n");
        alice.run([&, mode = mode] {
            CallMediaSettings& wanted = alice.phone->wanted;
            wanted.secureAudioMode = mode;
            wanted.secureAudioRequired = mode != SecureMediaMode::None;
            wanted.secureAudioDefaultCryptoSuites = {flowmanager::AesGcm256,
                                                     flowmanager::AesCm128Tag80};
        });
    }
    std::unique_ptr<Baresip> baresip;
    SoundPhone alice;
};

TEST_P(BaresipCall, WeCall) {
    alice.run([&] { alice.phone->call(baresip->uri()); });
    ASSERT_TRUE(alice.waitFor("connected")) << alice.phone->manager->heard;
    alice.talk(1500);
    baresip->command("hangup");
    EXPECT_TRUE(alice.waitFor("terminated:RemoteBye")) << alice.phone->manager->heard;
    EXPECT_EQ(alice.phone->manager->audio.secureMode, kProtections[GetParam()].mode);
    expectBothHear(alice.end(), *baresip);
}

TEST_P(BaresipCall, WeAreCalled) {
    alice.run([&] { alice.phone->manager->on["incoming"] = [&] { alice.phone->answer(); }; });
    baresip->command("dial", "sip:alice@127.0.0.1:" + std::to_string(alice.phone->port()));
    ASSERT_TRUE(alice.waitFor("connected")) << alice.phone->manager->heard;
    alice.talk(1500);
    EXPECT_EQ(alice.phone->manager->audio.secureMode, kProtections[GetParam()].mode);
    alice.run([&] { alice.phone->manager->destroyParticipant(alice.phone->manager->asked); });
    EXPECT_TRUE(alice.waitFor("destroyed")) << alice.phone->manager->heard;
    expectBothHear(alice.end(), *baresip);
}

INSTANTIATE_TEST_SUITE_P(Protected, BaresipCall, testing::Range(0, 3));

}  // namespace
}  // namespace recon
