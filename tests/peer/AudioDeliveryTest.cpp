#include <atomic>

#include "TestPeer.h"

namespace Orvane::PeerConnection {
namespace {

TEST(AudioDelivery, GivesEachCallbackItsRateAndLength) {
    // Declared before the peers, the listeners are destroyed after them, so a late callback still
    // finds its target.
    Listener narrow(8000, 20), wide(16000, 0), full(48000, 1000);
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    for (TestPeer* peer : {&alice, &bob}) {
        for (int i = 0; i < 2; ++i) {
            peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
        }
    }
    std::vector<unsigned> ids;
    for (Listener* listener : {&narrow, &wide, &full}) {
        ids.push_back(bob.peers->addAudioCallback(bob.pc, listener->config));
    }
    // Refused in turn for the rate, for having no callback, for a length that is not a multiple of
    // 10 ms and for one above 1000 ms. The id 0 stands for refusal.
    for (const AudioCallbackConfig& refused :
         {AudioCallbackConfig{44100, narrow.config.callback, nullptr, 0},
          {48000, nullptr, nullptr, 0},
          {48000, narrow.config.callback, nullptr, 15},
          {48000, narrow.config.callback, nullptr, 1010}}) {
        EXPECT_EQ(bob.peers->addAudioCallback(bob.pc, refused), 0u);
    }
    agree(alice, bob);
    const auto count = [](Listener& listener) {
        const std::lock_guard lock(listener.mutex);
        return listener.lengths.size();
    };
    EXPECT_TRUE(bob.until([&] { return count(full) >= 4; }));
    // Bytes are rate times length times 2, for 16-bit samples of one channel: 8000 Hz for 20 ms
    // give 160 samples, or 320 bytes. Length 0 comes out as 10 ms, so 16000 Hz gives 320 too.
    for (const auto& [listener, bytes] :
         {std::pair(&narrow, 320u), {&wide, 320u}, {&full, 96000u}}) {
        const std::lock_guard lock(listener->mutex);
        for (const unsigned length : listener->lengths) EXPECT_EQ(length, bytes);
    }
    bob.peers->removeAudioCallback(bob.pc, ids[0]);
    const auto finals = [](Listener& listener) {
        const std::lock_guard lock(listener.mutex);
        return listener.finals;
    };
    EXPECT_TRUE(bob.until([&] { return finals(narrow) == 2; }));  // one for each stream
    EXPECT_EQ(finals(wide), 0);
    bob.release();
    // There is no waiting here: the last calls have to be over when release() returns.
    EXPECT_EQ(finals(wide), 2);
    EXPECT_EQ(finals(full), 2);
}

TEST(AudioDelivery, GoesOnWhenAnotherConnectionEnds) {
    Listener alicesVoice, nobody;
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1"), carol("127.0.0.1");
    const auto meet = [&](TestPeer& peer, const PeerConnectionMediaInfo& medium,
                          const Listener& listener) {
        for (TestPeer* end : {&peer, &bob}) {
            end->peers->configureMedia(end->pc, end->peers->createMediaStream(), medium);
        }
        bob.peers->addAudioCallback(bob.pc, listener.config);
        agree(peer, bob);
    };
    meet(alice, alice.audio, alicesVoice);
    EXPECT_TRUE(bob.until([&] { return alicesVoice.pitch(440) > .5; }));

    // Bob now has two connections. From here bob.pc is the new one, which meet() picks up through
    // its reference, while talk keeps the one to Alice. The new one needs its own handler and
    // settings.
    const auto talk = std::exchange(bob.pc, bob.peers->createPeerConnection());
    bob.peers->setHandler(bob.pc, &bob);
    bob.peers->setDefaultSettings(bob.pc, bob.settings);
    PeerConnectionMediaInfo pictures = carol.audio;
    pictures.mediaType = MediaType_Video;
    meet(carol, pictures, nobody);
    bob.heard.clear();
    bob.peers->close(bob.pc);
    bob.peers->createOffer(talk);
    EXPECT_TRUE(bob.hears("offer"));  // and has closed the other
    {
        const std::lock_guard lock(alicesVoice.mutex);
        // The sound recorded so far holds 440 Hz as well, and could satisfy the last check without
        // anything new arriving.
        alicesVoice.sound.clear();
    }
    EXPECT_TRUE(bob.until([&] { return alicesVoice.pitch(440) > .5; }));
}

/// A callback that takes two seconds, and uses the module when it wakes.
struct Sleeper {
    TestPeer* peer;
    std::atomic<bool> isInside{false}, isDone{false}, isFinal{false};

    static void onAudio(const AudioCallbackFrameInfo* info, unsigned, const void*) {
        auto* const self = static_cast<Sleeper*>(info->userData);
        // Noted before the early return, since every call after the first leaves on the next line.
        if (info->isFinal) self->isFinal = true;
        if (self->isInside.exchange(true)) return;
        std::this_thread::sleep_for(std::chrono::seconds(2));
        self->peer->peers->setHandler(self->peer->pc, nullptr);
        self->isDone = true;
    }
};

TEST(AudioDelivery, NeverHoldsUpThePhone) {
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    Sleeper sleeper{&bob};
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    const auto id = bob.peers->addAudioCallback(bob.pc, {48000, &Sleeper::onAudio, &sleeper, 0});
    agree(alice, bob);
    EXPECT_TRUE(bob.until([&] { return sleeper.isInside.load(); }));
    bob.heard.clear();
    bob.peers->removeAudioCallback(bob.pc, id);
    bob.peers->createOffer(bob.pc);
    EXPECT_TRUE(bob.hears("offer"));
    // The offer has come while the callback was still asleep, so neither removing it nor the offer
    // waited out the two seconds.
    EXPECT_FALSE(sleeper.isDone);
    bob.peers->close(bob.pc);
    // This cannot be left to the end of the test: sleeper is declared after bob and would be
    // destroyed first, with the callback still using it.
    bob.release();  // waits for the callback, and it for the worker
    EXPECT_TRUE(sleeper.isDone);
    EXPECT_TRUE(sleeper.isFinal);
}

}  // namespace
}  // namespace Orvane::PeerConnection
