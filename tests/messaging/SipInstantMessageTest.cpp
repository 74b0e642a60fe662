/*
 * Runs instant messages over real SIP: between two phones, between a phone and a bare peer that
 * answers by hand, from a raw UDP socket, and through a Kamailio proxy. A Person is phone and
 * handler in one and writes its callbacks as short entries into one log. Its until() processes the
 * phone, and a peer if one is given, until the log holds the wanted text. The log grows until a
 * test clears it, and message handles count up from 1, so an expected text such as "failed5:0 "
 * depends on what was sent before.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <orvane/SipInstantMessageManager.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "TestPhone.h"
#include "sip/Kamailio.h"
#include "sip/Peer.h"
#include "sip/message/GenericContents.h"
#include "sip/message/Responses.h"

namespace Orvane {
namespace SipInstantMessage {
namespace {

/// Somebody who keeps a log of what he hears.
class Person final : public TestPhone, public SipInstantMessageHandler {
public:
    // The handler is in place before enable(). The registrar is 0 wherever no proxy takes part.
    explicit Person(const char* name = "bob", int registrar = 0) : TestPhone(name, registrar) {
        messages->setHandler(account, this);
        enable();
    }

    // Looks for the words anywhere in the log, so text from an earlier step matches at once unless
    // the log was cleared. Several loops pass "-", which the expected logs do not contain, just to
    // keep phone and peer going for 10 ms.
    bool until(const std::string& words, resip::Peer* peer = nullptr, int ms = 5000) {
        return TestPhone::until([&] { return heard.find(words) != heard.npos; }, ms,
                                [&] {
                                    if (!peer) return;
                                    resip::FdSet fds;
                                    peer->stack.buildFdSet(fds);
                                    // A wait of 0 takes only what is ready; a longer one would
                                    // hold up the phone.
                                    fds.wait(0);
                                    peer->stack.process(fds);
                                });
    }

    SipInstantMessageManager* const messages = SipInstantMessageManager::getInterface(phone);
    std::string heard;

private:
    int note(const std::string& what) {
        // The blank closes the entry, so a search for "sent1:200 " cannot end in the middle of a
        // longer one.
        heard += what + " ";
        return 0;
    }
    int onIncomingInstantMessage(SipAccountHandle,
                                 const SipIncomingInstantMessageEvent& event) override {
        // Empty parts are left out together with their colon. In the first case of the test below,
        // "got:text/plain:" has 15 characters, the body with its zero byte makes 18, ":hi" 21 and
        // the closing blank 22, which is the length given there.
        note("got:" + std::string(event.mimeType) + ":" + std::string(event.content) +
             (event.messageType.empty() ? "" : ":" + std::string(event.messageType)) +
             (event.headers.empty() ? "" : ":" + std::string(event.headers.front().value)));
        if (event.content.view().starts_with("no")) {
            messages->rejectIncoming(event.messageHandle, 200, "");  // no refusal: it waits on
            // The body serves as the reason too. For "not now\r\nX: y" the status line carries
            // just "not now", so what follows the line break cannot become a header.
            return messages->rejectIncoming(event.messageHandle, 480, event.content);
        }
        return messages->acceptIncoming(event.messageHandle);
    }
    int onOutgoingInstantMessageSuccess(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        return note("sent" + std::to_string(event.messageHandle) + ":" +
                    std::to_string(event.signalingStatusCode));
    }
    int onOutgoingInstantMessageFailure(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        // The accepted types come from the Accept header of the refusal: a 415 that names
        // text/html is logged as "failed2:415:text/html ".
        return note("failed" + std::to_string(event.messageHandle) + ":" +
                    std::to_string(event.signalingStatusCode) +
                    (event.acceptedMimeTypes.empty()
                         ? ""
                         : ":" + std::string(event.acceptedMimeTypes.front())));
    }
    int onIsComposingMessage(SipAccountHandle, const IsComposingMessageEvent& event) override {
        // The state is logged as its number: 2 for somebody who is active, 1 once the typing has
        // ended.
        return note("typing" + std::to_string(event.state));
    }
    int onSetIsComposingMessageSuccess(SipAccountHandle,
                                       const SetIsComposingMessageSuccessEvent& event) override {
        return note("told" + std::to_string(event.state));
    }
    int onSetIsComposingMessageFailure(SipAccountHandle,
                                       const SetIsComposingMessageFailureEvent&) override {
        return note("untold");
    }
    int onError(SipAccountHandle, const ErrorEvent& event) override {
        return note("error:" + std::string(event.errorText));
    }
};

using SipInstantMessageTest = OnNetwork;

TEST_F(SipInstantMessageTest, IncomingMessagesGetOneAnswerEach) {
    Using<Person> bob;
    resip::Peer alice;
    // The peer must get the status and the handler must log what is in heard. Types are compared
    // without regard to case, yet the handler sees "Text/Plain" as it was sent. An unwanted type
    // and broken typing documents are answered without any callback, and typing is taken though
    // only text/plain was accepted.
    const struct {
        const char* what;
        resip::Mime type;
        std::string body;
        std::string heard;
        int status;
    } cases[] = {
        {"text",
         {"text", "plain"},
         std::string("a\0b", 3),
         std::string("got:text/plain:a\0b:hi ", 22),
         200},
        {"another case", {"Text", "Plain"}, "x", "got:Text/Plain:x:hi ", 200},
        {"what the user refuses",
         {"text", "plain"},
         "not now\r\nX: y",
         "got:text/plain:not now\r\nX: y:hi error:Invalid statusCode for rejectIncoming: 200 ",
         480},
        {"a type that nobody wants", {"image", "png"}, "x", "", 415},
        {"broken XML", {"application", "im-iscomposing+xml"}, "<a>", "", 400},
        {"nothing about typing", {"application", "im-iscomposing+xml"}, "", "", 400},
        {"typing",
         {"application", "im-iscomposing+xml"},
         "<a><state>active</state></a>",
         "typing2 ",
         200},
    };
    // The line break makes the type invalid. Waiting for the error here keeps it out of the first
    // case, whose log is cleared before its request leaves.
    bob->messages->acceptMimeType(bob->account, "text/html\n");
    EXPECT_TRUE(bob->until("error:Invalid mimeType"));
    bob->messages->acceptMimeTypeEnum(bob->account, SipInstantMessageManager::MimeType_TextPlain);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        bob->heard.clear();
        auto request = alice.request(
            resip::MESSAGE, resip::Tuple("127.0.0.1", bob->port, resip::TransportType::UDP));
        // The difference of the pointers is the row number, so the requests run from call0 to
        // call6 and no two share a Call-ID.
        request->header(resip::h_CallID).setValue("call" + std::to_string(&c - cases));
        request->setContents(std::make_unique<resip::GenericContents>(resip::Data(c.body), c.type));
        // The value of this header is the ":hi" at the end of the got entries.
        request->addHeader(resip::ExtensionHeader("X-Mood"), "hi");
        request->header(resip::h_AcceptContacts).push_back(resip::NameAddr("*;+g.oma.sip-im"));
        alice.stack.send(std::move(request), &alice);
        std::unique_ptr<resip::SipMessage> response;
        // At most 500 turns of 10 ms, about five seconds, and fewer if the response comes sooner.
        for (int i = 0; i < 500 && !response; ++i) {
            bob->until("-", &alice, 10);
            response = alice.next();
        }
        EXPECT_EQ(resip::status(response), c.status);
        EXPECT_EQ(bob->heard, c.heard);
        if (c.status == 480) {
            EXPECT_EQ(response->header(resip::h_StatusLine).reason(), "not now");
        }
    }
}

TEST_F(SipInstantMessageTest, NobodyFillsTheMemoryBehindABusyApplication) {
    Using<Person> bob;
    const int stranger = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const sockaddr_in to = resip::loopback(bob->port);
    // On a UDP socket connect() fixes the other end: send() and recv() need no address, and
    // datagrams from elsewhere are not delivered.
    ASSERT_EQ(::connect(stranger, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    // Gives back the status of an answer that comes soon; "" when there is none.
    const auto write = [&](const std::string& text) {
        // Each message gets a branch and a Call-ID of its own. With a repeated branch it would
        // count as a retransmission of the earlier one and not as a new message.
        static int count = 0;
        const std::string id = std::to_string(++count);
        // The Via names no port; rport has the answer sent to the port the datagram came from.
        const std::string message =
            "MESSAGE sip:bob@127.0.0.1 SIP/2.0\r\nVia: SIP/2.0/UDP 127.0.0.1;rport;branch=z9hG4bK" +
            id +
            "\r\nFrom: <sip:a@example.com>;tag=1\r\nTo: <sip:bob@127.0.0.1>\r\nCall-ID: " + id +
            "\r\nCSeq: 1 MESSAGE\r\nMax-Forwards: 70\r\nContent-Type: text/plain\r\n" +
            "Content-Length: " + std::to_string(text.size()) + "\r\n\r\n" + text;
        ::send(stranger, message.data(), message.size(), 0);
        pollfd answer{stranger, POLLIN, 0};
        // Holds eleven characters and a closing zero. Skipping the 8 of "SIP/2.0 " leaves "480".
        // When nothing came, line[0] is 0, so the offset is 0 and the result is "".
        char line[12] = {};  // "SIP/2.0 480"
        if (::poll(&answer, 1, 1) > 0) ::recv(stranger, line, sizeof line - 1, 0);
        return std::string(line + 8 * (line[0] != 0));
    };
    std::string answer;
    // Nothing in this loop processes bob, so messages pile up for his application until one is
    // turned away with 480. A text of 60,000 bytes still fits into one UDP datagram with its
    // headers, and 3000 of them, 180 MB, are the limit at which the loop gives up.
    for (int i = 0; i < 3000 && answer.empty(); ++i) answer = write(std::string(60'000, 'x'));
    EXPECT_EQ(answer, "480");
    EXPECT_TRUE(bob->until("got:")) << "what was taken is there";
    bob->phone->process(-1);
    write("again");
    EXPECT_TRUE(bob->until("again")) << "there is room once the application has heard the others";
    ::close(stranger);
}

TEST_F(SipInstantMessageTest, OutgoingMessagesGetOneOutcomeEach) {
    Using<Person> alice;
    resip::Peer bob;
    const std::string toBob = "bob@127.0.0.1:" + std::to_string(bob.transport->port());
    // Clears the log first, so that the outcome of an earlier message cannot satisfy a later
    // until(). The result is the handle that the outcome will carry.
    const auto send = [&] {
        alice->heard.clear();
        return alice->messages->sendMessage(alice->account, toBob, "hello", 5,
                                            SipInstantMessageManager::MimeType_TextPlain, "sms");
    };
    const auto received = [&] {
        std::unique_ptr<resip::SipMessage> request;
        for (int i = 0; i < 500 && !request; ++i) {
            alice->until("-", &bob, 10);
            request = bob.next();
        }
        return request;
    };
    EXPECT_EQ(send(), 1u);
    const auto first = received();
    ASSERT_TRUE(first);
    // The enum value goes out with a charset added, and the message type travels as a parameter of
    // the To header.
    EXPECT_EQ(first->getRawHeader(resip::HeaderType::ContentType), "text/plain;charset=UTF-8");
    EXPECT_EQ(first->header(resip::h_To).param("messagetype"), "sms");
    EXPECT_EQ(first->rawBody(), "hello");
    bob.stack.send(resip::makeResponse(*first, 200), &bob);
    EXPECT_TRUE(alice->until("sent1:200 ", &bob));

    EXPECT_EQ(send(), 2u);
    const auto second = received();
    ASSERT_TRUE(second);
    auto refusal = resip::makeResponse(*second, 415);
    refusal->header(resip::h_Accepts).push_back(resip::Mime("text", "html"));
    bob.stack.send(std::move(refusal), &bob);
    EXPECT_TRUE(alice->until("failed2:415:text/html ", &bob));

    // A line break in either text would begin a new header. Both messages are refused, but each
    // still uses up a handle, 3 and 4, which is why the next failure is number 5.
    for (const auto& [mimeType, messageType] :
         std::initializer_list<std::pair<const char*, const char*>>{{"text/plain", "a\r\nb"},
                                                                    {"text/plain\r\nb", ""}}) {
        alice->heard.clear();
        alice->messages->sendMessage(alice->account, toBob, "hello", 5, orv::string(mimeType),
                                     messageType);
        // Both searches cover the whole log, so it does not matter whether the error or the
        // failure comes first.
        EXPECT_TRUE(alice->until("error:", &bob, 1000)) << mimeType;
        EXPECT_TRUE(alice->until("failed", &bob, 1000)) << mimeType;
    }
    alice->heard.clear();
    // The address is no SIP address and the text is null although its length is 5. The status of
    // the failure is 0, as there is no SIP response behind it.
    alice->messages->sendMessage(alice->account, "*", nullptr, 5,
                                 SipInstantMessageManager::MimeType_TextPlain, "");
    EXPECT_TRUE(alice->until("failed5:0 ", &bob, 1000)) << alice->heard;

    send();
    ASSERT_TRUE(received());
    // The message has reached bob and stays unanswered. Disabling must settle it with 503 within
    // 4500 ms, far sooner than the 32 seconds after which a SIP request other than INVITE times
    // out by default.
    alice->accounts->disable(alice->account, false);
    EXPECT_TRUE(alice->until("failed6:503 ", &bob, 4500)) << "the receiver may never answer";
}

TEST_F(SipInstantMessageTest, ManyMessagesAtOnceLeaveAsTheyAreAnswered) {
    Using<Person> alice;
    resip::Peer bob;
    const std::string toBob = "bob@127.0.0.1:" + std::to_string(bob.transport->port());
    constexpr std::size_t kAtOnce = 50;
    // Hands over 52 messages with the texts "0" to "51", two more than may be under way at once.
    for (std::size_t i = 0; i < kAtOnce + 2; ++i) {
        const std::string text = std::to_string(i);
        alice->messages->sendMessage(alice->account, toBob, text.data(),
                                     static_cast<unsigned>(text.size()),
                                     SipInstantMessageManager::MimeType_TextPlain, "");
    }
    std::vector<std::unique_ptr<resip::SipMessage>> received;
    // Gives the total so far, not just the new ones. Asking for one more than may come makes it
    // use its whole time, which shows that no further message arrives.
    const auto receive = [&](std::size_t count, int ms) {
        for (int i = 0; i < ms / 10 && received.size() < count; ++i) {
            alice->until("-", &bob, 10);
            while (auto request = bob.next()) received.push_back(std::move(request));
        }
        return received.size();
    };
    EXPECT_EQ(receive(kAtOnce + 1, 500), kAtOnce);
    // One answer frees one place, and the 51st message, with the text "50", takes it. The 52nd
    // gets no such answer to follow: it has to leave within the next 5000 ms although the others
    // are still open.
    bob.stack.send(resip::makeResponse(*received.front(), 200), &bob);
    ASSERT_EQ(receive(kAtOnce + 2, 500), kAtOnce + 1);
    EXPECT_EQ(received.back()->rawBody(), std::to_string(kAtOnce));
    EXPECT_EQ(receive(kAtOnce + 2, 5000), kAtOnce + 2) << "the silent hold up the others";
}

TEST_F(SipInstantMessageTest, TheOtherSeesWhoIsTyping) {
    Using<Person> alice, bob;
    // With 10 alice logs told2 and bob typing2; with 0 the typing ends at once, as told1 and
    // typing1.
    const auto type = [&](int idle) {
        alice->messages->setIsComposingMessage(alice->account, bob->uri,
                                               SipInstantMessageManager::MimeType_TextPlain,
                                               nullptr, 60, idle);
    };
    alice->messages->setIsComposingMessage(alice->account, bob->uri, "text/html\n", nullptr, 60,
                                           10);
    EXPECT_TRUE(alice->until("error:Invalid mimeType"));
    type(10);
    EXPECT_TRUE(alice->until("told2 "));
    EXPECT_TRUE(bob->until("typing2 "));
    type(0);
    EXPECT_TRUE(alice->until("told1 "));
    EXPECT_TRUE(bob->until("typing1 "));
    // Without a handler nobody takes messages; typing is no message.
    bob->messages->setHandler(bob->account, nullptr);
    alice->messages->sendMessage(alice->account, bob->uri, "x", 1,
                                 SipInstantMessageManager::MimeType_TextPlain, "");
    // The handle is 1 because the typing notices before it took none.
    EXPECT_TRUE(alice->until("failed1:488 "));
}

/// His phone types, but takes no word of anybody else's typing.
TEST_F(SipInstantMessageTest, SomebodyWhoRefusesToSeeOthersTypeStopsTypingToo) {
    Using<Person> alice("alice");
    resip::Peer bob;
    const std::string uri = "sip:bob@127.0.0.1:" + std::to_string(bob.transport->port());
    auto typing = bob.request(resip::MESSAGE,
                              resip::Tuple("127.0.0.1", alice->port, resip::TransportType::UDP));
    // This is the address alice writes to below, so the typing in both directions belongs to one
    // contact.
    typing->header(resip::h_From).setUri(resip::Uri(uri));
    // A refresh of 1 lets the state lapse after one second unless it is repeated. Bob does not
    // repeat it, so the typing1 at the end has to come from that lapse, even after he has refused
    // alice's own notice with 415.
    typing->setContents(
        std::make_unique<resip::GenericContents>("<a><state>active</state><refresh>1</refresh></a>",
                                                 resip::Mime("application", "im-iscomposing+xml")));
    bob.stack.send(std::move(typing), &bob);
    EXPECT_TRUE(alice->until("typing2 ", &bob));
    alice->messages->setIsComposingMessage(
        alice->account, uri, SipInstantMessageManager::MimeType_TextPlain, nullptr, 60, 10);
    std::unique_ptr<resip::SipMessage> request;
    // What reaches bob first can be the response to his own typing. The loop drops responses and
    // goes on until alice's request is there.
    for (int i = 0; i < 500 && !(request && request->isRequest()); ++i) {
        alice->until("-", &bob, 10);
        request = bob.next();
    }
    ASSERT_TRUE(request);
    bob.stack.send(resip::makeResponse(*request, 415), &bob);
    EXPECT_TRUE(alice->until("untold ", &bob));
    EXPECT_TRUE(alice->until("typing1 ", &bob)) << alice->heard;
}

/// Somebody who cleans up before there is anything to clean up.
TEST_F(SipInstantMessageTest, TakesAHandlerAfterOneWasRemovedInVain) {
    class Late final : public TestPhone, public SipInstantMessageHandler {
    public:
        // Enables the account without setting a handler, unlike Person, so that the test can
        // remove one where none was.
        Late() : TestPhone("bob") { enable(); }
        std::string heard;

    private:
        int onIncomingInstantMessage(SipAccountHandle,
                                     const SipIncomingInstantMessageEvent& event) override {
            heard = event.content;
            return 0;
        }
    };
    Using<Person> alice("alice");
    Using<Late> bob;
    auto* const messages = SipInstantMessageManager::getInterface(bob->phone);
    messages->setHandler(bob->account, nullptr);
    bob->accounts->disable(bob->account, false);
    // Waits for the account to be down, so that enable() starts it anew with the handler already
    // in place.
    ASSERT_TRUE(bob->until([&] { return !bob->isEnabled; }));
    messages->setHandler(bob->account, &*bob);
    bob->enable();
    alice->messages->sendMessage(alice->account, bob->uri, "hi", 2,
                                 SipInstantMessageManager::MimeType_TextPlain, "");
    EXPECT_TRUE(bob->until([&] { return bob->heard == "hi"; }));
}

TEST_F(SipInstantMessageTest, ThroughAProxyThatAsksWhoIsThere) {
    if (!resip::Kamailio::isInstalled()) GTEST_SKIP() << "kamailio is not installed";
    resip::Kamailio proxy(R"(
loadmodule "usrloc.so"
loadmodule "registrar.so"
request_route {
    if (is_method("REGISTER")) {
        if (!pv_www_authenticate("example.com", "secret", "0")) {
            www_challenge("example.com", "1");
            exit;
        }
        if ($fU == "carol") {  # as providers do that keep the address alone
            append_to_reply("Contact: <sip:carol@$si:$sp>;expires=600\r\n");
            sl_send_reply("200", "OK");
            exit;
        }
        if (!save("location")) sl_reply_error();
        exit;
    }
    if (!pv_proxy_authenticate("example.com", "secret", "0")) {
        proxy_challenge("example.com", "1");
        exit;
    }
    if (!lookup("location")) { sl_send_reply("404", "Not Found"); exit; }
    t_relay();
}
)");
    proxy.start();
    Using<Person> alice("alice", proxy.port), bob("bob", proxy.port);
    const auto send = [&](const std::string& to) {
        return alice->messages->sendMessage(alice->account, to, "hello", 5,
                                            SipInstantMessageManager::MimeType_TextPlain, "");
    };
    send(bob->uri);
    EXPECT_TRUE(bob->until("got:text/plain:hello ")) << alice->heard;
    EXPECT_TRUE(alice->until("sent1:200 ")) << alice->heard;
    send("sip:nobody@example.com");
    EXPECT_TRUE(alice->until("failed2:404 ")) << alice->heard;
    send(bob->uri);  // and goes
    // Disabling follows the send at once; the message must still be delivered and its 200 heard
    // before the account is gone.
    alice->accounts->disable(alice->account, false);
    // Bob's log still holds the first message, so "got:text/plain:hello " alone would match at
    // once. With "hello " in front, the text is found only when a second entry follows the first.
    EXPECT_TRUE(bob->until("hello got:text/plain:hello ")) << "the last word got lost";
    EXPECT_TRUE(alice->until("sent3:200 ")) << alice->heard;

    // From elsewhere, somebody writes in the name of one of its users. That may be the proxy, too,
    // unless he should know better how to reach us.
    Using<Person> carol("carol", proxy.port);
    for (const auto& [person, status] : {std::pair(&*bob, 403), std::pair(&*carol, 200)}) {
        auto elsewhere = resip::Peer::local();
        elsewhere.interfaceText = "127.0.0.9";
        resip::Peer mallory({}, resip::TransportType::UDP, elsewhere);
        const resip::Tuple phone("127.0.0.1", person->port, resip::TransportType::UDP);
        mallory.stack.send(mallory.request(resip::MESSAGE, phone), &mallory);
        std::unique_ptr<resip::SipMessage> response;
        for (int i = 0; i < 500 && !response; ++i) {
            person->until("-", &mallory, 10);
            response = mallory.next();
        }
        EXPECT_EQ(resip::status(response), status) << person->uri;
    }
}

}  // namespace
}  // namespace SipInstantMessage
}  // namespace Orvane
