// What goes away at the worst moment, and who calls to do harm.

#include <semaphore>

#include "CallingPerson.h"
#include "sip/Peer.h"
#include "sip/Sipp.h"
#include "sip/message/Responses.h"

namespace Orvane::SipConversation {
namespace {

class CallEnemies : public OnNetwork {
protected:
    static bool connect(CallingPerson& alice, CallingPerson& bob) {
        bob.on["called"] = [&](auto call) { bob.calls->accept(call); };
        alice.enable();
        bob.enable();
        alice.call(bob.uri);
        // Serves bob as a step of alice's loop, since both have to act before both are connected.
        return alice.until([&] { return alice.count("connected") && bob.count("connected"); }, 5000,
                           [&] { bob.phone->process(-1); });
    }
};

/// Sound of the application's own, which must not be read once it has gone.
class Source final : public PlaySoundStream {
public:
    // Lowers the flag that `read` checks, so that a read that comes too late is reported.
    ~Source() override { mIsAlive = false; }
    int read(void* buffer, int size) override {
        EXPECT_TRUE(mIsAlive);
        ++reads;
        // A full buffer of silence: the sound does not end by itself, so what ends it is the test.
        std::memset(buffer, 0, static_cast<std::size_t>(size));
        return size;
    }
    int rewind() override { return 0; }
    std::atomic<int> reads{0};

private:
    std::atomic<bool> mIsAlive{true};
};

TEST_F(CallEnemies, WhatEndsInsideACall) {
    // `phone` has no branch of its own: there the whole phone goes at `alice.reset()`, in the
    // middle of the call and the sound.
    for (const std::string what : {"phone", "account", "handler", "source", "media"}) {
        SCOPED_TRACE(what);
        Using<CallingPerson> bob("bob");
        auto alice = std::make_unique<Using<CallingPerson>>("alice");
        CallingPerson& person = **alice;
        ASSERT_TRUE(connect(person, *bob)) << person.heard;
        // The test keeps the stream and hands out a bare pointer. Except in the `source` case it
        // outlives the phone, as `alice.reset()` comes before the end of the round.
        auto source = std::make_unique<Source>();
        person.calls->playSoundStream(person.latest, source.get(), false);
        // From here on the sound is really being read, so what follows hits it while it plays.
        ASSERT_TRUE(person.until([&] { return source->reads > 0; }));
        if (what == "source") {
            // The test demands that the stream may be deleted as soon as this returns; the pause
            // afterwards gives a late read time to show.
            person.calls->stopPlaySound(person.latest);
            source.reset();
            person.pass(100);
        } else if (what == "account") {
            person.accounts->destroy(person.account);
            EXPECT_TRUE(person.hears("ended")) << person.heard;
        } else if (what == "handler") {
            person.calls->setHandler(person.account, nullptr);
            // Cleared after the handler is gone, so an event of the old call would be seen here.
            person.heard.clear();
            person.calls->end(person.latest);
            person.pass(100);
            EXPECT_EQ(person.heard, "");
            bob->call(person.uri);
            EXPECT_TRUE(bob->hears("ended480")) << "nobody lets a caller wait in vain";
        } else if (what == "media") {
            Media::MediaStackSettings settings;
            settings.audioLayer = Media::AudioLayers_Dummy;
            Media::MediaManager::getInterface(person.phone)->initializeMediaStack(settings);
        }
        alice.reset();
        // Bob must learn of the end in each case, though alice's side was taken apart in different
        // ways.
        EXPECT_TRUE(bob->hears("ended")) << bob->heard;
    }
}

TEST_F(CallEnemies, ASoundThatStopsItself) {
    struct Tune final : PlaySoundStream {
        int read(void*, int) override {
            // Called from inside the read that is being stopped. `isOver` is set after it, so if
            // stopping waited for that read to end, the flag would stay false and the test would
            // fail.
            stop();
            isOver = true;
            return 0;
        }
        int rewind() override { return -1; }
        std::function<void()> stop;
        std::atomic<bool> isOver{false};
    } tune;
    // The stream is declared before the phones and so outlives them.
    Using<CallingPerson> alice("alice"), bob("bob");
    ASSERT_TRUE(connect(*alice, *bob)) << alice->heard;
    // Set before the stream is played, as the first read may come at once and an empty function
    // throws.
    tune.stop = [&] { alice->calls->stopPlaySound(alice->latest); };
    alice->calls->playSoundStream(alice->latest, &tune, false);
    EXPECT_TRUE(alice->until([&] { return tune.isOver.load(); }));
}

TEST_F(CallEnemies, ASoundThatWaitsForTheEndOfItsCall) {
    struct Speech final : PlaySoundStream {
        int read(void*, int) override {
            isAsked = true;
            // Holds the read back until the test has seen the call end on both sides.
            hasEnded.acquire();
            isOver = true;
            return 0;
        }
        int rewind() override { return -1; }
        std::counting_semaphore<> hasEnded{0};
        std::atomic<bool> isAsked{false}, isOver{false};
    } speech;
    Using<CallingPerson> alice("alice"), bob("bob");
    ASSERT_TRUE(connect(*alice, *bob)) << alice->heard;
    alice->calls->playSoundStream(alice->latest, &speech, false);
    // The call has to end while a read is under way, not before it.
    ASSERT_TRUE(alice->until([&] { return speech.isAsked.load(); }));
    alice->calls->end(alice->latest);
    // Half a second, not the usual five: the BYE must not wait for the blocked read.
    EXPECT_TRUE(bob->hears("ended", 1, 500)) << "the phone goes on meanwhile";
    EXPECT_TRUE(alice->hears("ended")) << alice->heard;
    // The read can return now; without this it would hang for good.
    speech.hasEnded.release();
    EXPECT_TRUE(alice->until([&] { return speech.isOver.load(); }));
}

TEST_F(CallEnemies, AnswersFromInsideEachEvent) {
    // A handler that ends the call at whatever it hears, be it the first word or the last.
    for (const char* const word : {"calls", "ringing", "media", "connected", "called", "rings"}) {
        SCOPED_TRACE(word);
        Using<CallingPerson> alice("alice"), bob("bob");
        bob->on["called"] = [&](auto call) {
            bob->calls->sendRingingResponse(call);
            bob->calls->accept(call);
        };
        alice->on[word] = [&](auto call) { alice->calls->end(call); };
        // Alice calls, so `called` and `rings` are bob's to hear. For `called` this replaces the
        // action that accepts. `word` is a bare pointer, and the string makes it compare the
        // letters.
        if (word == std::string("called") || word == std::string("rings")) {
            bob->on[word] = [&](auto call) { bob->calls->end(call); };
        }
        alice->enable();
        bob->enable();
        alice->call(bob->uri);
        // If alice hangs up at `calls`, bob may not have been called at all: then both of his
        // counts are 0 and that is right.
        EXPECT_TRUE(alice->until(
            [&] { return alice->count("ended") && bob->count("ended") == bob->count("called"); },
            5000, [&] { bob->phone->process(-1); }))
            << alice->heard << " / " << bob->heard;
        EXPECT_EQ(alice->count("ended"), 1u);
        EXPECT_EQ(alice->calls->getActiveCallCount() + bob->calls->getActiveCallCount(), 0u);
    }
}

TEST_F(CallEnemies, RefersFromStrangers) {
    if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    Using<CallingPerson> alice("alice");
    alice->on["called"] = [&](auto call) { alice->calls->accept(call); };
    alice->on["refer"] = [&](auto) {
        // `transfer` is stored before the action runs, so this is the handle of the request just
        // made.
        alice->calls->rejectIncomingTransferRequest(alice->transfer.transferTargetConversation);
    };
    alice->enable();
    // The stranger sends the lines with `>` and waits for those with `<`; what follows a bar is
    // added as a header. The 202 says just that the request has come, and the outcome has to
    // follow in the NOTIFYs.
    resip::Sipp stranger(
        {"> INVITE sdp", "<? 100", "< 200", "> ACK", "> REFER|Refer-To: <sip:0900@example.org>",
         "< 202", "< NOTIFY", "> 200", "< NOTIFY", "> 200", "> BYE", "< 200"},
        alice->port);
    EXPECT_TRUE(alice->until([&] { return !stranger.isRunning(); }, 10'000)) << alice->heard;
    EXPECT_EQ(stranger.wait(), 0) << alice->heard;
    EXPECT_EQ(alice->count("calls"), 0u) << "nobody is called without being asked";
    EXPECT_EQ(alice->count("refer"), 1u) << alice->heard;
}

/// The server moves a call, or takes it, by itself. Whoever is called through it may not.
TEST_F(CallEnemies, WhoSpeaksThroughOurServer) {
    if (!resip::Sipp::isInstalled()) GTEST_SKIP() << "needs sipp";
    // A second Via makes a request look passed on by the server from somebody behind it.
    const std::string via = "|Via: SIP/2.0/UDP 10.0.0.9;branch=z9hG4bKx";
    // The same INFO gets a 200 when the server itself sends it and a 403 when it comes from
    // behind. The REFER gets its 202 in that case too, but alice is asked first, as the count of
    // `refer` shows.
    resip::Sipp server({"< INVITE", "> 200 sdp", "< ACK", "> INFO|Event: talk", "< 200",
                        "> INFO|Event: talk" + via, "< 403",
                        "> REFER|Refer-Sub: false|Refer-To: <sip:0900@example.org>" + via, "< 202",
                        "> BYE", "< 200"});
    Using<CallingPerson> alice("alice");
    alice->useServer(server.port);
    alice->enable();
    alice->call("mallory");
    EXPECT_TRUE(alice->until([&] { return !server.isRunning(); }, 10'000)) << alice->heard;
    EXPECT_EQ(server.wait(), 0);
    EXPECT_EQ(alice->count("talk"), 1u) << alice->heard;
    EXPECT_EQ(alice->count("refer"), 1u) << "nobody is called without being asked";
}

/// The port of the account's server, and of everybody who writes in its name.
class ServersPort {
public:
    void process() {
        resip::FdSet fds;
        mPeer.stack.buildFdSet(fds);
        fds.wait(0);
        mPeer.stack.process(fds);
        while (const auto message = mPeer.next()) {
            if (message->isResponse()) {
                // A response has alice's tag in its To; with it a later `refer` belongs to the
                // call.
                mTo = message->header(resip::h_To);
            } else if (message->method() == resip::REGISTER) {
                contact = message->header(resip::h_Contacts).front().uri();
                auto response = resip::makeResponse(*message, 200);
                response->header(resip::h_Contacts) = message->header(resip::h_Contacts);
                response->header(resip::h_Expires).setNumber(600);
                mPeer.stack.send(std::move(response), &mPeer);
            } else if (message->method() != resip::ACK) {
                isCalled |= message->method() == resip::INVITE;
                // Refuses what the phone dials, so that a call it makes ends at once and
                // `isCalled` is what remains.
                mPeer.stack.send(resip::makeResponse(*message, 486), &mPeer);
            }
        }
    }
    void call(const resip::Uri& target) {
        // Without a tag, which starts a new call; one from an earlier response would point into
        // the old one.
        mTo = resip::NameAddr("<sip:alice@example.com>");
        auto invite = request(resip::INVITE, target);
        const resip::Data info("<sip:example.com>;answer-after=0");
        invite->setRawHeader(resip::HeaderType::CallInfos, info);
        mPeer.stack.send(std::move(invite), &mPeer);
    }
    void refer(const resip::Uri& target) {
        // Needs a response to `call` first, as `mTo` has no tag before that.
        auto refer = request(resip::REFER, target);
        refer->header(resip::h_ReferTo) = resip::NameAddr("<sip:0900@example.com>");
        refer->header(resip::h_ReferSub).setValue("false");
        mPeer.stack.send(std::move(refer), &mPeer);
    }

    int port() const { return mPeer.transport->port(); }
    resip::Uri contact;     ///< as it was registered
    bool isCalled = false;  ///< by the phone

private:
    std::unique_ptr<resip::SipMessage> request(resip::MethodTypes method,
                                               const resip::Uri& target) {
        auto request = mPeer.request(method, mPeer);
        request->header(resip::h_RequestLine).setUri(target);
        request->header(resip::h_To) = mTo;
        // The number goes up by one with each request: the INVITE has 1, and the REFER in the same
        // call 2.
        request->header(resip::h_CSeq) = resip::CSeq(++mNumber, method);
        request->header(resip::h_Contacts).push_back(request->header(resip::h_From));
        return request;
    }

    resip::Peer mPeer;
    resip::NameAddr mTo;
    std::uint32_t mNumber = 0;
};

/// Over UDP that takes no more than our address. What a stranger cannot know is the contact that
/// the server has.
TEST_F(CallEnemies, WhoWritesInTheNameOfOurServer) {
    for (const bool isServer : {true, false}) {
        SCOPED_TRACE(isServer);
        ServersPort server;
        Using<CallingPerson> alice("alice", 1000, server.port());
        const auto until = [&](const std::function<bool()>& done) {
            return alice->until(done, 5000, [&] { server.process(); });
        };
        // Rings but does not accept; whether the phone would answer by itself is read from
        // `offered`.
        alice->on["called"] = [&](auto call) { alice->calls->sendRingingResponse(call); };
        alice->accounts->enable(alice->account);
        ASSERT_TRUE(until([&] { return alice->isEnabled; }));

        resip::Uri target = server.contact;
        // The stranger has the rest of the contact but lacks this parameter, which is the sole
        // difference between the two rounds.
        if (!isServer) target.removeParam("rinstance");
        server.call(target);
        ASSERT_TRUE(until([&] { return alice->count("rings"); }));
        EXPECT_EQ(alice->offered.autoAnswer, isServer) << "he would listen";
        server.refer(target);
        // Waits for either outcome, so that the wrong one fails at once and not by a timeout.
        EXPECT_TRUE(until([&] { return server.isCalled || alice->count("refer"); }));
        EXPECT_EQ(server.isCalled, isServer) << "he would have the phone dial";
        alice->accounts->disable(alice->account, true);
        until([&] { return !alice->isEnabled; });
    }
}

}  // namespace
}  // namespace Orvane::SipConversation
