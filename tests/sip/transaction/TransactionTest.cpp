/*
 * Checks what the transaction layer hands to its user and what it settles alone, with real stacks
 * talking over loopback sockets. A request made by one peer is moved into its stack, await runs
 * the stacks of the two peers named and returns the next message for the first, and an answer
 * built from that message goes back the same way. Naming one peer twice leaves the other standing
 * still, which is how silence is produced. The timers are statics shared by the whole process, so
 * the fixture shortens them and puts them back. Tests about the choice of a server run a local
 * dnsmasq and skip themselves without it.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <functional>

#include "SilentPort.h"
#include "base/Socket.h"
#include "base/Timer.h"
#include "sip/Dnsmasq.h"
#include "sip/Peer.h"
#include "sip/message/Responses.h"
#include "sip/transaction/TransactionState.h"

namespace resip {
namespace {

class TransactionTest : public testing::Test {
protected:
    TransactionTest() {
        // With T1 at 40 ms the first copies of an unanswered request are due after 40 and 120 ms,
        // and T2 caps the doubling at 160 ms, so waits of 100 or 200 ms are long enough to see
        // repetitions.
        Timer::T1 = 40;
        Timer::T2 = 160;
        Timer::T4 = 200;
    }
    // TF and TB are put back although the constructor leaves them alone, because single tests
    // shorten them. Both are 64 times the T1 of 500, and a small value left behind would end
    // transactions early in whatever test runs next in this process.
    ~TransactionTest() override {
        Timer::T1 = 500;
        Timer::T2 = 4000;
        Timer::T4 = 5000;
        Timer::TF = 32'000;
        Timer::TB = 32'000;
    }
    Peer client, server;
};

TEST_F(TransactionTest, ARequestAndItsAnswer) {
    auto request = client.request(OPTIONS, server);
    // Read before the send, which takes the request away.
    const Data id = request->getTransactionId();
    request->header(h_Vias).front().setParam("maddr", "127.0.0.2");  // could be a victim's
    client.stack.send(std::move(request), &client);
    const auto received = await(server, client);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->header(h_Vias).front().sentByPort(), client.transport->port());
    // The first copy falls due after 40 ms, well within these 100, because the server's user has
    // not answered yet.
    EXPECT_FALSE(await(server, client, 100));  // its copies are absorbed
    server.stack.send(makeResponse(*received, 200), &server);
    const auto response = await(client, server);
    // That it arrives at all shows that the answer went back to the sender and not to the maddr
    // set above.
    ASSERT_EQ(status(response), 200);
    EXPECT_EQ(response->getTransactionId(), id);
    EXPECT_TRUE(response->exists(h_XResponseTime));
}

TEST_F(TransactionTest, KeepsAnswersOnlyWhileThereIsRoom) {
    Timer::T1 = 500;  // copies may come for half a minute
    const Tuple& address = server.transport->tuple();
    const int stranger = createSocketFor(address);
    const auto before = ::mallinfo2().uordblks;
    // Each branch is unique through i, so each question opens a transaction of its own, and its
    // 60,000 bytes of padding return in the Via of the answer. One copy of each padding makes 900
    // × 60,000 = 54 MB, so the limit of 110 MB below has room for about two. New questions must
    // still get through when the room is used up.
    for (int i = 0; i < 900; ++i) {
        const std::string question =
            "OPTIONS sip:a@b SIP/2.0\r\nVia: SIP/2.0/UDP h;rport;branch=z9hG4bK" +
            std::to_string(i) + std::string(60'000, 'x') +
            "\r\nFrom: <sip:a@b>;tag=1\r\nTo: <sip:a@b>\r\nCall-ID: 1\r\nCSeq: 1 OPTIONS\r\n\r\n";
        ::sendto(stranger, question.data(), question.size(), 0, &address.getSockaddr(),
                 address.length());
        // The stranger is a bare socket, so the server's stack is the only one to run.
        const auto request = await(server, server);
        ASSERT_TRUE(request);
        server.stack.respond(*makeResponse(*request, 200));
    }
    EXPECT_LT(::mallinfo2().uordblks, before + 110'000'000);
    closeSocket(stranger);
}

TEST_F(TransactionTest, NobodyHearsOfACallThatWasGivenUpWhileWeWereFrozen) {
    Timer::T1 = 5;
    // 64 × 5 = 320 ms until the caller gives up.
    Timer::TB = 64 * Timer::T1;
    for (const auto type : {TransportType::UDP, TransportType::TCP}) {
        for (const bool frozen : {false, true}) {
            // New peers for each round, so that nothing left over from the last call is counted.
            Peer caller({}, type), called({}, type);
            caller.stack.send(caller.request(INVITE, called), &caller);
            if (frozen) {
                // Only the caller runs, so what it sends waits unread in the sockets of the other
                // side until TB ends the call with a 408. The 100 ms after that let the caller
                // send whatever it still has to.
                EXPECT_EQ(status(await(caller, caller)), 408);
                await(caller, caller, 100);
            }
            // Now the called side wakes up and reads what has piled up. In the round without
            // freezing the INVITE has to come through, which proves that the silence in the other
            // round is not just a broken setup.
            EXPECT_EQ(await(called, caller, 200) == nullptr, frozen) << type;
        }
    }
}

TEST_F(TransactionTest, NewSocketsTakeTheOldPorts) {
    const int port = server.transport->port();
    // A changed key beside an unchanged port tells that the socket was really replaced and not
    // merely kept.
    const auto flow = server.transport->tuple().flowKey();
    server.stack.resetTransports();
    client.stack.resetTransports();
    EXPECT_EQ(server.transport->port(), port);
    EXPECT_NE(server.transport->tuple().flowKey(), flow);
    client.stack.send(client.request(OPTIONS, server), &client);
    const auto received = await(server, client);
    ASSERT_TRUE(received);
    server.stack.send(makeResponse(*received, 200), &server);
    EXPECT_EQ(status(await(client, server)), 200);
}

TEST_F(TransactionTest, WhoComesOverTlsMeansTls) {
    const std::string tls = "Via: SIP/2.0/TLS h;branch=z9hG4bK1\r\n";
    const std::string more = "Via: SIP/2.0/TCP i;branch=z9hG4bK2\r\n";
    const std::string first = "To: <sip:b>\r\n", call = "To: <sip:b>;tag=1\r\n";
    const std::string server = "<sip:p;lr>\r\n";
    // The Contact turns from tcp to tls only where nothing points to a proxy in between: a single
    // Via that says TLS, no Record-Route, and no Route in the request that is answered. It also
    // has to be the only Contact and to say tcp in small letters. Each row that expects no change
    // breaks one of these conditions.
    const struct {
        std::string headers;
        const char* contact;
        const char* corrected;
        std::string request;  ///< the headers of the one that this answers
    } cases[] = {
        {tls + first, "<sip:a@b;transport=tcp>", "<sip:a@b;transport=tls>", ""},
        {tls + first, "<sip:a@b;transport=TCP>", "<sip:a@b;transport=TCP>", ""},
        {tls + first, "<sip:a@b;transport=tcp>, <sip:c@d>", "<sip:a@b;transport=tcp>", ""},
        {more + first, "<sip:a@b;transport=tcp>", "<sip:a@b;transport=tcp>", ""},
        {tls + call, "<sip:a@b;transport=tcp>", "<sip:a@b;transport=tls>", tls + call},
        // Whose Contact a proxy hands on has a connection of his own.
        {tls + first + "Record-Route: " + server, "<sip:a@b;transport=tcp>",
         "<sip:a@b;transport=tcp>", ""},
        {tls + more + call, "<sip:a@b;transport=tcp>", "<sip:a@b;transport=tcp>", ""},
        {tls + call, "<sip:a@b;transport=tcp>", "<sip:a@b;transport=tcp>",
         tls + call + "Route: " + server},
    };
    const auto read = [](const std::string& headers) {
        return SipMessage::fromWire("OPTIONS sip:b SIP/2.0\r\n" + headers + "\r\n");
    };
    for (const auto& c : cases) {
        const auto message = read(c.headers + "Contact: " + c.contact + "\r\n");
        // Rows without an answered request pass null. Every message is read with an OPTIONS line,
        // even where it takes the part of an answer, so only the headers make the difference.
        const auto request = c.request.empty() ? nullptr : read(c.request);
        TransactionState::correctTransportMismatch(message.get(), request.get());
        EXPECT_EQ(message->header(h_Contacts).front().text(), c.corrected)
            << c.headers << c.request;
    }
}

TEST_F(TransactionTest, AnInviteIsAnsweredCancelledAndAcknowledged) {
    auto invite = client.request(INVITE, server);
    auto cancel = client.request(CANCEL, server);
    // A CANCEL belongs to the INVITE with the same branch. The id has to be taken over before the
    // INVITE is moved away.
    cancel->header(h_Vias).front().setBranch(invite->getTransactionId());
    client.stack.send(std::move(invite), &client);
    const auto received = await(server, client);
    ASSERT_TRUE(received);
    EXPECT_EQ(status(await(client, server)), 100);              // in place of a slow application
    client.stack.bindToAddress(client.transport, "127.0.0.2");  // the network has changed
    client.stack.send(std::move(cancel), &client);
    const auto cancelled = await(server, client);
    ASSERT_TRUE(cancelled);
    EXPECT_EQ(cancelled->method(), CANCEL);
    EXPECT_EQ(cancelled->header(h_Vias).front().sentByHost(), "127.0.0.1");
    server.stack.send(makeResponse(*cancelled, 200), &server);
    EXPECT_EQ(status(await(client, server)), 200);
    server.stack.send(makeResponse(*received, 487), &server);
    EXPECT_EQ(status(await(client, server)), 487);
    // The ACK ends the repetitions, and neither side's user sees any of it.
    EXPECT_FALSE(await(server, client, 200));
    // Copies of the 487 would be due 40 and 120 ms after it, so both waits are long enough for one
    // to show up.
    EXPECT_FALSE(await(client, server, 200));
}

TEST_F(TransactionTest, EveryTwoHundredReachesTheUser) {
    client.stack.send(client.request(INVITE, server), &client);
    const auto received = await(server, client);
    ASSERT_TRUE(received);
    const auto ok = makeResponse(*received, 200);
    for (int i = 0; i < 2; ++i) {
        // The send takes its message away, so the kept answer is copied for each round. Repeating
        // a 200 is up to the server's user, and the client has to pass on the second one too
        // instead of swallowing it as a copy.
        server.stack.send(std::make_unique<SipMessage>(*ok), &server);
        EXPECT_EQ(status(await(client, server)), 200);
    }
    // Old clients send the ACK under the branch of the INVITE.
    for (const Data& branch : {Data("z9hG4bKnew"), received->getTransactionId()}) {
        // The ACK for a 200 is a request of the user's own. It has to reach the other user even
        // when its branch points to the INVITE transaction, which keeps the ACK to itself after an
        // answer such as 487.
        auto request = client.request(ACK, server);
        request->header(h_Vias).front().setBranch(branch);
        client.stack.send(std::move(request), &client);
        const auto ack = await(server, client);
        ASSERT_TRUE(ack) << branch;
        EXPECT_EQ(ack->method(), ACK);
    }
}

TEST_F(TransactionTest, SilenceAndDeadEndsBecomeResponses) {
    // TF limits requests other than INVITE, so the OPTIONS fails after 150 ms with a 408 that the
    // client's own stack has built.
    Timer::TF = 150;
    client.stack.send(client.request(OPTIONS, server), &client);
    const auto timeout = await(client, client);  // the server does not run
    ASSERT_EQ(status(timeout), 408);
    EXPECT_EQ(timeout->getReason(), "Request Timeout");
    EXPECT_FALSE(timeout->isFromWire());

    // The client has no TLS transport, so neither transport=tls nor sips finds one, and names
    // under .invalid are reserved never to resolve. The status is 503 for each row; only the
    // reason tells the causes apart.
    const struct {
        const char* uri;
        const char* reason;
    } cases[] = {
        {"sip:0.0.0.0", "No route to host"},
        {"sip:127.0.0.1;transport=tls", "No matching transport found"},
        {"sips:example.com", "No matching transport found"},
        {"sip:no-such-host.invalid", "No DNS results"},
    };
    for (const auto& c : cases) {
        auto request = client.request(OPTIONS, server);
        request->header(h_RequestLine).setUri(Uri(c.uri));
        client.stack.send(std::move(request), &client);
        const auto response = await(client, client);
        ASSERT_EQ(status(response), 503) << c.uri;
        EXPECT_EQ(response->getReason(), c.reason);
        EXPECT_FALSE(response->header(h_Warnings).empty());
    }
}

TEST_F(TransactionTest, NothingForASecureAddressLeavesInClear) {
    const Tuple& proxy = server.transport->tuple();
    // Three ways to lead a request for a sips address to the server's plain port: a forced URI, a
    // forced tuple and a Route. Without a dialog none of them may outweigh the scheme in the
    // request line.
    const std::function<void(SipMessage&)> ways[] = {
        [&](SipMessage& request) {
            request.setForceTarget(Uri("sip:127.0.0.1:" + std::to_string(proxy.getPort())));
        },
        [&](SipMessage& request) { request.setForceTarget(proxy); },
        [&](SipMessage& request) {
            request.header(h_Routes).push_back(
                NameAddr("<sip:127.0.0.1:" + std::to_string(proxy.getPort()) + ";lr>"));
        },
    };
    for (const auto& leadThere : ways) {
        for (const bool isInDialog : {false, true}) {
            auto request = client.request(INVITE, server);
            request->header(h_RequestLine).setUri(Uri("sips:bob@example.com"));
            if (isInDialog) request->header(h_To).setParam("tag", "b");  // its Contact said so
            leadThere(*request);
            client.stack.send(std::move(request), &client);
            // Outside a dialog the server must hear nothing, and the client's own stack refuses
            // the request. Within one, marked by the To tag, it has to go through.
            EXPECT_EQ(await(server, client, 50) != nullptr, isInDialog);
            if (isInDialog) continue;
            const auto response = await(client, server);
            ASSERT_TRUE(response);
            EXPECT_EQ(response->getReason(), "No matching transport found");
        }
    }
}

TEST_F(TransactionTest, WhatIsBrokenIsRefusedByTheStack) {
    auto request = client.request(OPTIONS, server);
    // The CSeq names another method than the request line, which makes the request invalid.
    request->header(h_CSeq) = CSeq(1, BYE);
    client.stack.send(std::move(request), &client);
    EXPECT_EQ(status(await(client, server)), 400);
    // Once the 400 has arrived the server is done with the request, so an empty queue means that
    // its user was never asked.
    EXPECT_FALSE(server.next());
}

TEST_F(TransactionTest, ASilentServerIsLeftForTheNext) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    Timer::TF = 150;
    GenericIPAddress silent;
    // The socket stays open and unread, so requests to it cause no port-unreachable error, and
    // only the timer tells that nobody answers.
    const int fd = openLocalSocket(silent);
    // The two numbers after the port are priority and weight. The lower priority is tried first,
    // so the silent port with 1 comes before the server with 2.
    const std::string srv = "--srv-host=_sip._udp.pair.test,here.test,";
    Dnsmasq dns({"--host-record=here.test,127.0.0.1",
                 srv + std::to_string(silent.getPort()) + ",1,0",
                 srv + std::to_string(server.transport->port()) + ",2,0"});
    Peer caller({.nameServers = {dns.address()}, .useSystemNameServers = false});
    // Returns the transaction id, which has to be read before the request is moved, for the
    // comparison with the report below.
    const auto send = [&](MethodTypes method = REGISTER) {
        auto request = caller.request(method, server);
        request->header(h_RequestLine).setUri(Uri("sip:pair.test"));
        const Data id = request->getTransactionId();
        caller.stack.send(std::move(request), &caller);
        return id;
    };
    const Data id = send();
    const auto timeout = await(caller, server);
    ASSERT_EQ(status(timeout), 408);
    // The server with priority 2 has not been tried yet, so the user learns that another attempt
    // is worthwhile.
    EXPECT_EQ(timeout->header(h_XAlternativesAvailable), std::vector<Data>{"true"});
    std::ostringstream report;
    const Data port(silent.getPort());
    caller.report->encode(report);
    EXPECT_EQ(report.str(), "Client DnsResultDataMessage: tid=" + id +
                                " type=Available target=pair.test transport=UDP port=" + port +
                                " srv-host-target=here.test results=([UDP 127.0.0.1:" + port +
                                "]) srv-results=([_sip._udp.pair.test UDP 2 0 here.test:" +
                                Data(server.transport->port()) + "]) grey-list=([])");
    // The same name now leads to the server, because the silent port has just failed.
    send();
    const auto received = await(server, caller);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->method(), REGISTER);
    server.stack.send(makeResponse(*received, 200), &server);
    EXPECT_EQ(status(await(caller, server)), 200);

    // Calls go where the caller is registered, and not back to the first one after a while.
    Clock::skip(400'000);
    Timer::TB = 300;
    send(INVITE);
    const auto call = await(server, caller);
    ASSERT_TRUE(call);
    EXPECT_EQ(call->method(), INVITE);
    // Only the caller runs, so not even the automatic 100 of the server's stack can come, and TB
    // ends the INVITE after 300 ms. The source of the local 408 names the server that was tried.
    const auto silence = await(caller, caller);
    ASSERT_EQ(status(silence), 408);
    EXPECT_EQ(silence->getSource().getPort(), server.transport->port());
    // The outcome of this request does not matter, only the order in the report that it leaves.
    // The silent port is first again, because the unanswered call counts against the server.
    send();
    await(caller, caller);
    std::ostringstream next;
    caller.report->encode(next);
    EXPECT_NE(next.str().find("results=([UDP 127.0.0.1:" + port.toString()), std::string::npos)
        << "whoever has left a call without an answer comes last: " << next.str();
    closeSocket(fd);
}

TEST_F(TransactionTest, AFirewallIsWaitedForOnce) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    const SilentPort silent;
    Peer open({}, TransportType::TCP);
    const std::string srv = "--srv-host=_sip._tcp.pair.test,here.test,";
    Dnsmasq dns({"--host-record=here.test,127.0.0.1", srv + std::to_string(silent.port) + ",1,0",
                 srv + std::to_string(open.transport->port()) + ",2,0"});
    Peer caller({.nameServers = {dns.address()}, .useSystemNameServers = false},
                TransportType::TCP);
    // Returns the request as the second server receives it, or null if it has not come within 500
    // ms.
    const auto send = [&] {
        auto request = caller.request(REGISTER, open);
        request->header(h_RequestLine).setUri(Uri("sip:pair.test;transport=tcp"));
        caller.stack.send(std::move(request), &caller);
        return await(open, caller, 500);
    };
    EXPECT_FALSE(send()) << "the first port may still answer";
    // The silent port neither accepts nor refuses, so only time ends the attempt. After 10 seconds
    // the caller turns to the port with priority 2.
    Clock::skip(10'000);
    const auto first = await(open, caller);
    ASSERT_TRUE(first);
    open.stack.send(makeResponse(*first, 401), &open);
    EXPECT_EQ(status(await(caller, open)), 401);
    // The clock is not moved this time, so the request arrives within 500 ms only if the caller
    // remembers the port where it waited in vain.
    EXPECT_TRUE(send()) << "with the login";
}

/// Nobody answers it, so nothing but the connection tells that it has not arrived.
TEST_F(TransactionTest, AnAckFindsTheServerThatLives) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    Peer open({}, TransportType::TCP);
    const std::string srv = "--srv-host=_sip._tcp.pair.test,here.test,";
    // Nobody listens on the free port, so the connection is refused at once instead of hanging.
    Dnsmasq dns({"--host-record=here.test,127.0.0.1", srv + std::to_string(freePort()) + ",1,0",
                 srv + std::to_string(open.transport->port()) + ",2,0"});
    Peer caller({.nameServers = {dns.address()}, .useSystemNameServers = false},
                TransportType::TCP);
    auto ack = caller.request(ACK, open);
    ack->header(h_RequestLine).setUri(Uri("sip:pair.test;transport=tcp"));
    caller.stack.send(std::move(ack), &caller);
    const auto received = await(open, caller);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->method(), ACK);
    // The caller sees its connection end after the ACK was delivered. It must not take this for a
    // failure and send the ACK again.
    open.stack.closeConnection(received->getSource());
    EXPECT_FALSE(await(open, caller, 50)) << "it has arrived";
}

TEST_F(TransactionTest, AProbeGoesToEveryAddressAtOnce) {
    if (!Dnsmasq::isInstalled()) GTEST_SKIP() << "needs dnsmasq";
    GenericIPAddress silent;
    const int fd = openLocalSocket(silent);
    const std::string srv = "--srv-host=_sip._udp.pair.test,here.test,";
    // Both records have the same priority and weight, so neither address comes first and the
    // server may see either number.
    Dnsmasq dns({"--host-record=here.test,127.0.0.1",
                 srv + std::to_string(silent.getPort()) + ",1,0",
                 srv + std::to_string(server.transport->port()) + ",1,0"});
    Peer caller({.nameServers = {dns.address()}, .useSystemNameServers = false});
    const auto probe = [&](ExtensionHeader version) {
        auto request = caller.request(OPTIONS, server);
        request->header(h_RequestLine).setUri(Uri("sip:pair.test"));
        // Port 1 here and the 0 in the version header are replaced by the caller's stack: the
        // server finds the caller's real port and the number of its own copy.
        request->header(h_Contacts).push_back(NameAddr("<sip:a@192.0.2.1:1>"));
        request->addHeader(version, "0");
        caller.stack.send(std::move(request), &caller);
    };
    probe(h_XConnectivityProbeV4);
    const auto received = await(server, caller);
    ASSERT_TRUE(received);
    const auto number = received->header(h_XConnectivityProbeV4);
    EXPECT_TRUE(number == std::vector<Data>{"1"} || number == std::vector<Data>{"2"});
    EXPECT_EQ(received->header(h_Contacts).front().uri().port(), caller.transport->port());
    server.stack.send(makeResponse(*received, 180), &server);
    EXPECT_FALSE(await(caller, server, 100)) << "only a final response tells something";
    server.stack.send(makeResponse(*received, 200), &server);
    EXPECT_EQ(status(await(caller, server)), 200);

    // The name has an IPv4 address only, so a probe for IPv6 has nowhere to go.
    probe(h_XConnectivityProbeV6);
    EXPECT_EQ(status(await(caller, server)), 503);
    closeSocket(fd);
}

}  // namespace
}  // namespace resip
