/*
 * Negotiates calls between complete sessions, two of ours or one and an aiortc peer, and checks
 * the descriptions, the events and the sound or pictures that arrive. A `Side` holds engine, flows
 * and session; the test thread waits in `run` while the worker acts, and carries descriptions as
 * text from one side to the other. Callbacks add words to `heard`, which `waitFor` polls and
 * `create` clears, so a test sees the events since that side last made a description. Recorded
 * sound is read after `end` has taken the engine down.
 */
#include "media/session/AVOfferAnswerSession.h"

#include <gtest/gtest.h>
#include <orvane/MediaTransportsReactorFactory.h>

#include <regex>

#include "AiortcPeer.h"
#include "Pitch.h"
#include "media/TestPicture.h"
#include "media/Viewer.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/engine/TestFolder.h"
#include "media/engine/video/ViECapture.h"
#include "media/stack/EngineInterfaces.h"
#include "media/stack/MediaStackImpl.h"
#include "media/stack/MixerImpl.h"
#include "media/transport/FlowManager.h"
#include "media/transport/MediaTransportsReactorFactoryInterface.h"
#include "media/transport/TestStream.h"
#include "reactor/Reactor.h"

namespace recon {
namespace {

using resip::AiortcPeer;
using resip::SdpContents;
using Session = AVOfferAnswerSession;
using SdpType = Session::SdpType;

/// One side, with an engine of its own that whistles. Everything is done on its worker.
class Side final : public Session::Listener {
public:
    explicit Side(const char* address, double hertz = 0) {
        reactors->initialize();
        worker->start();
        // Flows and session are built on what comes before them, and the settings are applied
        // before a test can add media. With 0 hertz there is no sound file to play, so the side is
        // silent but still records what it hears.
        run([&] {
            stack = std::make_shared<webrtc_recon::MediaStackImpl>(*worker, *reactors);
            stack->config().audioLayer = webrtc::AudioLayer::File;
            stack->setAudioDeviceFile(hertz == 0 ? "" : folder.tone(hertz), folder / "heard.wav");
            EXPECT_TRUE(stack->initialize());
            flows = std::make_unique<flowmanager::FlowManager>(*reactors);
            session = std::make_shared<Session>(stack, *flows, *worker, *this);
            settings.localInterface = address;
            EXPECT_EQ(session->applySettings(settings), 0);
        });
    }
    ~Side() {
        // The worker must still run here, since `end` does its work there. After an explicit `end`
        // the pointers are empty, and a second one changes nothing.
        end();
        worker->release();
    }

    template <typename Work, typename Result = std::invoke_result_t<Work>>
    Result run(Work work) {
        // `execute` has to return only when the work is done: the lambdas refer to locals, and
        // `result` is read right after it. `void` needs a branch of its own because no variable
        // can hold it.
        if constexpr (std::is_void_v<Result>) {
            worker->execute(resip::makeStaticReadCallback(std::move(work)));
        } else {
            Result result{};
            worker->execute(resip::makeStaticReadCallback([&] { result = work(); }));
            return result;
        }
    }
    /// For the sound of medium "7".
    void useDtls(int natTraversalMode) {
        run([&] {
            settings.natTraversalMode = natTraversalMode;
            session->applySettings(settings);
            Session::MediaOptions options;
            options.encryption = SecureMediaMode::Dtls;
            session->configureAudioStream("7", MediaDirection::SendReceive, options);
        });
    }
    bool waitFor(const std::string& word) {
        // Looks 500 times, 10 ms apart, so for about 5 seconds. It asks on the worker, where the
        // callbacks write, so that `heard` is not read while it changes. A word that came earlier
        // counts too.
        for (int i = 0; i < 500; ++i) {
            if (run([&] { return heard.find(word) != heard.npos; })) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }
    /// What `createOffer` or `createAnswer` makes, as text; "" when it is refused.
    std::string create(SdpType type) {
        const int result = run([&] {
            // An older "sdp" would end the wait below at once, with the previous description still
            // in `created`. Earlier "usable" and "failed" are lost as well, so a test has to look
            // for them before it creates again.
            heard.clear();
            return type == SdpType::Offer ? session->createOffer() : session->createAnswer();
        });
        // Empty also when no description has come within the time of `waitFor`.
        if (result != 0 || !waitFor("sdp")) return "";
        return run([&] { return created.bodyData(); });
    }
    int set(SdpType type, const std::string& sdp, bool isOurs) {
        return run([&] {
            const SdpContents description{resip::Data(sdp)};
            return isOurs ? session->setLocalDescription(description, type)
                          : session->setRemoteDescription(description, type);
        });
    }
    void end() {
        run([&] {
            // The session was given a reference to `flows`, so it goes first; the order is the
            // reverse of that in the constructor.
            session.reset();
            flows.reset();
            stack.reset();
        });
    }

    const webrtc::TestFolder folder;
    resip::Reactor* const worker = new resip::Reactor("worker");
    Orvane::Media::MediaTransportsReactorFactoryInterface* const reactors =
        static_cast<Orvane::Media::MediaTransportsReactorFactoryInterface*>(
            Orvane::Media::MediaTransportsReactorFactory::create());
    Session::Settings settings;
    std::shared_ptr<webrtc_recon::MediaStackImpl> stack;
    std::unique_ptr<flowmanager::FlowManager> flows;
    std::shared_ptr<Session> session;
    SdpContents created;
    // One word for each event, ended by a space, such as "sdp usable7 failed1:0 ". The number
    // behind the colon is the value of `StreamFailure`.
    std::string heard;

private:
    void onSdpReady(SdpType, const SdpContents& sdp) override {
        created = sdp;
        heard += "sdp ";
    }
    void onMediaStreamReady(bool fromLocal, bool) override {
        heard += fromLocal ? "local " : "remote ";
    }
    void onMediaStreamUsable(const resip::Data& handle) override {
        heard += "usable" + handle.toString() + ' ';
    }
    void onMediaStreamFailed(const resip::Data& handle, Session::StreamFailure failure) override {
        heard +=
            "failed" + handle.toString() + ':' + std::to_string(static_cast<int>(failure)) + ' ';
    }
    void onPeerLeft() override { heard += "left "; }
};

/// One exchange between two of ours. False when the answerer refuses.
bool agree(Side& offerer, Side& answerer) {
    // The answer is in force at the answerer before the offerer sees it, so the answerer may begin
    // to connect first. Both sides have called `create` on the way, so what they have heard
    // afterwards belongs to this exchange.
    const std::string offer = offerer.create(SdpType::Offer);
    if (offerer.set(SdpType::Offer, offer, true) != 0) return false;
    if (answerer.set(SdpType::Offer, offer, false) != 0) return false;
    const std::string answer = answerer.create(SdpType::Answer);
    if (answer.empty() || answerer.set(SdpType::Answer, answer, true) != 0) return false;
    return offerer.set(SdpType::Answer, answer, false) == 0;
}

std::size_t count(const std::string& text, const std::string& word) {
    std::size_t found = 0;
    for (auto at = text.find(word); at != text.npos; at = text.find(word, at + 1)) ++found;
    return found;
}

TEST(AVOfferAnswerSession, TalksWithABrowserInEveryTurn) {
    // Null means that the aiortc peer can run; otherwise it is the reason why the test is skipped.
    if (const char* missing = AiortcPeer::prepare()) GTEST_SKIP() << missing;
    // The roles are those of the peer, one for each turn: where it has "answer", we offer.
    for (const std::vector<std::string>& roles :
         {std::vector<std::string>{"offer", "answer", "offer"}, {"answer", "offer", "answer"}}) {
        AiortcPeer peer(roles);
        Side side(resip::kOwnAddress, 1000);
        side.run([&] {
            side.settings.natTraversalMode = 4;
            side.settings.rtcpMux = true;
            side.session->applySettings(side.settings);
            Session::MediaOptions options;
            options.encryption = SecureMediaMode::Dtls;
            options.secureMediaRequired = true;
            side.session->configureAudioStream("7", MediaDirection::SendReceive, options);
        });
        for (int turn = 0; turn < static_cast<int>(roles.size()); ++turn) {
            const bool weOffer = roles[static_cast<std::size_t>(turn)] == "answer";
            if (weOffer) {
                const std::string offer = side.create(SdpType::Offer);
                ASSERT_EQ(side.set(SdpType::Offer, offer, true), 0) << offer;
                peer.write(offer, turn);
                ASSERT_EQ(side.set(SdpType::Answer, peer.read(turn), false), 0);
            } else {
                ASSERT_EQ(side.set(SdpType::Offer, peer.read(turn), false), 0);
                const std::string answer = side.create(SdpType::Answer);
                ASSERT_EQ(side.set(SdpType::Answer, answer, true), 0) << answer;
                // Who has begun with DTLS stays who does.
                const char* setup = roles[0] == "offer" ? "setup:active" : "setup:passive";
                // If the peer offers first, we answer in turns 0 and 2 and are active in both. If
                // it answers first, it has taken the active part, and our answer in turn 1 has to
                // be passive.
                EXPECT_NE(answer.find(setup), answer.npos) << answer;
                peer.write(answer, turn);
            }
            EXPECT_TRUE(peer.says("turn " + std::to_string(turn)));
            // Asked for in the first turn only: the next `create` clears the word, and a transport
            // that simply goes on need not report it again.
            EXPECT_TRUE(turn != 0 || side.waitFor("usable7")) << side.heard;
        }
        EXPECT_TRUE(peer.says("connected"));
        EXPECT_TRUE(peer.says("heard"));
        EXPECT_EQ(side.heard.find("failed"), side.heard.npos) << side.heard;
    }
}

TEST(AVOfferAnswerSession, LeavesTheHandshakeToAPeerThatMovesBeforeIt) {
    Side we("127.0.0.1"), peer("127.0.0.1"), movedPeer("127.0.0.1");
    for (Side* side : {&we, &peer, &movedPeer}) side->useDtls(0);
    const std::string offer = we.create(SdpType::Offer);
    ASSERT_EQ(we.set(SdpType::Offer, offer, true), 0);
    ASSERT_EQ(peer.set(SdpType::Offer, offer, false), 0);
    // A first answer chooses the active part. This one is not set at `peer` itself, so the
    // handshake has not begun when the other offer comes.
    const std::string answer = peer.create(SdpType::Answer);
    ASSERT_NE(answer.find("setup:active"), answer.npos) << answer;
    ASSERT_EQ(we.set(SdpType::Answer, answer, false), 0);
    // This offer comes from another side with an engine and session of its own. A first answer to
    // it would be active, like that of `peer` above, but we have to keep the passive part that the
    // first exchange gave us.
    ASSERT_EQ(we.set(SdpType::Offer, movedPeer.create(SdpType::Offer), false), 0);
    const std::string ours = we.create(SdpType::Answer);
    EXPECT_NE(ours.find("setup:passive"), ours.npos) << ours;
}

TEST(AVOfferAnswerSession, HearsThePeerAfterOneThatLeftBeforeTheHandshake) {
    Side we("127.0.0.1"), former("127.0.0.1"), next("127.0.0.1");
    for (Side* side : {&we, &former, &next}) side->useDtls(4);
    ASSERT_EQ(we.set(SdpType::Offer, former.create(SdpType::Offer), false), 0);
    // Gone before we answer, so our handshake as the active side meets nobody. It must not stand
    // in the way of `next`, with whom a whole new exchange follows.
    former.end();
    ASSERT_EQ(we.set(SdpType::Answer, we.create(SdpType::Answer), true), 0);  // ours to begin
    ASSERT_TRUE(agree(we, next));
    EXPECT_TRUE(we.waitFor("usable7")) << we.heard;
    EXPECT_TRUE(next.waitFor("usable7")) << next.heard;
}

/// As when a media server begins anew before it has cleared away its old end.
TEST(AVOfferAnswerSession, HearsTheNextPeerWhileTheFormerOneStillAnswers) {
    // The next peer comes with the mode of the former one and then with another. `former` is not
    // ended in between, so packets of both can reach us at the same time.
    for (const int natTraversalOfNext : {4, 0}) {
        SCOPED_TRACE(natTraversalOfNext);
        Side we("127.0.0.1"), former("127.0.0.1"), next("127.0.0.1");
        for (Side* side : {&we, &former}) side->useDtls(4);
        next.useDtls(natTraversalOfNext);
        for (Side* peer : {&former, &next}) {
            ASSERT_TRUE(agree(*peer, we));
            EXPECT_TRUE(peer->waitFor("usable7")) << peer->heard;
        }
        EXPECT_EQ(we.heard.find("failed"), we.heard.npos) << we.heard;
    }
}

/// Servers take their time with the answer of somebody to whom they hand the call on.
TEST(AVOfferAnswerSession, HearsTheNextPeerWhoseHandshakeIsFasterThanItsAnswer) {
    Side we("127.0.0.1"), former("127.0.0.1"), next("127.0.0.1", 440);
    for (Side* side : {&we, &former, &next}) side->useDtls(0);
    ASSERT_TRUE(agree(we, former));
    ASSERT_TRUE(we.waitFor("usable7"));
    const std::string offer = we.create(SdpType::Offer);
    ASSERT_EQ(we.set(SdpType::Offer, offer, true), 0);
    ASSERT_EQ(next.set(SdpType::Offer, offer, false), 0);
    const std::string answer = next.create(SdpType::Answer);
    // With its answer set, `next` begins the handshake while we still hold the description of
    // `former`. It has to become usable before we are given that answer, so our side must reply to
    // a peer it has not been told of.
    ASSERT_EQ(next.set(SdpType::Answer, answer, true), 0);
    EXPECT_TRUE(next.waitFor("usable7")) << next.heard;
    ASSERT_EQ(we.set(SdpType::Answer, answer, false), 0);

    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    we.end();
    const auto heard = webrtc::TestFolder::read(we.folder / "heard.wav");
    // At 48,000 samples a second this is more than one second of sound. Only the last half second
    // is measured, when the change is over; 440 Hz can only come from `next`, as the two others
    // play nothing.
    ASSERT_GT(heard.size(), 48'000u);
    EXPECT_GT(resip::pitch(std::span(heard).last(24'000), 48'000, 440), 0.97);
}

TEST(AVOfferAnswerSession, EncryptsWhenOnlyThePeerAsksForIt) {
    Side peer("127.0.0.1"), we("127.0.0.1");
    Session::MediaOptions options;
    we.run([&] {
        // We leave the encryption at its default and only set up the DTLS factory, so the use of
        // DTLS has to come from the offer. `run` waits for its work, so the changes to `options`
        // below do not reach this call.
        we.flows->initializeDtlsFactory("we@example.org", options.dtlsVersion, "", "");
        we.session->configureAudioStream("7", MediaDirection::SendReceive, options);
    });
    options.encryption = SecureMediaMode::Dtls;
    options.secureMediaRequired = true;
    peer.run(
        [&] { peer.session->configureAudioStream("7", MediaDirection::SendReceive, options); });
    ASSERT_TRUE(agree(peer, we));
    EXPECT_TRUE(peer.waitFor("usable7")) << peer.heard;
    EXPECT_TRUE(we.waitFor("usable7")) << we.heard;
}

TEST(AVOfferAnswerSession, ShowsAndSeesABrowser) {
    if (const char* missing = AiortcPeer::prepare()) GTEST_SKIP() << missing;
    for (const char* codec : {"VP8", "H264"}) {
        for (const char* role : {"offer", "answer"}) {
            SCOPED_TRACE(std::string(codec) + ", it sends the " + role);
            webrtc::Viewer viewer;
            AiortcPeer peer({"video", role});
            Side side(resip::kOwnAddress);
            webrtc::PictureInput* input = nullptr;
            side.run([&] {
                // Everything but this codec and rtx is switched off, so that the exchange cannot
                // settle on another one.
                for (const auto& known : side.stack->codecs().videoCodecs()) {
                    known->enabled = known->is(codec) || known->is("rtx");
                }
                int camera = -1;
                // Fills in both arguments: the number by which the mixer finds the camera, and the
                // input that takes our pictures.
                side.stack->engine()->video().capture->AllocateExternalCaptureDevice(camera, input);
                auto& mixer = side.stack->mixer().video();
                mixer.setCameraCaptureDevice(camera);
                mixer.addVideoRenderer(-1, viewer.surface(), webrtc::SurfaceType::Control);
                side.settings.natTraversalMode = 4;
                side.settings.rtcpMux = true;
                side.session->applySettings(side.settings);
                Session::MediaOptions options;
                options.encryption = SecureMediaMode::Dtls;
                options.secureMediaRequired = true;
                side.session->configureVideoStream("7", MediaDirection::SendReceive, options);
            });
            std::string ours;
            if (std::string_view(role) == "answer") {
                ours = side.create(SdpType::Offer);
                ASSERT_EQ(side.set(SdpType::Offer, ours, true), 0) << ours;
                peer.write(ours);
                ASSERT_EQ(side.set(SdpType::Answer, peer.read(), false), 0);
            } else {
                ASSERT_EQ(side.set(SdpType::Offer, peer.read(), false), 0);
                ours = side.create(SdpType::Answer);
                ASSERT_EQ(side.set(SdpType::Answer, ours, true), 0) << ours;
                peer.write(ours);
            }
            // Only H.264 is repaired in a stream of its own.
            EXPECT_EQ(ours.find("rtx/90000") != ours.npos, std::string_view(codec) == "H264")
                << ours;
            EXPECT_TRUE(side.waitFor("usable7")) << side.heard;
            webrtc::VideoFramePool pool(20);
            // At most 150 pictures, 33 ms apart, so about 5 seconds; it stops as soon as 40 have
            // been shown.
            for (int i = 0; i < 150 && viewer.count() < 40; ++i) {
                input->push(webrtc::TestPicture::make(pool, 640, 360, i));
                std::this_thread::sleep_for(std::chrono::milliseconds(33));
            }
            EXPECT_TRUE(peer.says("heard")) << ours;
            EXPECT_GE(viewer.count(), 40);
            EXPECT_EQ(viewer.latest().width, 640);
        }
    }
}

TEST(AVOfferAnswerSession, ShowsInASurfaceThatIsNamedAgainOnceItIsThere) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    for (Side* side : {&alice, &bob}) {
        side->run(
            [&] { side->session->configureVideoStream("7", MediaDirection::SendReceive, {}); });
    }
    // The ids count up, so the viewer after this short-lived one gets the next number, and its
    // surface can be named before it exists. No other viewer may be made in between, which the
    // check of `viewer.id` makes sure of.
    const unsigned next = webrtc::Viewer().id + 1;
    const auto name = [&] {
        bob.run([&] {
            bob.stack->mixer().video().addVideoRenderer(
                -1, reinterpret_cast<void*>(std::uintptr_t{next}), webrtc::SurfaceType::Control);
        });
    };
    name();
    ASSERT_TRUE(agree(alice, bob));
    webrtc::Viewer viewer;
    ASSERT_EQ(viewer.id, next);
    // The same number as before, but now there is a surface behind it. A mixer that passes over a
    // name it already has would show nothing.
    name();
    webrtc::PictureInput* input = nullptr;
    alice.run([&] {
        int camera = -1;
        alice.stack->engine()->video().capture->AllocateExternalCaptureDevice(camera, input);
        alice.stack->mixer().video().setCameraCaptureDevice(camera);
    });
    webrtc::VideoFramePool pool(20);
    for (int i = 0; i < 150 && viewer.count() == 0; ++i) {
        input->push(webrtc::TestPicture::make(pool, 640, 360, i));
        std::this_thread::sleep_for(std::chrono::milliseconds(33));
    }
    EXPECT_GT(viewer.count(), 0);
}

TEST(AVOfferAnswerSession, WaitsForItsCameraOnlyOnce) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    alice.settings.startPaused = true;
    alice.run([&] { alice.session->applySettings(alice.settings); });
    const auto direct = [&](MediaDirection direction) {
        for (Side* side : {&alice, &bob}) {
            side->run([&] { side->session->configureVideoStream("7", direction, {}); });
        }
        return agree(alice, bob);
    };
    const auto isPaused = [&] {
        return alice.run([&] { return alice.session->streams().begin()->second->isPaused(); });
    };
    ASSERT_TRUE(direct(MediaDirection::SendReceive));
    EXPECT_EQ(count(alice.created.bodyData(), "rtcp-fb:*"), 0u);  // some refuse that
    // Paused because of `startPaused`, as no camera has been named yet.
    EXPECT_TRUE(isPaused());
    alice.run([&] {
        int camera = -1;
        webrtc::PictureInput* input = nullptr;
        alice.stack->engine()->video().capture->AllocateExternalCaptureDevice(camera, input);
        alice.stack->mixer().video().setCameraCaptureDevice(camera);
    });
    // The camera ends the wait. `startPaused` remains set, so neither another offer nor the return
    // from a hold may begin the wait again; the hold itself does pause the stream.
    EXPECT_FALSE(isPaused());
    ASSERT_TRUE(agree(alice, bob));
    EXPECT_FALSE(isPaused()) << "by another offer";
    ASSERT_TRUE(direct(MediaDirection::Inactive));
    EXPECT_TRUE(isPaused());
    ASSERT_TRUE(direct(MediaDirection::SendReceive));
    EXPECT_FALSE(isPaused()) << "after a hold";
}

TEST(AVOfferAnswerSession, GivesEachMediumItsKeysAndPlace) {
    Side alice("127.0.0.1", 1000), bob("127.0.0.1", 440);
    Session::MediaOptions options;
    options.encryption = SecureMediaMode::Sdes;
    options.secureMediaRequired = true;
    options.cryptoSuite = flowmanager::AesCm128Tag80;
    for (Side* side : {&alice, &bob}) {
        side->run([&] {
            for (const char* handle : {"1", "2"}) {
                side->session->configureAudioStream(handle, MediaDirection::SendReceive, options);
            }
        });
    }
    ASSERT_TRUE(agree(alice, bob));
    const std::string answer = bob.created.bodyData();
    EXPECT_EQ(count(answer, "RTP/SAVP"), 2u) << answer;
    const auto key = [&](std::size_t from) {
        // "inline:" has 7 characters, and 16 bytes of key with 14 of salt make 40 in base64: 47
        // together.
        return answer.substr(answer.find("inline:", from), 47);
    };
    // The search from the last m=audio finds the key of the second medium, the one from 0 that of
    // the first.
    EXPECT_NE(key(0), key(answer.rfind("m=audio"))) << answer;
    for (const char* word : {"usable1", "usable2"}) {
        EXPECT_TRUE(alice.waitFor(word)) << alice.heard;
        EXPECT_TRUE(bob.waitFor(word)) << bob.heard;
    }

    // Bob takes the first away: its line stays, refused.
    bob.run([&] { bob.session->configureAudioStream("1", MediaDirection::None, options); });
    // Bob offers this time. A line once negotiated keeps its place in SDP, so it is refused with
    // port 0: both descriptions still have two lines, while alice is left with one stream.
    ASSERT_TRUE(agree(bob, alice));
    EXPECT_EQ(count(bob.created.bodyData(), "m=audio 0 "), 1u) << bob.created.bodyData();
    EXPECT_EQ(count(alice.created.bodyData(), "m=audio "), 2u);
    EXPECT_EQ(alice.run([&] { return alice.session->streams().size(); }), 1u);

    // Time for sound after the first medium has gone. Bob's 440 Hz must still arrive through the
    // second, so its keys and ports may not have moved with the place that became free.
    std::this_thread::sleep_for(std::chrono::milliseconds(1000));
    alice.end();
    const auto heard = webrtc::TestFolder::read(alice.folder / "heard.wav");
    ASSERT_GT(heard.size(), 48'000u);
    EXPECT_GT(resip::pitch(std::span(heard).last(24'000), 48'000, 440), 0.97);
}

TEST(AVOfferAnswerSession, AgreesOnAMediumThatOneSideAddsAfterTheOther) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    const auto add = [](Side& side, const char* handle) {
        side.run(
            [&] { side.session->configureAudioStream(handle, MediaDirection::SendReceive, {}); });
    };
    add(alice, "1");
    add(bob, "1");
    ASSERT_TRUE(agree(alice, bob));
    add(alice, "2");
    ASSERT_TRUE(agree(alice, bob));  // bob refuses it
    add(bob, "2");
    // Alice has had "2" since the last exchange, where it was refused. Bob's offer has to join it,
    // which leaves two streams on each side and not a third.
    ASSERT_TRUE(agree(bob, alice));
    for (Side* side : {&alice, &bob}) {
        EXPECT_EQ(side->run([&] { return side->session->streams().size(); }), 2u);
    }
}

/// A path is looked for some time, and nobody waits for that before he switches on his camera.
TEST(AVOfferAnswerSession, KeepsWhatItOffersWhenNoPathIsFoundForTheRest) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    const auto add = [](Side& side, auto configure, const char* handle) {
        // Takes a pointer to a member, so that it serves both sound and video.
        side.run([&] { ((*side.session).*configure)(handle, MediaDirection::SendReceive, {}); });
    };
    for (Side* side : {&alice, &bob}) {
        side->settings.natTraversalMode = 4;
        side->run([&] { side->session->applySettings(side->settings); });
        add(*side, &Session::configureAudioStream, "1");
    }
    const std::string offer = alice.create(SdpType::Offer);
    ASSERT_EQ(alice.set(SdpType::Offer, offer, true), 0);
    ASSERT_EQ(bob.set(SdpType::Offer, offer, false), 0);
    const std::regex ports("(127\\.0\\.0\\.1) [0-9]+ typ");
    const std::string nowhere = std::regex_replace(bob.create(SdpType::Answer), ports, "$1 9 typ");
    ASSERT_EQ(alice.set(SdpType::Answer, nowhere, false), 0);
    for (Side* side : {&alice, &bob}) add(*side, &Session::configureVideoStream, "2");
    const std::string next = alice.create(SdpType::Offer);
    // The offer with video is set while the search for a path of "1" still runs. When that fails
    // later, the stream must stay, as it is part of an offer that has not been answered yet.
    ASSERT_EQ(alice.set(SdpType::Offer, next, true), 0);
    bool hasFailed = false;
    // Each wait lasts about 5 seconds, so up to 40 in all.
    for (int i = 0; i < 8 && !hasFailed; ++i) hasFailed = alice.waitFor("failed1");
    EXPECT_TRUE(hasFailed) << alice.heard;
    // The answer that follows has its true ports, and both media have to come out of it.
    ASSERT_EQ(bob.set(SdpType::Offer, next, false), 0);
    ASSERT_EQ(alice.set(SdpType::Answer, bob.create(SdpType::Answer), false), 0);
    EXPECT_EQ(alice.run([&] { return alice.session->streams().size(); }), 2u);
}

TEST(AVOfferAnswerSession, BeginsIceAnewAlsoWhenThePeerChangesItsPasswordAlone) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    for (Side* side : {&alice, &bob}) {
        side->settings.natTraversalMode = 4;
        side->run([&] {
            side->session->applySettings(side->settings);
            side->session->configureAudioStream("1", MediaDirection::SendReceive, {});
        });
    }
    ASSERT_TRUE(agree(alice, bob));
    const std::string offer = bob.create(SdpType::Offer);
    // Returns what alice answers to an offer: "ice-ufrag:" has 10 characters, so the 16 hold the
    // first 6 of her own fragment.
    const auto ownFragment = [&](const std::string& from) {
        EXPECT_EQ(alice.set(SdpType::Offer, from, false), 0);
        const std::string answer = alice.create(SdpType::Answer);
        return answer.substr(answer.find("ice-ufrag:"), 16);
    };
    const std::string before = ownFragment(offer);
    EXPECT_EQ(ownFragment(offer), before);
    // "$&x" puts an x behind "ice-pwd:", so bob's password differs while his fragment stays. Alice
    // has to answer with a new fragment of her own, whereas the unchanged offer just before left
    // hers as it was.
    EXPECT_NE(ownFragment(std::regex_replace(offer, std::regex("ice-pwd:"), "$&x")), before);
}

/// Who has sent an offer as well may hear of it only after he has taken that of the peer.
TEST(AVOfferAnswerSession, GivesWayToAnOfferOfTheSameMoment) {
    for (const bool isLate : {false, true}) {
        SCOPED_TRACE(isLate ? "ours is set later" : "ours is set before");
        Side alice("127.0.0.1"), bob("127.0.0.1");
        const auto add = [](Side& side, auto configure, const char* handle) {
            side.run(
                [&] { ((*side.session).*configure)(handle, MediaDirection::SendReceive, {}); });
        };
        for (Side* side : {&alice, &bob}) add(*side, &Session::configureAudioStream, "1");
        ASSERT_TRUE(agree(alice, bob));
        add(alice, &Session::configureVideoStream, "2");
        for (Side* side : {&alice, &bob}) add(*side, &Session::configureAudioStream, "3");
        // The two offers differ: alice's has the video "2" as well, bob's only "1" and "3". Hers
        // is the one given up.
        const std::string lost = alice.create(SdpType::Offer);
        const std::string offer = bob.create(SdpType::Offer);
        ASSERT_EQ(bob.set(SdpType::Offer, offer, true), 0);
        // Her own offer has to be taken without an error in both orders, even after the answer to
        // bob's has been made. It must not push that answer aside, which is set only afterwards.
        const auto setLost = [&] { EXPECT_EQ(alice.set(SdpType::Offer, lost, true), 0); };
        if (!isLate) setLost();
        ASSERT_EQ(alice.set(SdpType::Offer, offer, false), 0);
        const std::string answer = alice.create(SdpType::Answer);
        if (isLate) setLost();
        // Port 0 would mean that alice refuses "3", though she has configured it herself.
        EXPECT_EQ(count(answer, "m=audio 0 "), 0u) << answer;
        EXPECT_EQ(alice.set(SdpType::Answer, answer, true), 0);
        EXPECT_EQ(bob.set(SdpType::Answer, answer, false), 0);
        // The video of the lost offer comes back with the next exchange, so that each side ends
        // with three streams.
        add(bob, &Session::configureVideoStream, "2");
        EXPECT_TRUE(agree(alice, bob));
        for (Side* side : {&alice, &bob}) {
            EXPECT_EQ(side->run([&] { return side->session->streams().size(); }), 3u);
        }
    }
}

/// Desk phones have a number of their own for Opus. Some answer and send with it.
TEST(AVOfferAnswerSession, HearsAPeerWhoNumbersCodecsHisWay) {
    Side alice("127.0.0.1"), bob("127.0.0.1", 440);
    for (Side* side : {&alice, &bob}) {
        side->run(
            [&] { side->session->configureAudioStream("1", MediaDirection::SendReceive, {}); });
    }
    const std::string offer = alice.create(SdpType::Offer);
    // The word boundaries leave longer numbers such as 1200 as they are. The number changes
    // wherever it stands alone, so that m= and rtpmap still agree with each other.
    const std::string renumbered = std::regex_replace(offer, std::regex("\\b120\\b"), "96");
    // Makes sure that Opus was renumbered; otherwise both sides would use the same number and the
    // rest would prove nothing.
    ASSERT_NE(renumbered.find("rtpmap:96 opus"), offer.npos) << offer;
    ASSERT_EQ(alice.set(SdpType::Offer, offer, true), 0);
    ASSERT_EQ(bob.set(SdpType::Offer, renumbered, false), 0);
    const std::string answer = bob.create(SdpType::Answer);
    ASSERT_EQ(bob.set(SdpType::Answer, answer, true), 0) << answer;
    // Alice has offered 120 and is answered by a peer who was told 96. She has to take this answer
    // and decode what he sends by his number, which the 440 Hz below shows.
    ASSERT_EQ(alice.set(SdpType::Answer, answer, false), 0) << answer;

    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    alice.end();
    const auto heard = webrtc::TestFolder::read(alice.folder / "heard.wav");
    ASSERT_GT(heard.size(), 48'000u);
    EXPECT_GT(resip::pitch(std::span(heard).last(24'000), 48'000, 440), 0.97);
}

TEST(AVOfferAnswerSession, HearsEarlyMediaInClearOnlyWhereItMay) {
    for (const bool isSecure : {false, true}) {
        Side alice("127.0.0.1");
        Session::MediaOptions options;
        options.encryption = SecureMediaMode::Sdes;
        options.secureMediaRequired = isSecure;
        alice.run([&] {
            alice.session->configureAudioStream("1", MediaDirection::SendReceive, options);
        });
        const std::string offer = alice.create(SdpType::Offer);
        ASSERT_EQ(alice.set(SdpType::Offer, offer, true), 0);
        // The port that our offer names. No answer has been set, so whatever arrives there is
        // early media.
        const int port = std::as_const(alice.created).session().media().front().port;
        {
            // Built on alice's flows, so it has to be gone before `end` resets them; hence the
            // block.
            flowmanager::TestStream peer(*alice.flows);
            peer.sendTo({reTurn::StunTuple::UDP, "127.0.0.1", static_cast<unsigned>(port)});
            peer.talk();
        }
        alice.end();
        const auto heard = webrtc::TestFolder::read(alice.folder / "heard.wav");
        const bool isSilent = std::all_of(heard.begin(), heard.end(),
                                          [](auto sample) { return std::abs(sample) < 100; });
        // Clear sound has to be heard where encryption is merely offered, and kept out where it is
        // required. Samples below 100 count as silence.
        EXPECT_EQ(isSilent, isSecure);
    }
}

TEST(AVOfferAnswerSession, TellsWhatCannotBe) {
    Side alice("127.0.0.1"), bob("127.0.0.1");
    Session::MediaOptions clear, secure, unknown;
    secure.encryption = SecureMediaMode::Sdes;
    secure.secureMediaRequired = true;
    unknown.codecs = {{"nothing", 8000}};
    const auto sound = MediaDirection::SendReceive;
    alice.run([&] {
        // No medium is configured yet, so there is nothing to offer.
        EXPECT_EQ(alice.session->createOffer(), -1);
        EXPECT_EQ(alice.session->configureAudioStream("1", sound, unknown), -1);
        EXPECT_EQ(alice.session->configureVideoStream("2", sound, unknown), -1);
        // A copy, so that the refused value does not remain in `alice.settings`, which is applied
        // again below.
        auto settings = alice.settings;
        settings.useUnixDomainSockets = true;
        EXPECT_EQ(alice.session->applySettings(settings), -1);
        // There is no such server, and the offer comes all the same.
        alice.settings.natTraversalMode = 4;
        alice.settings.natTraversalServerHostname = "nowhere.invalid";
        alice.session->applySettings(alice.settings);
        clear.codecs = {{"pcmu", 8000}};
        EXPECT_EQ(alice.session->configureAudioStream("1", sound, clear), 0);
    });
    bob.run([&] { bob.session->configureAudioStream("1", sound, secure); });
    const std::string offer = alice.create(SdpType::Offer);
    // A single line: the configurations refused above have left nothing behind.
    EXPECT_EQ(count(offer, "m=audio"), 1u) << offer << alice.heard;
    // The clear offer is well formed and therefore accepted. Bob requires encryption and refuses
    // only when he is to answer, which `create` turns into an empty text.
    EXPECT_EQ(bob.set(SdpType::Offer, offer, false), 0);
    EXPECT_EQ(bob.create(SdpType::Answer), "");
    EXPECT_EQ(bob.set(SdpType::Offer, "v=0\r\nnonsense", false), -1);

    // A relay that cannot be reached leaves no way, and nothing to offer.
    Side carol("127.0.0.1");
    carol.settings.natTraversalMode = 3;
    carol.settings.natTraversalServerHostname = "nowhere.invalid";
    carol.run([&] {
        carol.session->applySettings(carol.settings);
        carol.session->configureAudioStream("1", sound, clear);
        // Returns 0 because the work has only begun; that it fails is told later by the callback.
        // The whole of `heard` is compared below, so no "sdp" may have come along with the
        // failure.
        EXPECT_EQ(carol.session->createOffer(), 0);
    });
    EXPECT_TRUE(carol.waitFor("failed1:0"));
    EXPECT_EQ(carol.run([&] { return carol.heard; }), "failed1:0 ");
}

TEST(AVOfferAnswerSession, OffersTheDirectWayWhenNoRelayIsNamed) {
    Side alice("127.0.0.1");
    // The same mode as carol's in the test before, but without a server name. The medium then has
    // to keep a real port, as 0 would mark it as refused.
    alice.settings.natTraversalMode = 3;
    alice.run([&] {
        alice.session->applySettings(alice.settings);
        alice.session->configureAudioStream("1", MediaDirection::SendReceive, {});
    });
    const std::string offer = alice.create(SdpType::Offer);
    EXPECT_EQ(count(offer, "m=audio 0"), 0u) << offer;
}

}  // namespace
}  // namespace recon
