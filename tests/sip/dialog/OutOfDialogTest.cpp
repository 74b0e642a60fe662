#include <gtest/gtest.h>

#include "base/Clock.h"
#include "sip/CallLog.h"
#include "sip/Peer.h"
#include "sip/UserAgent.h"
#include "sip/dialog/PagerMessage.h"
#include "sip/message/PlainContents.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

TEST(OutOfDialog, RequestsAreRefusedForTheFirstThingThatIsWrong) {
    UserAgent alice;
    alice.profile->validateContent = true;
    alice.profile->validateContentLanguage = true;
    alice.profile->validateAccept = true;
    alice.profile->addSupportedLanguage("en");
    alice.profile->addSupportedOptionTag("path");
    Peer bob;
    const struct {
        MethodTypes method;
        const char* header;
        const char* value;
        int code;
        const char* told;  ///< what would do
    } cases[] = {
        {OPTIONS, "Subject", "hello", 200, "Allow: "},
        {MESSAGE, "Subject", "hello", 405, "Allow: "},
        {OPTIONS, "Require", "path, time-travel", 420, "Unsupported: time-travel"},
        {OPTIONS, "Content-Type", "text/plain", 415, "Accept: application/sdp"},
        {OPTIONS, "Content-Type", "Application/SDP", 200, "Allow: "},
        {OPTIONS, "Content-Encoding", "identity, deflate", 415, "Accept-Encoding: identity"},
        {OPTIONS, "Content-Language", "en, tlh", 415, "Accept-Language: en"},
        {OPTIONS, "Accept", "text/plain, image/*", 406, ""},
        {OPTIONS, "Accept", "text/plain, application/*", 200, "Allow: "},
    };
    for (const auto& c : cases) {
        auto request = bob.request(c.method, alice.transport->tuple());
        request->header(h_CallID).setValue(request->getTransactionId());
        request->setRawHeader(getHeaderType(c.header), c.value);
        bob.stack.send(std::move(request), &bob);
        std::unique_ptr<SipMessage> response;
        drive({&alice}, [&] { return (response = await(bob, bob, 10)) != nullptr; });
        ASSERT_EQ(status(response), c.code) << c.header << ": " << c.value;
        EXPECT_NE(response->toWire().find(c.told), std::string::npos) << c.told;
    }
}

TEST(OutOfDialog, WhatIsMeantForWhoeverHadTheAddressBeforeIsRefused) {
    UserAgent alice;
    alice.profile->setFixedRinstance("now");
    Peer bob;
    const std::pair<const char*, int> cases[] = {
        {"sip:carol@127.0.0.1;rinstance=before", 404},
        {"sip:alice@127.0.0.1;rinstance=before", 200},  // before a restart
        {"sip:+4930123@127.0.0.1;rinstance=now", 200},
        {"sip:+4930123@127.0.0.1", 200},
    };
    for (const auto& [called, code] : cases) {
        auto request = bob.request(OPTIONS, alice.transport->tuple());
        request->header(h_CallID).setValue(request->getTransactionId());
        Uri uri(called);
        uri.setPort(alice.transport->port());
        request->header(h_RequestLine).setUri(uri);
        bob.stack.send(std::move(request), &bob);
        std::unique_ptr<SipMessage> response;
        drive({&alice}, [&] { return (response = await(bob, bob, 10)) != nullptr; });
        EXPECT_EQ(status(response), code) << called;
    }
}

TEST(OutOfDialog, CallersCannotFillThePhoneWithRingingCalls) {
    struct Auth : ClientAuthManager {
        bool isOurServer(std::string_view host) const override { return host == "127.0.0.3"; }
    };
    const struct {
        const char* friendlyHost;
        int strangers;
    } cases[] = {{"127.0.0.2", 1}, {"127.0.0.3", 1200}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.friendlyHost);
        UserAgent alice;
        alice.dum->setClientAuthManager(std::make_unique<Auth>());
        CallLog log;
        int calls = 0;
        log.on["new"] = [&] { ++calls; };
        alice.dum->setInviteSessionHandler(&log);
        const auto call = [&](const std::string& host, int times) {
            TransportOptions options;
            options.interfaceText = host;
            Peer caller({}, TransportType::UDP, options);
            for (const int last = calls + times; calls < last;) {
                auto invite = caller.request(INVITE, alice.transport->tuple());
                invite->header(h_CallID).setValue(invite->getTransactionId());
                invite->header(h_Vias).front().setTransport("UDP");
                invite->header(h_Vias).front().setSentBy(host, caller.transport->port());
                invite->setContents(std::make_unique<PlainContents>(std::string(60'000, 'x')));
                caller.stack.sendRaw(alice.transport->tuple(), invite->toWire());
                const int before = calls;
                ASSERT_TRUE(drive({&alice}, [&] { return calls > before; }));
            }
        };
        call(c.friendlyHost, 1);
        const ServerInviteSessionHandle ofFriend = log.incoming;
        call(c.friendlyHost, 4);
        for (int i = c.strangers; i-- > 0;) {
            call("127.0." + std::to_string(i / 200 + 1) + "." + std::to_string(i % 200 + 1),
                 1200 / c.strangers);
        }
        EXPECT_TRUE(drive({&alice}, [&] { return log.has("terminated"); }));
        EXPECT_TRUE(log.incoming.isValid()) << "the latest still rings";
        EXPECT_TRUE(ofFriend.isValid() && !ofFriend->isTerminated()) << "and so does a friend's";
    }
}

TEST(OutOfDialog, ACallThatComesDuringARestartRingsAfterIt) {
    struct : DumShutdownHandler {
        void onDumCanBeDeleted() override {}
    } done;
    UserAgent alice;
    alice.profile->setIgnoreInviteWhileShuttingDown(true);
    Peer bob;
    alice.dum->shutdown(&done);
    bob.stack.send(bob.request(INVITE, alice.transport->tuple()), &bob);
    EXPECT_FALSE(drive(
        {&alice}, [&] { return await(bob, bob, 10) != nullptr; }, 400))
        << "with 100 he would wait for the old phone";
    alice.restart();
    CallLog log;
    alice.dum->setInviteSessionHandler(&log);
    EXPECT_TRUE(drive({&alice}, [&] { return !await(bob, bob, 10) && log.has("new"); }));
}

/// RFC 3261 9.2: a CANCEL ends an INVITE and nothing else.
TEST(OutOfDialog, AMessageArrivesOnceWhateverFollowsIt) {
    struct Inbox : ServerPagerMessageHandler {
        void onMessageArrived(ServerPagerMessageHandle handle, const SipMessage& m) override {
            message = handle;
            methods.push_back(m.method());
        }
        ServerPagerMessageHandle message;
        std::vector<MethodTypes> methods;
    } inbox;
    UserAgent alice;
    alice.profile->addSupportedMethod(MESSAGE);
    alice.dum->setServerPagerMessageHandler(&inbox);
    Peer bob;
    const auto next = [&] {
        std::unique_ptr<SipMessage> response;
        drive(
            {&alice}, [&] { return (response = await(bob, bob, 10)) != nullptr; }, 500);
        return response ? std::pair(response->method(), status(response)) : std::pair(UNKNOWN, 0);
    };
    auto message = bob.request(MESSAGE, alice.transport->tuple());
    auto cancel = bob.request(CANCEL, alice.transport->tuple());
    cancel->header(h_Vias).front().setBranch(message->getTransactionId());
    auto copy = std::make_unique<SipMessage>(*message);
    copy->header(h_Vias).front().setBranch("z9hG4bK-another-way");
    auto late = std::make_unique<SipMessage>(*message);
    late->header(h_Vias).front().setBranch("z9hG4bK-much-later");
    bob.stack.send(std::move(message), &bob);
    ASSERT_TRUE(drive({&alice}, [&] { return inbox.message.isValid(); }));
    bob.stack.send(std::move(cancel), &bob);
    EXPECT_EQ(next(), std::pair(CANCEL, 200));
    EXPECT_EQ(inbox.methods, std::vector{MESSAGE});
    inbox.message->send(inbox.message->accept());
    EXPECT_EQ(next(), std::pair(MESSAGE, 200));
    // RFC 3261 8.2.2.2: a proxy that knows two ways to the phone takes both.
    bob.stack.send(std::move(copy), &bob);
    EXPECT_EQ(next(), std::pair(MESSAGE, 482));
    EXPECT_EQ(inbox.methods, std::vector{MESSAGE});
    Clock::skip(33'000);  // or a phone that runs for weeks would know all that it ever got
    bob.stack.send(std::move(late), &bob);
    EXPECT_TRUE(drive({&alice}, [&] { return inbox.methods.size() == 2; }));
}

/// RFC 5626: an account registers over another connection when the one before is gone.
TEST(OutOfDialog, LaterMessagesTakeTheFlowOfTheirTime) {
    UserAgent alice;
    Peer servers[2];
    ClientPagerMessageHandle page;
    for (Peer& server : servers) {
        Tuple flow = server.transport->tuple();
        flow.setFlowKey(newFlowKey());
        alice.profile->setClientOutboundFlowTuple(flow);
        if (!page.isValid()) page = alice.dum->makePagerMessage(NameAddr("<sip:bob@example.com>"));
        page->page(std::make_unique<PlainContents>("hello"));
        std::unique_ptr<SipMessage> message;
        drive(
            {&alice}, [&] { return (message = await(server, server, 10)) != nullptr; }, 500);
        ASSERT_TRUE(message);
        server.stack.send(makeResponse(*message, 200), &server);
        drive(
            {&alice}, [] { return false; }, 50);
    }
}

}  // namespace
}  // namespace resip
