// What changes inside a call: hold, new terms, a new network.

#include "CallingPhone.h"
#include "conversation/RemoteParticipant.h"
#include "sip/Sipp.h"

namespace recon {
namespace {

// Plays one call against `bob`, a sipp process that follows a fixed script: "<" is a message that
// he must receive, ">" one that he sends. The script also settles how many offers the phone may
// make, and `bobIsContent` reads the verdict.
class HoldTest : public testing::Test {
protected:
    void SetUp() override {
        if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "sipp is not installed";
    }
    /// Calls a peer that then goes through these steps.
    void connect(std::vector<std::string> steps) {
        // The script of a test begins after the call is set up; these three steps go in front. The
        // ASSERT below leaves only `connect`, not the test that called it.
        steps.insert(steps.begin(), {"< INVITE", "> 200 sdp", "< ACK"});
        bob.emplace(steps);
        call = phone.call(bob->port);
        ASSERT_TRUE(phone.waitFor("connected")) << phone.manager->heard;
    }
    // Holding is no command of its own: the phone's device leaves the conversation, the peer stays
    // in it, and the manager works out the new direction and the offer.
    void hold() { phone.manager->removeParticipant(phone.conversation, phone.device); }
    void resume() { phone.manager->addParticipant(phone.conversation, phone.device); }
    bool isHeard() {
        const auto stream = phone.manager->getRtpStream(call, MediaType::Audio);
        // A call without an audio stream counts as not heard too. This shows what the phone does
        // by itself, while `audio.local` tells the terms last reported for the call; the two may
        // differ for a while.
        return stream && !stream->isPaused();
    }
    void goOn(int ms) {
        phone.wait([] { return false; }, ms);
    }
    bool bobIsContent() {
        phone.manager->destroyParticipant(call);
        // `destroyParticipant` sends the BYE, so a script that is checked here must end with "<
        // BYE", "> 200". sipp exits with 0 only when its scenario ran through: one offer too many
        // or too few fails the test. If the phone never reports the end, bob is not waited for.
        return phone.waitFor("destroyed") && bob->wait() == 0;
    }

    CallingPhone phone;
    std::optional<resip::Sipp> bob;
    ParticipantHandle call = 0;
};

TEST_F(HoldTest, HoldsAndComesBack) {
    connect({"< INVITE", "> 200 sdp", "< ACK", "< INVITE", "> 200 sdp", "< ACK", "< BYE", "> 200"});
    EXPECT_TRUE(isHeard());
    hold();
    EXPECT_FALSE(isHeard());
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    goOn(50);
    resume();
    EXPECT_TRUE(phone.wait([&] { return isHeard(); }));
    EXPECT_EQ(phone.manager->audio.local, MediaDirection::SendReceive);
    EXPECT_TRUE(bobIsContent());
}

/// Servers play music without pictures to whoever is on hold, and then ask for an offer.
TEST_F(HoldTest, OffersPicturesToAPeerThatAsks) {
    phone.manager->getDefaultOutgoingConversationProfile()->videoCapabilitiesEnabled = true;
    phone.beginConversation();
    phone.wanted.videoDirection = MediaDirection::SendReceive;
    connect({"> INVITE", "< 200",
             "> ACK|Content-Type: application/sdp||v=0|o=- 1 2 IN IP4 127.0.0.1|s=-|"
             "c=IN IP4 127.0.0.1|t=0 0|m=audio 5000 RTP/AVP 0|m=video 5002 RTP/AVP 100|"
             "a=rtpmap:100 VP8/90000",
             "< BYE", "> 200"});
    // bob's INVITE has no body, so the phone offers in its 200 and his ACK holds the answer. Its
    // video line gives port 5002, and payload type 100 is VP8; no direction is named there, which
    // means sendrecv.
    EXPECT_TRUE(phone.wait([&] {
        return phone.network.plan == "video sendrecv VP8 127.0.0.1:5002";
    })) << phone.network.plan;
    EXPECT_TRUE(bobIsContent());
}

/// The answer came before the call was taken, when other places could still have wanted them.
TEST_F(HoldTest, OffersNoPicturesToWhoRefusedThemEarly) {
    phone.manager->getDefaultOutgoingConversationProfile()->videoCapabilitiesEnabled = true;
    phone.beginConversation();
    phone.wanted.videoDirection = MediaDirection::SendReceive;
    // `connect` cannot serve here, as its script begins with a plain 200. The answer comes in the
    // reliable 183, hence the PRACK, and the 200 for the INVITE has no SDP.
    bob.emplace(std::vector<std::string>{"< INVITE", "> 183 sdp|Require: 100rel|RSeq: 5", "< PRACK",
                                         "> 200", "> 200 INVITE", "< ACK", "< BYE", "> 200"});
    call = phone.call(bob->port);
    ASSERT_TRUE(phone.waitFor("connected")) << phone.manager->heard;
    EXPECT_FALSE(phone.manager->getRtpStream(call, MediaType::Video));
    EXPECT_TRUE(bobIsContent());
}

/// Its people may be asked first. Meanwhile it sends, and hears what came, as before.
TEST_F(HoldTest, GoesOnAsAgreedUntilThePeerAnswers) {
    connect({"< INVITE", "pause 500", "> 200 sdp", "< ACK", "< BYE", "> 200"});
    const std::string agreed = phone.network.plan;
    hold();
    // 300 ms lie within bob's pause of 500, so the offer is out and unanswered; the plan may
    // change only after his 200.
    goOn(300);
    EXPECT_EQ(phone.network.plan, agreed);
    EXPECT_TRUE(phone.wait([&] { return phone.network.plan != agreed; }));
    EXPECT_TRUE(bobIsContent());
}

/// A proxy may turn the order of what leaves together.
TEST_F(HoldTest, OffersNothingTogetherWithAnAck) {
    connect({"< INVITE", "pause 100", "> 200 sdp", "< ACK", "< INVITE", "> 200 sdp", "< ACK",
             "< BYE", "> 200"});
    hold();
    // At 50 ms the offer of the hold is still unanswered, as bob waits for 100, so the wish to
    // resume has to wait. After the ACK at least another 50 ms must pass before it is agreed.
    goOn(50);
    resume();
    const auto becomes = [&](MediaDirection direction) {
        return phone.wait([&] { return phone.manager->audio.local == direction; });
    };
    EXPECT_TRUE(becomes(MediaDirection::SendOnly));
    const std::uint64_t acknowledgedMs = resip::Clock::monoMs();
    EXPECT_TRUE(becomes(MediaDirection::SendReceive));
    EXPECT_GE(resip::Clock::monoMs(), acknowledgedMs + 50);
    EXPECT_TRUE(bobIsContent());
}

TEST_F(HoldTest, IsSilentThoughThePeerRefuses) {
    connect({"< INVITE", "> 488", "< ACK", "< BYE", "> 200"});
    hold();
    // The peer has refused to know of the hold, so the application is told; the phone stays silent
    // all the same.
    EXPECT_TRUE(phone.waitFor("unaware")) << phone.manager->heard;
    EXPECT_FALSE(isHeard());
    resume();  // what the peer has agreed to holds: there is nothing to offer
    goOn(300);
    EXPECT_TRUE(isHeard());
    EXPECT_TRUE(bobIsContent());
}

/// Who says that he only listens is not heard any more, though the peer has no answer to that.
TEST_F(HoldTest, IsNotHeardAgainstItsWill) {
    connect({"< INVITE", "pause 300", "> 503", "< ACK", "< INVITE", "> 200 sdp", "< ACK", "< BYE",
             "> 200"});
    const auto want = [&](MediaDirection direction) {
        phone.wanted.audioDirection = direction;
        phone.manager->updateMedia(call, phone.wanted, true);
    };
    want(MediaDirection::ReceiveOnly);
    // Silence comes with the wish, long before the 503 that bob holds back for 300 ms. After that
    // refusal the phone still must not be heard.
    EXPECT_FALSE(isHeard());
    goOn(500);
    EXPECT_FALSE(isHeard());
    EXPECT_EQ(phone.manager->audio.local, MediaDirection::ReceiveOnly);
    want(MediaDirection::SendReceive);
    EXPECT_TRUE(isHeard());
    goOn(200);
    EXPECT_TRUE(isHeard());
    EXPECT_TRUE(bobIsContent());
}

/// Else he hears nothing, and does not know why.
TEST_F(HoldTest, IsToldOnceTheServerIsBack) {
    connect({"< INVITE", "> 503", "< ACK", "< INVITE", "> 477", "< ACK", "< INVITE", "> 200 sdp",
             "< ACK", "< BYE", "> 200"});
    hold();
    // The wait doubles from 2 to 4 s. `goOn` first lets the refusal arrive, so that the next try
    // is already planned when the clock jumps.
    for (const int seconds : {2, 4}) {
        goOn(150);
        resip::Clock::skip(seconds * 1000);
    }
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    EXPECT_FALSE(phone.manager->has("unaware"));
    EXPECT_TRUE(bobIsContent());
}

/// The third phone may ring for minutes.
TEST_F(HoldTest, ComesBackBeforeATransferIsDecided) {
    connect({"< INVITE", "> 200 sdp", "< ACK", "< REFER", "> 202", "< INVITE", "> 200 sdp", "< ACK",
             "> BYE", "< 200"});
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    // When `resume` is called the REFER is barely out, and bob never sends word of its outcome;
    // the new offer must go out all the same.
    phone.manager->redirectParticipant(call, resip::NameAddr("sip:carol@127.0.0.1"));
    resume();
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    EXPECT_EQ(phone.manager->audio.local, MediaDirection::SendReceive);
    EXPECT_EQ(bob->wait(), 0);
}

/// A server that had a bad moment must not keep the call silent for good.
TEST_F(HoldTest, ComesBackAfterARefusal) {
    const std::vector<std::string> refused{"< INVITE", "> 500", "< ACK"};
    std::vector<std::string> steps{"< INVITE", "> 200 sdp", "< ACK"};
    // Four offers follow the setup: the hold, two resumes that get a 500, and the one of
    // `askAgain`.
    for (int i = 0; i < 2; ++i) steps.insert(steps.end(), refused.begin(), refused.end());
    steps.insert(steps.end(), {"< INVITE", "> 200 sdp", "< ACK", "< BYE", "> 200"});
    connect(steps);
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    resume();
    goOn(200);
    // Cleared since it still says SendOnly from the first hold, and the wait below would pass
    // without a new report.
    phone.manager->audio = {};
    hold();  // as the peer knows it: there is nothing to offer
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    resume();
    goOn(200);
    phone.manager->askAgain(call);
    const auto talks = [&] { return phone.manager->audio.local == MediaDirection::SendReceive; };
    EXPECT_TRUE(phone.wait(talks));
    EXPECT_TRUE(bobIsContent());
}

/// Nobody presses "resume" twice, and what the peer refuses now it may take in a moment.
TEST_F(HoldTest, AsksAgainByItself) {
    std::vector<std::string> steps;
    // Each entry answers one INVITE inside the call: the first 200 takes the hold, the next five
    // belong to the resume, the last two to the new address. A missing or an extra try breaks the
    // script.
    for (const char* answer : {"> 200 sdp", "> 491", "> 491", "> 500|Retry-After: 9", "> 488",
                               "> 200 sdp", "> 503", "> 200 sdp"}) {
        steps.insert(steps.end(), {"< INVITE", answer, "< ACK"});
    }
    steps.insert(steps.end(), {"< BYE", "> 200"});
    connect(steps);
    const auto talks = [&] { return phone.manager->audio.local == MediaDirection::SendReceive; };
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    resume();
    // One jump for each refusal: 4 and 2 s after the two 491, 9 as the 500 asks in Retry-After, 8
    // after the 488. The 150 ms before it let the refusal come in; the next try goes out after the
    // jump.
    for (const int seconds : {4, 2, 9, 8}) {
        goOn(150);
        EXPECT_FALSE(talks());
        resip::Clock::skip(seconds * 1000);
    }
    EXPECT_TRUE(phone.wait(talks));
    phone.manager->updateMediaConnection(call);
    goOn(150);
    resip::Clock::skip(2000);
    goOn(150);
    EXPECT_FALSE(phone.manager->has("lost"));
    EXPECT_TRUE(bobIsContent());
}

/// The hold ends while the peer is told of a new address, and he refuses to hear of it at first.
TEST_F(HoldTest, AsksAgainThoughMuchHasChangedMeanwhile) {
    connect({"< INVITE", "> 200 sdp", "< ACK", "< INVITE", "pause 300", "> 200 sdp", "< ACK",
             "< INVITE", "> 488", "< ACK", "< INVITE", "> 200 sdp", "< ACK", "< BYE", "> 200"});
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    phone.manager->updateMediaConnection(call);
    goOn(100);
    // bob's pause of 300 ms is still running, so the second change of address and the end of the
    // hold both wait, and leave in one offer. That one gets the 488, and the retry after it must
    // still end the hold.
    phone.manager->updateMediaConnection(call);
    resume();
    goOn(600);
    resip::Clock::skip(2000);
    const auto talks = [&] { return phone.manager->audio.local == MediaDirection::SendReceive; };
    EXPECT_TRUE(phone.wait(talks));
    EXPECT_TRUE(bobIsContent());
}

/// His program has died meanwhile, and the server cannot reach him.
TEST_F(HoldTest, EndsWhenNobodyIsThereAnyMore) {
    std::vector<std::string> steps{"< INVITE", "> 200 sdp", "< ACK"};
    for (int i = 0; i < 6; ++i) steps.insert(steps.end(), {"< INVITE", "> 477", "< ACK"});
    steps.insert(steps.end(), {"< BYE", "> 200"});
    connect(steps);
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    resume();
    // Six offers meet a 477: the one of `resume` and five retries, with waits that double from 2
    // to 32 s, 62 s in all. After the sixth the phone hangs up by itself, as the BYE in the script
    // shows.
    for (const int seconds : {2, 4, 8, 16, 32}) {
        goOn(150);
        resip::Clock::skip(seconds * 1000);
    }
    EXPECT_TRUE(phone.waitFor("destroyed")) << phone.manager->heard;
    EXPECT_EQ(bob->wait(), 0);
}

/// Both want something at once, twice. The peer hears of the hold with the next offer.
TEST_F(HoldTest, IsSilentWhileOffersCollide) {
    connect({"< INVITE", "> 491", "< ACK", "< INVITE", "> 491", "< ACK", "< INVITE", "> 200 sdp",
             "< ACK", "< BYE", "> 200"});
    hold();
    goOn(200);
    resip::Clock::skip(4000);  // the longest wait between the two
    goOn(200);
    // Two offers have collided, so nothing new is agreed and the terms still say SendReceive. The
    // silence is the phone's own doing.
    EXPECT_FALSE(isHeard());
    EXPECT_EQ(phone.manager->audio.local, MediaDirection::SendReceive);
    // The offer for the new address states the present wish too, and so tells the peer of the
    // hold.
    phone.manager->updateMediaConnection(call);
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    EXPECT_TRUE(bobIsContent());
}

/// Its hold waits for another try when the peer's offer comes, and is over before that.
TEST_F(HoldTest, IsNotHeldAgainAfterACollision) {
    const std::string offer =
        "v=0|o=- 1 2 IN IP4 127.0.0.1|s=-|c=IN IP4 127.0.0.1|t=0 0|m=audio 5000 RTP/AVP 0";
    connect({"< INVITE", "> 491", "< ACK", "> INVITE|Content-Type: application/sdp||" + offer,
             "< 200", "> ACK", "< BYE", "> 200"});
    phone.manager->on["offer"] = [&] {
        // The hold ends before the answer is written, so the answer already speaks for both
        // directions and the planned retry has lost its reason. The jump of 4 s below gives that
        // retry its chance to go out; the script has no INVITE for it.
        resume();
        phone.manager->answerParticipant(call, {});
    };
    hold();
    ASSERT_TRUE(phone.waitFor("offer")) << phone.manager->heard;
    goOn(200);
    resip::Clock::skip(4000);
    goOn(200);
    EXPECT_EQ(phone.manager->audio.local, MediaDirection::SendReceive);
    EXPECT_TRUE(isHeard());
    EXPECT_TRUE(bobIsContent());
}

/// Who suddenly hears nothing presses "hold" before the other phone has noticed its new network.
TEST_F(HoldTest, DoesNotKeepThePeerFromMoving) {
    const std::string offer =
        "v=0|o=- 1 2 IN IP4 127.0.0.2|s=-|c=IN IP4 127.0.0.2|t=0 0|m=audio 5000 RTP/AVP 0";
    // The 100 leaves the phone's INVITE without a final answer, so bob's own offer crosses it, and
    // the script wants a 200 for that, not a 491. The phone's answer carries the hold, which is
    // how SendOnly is reached. There is no BYE at the end, so only bob's exit code is asked for.
    connect({"< INVITE", "> 100",
             "> INVITE|Contact: <sip:sipp@127.0.0.2>|Content-Type: application/sdp||" + offer,
             "< 200", "> ACK"});
    phone.manager->on["offer"] = [&] { phone.manager->answerParticipant(call, {}); };
    hold();
    EXPECT_TRUE(phone.wait([&] { return phone.manager->audio.local == MediaDirection::SendOnly; }));
    EXPECT_EQ(bob->wait(), 0);
}

TEST_F(HoldTest, HearsThatThePeerRefusesTheNewAddress) {
    connect({"< INVITE", "> 488", "< ACK", "< BYE", "> 200"});
    phone.manager->updateMediaConnection(call);
    EXPECT_TRUE(phone.waitFor("lost")) << phone.manager->heard;
    EXPECT_TRUE(bobIsContent());
}

TEST_F(HoldTest, TheLastWishWins) {
    connect({"< INVITE", "pause 300", "> 200 sdp", "< ACK", "< INVITE", "> 200 sdp", "< ACK",
             "< BYE", "> 200"});
    hold();
    goOn(100);
    // All these changes fall into bob's pause of 300 ms, and the script has room for one more
    // offer; so only the final state, heard and at a new address, may go out.
    resume();
    hold();
    resume();
    phone.manager->updateMediaConnection(call);  // the network has changed at a busy moment
    goOn(600);
    EXPECT_TRUE(isHeard());
    EXPECT_EQ(phone.network.openPorts, 1);
    EXPECT_TRUE(bobIsContent());
}

TEST(PeerTest, HoldsUsAndWeHoldIt) {
    CallingPhone alice, bob;
    const auto wait = [&](MediaDirection direction) {
        // Both stacks have to be driven; `waitFor` would turn only one of them, and the other
        // phone would never answer.
        return resip::drive({&alice.sip, &bob.sip},
                            [&] { return alice.manager->audio.local == direction; });
    };
    bob.manager->on["incoming"] = bob.manager->on["offer"] = [&] { bob.answer(); };
    const auto call = alice.call(bob.port());
    alice.manager->on["offer"] = [&] { alice.manager->answerParticipant(call, {}); };
    ASSERT_TRUE(wait(MediaDirection::SendReceive)) << alice.manager->heard;
    bob.manager->removeParticipant(bob.conversation, bob.device);
    EXPECT_TRUE(wait(MediaDirection::ReceiveOnly));
    EXPECT_EQ(alice.manager->audio.remote, MediaDirection::SendOnly);
    alice.manager->removeParticipant(alice.conversation, alice.device);
    // Each side now only wants to send, so neither has anybody who receives: SendOnly against
    // SendOnly leaves Inactive.
    EXPECT_TRUE(wait(MediaDirection::Inactive));
}

/// Phones of other makes offer in this way what they have agreed to, to keep the session alive.
TEST(PeerTest, IsAnsweredWithWhatItHasAgreedTo) {
    CallingPhone alice, bob;
    alice.wanted.secureAudioMode = bob.wanted.secureAudioMode = SecureMediaMode::Sdes;
    alice.wanted.secureAudioDefaultCryptoSuites = {flowmanager::AesGcm128,
                                                   flowmanager::AesCm128Tag80};
    bob.wanted.secureAudioDefaultCryptoSuites = {flowmanager::AesCm128Tag80};
    const auto until = [&](const std::function<bool()>& done) {
        return resip::drive({&alice.sip, &bob.sip}, done);
    };
    bob.manager->on["incoming"] = [&] { bob.answer(); };
    alice.call(bob.port());
    ASSERT_TRUE(until([&] { return bob.manager->has("connected"); })) << bob.manager->heard;
    const auto session = bob.manager->getInviteSession(bob.manager->asked);
    const auto keys = [&] {
        return session->remoteSdp().session().media().front().getValues("crypto").size();
    };
    // alice offered two suites and bob took one, so his own SDP holds a single key line. Offered
    // back to her, it gets an answer with one, and the count falls from 2 to 1.
    EXPECT_EQ(keys(), 2u);
    session->provideOffer(resip::SdpContents(session->localSdp()));
    EXPECT_TRUE(until([&] { return keys() == 1; })) << keys();
    EXPECT_FALSE(alice.manager->has("offer"));

    // He says that he only listens, because we hold him, and meets the end of that.
    bob.manager->on["offer"] = [&] { bob.answer(); };
    const auto& heard = bob.manager->audio;
    alice.manager->removeParticipant(alice.conversation, alice.device);
    ASSERT_TRUE(until([&] { return heard.local == MediaDirection::ReceiveOnly; }));
    resip::drive(
        {&alice.sip, &bob.sip}, [] { return false; }, 300);
    alice.manager->addParticipant(alice.conversation, alice.device);
    // bob's offer repeats ReceiveOnly at the moment when alice ends the hold, and that old
    // direction must not last.
    session->provideOffer(resip::SdpContents(session->localSdp()));
    EXPECT_TRUE(until([&] { return heard.local == MediaDirection::SendReceive; }));
}

/// Who has begun one handshake may be called in the next. Browsers end calls in which that changes.
TEST(PeerTest, KeepsItsPartInTheHandshakeOfEachMedium) {
    CallingPhone alice, bob;
    for (CallingPhone* phone : {&alice, &bob}) {
        phone->manager->getDefaultOutgoingConversationProfile()->videoCapabilitiesEnabled = true;
        phone->beginConversation();
        phone->wanted.secureAudioMode = phone->wanted.secureVideoMode = SecureMediaMode::Dtls;
    }
    const auto until = [&](const std::function<bool()>& done) {
        return resip::drive({&alice.sip, &bob.sip}, done);
    };
    std::map<MediaType, bool>& isClient = bob.network.isDtlsClient;
    bob.manager->on["incoming"] = bob.manager->on["offer"] = [&] { bob.answer(); };
    const auto call = alice.call(bob.port());
    alice.manager->on["offer"] = [&] { alice.manager->answerParticipant(call, alice.wanted); };
    ASSERT_TRUE(until([&] { return alice.manager->has("connected"); })) << alice.manager->heard;
    alice.wanted.videoDirection = bob.wanted.videoDirection = MediaDirection::SendReceive;
    bob.manager->updateMedia(bob.manager->asked, bob.wanted, true);
    // Waits for the entry itself: `isClient[...]` below would add a missing one as false, and the
    // last check would pass without any video.
    ASSERT_TRUE(until([&] { return isClient.contains(MediaType::Video); }));
    alice.manager->removeParticipant(alice.conversation, alice.device);
    EXPECT_TRUE(until([&] { return bob.manager->audio.local == MediaDirection::ReceiveOnly; }));
    // The side that answers first begins the handshake: bob answered for audio, but offered the
    // video himself. alice's hold makes him the answering side for both, which must not change
    // either part.
    EXPECT_TRUE(isClient[MediaType::Audio]);
    EXPECT_FALSE(isClient[MediaType::Video]);
}

TEST(PeerTest, LeavesTheConferenceAndJoinsItInTheCall) {
    CallingPhone alice, bob;
    bob.manager->on["incoming"] = bob.manager->on["offer"] = [&] { bob.answer(); };
    bob.wanted.audioMixContribution = 0;
    const auto call = alice.call(bob.port());
    const auto wait = [&](int atAlice, int atBob) {
        return resip::drive({&alice.sip, &bob.sip}, [&] {
            return alice.network.contribution == atAlice && bob.network.contribution == atBob;
        });
    };
    ASSERT_TRUE(wait(100, 0)) << alice.network.contribution << ' ' << bob.network.contribution;
    // bob's new 50 takes effect when he answers an offer with it; alice's change of direction
    // brings that offer about.
    bob.wanted.audioMixContribution = 50;
    alice.wanted.audioMixContribution = 0;
    alice.wanted.audioDirection = MediaDirection::SendOnly;  // else nobody is asked
    alice.manager->updateMedia(call, alice.wanted, true);
    EXPECT_TRUE(wait(0, 50)) << alice.network.contribution << ' ' << bob.network.contribution;
}

/// Pictures have no place in the answer to a hold, nor in an offer that is out already.
TEST(HoldOfTwoPhones, LetsPicturesComeThatWereAddedMeanwhile) {
    for (const bool peerHolds : {false, true}) {
        CallingPhone alice, bob;
        for (CallingPhone* phone : {&alice, &bob}) {
            phone->manager->getDefaultOutgoingConversationProfile()->videoCapabilitiesEnabled =
                true;
            phone->beginConversation();
        }
        bob.manager->on["incoming"] = [&] { bob.answer(); };
        const auto call = alice.call(bob.port());
        const auto until = [&](const std::function<bool()>& done) {
            return resip::drive({&alice.sip, &bob.sip}, done);
        };
        ASSERT_TRUE(until([&] { return bob.manager->has("connected"); })) << bob.manager->heard;
        alice.wanted.videoDirection = bob.wanted.videoDirection = MediaDirection::SendReceive;
        const auto addPictures = [&] { alice.manager->updateMedia(call, alice.wanted, true); };
        alice.manager->on["offer"] = [&] { alice.manager->answerParticipant(call, alice.wanted); };
        bob.manager->on["offer"] = [&] {
            // The word is logged before this runs, so the count is 1 at the first offer. The
            // pictures are wished for while that offer still waits for its answer; without the
            // count a later offer would add them again.
            if (bob.manager->count("offer") == 1 && !peerHolds) addPictures();
            bob.answer();
        };
        if (peerHolds) {
            addPictures();
            // Only when the offer with the pictures is really out may bob hold; otherwise the two
            // would not cross.
            ASSERT_TRUE(until([&] {
                return alice.manager->getRemoteParticipant(call)->media().state() ==
                       MediaNegotiation::State::Offered;
            }));
            bob.manager->removeParticipant(bob.conversation, bob.device);
        } else {
            alice.manager->updateMediaConnection(call);
        }
        EXPECT_TRUE(until([&] {
            return alice.manager->getRtpStream(call, MediaType::Video) &&
                   bob.manager->getRtpStream(bob.manager->asked, MediaType::Video);
        })) << peerHolds;
    }
}

/// Who had no wish to be seen when the call began is not asked again by each hold.
TEST(HoldOfTwoPhones, OffersNoPicturesThatThePeerDidNotWant) {
    for (const bool callerWantsThem : {false, true}) {
        CallingPhone alice, bob;
        CallingPhone& wanting = callerWantsThem ? alice : bob;
        CallingPhone& other = callerWantsThem ? bob : alice;
        // Both profiles allow video, but only this phone wishes for it, so the call begins with
        // sound alone.
        wanting.wanted.videoDirection = MediaDirection::SendReceive;
        for (CallingPhone* phone : {&alice, &bob}) {
            phone->manager->getDefaultOutgoingConversationProfile()->videoCapabilitiesEnabled =
                true;
            phone->beginConversation();
        }
        bob.manager->on["incoming"] = [&] { bob.answer(); };
        alice.call(bob.port());
        const auto until = [&](const std::function<bool()>& done) {
            return resip::drive({&alice.sip, &bob.sip}, done);
        };
        ASSERT_TRUE(until([&] { return bob.manager->has("connected"); })) << bob.manager->heard;
        wanting.manager->removeParticipant(wanting.conversation, wanting.device);
        EXPECT_TRUE(until([&] { return other.manager->has("offer"); })) << other.manager->heard;
        EXPECT_EQ(other.manager->offered.audioDirection, MediaDirection::SendOnly);
        EXPECT_EQ(other.manager->offered.videoDirection, MediaDirection::None) << callerWantsThem;
    }
}

}  // namespace
}  // namespace recon
