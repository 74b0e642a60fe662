/*
 * Plays sounds into a connection and checks that each is reported as started, complete or failed,
 * and that the other side hears it. The fixture builds two silent peers and a listener at bob's
 * end, but leaves the exchange of descriptions to the test, since one of them plays before there
 * is a path. Events are matched by the handle that play returns.
 */
#include "TestPeer.h"

namespace Orvane::PeerConnection {
namespace {

// The space at the end closes the number, so waiting for handle 1 is not satisfied by an event for
// handle 12.
std::string word(const char* what, PlaySoundHandle sound) {
    return what + std::to_string(sound) + ' ';
}

/// Bob listens to Alice, who is silent but for what she plays.
class PeerSounds : public testing::Test {
protected:
    PeerSounds() {
        for (TestPeer* peer : {&alice, &bob}) {
            peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
        }
        bob.peers->addAudioCallback(bob.pc, atBob.config);
    }
    PlaySoundHandle play(const std::string& resource, bool repeat = false) {
        return alice.peers->playSound(alice.pc, resource, repeat);
    }
    /// How long he has heard something.
    int heardMs() {
        const std::lock_guard lock(atBob.mutex);
        // Counts samples louder than 300 in either direction and divides by 48, the samples in a
        // millisecond at 48000 Hz: 43200 loud ones make 900 ms. Samples near the zero crossings of
        // a tone are left out, so the result falls a little short.
        const auto loud = std::count_if(atBob.sound.begin(), atBob.sound.end(),
                                        [](int sample) { return std::abs(sample) > 300; });
        return static_cast<int>(loud / 48);
    }

    // Stands before the peers so that it is destroyed after them; bob's phone keeps a pointer to
    // it.
    Listener atBob;
    TestPeer alice{"127.0.0.1"}, bob{"127.0.0.1"};
};

TEST_F(PeerSounds, LoseNothingWhileTheConnectionIsMade) {
    const std::string greeting = alice.folder.tone(440, 48000, 900);
    alice.peers->createOffer(alice.pc);
    ASSERT_TRUE(alice.hears("offer"));
    alice.peers->setLocalDescription(alice.pc, alice.created);
    const auto early = play("file:" + greeting);  // nobody can hear it yet
    const auto second = play("file:" + greeting);
    bob.peers->setRemoteDescription(bob.pc, alice.created);
    bob.peers->createAnswer(bob.pc);
    ASSERT_TRUE(bob.hears("answer"));
    // The answer has not been given to alice yet, so neither sound may have begun.
    EXPECT_EQ(alice.heard.find("started"), alice.heard.npos);
    bob.peers->setLocalDescription(bob.pc, bob.created);
    alice.peers->setRemoteDescription(alice.pc, bob.created);

    EXPECT_TRUE(alice.hears(word("started:", early))) << alice.heard;
    EXPECT_TRUE(alice.hears(word("complete:", early))) << alice.heard;
    // The second sound was asked for while the first was still waiting, and must be refused, not
    // queued behind it.
    EXPECT_TRUE(alice.hears("failure:" + std::to_string(second) + ":concurrent")) << alice.heard;
    alice.until([&] { return heardMs() > 840; }, 1000);
    // The tone lasts 900 ms, so at most about 60 ms may be missing, quiet samples included.
    EXPECT_GT(heardMs(), 840);
    EXPECT_GT(atBob.pitch(440), 0.9);
}

TEST_F(PeerSounds, EndOnceEach) {
    agree(alice, bob);
    const auto digit = play("tone:5;duration=100");
    EXPECT_TRUE(alice.hears(word("complete:", digit))) << alice.heard;
    const auto sequence = play("seq:tone=1000,0,300;silence=100");
    EXPECT_TRUE(alice.hears(word("complete:", sequence))) << alice.heard;
    EXPECT_GT(heardMs(), 200);
    const auto music = play("file:" + alice.folder.tone(700), true);
    const auto silence = play("silence:", true);
    EXPECT_TRUE(alice.hears(word("started:", silence))) << alice.heard;
    alice.peers->stopPlaySound(alice.pc, music);
    // The second stop of the same sound must have no effect.
    alice.peers->stopPlaySound(alice.pc, music);
    alice.peers->stopPlaySound(alice.pc, silence);
    EXPECT_TRUE(alice.hears(word("complete:", silence))) << alice.heard;
    // First and last occurrence coincide, so the completion was told no more than once. Waiting
    // for the silence to end first gives a surplus one time to arrive.
    EXPECT_TRUE(alice.heard.find(word("complete:", music)) ==
                alice.heard.rfind(word("complete:", music)));

    struct Refused {
        const char* resource;
        bool repeat;
        const char* why;
    };
    // Each row has the resource, the repeat flag and the error text. The flag matters: a tone is
    // refused with it and silence without it.
    for (const Refused& refused : std::initializer_list<Refused>{
             {"", false, "resource URI is empty"},
             {"tone:5", true, "repeat=true is not supported for tone URIs"},
             {"silence:", false, "silence requires repeat=true"},
             {"seq:tone=440,0", false, "sequence URI duration could not be determined"},
             {"seq:", false, "sequence URI duration could not be determined"},
             {"file:/nowhere.wav", false, "failed to start file playback"},
             {"http://x", false, "unsupported resource URI scheme"}}) {
        const auto sound = play(refused.resource, refused.repeat);
        EXPECT_TRUE(alice.hears(word("failure:", sound).substr(0, 12) + ":" + refused.why))
            << refused.resource << alice.heard;
    }
    // One that plays while its connection closes has no end, and does no harm.
    play("file:" + alice.folder.tone(700), true);
    alice.peers->close(alice.pc);
    // Bob did not close anything himself; he must learn of it from alice's side.
    EXPECT_TRUE(bob.hears("error:7")) << bob.heard;
}

}  // namespace
}  // namespace Orvane::PeerConnection
