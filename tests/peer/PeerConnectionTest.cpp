/*
 * Drives whole peer connections through offer, answer, media, errors and closing, against a
 * browser-like peer, relay servers or a second phone in the same process. A test usually
 * configures media, exchanges descriptions by hand or through agree, and then polls with until or
 * hears, which also deliver the pending events. What a peer was told gathers as words in its heard
 * string, and received sound is judged by its pitch. Tests that need outside programs or a network
 * of their own skip themselves when these cannot be had.
 */
#include <openssl/crypto.h>
#include <orvane/CompletionQueue.h>
#include <orvane/PeerConnectionEventManager.h>
#include <orvane/PeerConnectionManagerInternal.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <map>

#include "AiortcPeer.h"
#include "OwnNetwork.h"
#include "TestPeer.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/devices/MediaManagerInterface.h"
#include "media/engine/video/ViECapture.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/transport/Coturn.h"
#include "peer/PeerConnectionManagerInterface.h"
#include "sip/Dnsmasq.h"

namespace Orvane::PeerConnection {
namespace {

TEST(PeerConnection, TalksWithABrowserWhoeverCalls) {
    // A null result means the browser's side can run; otherwise the text says what is missing and
    // becomes the reason for skipping.
    if (const char* missing = resip::AiortcPeer::prepare()) GTEST_SKIP() << missing;
    // The last role decides who offers: in the first round the browser does and we answer, in the
    // second we offer and it answers.
    for (const std::vector<std::string>& roles :
         {std::vector<std::string>{"robot", "offer"}, {"answer"}}) {
        resip::AiortcPeer browser(roles);
        Listener listener;
        TestPeer we(resip::kOwnAddress, 1000);
        we.peers->configureMedia(we.pc, we.peers->createMediaStream(), we.audio);
        PeerConnectionMediaInfo pictures = we.audio;  // perhaps later
        pictures.mediaType = MediaType_Video;
        we.peers->configureMedia(we.pc, we.peers->createMediaStream(), pictures);
        we.peers->addAudioCallback(we.pc, listener.config);
        if (roles.back() == "offer") {
            we.peers->setRemoteDescription(we.pc,
                                           {browser.read(), 0, SessionDescriptionType_Offer});
            we.peers->createAnswer(we.pc);
            ASSERT_TRUE(we.hears("answer")) << we.heard;
            // Our description is put in force before the browser gets to read it, so we are
            // already set up when it reacts.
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
        we.peers->playSound(we.pc, "tone:5;duration=100", false);
        EXPECT_TRUE(we.hears("complete:")) << we.heard;
        // Our microphone file whistles at 1000 Hz and the browser is expected to send 440 Hz, so
        // neither side can pass by hearing itself.
        EXPECT_TRUE(we.until([&] { return listener.pitch(440) > 0.97; })) << we.heard;
        EXPECT_EQ(we.heard.find("error"), we.heard.npos) << we.heard;
    }
}

TEST(PeerConnection, ShowsABrowserPicturesAndSeesIts) {
    if (const char* missing = resip::AiortcPeer::prepare()) GTEST_SKIP() << missing;
    resip::AiortcPeer browser({"video", "offer"});
    webrtc::Viewer viewer;
    TestPeer we(resip::kOwnAddress);
    webrtc::PictureInput* input = nullptr;
    auto* const media =
        dynamic_cast<Media::MediaManagerInterface*>(Media::MediaManager::getInterface(we.phone));
    // The camera and the renderer are set up on the SDK's reactor, not on the test's thread. The
    // lambda fills input, which show later uses without checking it for null.
    media->phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        auto& stack = *media->getMediaStack();
        int camera = -1;
        stack.engine()->video().capture->AllocateExternalCaptureDevice(camera, input);
        stack.mixer().video().setCameraCaptureDevice(camera);
        stack.mixer().video().addVideoRenderer(-1, viewer.surface(), webrtc::SurfaceType::Control);
    }));
    we.audio.mediaType = MediaType_Video;
    we.peers->configureMedia(we.pc, we.peers->createMediaStream(), we.audio);
    we.peers->setRemoteDescription(we.pc, {browser.read(), 0, SessionDescriptionType_Offer});
    we.peers->createAnswer(we.pc);
    ASSERT_TRUE(we.hears("answer")) << we.heard;
    we.peers->setLocalDescription(we.pc, we.created);
    browser.write(std::string(we.created.sdpString));
    webrtc::VideoFramePool pool(20);
    int count = 0;
    const auto show = [&] {
        // Called once per turn of until, which sleeps 2 ms each time, so a picture goes out at
        // most about every 20 ms. The counter is passed along and differs for each picture.
        if (++count % 10 == 0) input->push(webrtc::TestPicture::make(pool, 640, 360, count));
    };
    EXPECT_TRUE(we.until([&] { return viewer.count() >= 20; }, 8000, show));
    // A condition that is never true makes until a plain wait: pictures keep flowing for another
    // 1.5 seconds, and the false it returns is of no interest.
    we.until([] { return false; }, 1500, show);
    EXPECT_TRUE(browser.says("heard"));
    EXPECT_EQ(we.heard.find("error"), we.heard.npos) << we.heard;
}

TEST(PeerConnection, TwoPhonesHearEachOther) {
    // The two listeners ask for different rates and frame lengths, 8000 Hz with the default 20 ms
    // and 48000 Hz with 0, so both settings are used in one call.
    Listener atAlice(8000), atBob(48000, 0);
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    alice.peers->addAudioCallback(alice.pc, atAlice.config);
    bob.peers->addAudioCallback(bob.pc, atBob.config);
    agree(alice, bob, true);
    const auto bothHear = [&] { return atAlice.pitch(1000) > 0.97 && atBob.pitch(440) > 0.97; };
    EXPECT_TRUE(alice.until(bothHear)) << alice.heard << bob.heard;
    // Waiting on alice delivers only her events. This short wait lets bob's handlers run too, so
    // that his pending words are in heard before the comparison.
    bob.until([] { return false; }, 10);
    // The whole sequence is compared: the offer arrives, the answer is made, and then one local
    // result comes for the provisional answer and one for the final answer, each with one medium.
    EXPECT_EQ(bob.heard, "remote:0 answer local:1 local:1 ");
}

TEST(PeerConnection, AnswersFromAnAddressThatLeadsToTheCaller) {
    if (!resip::enterOwnNetwork()) GTEST_SKIP() << "needs a network of its own";
    for (const std::string address : {resip::kOwnAddress, "127.0.0.1", "::1"}) {
        // Bob gets no local interface, so he has to find by himself an address that fits the one
        // alice offers from.
        TestPeer alice(address.c_str()), bob("");
        for (TestPeer* peer : {&alice, &bob}) {
            peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
        }
        agree(alice, bob);
        const resip::SdpContents answer{resip::Data(bob.created.sdpString.view())};
        // The connection address of the answer's first medium must be the very address alice uses,
        // whether ordinary, loopback or IPv6.
        EXPECT_EQ(answer.session().media()[0].connections()[0].address, address);
    }
}

TEST(PeerConnection, OffersSoundThoughNobodyStartedTheMedia) {
    // The last argument keeps the constructor from initializing the media stack; the offer must
    // have an audio section all the same.
    TestPeer peer("127.0.0.1", 0, false);
    peer.peers->configureMedia(peer.pc, peer.peers->createMediaStream(), peer.audio);
    peer.peers->createOffer(peer.pc);
    ASSERT_TRUE(peer.hears("offer")) << peer.heard;
    EXPECT_NE(peer.created.sdpString.view().find("m=audio"), std::string_view::npos);
}

TEST(PeerConnection, MediaMayComeWhileAnOfferIsMade) {
    TestPeer we("127.0.0.1");
    /// How many lines it has.
    const auto offer = [&] {
        // Without this the word from an earlier offer would satisfy hears at once, and the old
        // description would be counted.
        we.heard.clear();
        we.peers->createOffer(we.pc);
        // The medium is added right after the offer was asked for, and may or may not still get
        // into it.
        we.peers->configureMedia(we.pc, we.peers->createMediaStream(), we.audio);
        EXPECT_TRUE(we.hears("offer")) << we.heard;
        const resip::SdpContents offer{resip::Data(we.created.sdpString.view())};
        return offer.session().media().size();
    };
    we.peers->configureMedia(we.pc, we.peers->createMediaStream(), we.audio);
    EXPECT_EQ(offer(), 2u);  // the key takes its time
    const SessionDescription old = we.created;
    offer();
    offer();
    // Applies the first offer, with its two media, after two newer ones were made. Later offers
    // must not shrink to what it contained.
    we.peers->setLocalDescription(we.pc, old);
    // One medium was configured at the start and each call adds one, which makes five by the
    // fourth call. The fifth may come too late for this offer, so four is the least that must be
    // there.
    EXPECT_GE(offer(), 4u);
}

TEST(PeerConnection, FindsItsServerBeforehand) {
    if (!resip::Coturn::isInstalled() || !resip::Dnsmasq::isInstalled()) {
        GTEST_SKIP() << "needs coturn and dnsmasq";
    }
    // Held by pointer so that the name server can be ended in the middle of the test.
    auto names = std::make_unique<resip::Dnsmasq>(
        std::vector<std::string>{"--host-record=turn.test,127.0.0.1"});
    resip::DnsStub::setDefaultNameServers({names->address()});
    const int port = resip::freePort();
    const resip::Coturn server(port, {"--listening-ip=127.0.0.1", "--relay-ip=127.0.0.1"});
    Listener listener;
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    auto* const peers = dynamic_cast<PeerConnectionManagerInterface*>(alice.peers);
    // Asks for the name while the server still runs; the half second after it gives the answer
    // time to arrive.
    peers->preResolveNatTraversalServer("turn.test", port);
    alice.until([] { return false; }, 500);
    names.reset();  // nobody can be asked any more

    // The name is used only now, when no server can resolve it. A relay candidate in the offer
    // therefore shows that the earlier result was kept.
    alice.settings.natTraversalServerHostname = "turn.test";
    alice.settings.natTraversalServerPort = port;
    alice.settings.natTraversalServerUsername = resip::Coturn::kUser;
    alice.settings.natTraversalServerPassword = resip::Coturn::kPassword;
    alice.peers->setDefaultSettings(alice.pc, alice.settings);
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    bob.peers->addAudioCallback(bob.pc, listener.config);
    agree(alice, bob);
    const std::string offer(alice.created.sdpString);
    // Candidates of type relay are addresses allocated on a TURN server, so alice must have
    // reached hers before the offer was complete.
    EXPECT_NE(offer.find("typ relay"), offer.npos) << offer;
    EXPECT_TRUE(bob.until([&] { return listener.pitch(440) > 0.97; })) << bob.heard;
}

TEST(PeerConnection, TakesAnotherRelayWhenItsOwnRefusesOrForgetsIt) {
    if (!resip::Coturn::isInstalled()) GTEST_SKIP() << "needs coturn";
    if (!resip::enterOwnNetwork() || !resip::addSecludedHosts()) {
        GTEST_SKIP() << "needs a network of its own";
    }
    const int port = resip::freePort();
    const std::vector<std::string> arguments{"--listening-ip=10.9.9.1", "--relay-ip=10.9.9.1"};
    // Held by pointer because the server is stopped and started again later with the same port and
    // arguments.
    auto server = std::make_unique<resip::Coturn>(port, arguments);
    Listener atAlice, atBob;
    TestPeer alice(resip::kSecluded[0], 440), bob(resip::kSecluded[1], 1000);
    for (TestPeer* peer : {&alice, &bob}) {
        peer->settings.natTraversalServerHostname = resip::kOwnAddress;
        peer->settings.natTraversalServerPort = port;
        peer->settings.natTraversalServerUsername = resip::Coturn::kUser;
        // Both peers begin with a password that the server does not accept, so the first attempt
        // gets no relay.
        peer->settings.natTraversalServerPassword = "outdated";
        peer->peers->setDefaultSettings(peer->pc, peer->settings);
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
        peer->peers->addAudioCallback(peer->pc, (peer == &alice ? atAlice : atBob).config);
    }
    const auto doTalk = [&] { return atAlice.pitch(1000) > 0.97 && atBob.pitch(440) > 0.97; };
    const std::string noPath = "error:" + std::to_string(ErrorEvent::Reason_NoPath);
    const auto isTold = [&] {  // whoever's relay it was
        // The until that calls this delivers only alice's events. Bob's have to be processed here,
        // or an error told to him would stay unseen.
        bob.peers->process(PeerConnectionManager::kBlockingModeNonBlocking);
        return (alice.heard + bob.heard).find(noPath) != std::string::npos;
    };
    agree(alice, bob);
    // The right password is handed over while the first attempt is still failing. It serves the
    // second agree, which starts from these settings.
    for (TestPeer* peer : {&alice, &bob}) {  // it has news before the path is given up
        peer->settings.natTraversalServerPassword = resip::Coturn::kPassword;
        peer->peers->setDefaultSettings(peer->pc, peer->settings);
    }
    EXPECT_TRUE(alice.until(isTold)) << alice.heard << "/ " << bob.heard;
    // Also clears what both have heard, so the later wait for the same error cannot be met by the
    // one from this round.
    agree(alice, bob);
    ASSERT_TRUE(alice.until(doTalk)) << alice.heard << "/ " << bob.heard;

    // The old server must be gone before the new one takes the port. Assigning the new one
    // directly would construct it while the old one still ran.
    server = nullptr;
    server = std::make_unique<resip::Coturn>(port, arguments);
    // The new process knows nothing of the relays that its predecessor had given out, so the
    // running call loses its path and one of the two must be told.
    EXPECT_TRUE(alice.until(isTold)) << alice.heard << "/ " << bob.heard;
    agree(alice, bob);
    EXPECT_TRUE(alice.until(doTalk)) << alice.heard << "/ " << bob.heard;
}

TEST(PeerConnection, LeavesNothingBehind) {
    TestPeer alice("127.0.0.1", 440);
    const auto descriptors = [] {
        // Counts the entries for this process's open descriptors. The one that the listing itself
        // opens is included in both counts and cancels out.
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    const auto openAndClose = [&](int times) {
        for (int i = 0; i < times; ++i) {
            // Lives for one round only, while the connection holds a pointer to it. That is why
            // the round must not end before the final callback.
            Listener listener;
            const auto pc = alice.peers->createPeerConnection();
            // Events of the new connection go to alice's handler as well, so created and hears
            // serve it just like her own connection.
            alice.peers->setHandler(pc, &alice);
            alice.peers->setDefaultSettings(pc, alice.settings);
            alice.peers->configureMedia(pc, alice.peers->createMediaStream(), alice.audio);
            alice.peers->addAudioCallback(pc, listener.config);
            alice.heard.clear();
            alice.peers->createOffer(pc);
            ASSERT_TRUE(alice.hears("offer")) << alice.heard;
            alice.peers->setLocalDescription(pc, alice.created);
            alice.peers->close(pc);
            alice.peers->setHandler(pc, nullptr);
            // Closing finishes in its own time. Exactly one final callback shows that the audio
            // side is done with the listener, which may then be destroyed.
            ASSERT_TRUE(alice.until([&] {
                const std::lock_guard lock(listener.mutex);
                return listener.finals == 1;
            }));
        }
        // A little time for descriptors that are closed after the last callback.
        alice.until([] { return false; }, 200);
    };
    // The first rounds may open descriptors that stay for good. Counting after them leaves only
    // growth per connection, which a hundred more rounds would make visible.
    openAndClose(30);  // each thread has its descriptors now
    const auto before = descriptors();
    openAndClose(100);
    EXPECT_LE(descriptors(), before);
}

TEST(PeerConnection, LetsTheApplicationExitAtAnyMoment) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the sanitizer wants every thread to have ended";
#endif
    // In this style GoogleTest runs the test program anew for the child instead of only forking,
    // so the child does not inherit a process whose other threads are missing.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const int ms : {0, 2, 5, 20}) {  // meanwhile a thread makes the key
        const auto leave = [ms] {
#ifdef __SANITIZE_ADDRESS__
            // Exit handlers run in reverse order of registration. This one was registered before
            // OPENSSL_cleanup and so ends the process only after that has run.
            std::atexit([] { std::_Exit(0); });  // what a thread still works with is no leak
#endif
            std::atexit(&OPENSSL_cleanup);  // as in programs that used OpenSSL before us
            // Created after the handler was registered, so any exit handlers that it adds will run
            // before OpenSSL is cleaned up.
            TestPeer we(resip::kOwnAddress);
            std::this_thread::sleep_for(std::chrono::milliseconds(ms));
            // Exiting does not destroy local objects, so the phone is never released and its
            // threads may still be working while the exit handlers run.
            std::exit(0);
        };
        // The child must end by itself with code 0; a crash would end it by a signal and fail the
        // check.
        EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "") << ms;
    }
}

TEST(PeerConnection, TellsOnceWhatCannotBe) {
    TestPeer alice("127.0.0.1"), bob("127.0.0.1");
    const auto hearsOnly = [](TestPeer& peer, const std::string& words) {
        // Waits until enough characters have come and then compares the whole text, so a wrong or
        // additional word before the expected one fails too. A surplus word that comes later
        // spoils the next comparison.
        const bool came = peer.until([&] { return peer.heard.size() >= words.size(); });
        EXPECT_TRUE(came && peer.heard == words) << peer.heard << "and not " << words;
        peer.heard.clear();
    };
    alice.peers->createOffer(alice.pc);  // no medium
    hearsOnly(alice, "error:1 ");
    alice.peers->createAnswer(alice.pc);
    hearsOnly(alice, "error:2 ");
    // The texts here and in the next call are broken in different ways, and the two directions
    // must report different reasons, 3 and 4.
    alice.peers->setLocalDescription(alice.pc, {"v=0", 0, SessionDescriptionType_Offer});
    hearsOnly(alice, "error:3 ");
    alice.peers->setRemoteDescription(alice.pc, {"v=0\r\nx", 0, SessionDescriptionType_Offer});
    hearsOnly(alice, "error:4 ");
    PeerConnectionMediaInfo unknown = alice.audio;
    // A codec of this name does not exist, so the whole medium must be refused although a valid
    // configuration was copied.
    unknown.codecs.push_back({"nothing", 8000});
    alice.peers->configureMedia(alice.pc, alice.peers->createMediaStream(), unknown);
    hearsOnly(alice, "error:0 ");

    // Whose key is not the one that was announced is no peer.
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    alice.peers->createOffer(alice.pc);
    ASSERT_TRUE(alice.hears("offer"));
    alice.peers->setLocalDescription(alice.pc, alice.created);
    std::string forged(alice.created.sdpString);
    // The prefix has 14 characters, so the search from at + 15 starts inside the name of the hash
    // and finds the first colon between hex pairs. Two characters before it is the first pair: in
    // "sha-256 3A:5F" that is 3A.
    const auto at = forged.find("a=fingerprint:");
    const auto digits = forged.find(':', at + 15) - 2;
    // Writes 00 over the pair, or 11 if it was 00 already, so the fingerprint is certain to differ
    // while its form stays valid.
    forged.replace(digits, 2, forged.compare(digits, 2, "00") == 0 ? "11" : "00");
    // Only bob gets the forged text. Alice has set her genuine one, so the key she presents cannot
    // match what he was told.
    bob.peers->setRemoteDescription(bob.pc, {forged, 0, SessionDescriptionType_Offer});
    bob.peers->createAnswer(bob.pc);
    ASSERT_TRUE(bob.hears("answer"));
    bob.peers->setLocalDescription(bob.pc, bob.created);
    alice.peers->setRemoteDescription(alice.pc, bob.created);
    EXPECT_TRUE(bob.hears("error:6")) << bob.heard;

    alice.peers->close(alice.pc);
    const PeerConnectionHandle nobody = 0;
    // A handler for handle 0 receives what is reported for connections that do not exist.
    alice.peers->setHandler(nobody, &alice);
    // Lets late events of the closed connection arrive before heard is cleared, since the
    // comparisons that follow tolerate no other word.
    alice.until([] { return false; }, 100);
    alice.heard.clear();
    alice.peers->createOffer(nobody);
    hearsOnly(alice, "error:1 ");
    alice.peers->configureMedia(nobody, alice.peers->createMediaStream(), alice.audio);
    hearsOnly(alice, "error:0 ");
    // A handle is returned even though the connection is unknown; the failure arrives later as an
    // event that carries it.
    const auto sound = alice.peers->playSound(nobody, "tone:5", false);
    hearsOnly(alice, "failure:" + std::to_string(sound) + ":peer connection handle not found ");
}

TEST(PeerConnection, TellsThatNobodyAnswersOnTheWay) {
    TestPeer alice("127.0.0.1"), bob("127.0.0.1");
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
    }
    alice.peers->createOffer(alice.pc);
    ASSERT_TRUE(alice.hears("offer"));
    alice.peers->setLocalDescription(alice.pc, alice.created);
    bob.peers->setRemoteDescription(bob.pc, alice.created);
    bob.peers->createAnswer(bob.pc);
    ASSERT_TRUE(bob.hears("answer"));
    // Bob's phone goes away after making the answer, but its text remains in created. Alice thus
    // gets a well-formed answer whose addresses nobody serves.
    bob.release();
    alice.peers->setRemoteDescription(alice.pc, bob.created);
    // The sound is accepted while the path is still being looked for, and has to fail with its own
    // event once there is none.
    const auto sound = alice.peers->playSound(alice.pc, "tone:5", false);
    EXPECT_TRUE(alice.hears("error:5")) << alice.heard;
    EXPECT_TRUE(alice.hears("failure:" + std::to_string(sound) + ":There is no path"));
}

TEST(PeerConnection, AnswersAtCompletionUris) {
    TestPeer alice("127.0.0.1");
    std::atomic<int> count{0};
    std::map<std::string, std::string> answers;
    // Webhooks take one untyped pointer, so both targets travel in this pair. It must stay in
    // place until the last completion has come.
    std::pair context(&answers, &count);
    auto* const queue = CompletionQueue::getInterface(alice.phone);
    for (const char* uri : {"good", "refused", "bad", "unknown"}) {
        queue->registerWebhook(
            uri,
            [](const CompletionResult& result, void* given) {
                const auto& [answers, count] = *static_cast<decltype(context)*>(given);
                (*answers)[std::string(result.uri)] = std::to_string(result.status) +
                                                      std::string(result.error) +
                                                      std::string(result.result);
                // Counted only after the answer is stored. As the counter is atomic, a test that
                // reads 4 also sees all four entries complete.
                ++*count;
            },
            &context);
    }
    const auto stream = alice.peers->createMediaStream();
    // Uses a fresh description instead of alice.audio, which demands encryption; the JSON expected
    // below shows the unencrypted defaults.
    PeerConnectionMediaInfo clear;
    clear.codecs.push_back({"opus", 48000});
    alice.peers->configureMedia(alice.pc, stream, clear);
    alice.peers->createOffer(alice.pc);
    ASSERT_TRUE(alice.hears("offer"));
    alice.peers->setLocalDescription(alice.pc, alice.created, "good");
    // The same text is passed as an answer though no offer has come from the other side, so it
    // must be refused.
    alice.peers->setLocalDescription(
        alice.pc, {alice.created.sdpString, 0, SessionDescriptionType_Answer}, "refused");
    alice.peers->setRemoteDescription(alice.pc, {"v=0", 0, SessionDescriptionType_Answer}, "bad");
    alice.peers->setRemoteDescription(0, alice.created, "unknown");
    ASSERT_TRUE(alice.until([&] { return count == 4; }));
    EXPECT_TRUE(alice.hears("local:1"));
    // The three failures went to their webhooks alone: the handler heard no error, just the offer
    // and the one success.
    EXPECT_EQ(alice.heard, "offer local:1 ");
    const std::string& good = answers["good"];
    const auto id = good.find("\"mediaStreamId\":");
    // Status, error and result are joined without separators, so a success begins with 0 and goes
    // straight on to the JSON. The comparison stops before mediaStreamId.
    EXPECT_EQ(good.substr(0, id),
              "0{\"mediaInfo\":[{\"codecs\":[{\"codecFrequency\":48000,\"codecPayloadName\":"
              "\"opus\"}],\"label\":\"\",\"mediaDirection\":\"MediaDirection_SendRecv\","
              "\"mediaEncryptionOptions\":{\"mediaCryptoSuite\":1,\"mediaCryptoSuites\":[],"
              "\"mediaEncryptionMode\":\"MediaEncryptionMode_Unencrypted\","
              "\"secureMediaRequired\":false},\"mediaStream\":" +
                  std::to_string(stream) + ",");
    EXPECT_EQ(answers["bad"].find("-2147483647"), 0u);
    EXPECT_NE(answers["bad"].find("no o= line"), std::string::npos);
    EXPECT_EQ(answers["refused"], "-1setLocalDescription failed");
    EXPECT_EQ(answers["unknown"], "-2147483647unknown peer connection handle");
}

TEST(PeerConnection, EndsWithAPhoneThatACompletionReleases) {
    TestPeer alice("127.0.0.1");
    AudioCallbackConfig listener;
    listener.callback = [](const AudioCallbackFrameInfo*, unsigned int, const void*) {};
    alice.peers->addAudioCallback(alice.pc, listener);
    std::promise<void> released;
    std::pair context(&alice, &released);
    CompletionQueue::getInterface(alice.phone)
        ->registerWebhook(
            "last",
            [](const CompletionResult&, void* given) {
                const auto& [peer, released] = *static_cast<decltype(context)*>(given);
                // Releases the phone from inside a callback of that very phone. It also sets the
                // pointer to null, so the destructor has nothing left to release.
                peer->release();
                released->set_value();
            },
            &context);
    alice.peers->setRemoteDescription(0, {}, "last");
    // The test's thread only waits here and processes no events, so the completion must be run by
    // another thread. A deadlock in the release would show as a timeout.
    EXPECT_EQ(released.get_future().wait_for(std::chrono::seconds(20)), std::future_status::ready);
}

TEST(PeerConnection, NoticesSilenceAndKeepsItsQueues) {
    TestPeer alice("127.0.0.1", 440), bob("127.0.0.1", 1000);
    auto* const queues = PeerConnectionEventManager::getInterface(alice.peers);
    EventQueueRegistration queue;
    // Registered before any offer is made, so the queue holds the events of the exchange from its
    // beginning.
    queues->registerEventQueue(queue, {});
    for (TestPeer* peer : {&alice, &bob}) {
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), peer->audio);
        PeerConnectionMediaInfo camera = peer->audio;  // alice only shows hers
        camera.mediaType = MediaType_Video;
        camera.mediaDirection = peer == &alice ? MediaDirection_SendOnly : MediaDirection_RecvOnly;
        peer->peers->configureMedia(peer->pc, peer->peers->createMediaStream(), camera);
    }
    // A second connection that is never used or closed; at the end it must be the one that a
    // refresh reports.
    const auto second = alice.peers->createPeerConnection();
    agree(alice, bob);
    dynamic_cast<PeerConnectionManagerInternal*>(alice.peers)
        ->setMediaInactivityTimeoutMsecs(0, 1000);
    alice.peers->startIncomingMediaInactivityMonitor(alice.pc);
    // Longer than the timeout of 1000 ms. Bob's sound keeps arriving, and the picture stream that
    // alice only sends on must not count as silence.
    alice.until([] { return false; }, 2500);
    EXPECT_EQ(alice.heard.find("inactive"), alice.heard.npos);
    bob.audio.mediaDirection = MediaDirection_Inactive;
    // With his phone gone nothing arrives any more, and now the monitor has to speak up.
    bob.release();
    EXPECT_TRUE(alice.hears("inactive")) << alice.heard;

    const auto types = [&] {
        orv::vector<PeerConnectionSnapshot> snapshots;
        queues->getEvents(queue.queueId, 0, snapshots, 2000);
        return snapshots;
    };
    const auto events = types();
    // Stops the test here if there are too few events, because the next lines index the first
    // three.
    ASSERT_GE(events.size(), 3u);
    EXPECT_EQ(events[0].triggerEvent, EventType_CreateOfferResult);
    EXPECT_EQ(std::string(events[0].resultSdp.sdpString), std::string(alice.created.sdpString));
    EXPECT_EQ(events[1].signalingState, SignalingState_HaveLocalOffer);
    EXPECT_EQ(events[1].resultMediaInfo.size(), 2u);
    EXPECT_EQ(events[2].signalingState, SignalingState_Stable);
    EXPECT_EQ(events[2].settings.rtcpMux, true);

    alice.peers->close(alice.pc);
    // Asks for the present state anew. The closed connection must not appear in it, which leaves
    // one snapshot.
    queues->requestRefresh(queue.queueId);
    const auto open = types();
    ASSERT_EQ(open.size(), 1u);
    EXPECT_EQ(open[0].handle, second);
}

}  // namespace
}  // namespace Orvane::PeerConnection
