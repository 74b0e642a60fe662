// Calls through the public API: between two phones of ours, and with a softphone of another make.

#include <linux/capability.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <cfenv>
#include <ctime>

#include "Baresip.h"
#include "CallingPerson.h"
#include "Pitch.h"
#include "call/SipAVConversationManagerImpl.h"
#include "dns/IpSynth.h"
#include "media/stack/MediaStackImpl.h"

namespace Orvane::SipConversation {
namespace {

using resip::Baresip;
using resip::pitch;

class Calls : public OnNetwork {};

/// How much of a second in the middle is a tone of `hertz`.
double middlePitch(const std::vector<std::int16_t>& sound, double hertz, int rate = 48'000) {
    // Leaves out the beginning and the end, where a call is still being set up or taken down: of
    // 96'000 samples at 48 kHz it skips 24'000 on either side. Less than a second of sound gives
    // -1, which fails every comparison with a lower bound.
    const auto second = static_cast<std::size_t>(rate);
    if (sound.size() < second) return -1;
    return pitch(std::span(sound).subspan((sound.size() - second) / 2, second), rate, hertz);
}

TEST_F(Calls, TwoPhonesTalkHoldAndHangUp) {
    Using<CallingPerson> alice("alice", 1000), bob("bob", 440);
    alice->enable();
    bob->enable();
    // Waits until `one` has heard the word, while the callback keeps `other` going, without which
    // no answer would come. Counts run from the beginning of the test, so waiting for something
    // that happens again needs the total, as with the second "media" after unhold().
    const auto both = [&](CallingPerson& one, CallingPerson& other, const std::string& word,
                          std::size_t count = 1) {
        return one.until([&] { return one.count(word) >= count; }, 5000,
                         [&] { other.phone->process(-1); });
    };
    bob->on["called"] = [&](auto call) {
        bob->calls->sendRingingResponse(call);
        bob->calls->accept(call);
    };
    // Hold and unhold each reach Bob as a new offer within the call, and they are complete only
    // when he has accepted it.
    bob->on["offer"] = [&](auto call) { bob->calls->accept(call); };
    const auto call = alice->call(bob->uri);
    ASSERT_TRUE(both(*alice, *bob, "connected")) << alice->heard << " / " << bob->heard;
    ASSERT_TRUE(both(*bob, *alice, "connected")) << bob->heard;
    EXPECT_EQ(alice->calls->getActiveCallCount(), 1u);
    EXPECT_EQ(bob->offered.remoteAddress, alice->uri.c_str());
    ASSERT_EQ(alice->media.remoteMediaInfo.size(), 1u);
    EXPECT_STRNE(alice->media.remoteMediaInfo[0].audioCodec.plname, "");
    alice->pass(1500);

    alice->calls->hold(call);
    ASSERT_TRUE(both(*alice, *bob, "holds")) << alice->heard;
    ASSERT_TRUE(both(*bob, *alice, "held")) << bob->heard;
    alice->calls->unhold(call);
    ASSERT_TRUE(both(*bob, *alice, "media", 2)) << bob->heard;

    bob->calls->end(bob->latest);
    ASSERT_TRUE(both(*alice, *bob, "ended")) << alice->heard;
    ASSERT_TRUE(both(*bob, *alice, "ended")) << bob->heard;
    // Bob hangs up, so the same end is a remote one for Alice and a local one for him. Each side
    // has to get its own reason.
    EXPECT_EQ(alice->ended.endReason, ConversationEndReason_UserTerminatedRemotely);
    EXPECT_EQ(bob->ended.endReason, ConversationEndReason_UserTerminatedLocally);
    EXPECT_EQ(alice->calls->getActiveCallCount(), 0u);
    EXPECT_EQ(alice->count("ended"), 1u);
    // The tones are crossed: Alice sends 1000 Hz and must hear Bob's 440, and the other way round.
    // Hearing one's own tone would fail here.
    EXPECT_GT(middlePitch(alice->sound(), 440), 0.9);
    EXPECT_GT(middlePitch(bob->sound(), 1000), 0.9);
}

// Two calls between two phones: what comes by the one must not go back by the other.
TEST_F(Calls, TwoWhoCallEachOtherAtOnceDoNotHearThemselves) {
    Using<CallingPerson> alice("alice", 1000), bob("bob", 440);
    alice->enable();
    bob->enable();
    // Adds up what both have heard. Two calls with two ends each make four "connected", so the
    // wait is over only when both calls stand at both ends.
    const auto both = [&](const std::string& word, std::size_t count) {
        return alice->until([&] { return alice->count(word) + bob->count(word) >= count; }, 5000,
                            [&] { bob->phone->process(-1); });
    };
    // These are the incoming calls as each side sees them. They differ from the handles that
    // call() gives for the outgoing ones, and only the incoming ones can be accepted.
    SipConversationHandle toAlice = 0, toBob = 0;
    alice->on["called"] = [&](auto call) { toAlice = call; };
    bob->on["called"] = [&](auto call) { toBob = call; };
    alice->call(bob->uri);
    bob->call(alice->uri);
    // Neither call is accepted before both have arrived, so that they really overlap.
    ASSERT_TRUE(both("called", 2)) << alice->heard << " / " << bob->heard;
    alice->calls->accept(toAlice);
    bob->calls->accept(toBob);
    ASSERT_TRUE(both("connected", 4)) << alice->heard << " / " << bob->heard;
    alice->pass(2000);
    EXPECT_GT(middlePitch(alice->sound(), 440), 0.9);
    EXPECT_GT(middlePitch(bob->sound(), 1000), 0.9);
}

// The two tests that follow first change the process and then come here. The phones must be made
// after that change, since threads take over the seccomp filter and the floating-point settings of
// the thread that starts them.
void expectToConnect() {
    Using<CallingPerson> alice("alice"), bob("bob");
    alice->enable();
    bob->enable();
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->call(bob->uri);
    EXPECT_TRUE(alice->until([&] { return alice->count("connected") > 0; }, 5000,
                             [&] { bob->phone->process(-1); }))
        << alice->heard;
}

// Under what many units of systemd say: RestrictAddressFamilies=AF_INET AF_INET6 AF_UNIX and
// SystemCallFilter=~@resources.
TEST_F(Calls, AreMadeByHardenedServices) {
    // Jumps count from the following instruction. A match on setpriority jumps over 6 and one on
    // sched_setscheduler over 5, and both land on the last line, which kills the process. Any call
    // but socket() jumps over 3 to "allow". For socket() the first argument is loaded: AF_NETLINK
    // gets EAFNOSUPPORT, and other families are allowed. A line added or taken out in between
    // changes these distances.
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_setpriority, 6, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_sched_setscheduler, 5, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EAFNOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
    };
    // Version 3 of the header goes with two data structures, and a process id of 0 means the
    // calling thread. With no capabilities left and both limits below at zero, no thread can raise
    // its priority.
    __user_cap_header_struct self{_LINUX_CAPABILITY_VERSION_3, 0};
    const __user_cap_data_struct nothing[_LINUX_CAPABILITY_U32S_3] = {};
    ASSERT_EQ(syscall(SYS_capset, &self, nothing), 0);
    const rlimit none{};
    // Each call gives 0 or -1, so the sum is 0 only if both have succeeded.
    ASSERT_EQ(setrlimit(RLIMIT_NICE, &none) + setrlimit(RLIMIT_RTPRIO, &none), 0);
    const sock_fprog filter{std::size(program), program};
    // Must come before the filter: without CAP_SYS_ADMIN, which was given up above, the kernel
    // takes a filter only from a thread that has renounced new privileges. Neither step can be
    // undone for this thread.
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);

    expectToConnect();
}

TEST_F(Calls, AreMadeByProgramsThatStopAtDivisionsByZero) {
    ::feenableexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW);
    // From here on invalid operations and overflows raise SIGFPE just as divisions by zero do, so
    // a single one in the threads of the phones ends the program.
    expectToConnect();
}

TEST_F(Calls, TheFirstOneHasSoundThoughNobodyStartedTheMedia) {
    Using<CallingPerson> bob("bob");
    bob->enable();
    // Declared outside the loop, so that it outlives both phones that are given it.
    SipConversationHandlerAdaptor handler;
    // In the first round nobody sets up the media, and the call itself has to bring them about. In
    // the second the application chooses the dummy layer, but only after its account has been
    // enabled, and this choice must still count.
    for (const bool choosesLate : {false, true}) {
        Using<TestPhone> alice("alice");
        auto* const calls = SipConversationManager::getInterface(alice->phone);
        auto* const media = Media::MediaManager::getInterface(alice->phone);
        calls->setHandler(alice->account, &handler);
        alice->accounts->enable(alice->account);
        if (choosesLate) {
            Media::MediaStackSettings settings;
            settings.audioLayer = Media::AudioLayers_Dummy;
            media->initializeMediaStack(settings);
        }
        const auto call = calls->createConversation(alice->account);
        calls->addParticipant(call, bob->uri.c_str());
        calls->start(call);
        // Bob stays the same for both rounds, so the second call is the second one he hears of.
        ASSERT_TRUE(bob->hears("called", choosesLate ? 2 : 1)) << bob->heard;
        EXPECT_NE(std::string(bob->offered.sipMessage).find("m=audio"), std::string::npos)
            << bob->offered.sipMessage;
        auto& module = dynamic_cast<Media::MediaManagerInterface&>(*media);
        // The media stack is looked at on the reactor of the SDK and not on the thread of the
        // test.
        module.phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
            EXPECT_EQ(module.getMediaStack()->config().audioLayer == webrtc::AudioLayer::Dummy,
                      choosesLate);
        }));
    }
}

TEST_F(Calls, BaresipIsCalled) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    Baresip baresip;
    Using<CallingPerson> alice("alice");
    alice->enable();
    alice->call(baresip.uri());
    ASSERT_TRUE(alice->hears("connected")) << alice->heard;
    // Long enough for middlePitch(), which needs at least one second of sound.
    alice->pass(1500);
    baresip.command("hangup");
    ASSERT_TRUE(alice->hears("ended")) << alice->heard;
    EXPECT_GT(middlePitch(alice->sound(), 440), 0.9);
    ASSERT_FALSE(baresip.heard().empty());
}

/// Puts a header of its own into each message.
class Stamp final : public SipConversationAdornmentHandler {
public:
    explicit Stamp(SipConversationManager& calls, const char* header = "X-Stamp",
                   const char* protocol = "")
        : mCalls(calls), mHeader(header), mProtocol(protocol) {}
    // The value is the protocol text followed by the method of the message, so "SIP;text=" and a
    // BYE give "Reason: SIP;text=BYE". For an answer it is the method of the request that is
    // answered.
    int onAdornMessage(SipConversationHandle call,
                       const ConversationAdornmentEvent& event) override {
        return mCalls.adornMessage(call, event.messageId,
                                   {{mHeader, mProtocol + std::string(event.method)}});
    }

private:
    SipConversationManager& mCalls;
    // Copies, so the strings handed to the constructor need not outlive it.
    const std::string mHeader, mProtocol;
};

TEST_F(Calls, TheApplicationAddsToTheLastMessage) {
    Using<CallingPerson> alice("alice"), bob("bob");
    Stamp stamp(*alice->calls, "Reason", "SIP;text=");
    alice->calls->setAdornmentHandler(alice->account, &stamp);
    alice->enable();
    bob->enable();
    const auto both = [&](const char* word) {
        return alice->until([&] { return alice->count(word) > 0; }, 5000,
                            [&] { bob->phone->process(-1); });
    };
    const auto end = [&](auto call) { alice->calls->end(call); };
    // Names the last message that Alice sends if she ends the call at the given point: CANCEL
    // while it rings, BYE once it stands, and a refusal of the INVITE when she is the one called.
    // In each case the header must still reach Bob.
    const struct {
        const char* last;
        std::function<void()> call;
        const char* endsAt;
    } cases[] = {
        {"CANCEL", [&] { alice->call(bob->uri); }, "ringing"},
        {"BYE", [&] { alice->call(bob->uri); }, "connected"},
        {"INVITE", [&] { bob->call(alice->uri); }, "called"},  // its answer: 480
    };
    for (const auto& test : cases) {
        // Clearing what was heard starts the counts at zero again for each case, and assigning the
        // whole map takes away the handler of the case before. Otherwise Alice would already end
        // the BYE case at "ringing".
        alice->heard = bob->heard = "";
        alice->on = {{test.endsAt, end}};
        bob->on["called"] = [&](auto call) {
            bob->calls->sendRingingResponse(call);
            // Bob answers only where the call has to be connected. In the other cases it must
            // still be ringing when Alice ends it.
            if (test.endsAt == std::string("connected")) bob->calls->accept(call);
        };
        test.call();
        EXPECT_TRUE(both("ended")) << test.last << alice->heard;
        EXPECT_TRUE(bob->hears("ended")) << test.last << bob->heard;
        // The text was put in without quotation marks and is reported with them, as
        // SIP;text="BYE".
        EXPECT_EQ(bob->ended.signallingEndReason.view(),
                  "SIP;text=\"" + std::string(test.last) + "\"");
    }
    // The stamp is declared after Alice and so is destroyed before her; she must have let go of it
    // by then.
    alice->calls->setAdornmentHandler(alice->account, nullptr);
}

TEST_F(Calls, CarolPicksUpWhileBobsPhoneRings) {
    Using<CallingPerson> alice("alice"), bob("bob"), carol("carol");
    for (CallingPerson* person : {&*alice, &*bob, &*carol}) person->enable();
    // Three phones share this thread, so the callback has to keep both Bob and Carol going while
    // Alice waits.
    const auto until = [&](const std::function<bool()>& done) {
        return alice->until(done, 5000, [&] {
            bob->phone->process(-1);
            carol->phone->process(-1);
        });
    };
    bob->on["called"] = [&](auto call) { bob->calls->sendRingingResponse(call); };
    // Alice is called only once here, by Carol, and accepting that call is what takes the place of
    // the one to Bob.
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    alice->call(bob->uri);
    ASSERT_TRUE(until([&] { return alice->count("ringing") > 0; })) << alice->heard;
    const DialogId ringing = alice->state.dialogId;
    // Who receives a Replaces header compares its to-tag with the own tag of the dialog and its
    // from-tag with that of the peer. Alice will receive it, so her local tag goes into to-tag.
    // The open ";in=" at the end takes up the method that Stamp appends and makes it a further
    // parameter, ";in=INVITE", instead of spoiling the from-tag.
    const std::string replaces = std::string(ringing.callId) +
                                 ";to-tag=" + std::string(ringing.localTag) +
                                 ";from-tag=" + std::string(ringing.remoteTag) + ";in=";
    Stamp stamp(*carol->calls, "Replaces", replaces.c_str());
    carol->calls->setAdornmentHandler(carol->account, &stamp);
    carol->call(alice->uri);
    // Both must happen: Carol gets the call, and Bob's phone stops ringing.
    EXPECT_TRUE(until([&] { return carol->count("connected") && bob->count("ended"); }))
        << carol->heard << "; " << bob->heard;
    EXPECT_EQ(bob->ended.endReason, ConversationEndReason_CallAnsweredElsewhere)
        << "he has missed nothing";
    EXPECT_TRUE(alice->hears("ended")) << alice->heard;
    EXPECT_EQ(alice->count("error"), 0u) << alice->heard;
    carol->calls->setAdornmentHandler(carol->account, nullptr);
}

TEST_F(Calls, TheInviteSaysWhatIsWanted) {
    Using<CallingPerson> alice("alice"), bob("bob");
    Stamp stamp(*alice->calls);
    alice->calls->setAdornmentHandler(alice->account, &stamp);
    SipConversationSettings settings;
    settings.answerMode.mode = AnswerMode_Manual;
    settings.prackMode = PrackMode_Supported;
    // A line break would end the "s=" line of the SDP and make a broken line of the rest, so it
    // has to come out as a space.
    settings.sessionName = "two\nlines";
    alice->calls->setDefaultSettings(alice->account, settings);
    // The latest ports count, also those for another network.
    settings.minRtpPort = static_cast<unsigned>(resip::freePort());
    // Only this later call gives a range of ports, and it names the mobile network. The offer
    // below must keep to these 21 ports all the same.
    settings.maxRtpPort = settings.minRtpPort + 20;
    alice->calls->setDefaultSettings(alice->account, settings, TransportWWAN);
    alice->enable();
    bob->enable();
    for (const bool isAnonymous : {false, true}) {
        const auto call = alice->calls->createConversation(alice->account);
        alice->calls->addParticipant(call, bob->uri.c_str());
        MediaInfo media;
        // PCMA has the fixed payload type 8, which is why the offer must read "RTP/AVP 8".
        std::strcpy(media.audioCodec.plname, "PCMA");
        alice->calls->configureMedia(call, media);
        // Written with at most four decimals and no zeros at the end: -122.08418 becomes
        // -122.0842, and 45.5 stays as it is.
        alice->calls->setCallGeolocationInfo(call, {45.5, -122.08418});
        alice->calls->setAnonymousMode(call, isAnonymous);
        alice->calls->start(call);
        // Bob hears one call in each round, and Alice one refusal, so the totals to wait for are 1
        // and then 2.
        const std::size_t round = isAnonymous ? 2 : 1;
        ASSERT_TRUE(bob->hears("called", round)) << bob->heard;
        const std::string invite(bob->offered.sipMessage);
        const auto has = [&](const char* text) { return invite.find(text) != invite.npos; };
        EXPECT_TRUE(has("X-Stamp: INVITE")) << invite;
        EXPECT_TRUE(has("Geolocation: <cid:") && has("<gml:pos>45.5 -122.0842</gml:pos>"))
            << invite;
        EXPECT_TRUE(has("Answer-Mode: Manual") && has("100rel")) << invite;
        EXPECT_TRUE(has("s=two lines")) << invite;
        const auto audio = invite.find("m=audio");
        // "m=audio " has eight characters, so the number of the port begins there, and atoi()
        // stops at the space behind it.
        const auto port = static_cast<unsigned>(std::atoi(invite.c_str() + audio + 8));
        EXPECT_TRUE(port >= settings.minRtpPort && port <= settings.maxRtpPort) << invite;
        EXPECT_EQ(invite.substr(invite.find("RTP/AVP", audio), 9), "RTP/AVP 8") << invite;
        // Searches the whole message and not just From, as the name could also show in another
        // header or in the body.
        EXPECT_EQ(has("alice"), !isAnonymous) << invite;
        // A code of 0 leaves the choice to the SDK, and Alice is then told 486.
        bob->calls->reject(bob->latest, 0);
        ASSERT_TRUE(alice->hears("ended486", round)) << alice->heard;
    }
    alice->calls->setAdornmentHandler(alice->account, nullptr);
}

/// Has media of its own, and writes the offers for them.
class OfferWriter final : public EventSyncHandler<SipConversationHandlerInternal> {
public:
    // Observes the calls from its construction to its destruction, so the manager has to live
    // longer than the writer.
    explicit OfferWriter(SipConversationManager* calls)
        : mCalls(dynamic_cast<SipAVConversationManagerInterface*>(calls)) {
        mCalls->addSdkObserver(this);
    }
    ~OfferWriter() override { mCalls->removeSdkObserver(this); }

    std::atomic<int> heldOffers = 0, offersAfterHold = 0;

private:
    int onLocalSdpOffer(SipConversationHandle call, const LocalSdpOfferEvent& event) override {
        // hold() first asks for an offer that only sends. While that is being asked for, the
        // handler already calls unhold() and still delivers the offer. The next one asked for no
        // longer only sends and is counted as offersAfterHold. Offers before any hold are counted
        // nowhere.
        if (event.localMediaInfo[0].mediaDirection == MediaDirection_SendOnly) {
            ++heldOffers;
            mCalls->unhold(call);  // the user has changed his mind before there is an offer
        } else if (heldOffers) {
            ++offersAfterHold;
        }
        // The same fixed text each time, whatever direction was asked for. It is not what Alice's
        // own media would offer, so Bob finding port 5000 in it proves that it was passed on.
        SessionDescription offer;
        offer.sdpString =
            "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
            "m=audio 5000 RTP/AVP 0\r\n";
        return mCalls->provideSdpOffer(call, offer);
    }

    SipAVConversationManagerInterface* const mCalls;
};

TEST_F(Calls, TheApplicationHasMediaOfItsOwn) {
    Using<CallingPerson> alice("alice"), bob("bob");
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->enable();
    bob->enable();
    const auto begin = [&] {
        const auto call = alice->calls->createConversation(alice->account);
        alice->calls->addParticipant(call, bob->uri.c_str());
        // Has to be switched on before start(), since the first offer is made there.
        dynamic_cast<SipConversationManagerInternal*>(alice->calls)
            ->setExternalSdpHandlingEnabled(call, true);
        alice->calls->start(call);
        return call;
    };
    // No OfferWriter exists yet, so nobody answers when an offer is asked for, and the call is
    // ended while it still waits for one.
    alice->calls->end(begin());  // before anybody has written an offer
    ASSERT_TRUE(alice->hears("ended")) << alice->heard;
    const auto muddled = begin();
    SessionDescription nonsense;
    // The transport is an encrypted one but its crypto line is nonsense, so the description must
    // be refused with an error that the application hears.
    nonsense.sdpString =
        "v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 127.0.0.1\r\nt=0 0\r\n"
        "m=audio 5000 RTP/SAVP 0\r\na=crypto:x\r\n";
    dynamic_cast<SipConversationManagerInternal*>(alice->calls)->provideSdpOffer(muddled, nonsense);
    EXPECT_TRUE(alice->hears("error(this is no session description")) << alice->heard;
    alice->calls->end(muddled);

    // Made only now, as it would otherwise have written offers for the two calls above, which are
    // meant to have none or a bad one.
    OfferWriter writer(alice->calls);
    const auto call = begin();
    ASSERT_TRUE(alice->until([&] { return alice->count("connected") > 0; }, 5000,
                             [&] { bob->phone->process(-1); }))
        << alice->heard;
    const std::string offer(bob->offered.sessionDescription.sdpString);
    EXPECT_NE(offer.find("m=audio 5000 RTP/AVP 0"), offer.npos) << offer;

    // The first offer came with "called"; those after hold() come within the call and need a
    // handler too.
    bob->on["offer"] = bob->on["called"];
    alice->calls->hold(call);
    EXPECT_TRUE(alice->until([&] { return writer.offersAfterHold > 0; }, 5000,
                             [&] { bob->phone->process(-1); }));
    // The unhold() made inside the handler must not lead to a second offer that holds.
    EXPECT_EQ(writer.heldOffers, 1);
}

TEST_F(Calls, FindTheirWay) {
    for (const NatTraversalMode mode :
         {NatTraversalMode_ICE, NatTraversalMode_Auto, NatTraversalMode_TURN}) {
        SCOPED_TRACE(mode);
        Using<CallingPerson> alice("alice", 1000), bob("bob", 440);
        SipConversationSettings settings;
        settings.natTraversalMode = mode;
        // The lambdas copy the pointer, as the loop variable is gone when they run; the person it
        // points to lives until the end of the round.
        for (CallingPerson* person : {&*alice, &*bob}) {
            person->on["called"] = [=](auto call) { person->calls->accept(call); };
            person->on["offer"] = person->on["called"];
            // Set before the account is enabled and before any call, so both sides follow the same
            // mode from the first offer on.
            person->calls->setDefaultSettings(person->account, settings);
            person->enable();
        }
        alice->call(bob->uri);
        const auto both = [&](const std::function<bool()>& done, int ms) {
            return alice->until(done, ms, [&] { bob->phone->process(-1); });
        };
        ASSERT_TRUE(
            both([&] { return alice->count("connected") && bob->count("connected"); }, 8000))
            << alice->heard << " / " << bob->heard;
        // Goes on for two seconds after the connection, so that there is enough sound to measure
        // and a call that breaks down after being answered is noticed.
        both([] { return false; }, 2000);
        EXPECT_EQ(alice->count("ended") + bob->count("ended"), 0u);
        EXPECT_GT(middlePitch(alice->sound(), 440), 0.9) << alice->heard << " / " << bob->heard;
        EXPECT_GT(middlePitch(bob->sound(), 1000), 0.9);
        // Pictures that join the sound have yet to find theirs.
        for (CallingPerson* person : {&*alice, &*bob}) {
            // Both sides allow video first, and then a single request from Bob offers it. His list
            // must grow from one medium to two while the sound is already running.
            person->calls->setMediaEnabled(person->latest, MediaType_Video, true);
        }
        bob->calls->sendMediaChangeRequest(bob->latest);
        EXPECT_TRUE(both([&] { return bob->media.localMediaInfo.size() == 2; }, 5000))
            << alice->heard << " / " << bob->heard;
    }
}

/// As two phones of a mobile network: IPv4 hosts are behind a gateway, and the peer is not.
TEST_F(Calls, WithIpv6AloneBesideANat64Gateway) {
    const auto wellKnown = resip::GenericIPAddress::parse("64:ff9b::c000:aa");
    resip::DnsAnswer<resip::DnsAAAARecord> gateway{};
    gateway.records.push_back({*wellKnown});
    // Hands the discovery this answer as if it had come from DNS. It belongs to no single phone
    // and is in place before the first one is made.
    resip::Nat64Discovery::known().conclude(gateway);
    Using<CallingPerson> alice("alice", 1000), bob("bob", 440);
    for (CallingPerson* person : {&*alice, &*bob}) {
        SipAccount::SipAccountSettings settings;
        settings.username = "somebody";
        settings.domain = "[::1]:" + std::to_string(person->port);
        settings.useRegistrar = false;
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        settings.sourceAddress = "::1";
        settings.ipVersion = IpVersion_V6;
        // Pinned to one port, because the URI that Alice calls below is put together from Bob's.
        settings.minSipPort = settings.maxSipPort = person->port;
        person->accounts->configureDefaultAccountSettings(person->account, settings);
        person->accounts->applySettings(person->account);
        person->on["called"] = [=](auto call) { person->calls->accept(call); };
        person->enable();
    }
    alice->call("sip:bob@[::1]:" + std::to_string(bob->port));
    // No wait for "connected" is needed: if the call fails, the recordings hold no tone or are too
    // short, and the checks below fail with what was heard.
    alice->until([] { return false; }, 3000, [&] { bob->phone->process(-1); });
    EXPECT_GT(middlePitch(alice->sound(), 440), 0.9) << alice->heard << " / " << bob->heard;
    EXPECT_GT(middlePitch(bob->sound(), 1000), 0.9);
}

TEST_F(Calls, DigitsAndSounds) {
    Using<CallingPerson> alice("alice"), bob("bob");
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    alice->enable();
    bob->enable();
    // In band the digit is sent as sound, so it can be found in what Bob records; as telephone
    // events there would be no tone to measure.
    alice->calls->setDtmfMode(alice->account, 0, DtmfMode_InBand);
    const auto call = alice->call(bob->uri);
    ASSERT_TRUE(alice->until([&] { return alice->count("connected") > 0; }, 5000,
                             [&] { bob->phone->process(-1); }));
    alice->pass(500);
    // The digit 1 consists of 697 Hz and 1209 Hz, the two that are searched for below.
    alice->calls->startDtmfTone(call, 1, false);
    alice->pass(2000);
    const auto sound = bob->sound();
    double low = 0, high = 0;
    constexpr std::size_t kPiece = 4800;
    // Pieces of 0.1 s that overlap by half, so a tone of 0.15 s or more fills at least one of them
    // wherever it begins. The strongest piece counts for each frequency. Two tones share the power
    // of the signal, so neither can come near 1, and the bound is a low one.
    for (std::size_t at = 0; at + kPiece <= sound.size(); at += kPiece / 2) {
        const auto piece = std::span(sound).subspan(at, kPiece);
        low = std::max(low, pitch(piece, 48'000, 697));
        high = std::max(high, pitch(piece, 48'000, 1209));
    }
    EXPECT_GT(low, 0.3);
    EXPECT_GT(high, 0.3);
    // What cannot be heard is told.
    alice->calls->playSound(call, "tone:", false);
    for (const char* nothing : {"file:/nowhere.wav", "/nowhere.wav", "seq:440"}) {
        alice->calls->playSound(call, nothing, false);
        alice->pass(100);
        // The quotation mark before the name keeps the first two apart: "/nowhere.wav" is also the
        // end of "file:/nowhere.wav", and without the mark its count would be 2.
        EXPECT_EQ(alice->count("error(playSound() cannot play '" + std::string(nothing) + "')"),
                  1u);
    }
}

TEST_F(Calls, SoundsForThePeerMayBeginBeforeTheCall) {
    for (const auto& [sound, hertz] : {std::pair("tone:", 1000), {"seq:tone=700,700,9000", 700}}) {
        Using<CallingPerson> alice("alice", 440), bob("bob");
        bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
        alice->enable();
        bob->enable();
        // Played on the handle that call() has just returned, long before Bob has accepted. The
        // sound has to be kept until there is a connection. Alice's own tone is 440 Hz, so it
        // cannot be taken for either of these.
        alice->calls->playSound(alice->call(bob->uri), sound, false);
        ASSERT_TRUE(bob->hears("connected")) << bob->heard;
        bob->pass(2000);
        EXPECT_GT(middlePitch(bob->sound(), hertz), 0.8) << sound;
    }
}

/// A small machine is a server with many numbers. A key for each takes it most of a minute.
TEST_F(Calls, ManyAccountsCostLittle) {
    // clock() counts the processor time of the whole process with all its threads, and not the
    // time that passes, so waiting costs nothing here.
    const std::clock_t begin = std::clock();
    {
        // The inner scope ends before the clock is read again, so taking down all the accounts is
        // part of the two seconds too.
        Using<CallingPerson> alice("alice");
        SipAccount::SipAccountSettings settings;
        settings.username = "number";
        settings.domain = "127.0.0.1";
        settings.useRegistrar = false;
        for (int i = 0; i < 60; ++i) {
            const auto account = alice->accounts->create(settings);
            // One handler serves all sixty accounts, and it is destroyed only together with Alice.
            alice->calls->setHandler(account, &*alice);
            alice->accounts->enable(account);
        }
        alice->enable();
        EXPECT_TRUE(alice->isEnabled);
    }
    EXPECT_LT(std::clock() - begin, 2 * CLOCKS_PER_SEC);
}

TEST_F(Calls, Encrypted) {
    if (!Baresip::isInstalled()) GTEST_SKIP() << "needs baresip";
    // Each case sets baresip to one kind of key exchange and Alice to the matching mode. With DTLS
    // the keys do not come from the SDP, and no suite is reported in mediaCrypto.
    const struct {
        const char* account;
        const char* module;
        MediaEncryptionMode mode;
        MediaCryptoSuite suite;
    } cases[] = {
        {";mediaenc=srtp-mand", "module srtp.so\n", MediaEncryptionMode_SRTP_SDES_Encrypted,
         MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80},
        {";mediaenc=dtls_srtp", "module dtls_srtp.so\n", MediaEncryptionMode_SRTP_DTLS_Encrypted,
         MediaCryptoSuite_None},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.account);
        Baresip baresip("ausine,440", test.account, test.module);
        Using<CallingPerson> alice("alice");
        alice->enable();
        const auto call = alice->calls->createConversation(alice->account);
        alice->calls->addParticipant(call, baresip.uri().c_str());
        MediaInfo media;
        media.mediaEncryptionOptions.mediaEncryptionMode = test.mode;
        // Required and not merely preferred, so a call that could only be had in the clear would
        // fail instead of connecting.
        media.mediaEncryptionOptions.secureMediaRequired = true;
        media.mediaEncryptionOptions.mediaCryptoSuites = {MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80};
        alice->calls->configureMedia(call, media);
        alice->calls->startMonitoringAudioDeviceLevels(call);
        alice->calls->start(call);
        ASSERT_TRUE(alice->hears("connected")) << alice->heard;
        ASSERT_TRUE(alice->hears("level")) << alice->heard;
        alice->pass(2000);
        const MediaInfo& remote = alice->media.remoteMediaInfo.front();
        EXPECT_EQ(remote.mediaEncryptionOptions.mediaEncryptionMode, test.mode);
        EXPECT_EQ(remote.mediaCrypto, test.suite);
        EXPECT_GT(middlePitch(alice->sound(), 440), 0.9);

        // Negotiates anew within the call and checks both directions afterwards. With namesMedium
        // a MediaInfo that asks for no encryption is configured first, and it must not take away
        // what has been agreed on. It works on the latest call, so it serves the outgoing one as
        // well as the incoming one below.
        const auto staysProtected = [&](bool namesMedium) {
            // Noted before the request, so that the wait is for the "media" this request brings
            // and not for an earlier one.
            const auto heard = alice->count("media");
            if (namesMedium) alice->calls->configureMedia(alice->latest, MediaInfo());
            alice->calls->sendMediaChangeRequest(alice->latest);
            ASSERT_TRUE(alice->hears("media", heard + 1)) << alice->heard;
            for (const auto& list : {alice->media.localMediaInfo, alice->media.remoteMediaInfo}) {
                EXPECT_EQ(list.front().mediaEncryptionOptions.mediaEncryptionMode, test.mode);
                EXPECT_EQ(list.front().mediaCrypto, test.suite);
            }
        };
        staysProtected(true);

        // Who has asked for nothing takes what the caller has.
        alice->calls->end(call);
        alice->on["called"] = [&](auto incoming) {
            alice->calls->configureMedia(incoming, MediaInfo());
            alice->calls->accept(incoming);
        };
        baresip.command("dial", alice->uri);
        // The second "connected" is that of the call from baresip; the first was Alice's own.
        ASSERT_TRUE(alice->hears("connected", 2)) << alice->heard;
        staysProtected(false);
        staysProtected(true);
    }
}

TEST_F(Calls, WhoWantsSecrecyHearsThatACallerHasNone) {
    Using<CallingPerson> alice("alice"), bob("bob");
    alice->enable();
    bob->enable();
    MediaInfo media;
    media.mediaEncryptionOptions.mediaEncryptionMode = MediaEncryptionMode_SRTP_SDES_Encrypted;
    // Captures `media` by reference, so that requiring encryption further down takes effect for
    // the second call without a new handler.
    bob->on["called"] = [&](auto call) {
        bob->calls->configureMedia(call, media);
        bob->calls->accept(call);
    };
    alice->call(bob->uri);
    // Each turn of until() processes Alice and then gives Bob a short wait of his own, so both get
    // on although each waits through a different function.
    ASSERT_TRUE(alice->until([&] { return bob->hears("media", 1, 10); }, 5000)) << bob->heard;
    const auto& agreed = bob->media.localMediaInfo.front().mediaEncryptionOptions;
    // Encryption was wished for but not required, so the call is made without it, and the
    // application can read that from the agreed media.
    EXPECT_EQ(agreed.mediaEncryptionMode, MediaEncryptionMode_Unencrypted);
    EXPECT_FALSE(agreed.secureMediaRequired);
    alice->calls->end(alice->latest);
    EXPECT_TRUE(alice->until([&] { return bob->hears("ended", 1, 10); }, 5000)) << bob->heard;

    media.mediaEncryptionOptions.secureMediaRequired = true;
    // The first call has left an "ended" in there, which would satisfy the next wait at once.
    bob->heard.clear();
    alice->call(bob->uri);
    EXPECT_TRUE(alice->until([&] { return bob->hears("ended", 1, 10); }, 5000)) << bob->heard;
    EXPECT_EQ(bob->count("error(the peer is refused"), 1) << bob->heard;
    // 488 is "Not Acceptable Here", the answer to an offer whose media cannot be agreed on. Its
    // number keeps it apart from the "ended" of the first call, as Alice's record is not cleared.
    EXPECT_TRUE(alice->hears("ended488")) << alice->heard;
}

/// With DTLS there is one way for the sound and for the reports on it, as browsers want it.
TEST_F(Calls, ReportsComeTheWayOfTheSound) {
    Using<CallingPerson> alice("alice"), bob("bob");
    alice->enable();
    bob->enable();
    bob->on["called"] = [&](auto call) { bob->calls->accept(call); };
    const auto call = alice->calls->createConversation(alice->account);
    MediaInfo media;
    media.mediaEncryptionOptions.mediaEncryptionMode = MediaEncryptionMode_SRTP_DTLS_Encrypted;
    media.mediaEncryptionOptions.secureMediaRequired = true;
    // Bob configures nothing and simply accepts, so his side of the encryption comes from her
    // offer.
    alice->calls->configureMedia(call, media);
    alice->calls->addParticipant(call, bob->uri.c_str());
    alice->calls->start(call);
    EXPECT_TRUE(alice->until(
        [&] {
            // Asked for again at each turn, because the statistics are a snapshot and the first
            // RTCP report comes some time after the sound begins. The list may still be empty
            // then, so that is checked before its front is read.
            alice->calls->refreshConversationStatistics(call, true, true, true);
            const auto& reports = alice->statistics.conversationStatistics.remoteAudioChannels;
            return !reports.empty() && reports.front().lastRtcpReceived > 0;
        },
        15'000, [&] { bob->phone->process(-1); }));
}

}  // namespace
}  // namespace Orvane::SipConversation
