#include "AiortcPeer.h"
#include "TestPeer.h"

namespace Orvane::PeerConnection {
namespace {

TEST(PeerConnection, TalksWithABrowserWhoeverCalls) {
    if (const char* missing = resip::AiortcPeer::prepare()) GTEST_SKIP() << missing;
    for (const char* role : {"offer", "answer"}) {
        resip::AiortcPeer browser({role});
        Listener listener;
        TestPeer we(resip::kOwnAddress, 1000);
        we.peers->configureMedia(we.pc, we.peers->createMediaStream(), we.audio);
        we.peers->addAudioCallback(we.pc, listener.config);
        if (role == std::string("offer")) {
            we.peers->setRemoteDescription(we.pc,
                                           {browser.read(), 0, SessionDescriptionType_Offer});
            we.peers->createAnswer(we.pc);
            ASSERT_TRUE(we.hears("answer")) << we.heard;
            we.peers->setLocalDescription(we.pc, we.created);
            browser.write(std::string(we.created.sdpString));
        } else {
            we.peers->createOffer(we.pc);
            ASSERT_TRUE(we.hears("offer")) << we.heard;
            we.peers->setLocalDescription(we.pc, we.created);
            browser.write(std::string(we.created.sdpString));
            we.peers->setRemoteDescription(we.pc,
                                           {browser.read(), 0, SessionDescriptionType_Answer});
        }
        EXPECT_TRUE(browser.says("hears 1000 Hz"));
        EXPECT_TRUE(we.until([&] { return listener.pitch(440) > 0.97; })) << we.heard;
        EXPECT_EQ(we.heard.find("error"), we.heard.npos) << we.heard;
    }
}

TEST(PeerConnection, TwoPhonesHearEachOther) {
    Listener atAlice(8000), atBob(48000, 0);
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    alice.peers->addAudioCallback(alice.pc, atAlice.config);
    bob.peers->addAudioCallback(bob.pc, atBob.config);
    agree(alice, bob);
    const auto bothHear = [&] { return atAlice.pitch(1000) > 0.97 && atBob.pitch(440) > 0.97; };
    EXPECT_TRUE(alice.until(bothHear)) << alice.heard << bob.heard;
}

}  // namespace
}  // namespace Orvane::PeerConnection
