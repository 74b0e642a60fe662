/*
 * Checks how a byte stream is cut into messages, and how connections are opened, shared, replaced
 * and closed under the transactions that use them. The framer is fed with strings directly, while
 * the transport tests run real stacks over loopback against a second peer, a scripted server or a
 * bare socket that misbehaves. The stacks are driven by hand through await or a server's read, so
 * the order of these calls decides what has happened by the time of each check. A peer counts in
 * terminations the ends of connections that its stack reports, which shows whether a connection
 * was lost behind the user's back.
 */
#include <gtest/gtest.h>
#include <malloc.h>
#include <netinet/tcp.h>
#include <sys/resource.h>

#include <set>

#include "OwnNetwork.h"
#include "SilentPort.h"
#include "sip/Peer.h"
#include "sip/RawServer.h"
#include "sip/message/PlainContents.h"
#include "sip/message/Responses.h"
#include "sip/transport/StreamFramer.h"

namespace resip {
namespace {

// Names the frames, in order, that come out when the stream arrives in pieces of step bytes. The
// framer is emptied after each piece, since one piece may complete several frames or none.
std::string kindsOf(std::string_view stream, std::size_t step,
                    StreamFramer::TooLarge tooLarge = StreamFramer::TooLarge::EndsTheStream) {
    // Indexed by the value of the frame's kind, so the order has to follow the enum.
    static constexpr const char* kNames[] = {"message ", "ping ", "pong ", "last ", "broken "};
    StreamFramer framer(tooLarge);
    std::string kinds;
    for (std::size_t at = 0; at < stream.size(); at += step) {
        framer.add(stream.substr(at, step));
        while (const auto frame = framer.next()) {
            kinds += kNames[static_cast<int>(frame->kind)];
            // Relies on LastMessage and the kinds after it being those that end the stream.
            // Nothing behind such a frame is looked at.
            if (frame->kind >= StreamFramer::Kind::LastMessage) return kinds;
        }
    }
    return kinds;
}

TEST(StreamFramer, CutsAStreamWhereverItIsSplit) {
    // In the second row "l: 9" continues the folded Via line, so the length is 1, and bare line
    // feeds are accepted. The third body has 3 of its 4 bytes, which must not be taken for a ping.
    // A message without a length is broken, while one with a negative, overflowing or excessive
    // length (1048577 is 1 MiB plus one) is still handed out as the last. Headers that do not end
    // are given up beyond 65 KiB.
    const struct {
        std::string stream;
        const char* kinds;
    } cases[] = {
        {"A b SIP/2.0\r\nContent-Length: 2\r\n\r\nxyB b SIP/2.0\r\nl : 0\r\n\r\n",
         "message message "},
        {"A b SIP/2.0\nVia: x\n l: 9\nCONTENT-LENGTH:1\n\nx", "message "},
        {"A b SIP/2.0\r\nl: 4\r\n\r\n\r\n\r", ""},
        {"A b SIP/2.0\r\nVia: x\r\n\r\n", "broken "},
        {"A b SIP/2.0\r\nl: -1\r\n\r\n", "last "},
        {"A b SIP/2.0\r\nl: 99999999999999999999999\r\n\r\n", "last "},
        {"A b SIP/2.0\r\nl: 1048577\r\n\r\n", "last "},
        {std::string(65 * 1024 + 1, 'x'), "broken "},
        {"\x16\x03\x01 hello", "broken "},  // TLS
    };
    for (const auto& c : cases) {
        // Step 1 splits every line end and every number, and the last step delivers all at once.
        // The frames must not depend on it.
        for (const std::size_t step : {1ul, 2ul, 7ul, c.stream.size()}) {
            EXPECT_EQ(kindsOf(c.stream, step), c.kinds) << c.stream.substr(0, 80) << " by " << step;
        }
    }
    // Between messages a double line end is a ping and a single one a pong. The stream is shorter
    // than 100 bytes, so it goes in as one piece.
    EXPECT_EQ(kindsOf("\r\n\r\nA b SIP/2.0\r\nl: 0\r\n\r\n\r\n", 100), "ping message pong ");

    // Only the second message is named: the body of 1048577 bytes is skipped to its exact end, so
    // that the next start line is found.
    const std::string large = "A b SIP/2.0\r\nl: 1048577\r\n\r\n" + std::string(1048577, 'x') +
                              "B b SIP/2.0\r\nl: 0\r\n\r\n";
    for (const std::size_t step : {7ul, 65536ul, large.size()}) {
        EXPECT_EQ(kindsOf(large, step, StreamFramer::TooLarge::IsReadOver), "message ") << step;
    }
}

/// As when a server hands on what a stranger sent.
TEST(TcpTransport, AMessageThatIsTooMuchDoesNotCostTheWayToTheServer) {
    Peer client({}, TransportType::TCP);
    RawServer server;
    // This request makes the connection over which the server then writes.
    client.stack.send(client.request(OPTIONS, server.address), &client);
    ASSERT_FALSE(server.read(client).empty());
    std::string manyLines;
    for (int i = 0; i < 2000; ++i) manyLines += "X: 1\r\n";
    // The 2000 lines make only 12,000 bytes, and the single line of 66,005 bytes stays, with the
    // other headers, below the 66,561 at which the framer gives up. So the stream can still be cut
    // at the right place, and only the message is lost, not the connection.
    for (const std::string& tooMuch : {manyLines, "X: " + std::string(66'000, 'x') + "\r\n"}) {
        // The size in the branch differs between the rounds, which gives each its own transaction.
        const std::string head =
            "MESSAGE sip:a@b SIP/2.0\r\nVia: SIP/2.0/TCP h;branch=z9hG4bK" +
            std::to_string(tooMuch.size()) +
            "\r\nFrom: <sip:a@b>;tag=1\r\nTo: <sip:a@b>\r\nCall-ID: 1\r\nCSeq: 1 MESSAGE\r\n";
        server.write(head + tooMuch + "l: 3\r\n\r\nbad");
        server.write(head + "l: 4\r\n\r\ngood");
        const auto next = await(client, client);
        ASSERT_TRUE(next) << tooMuch.substr(0, 10);
        EXPECT_EQ(next->rawBody(), "good");
    }
    EXPECT_EQ(client.terminations, 0);
}

TEST(TcpTransport, OneConnectionCarriesAllRequestsAndTheirAnswers) {
    Peer client({}, TransportType::TCP), server({}, TransportType::TCP);
    // The keys as the server sees them: one key for three requests means one connection.
    std::set<std::uint64_t> flows;
    Tuple flow;
    for (int i = 0; i < 3; ++i) {
        client.stack.send(client.request(OPTIONS, server), &client);
        const auto request = await(server, client);
        ASSERT_TRUE(request);
        flows.insert(request->getSource().flowKey());
        server.stack.send(makeResponse(*request, 200), &server);
        const auto response = await(client, server);
        ASSERT_EQ(status(response), 200);
        flow = response->getSource();
    }
    EXPECT_EQ(flows.size(), 1u);
    client.stack.closeConnection(flow);  // as when no keep-alive is answered
    client.stack.send(client.request(OPTIONS, server), &client);
    const auto request = await(server, client);
    ASSERT_TRUE(request);
    // A new key shows a new connection. The user gets no message about the old one, only the
    // count, which is set back to 0 for the next part.
    EXPECT_FALSE(flows.contains(request->getSource().flowKey()));
    EXPECT_FALSE(client.next());
    EXPECT_EQ(std::exchange(client.terminations, 0), 1);

    // The last OPTIONS is still unanswered, so closing all connections ends it with a 430 that the
    // server never sent. Unlike closeConnection above, this adds nothing to the count.
    client.stack.closeConnections(client.transport);
    EXPECT_EQ(status(await(client, server)), 430);
    EXPECT_EQ(client.terminations, 0);
}

TEST(TcpTransport, ReachesAPeerOverTheConnectionThatItMade) {
    TransportOptions unreachable = Peer::local();
    // Without a listening socket nobody can connect to the client, so the server's MESSAGE can
    // travel only on the connection that the client has made.
    unreachable.listen = false;
    Peer client({}, TransportType::TCP, unreachable), server({}, TransportType::TCP);
    client.stack.send(client.request(OPTIONS, server), &client);
    const auto request = await(server, client);
    ASSERT_TRUE(request);
    server.stack.send(server.request(MESSAGE, request->getSource()), &server);
    EXPECT_TRUE(await(client, server));
}

TEST(TcpTransport, TellsItsOwnerOfEverySocket) {
    std::set<int> open;
    int created = 0;
    const auto hooked = [&] {
        SipStackOptions options;
        // Gives true only for a descriptor that is not in the set yet. One that was closed without
        // a call of onClosing and then used again would get false.
        options.sockets.onCreated = [&](int fd, TransportType) {
            return ++created && open.insert(fd).second;
        };
        options.sockets.onClosing = [&](int fd) { open.erase(fd); };
        return options;
    };
    {
        // Each side has a listening socket and one end of the connection, 2 × 2 = 4. The inner
        // block destroys the peers while the set and the counter still exist, because the hooks
        // refer to both and have to report the closing of all four.
        Peer client(hooked(), TransportType::TCP), server(hooked(), TransportType::TCP);
        client.stack.send(client.request(OPTIONS, server), &client);
        EXPECT_TRUE(await(server, client));
        EXPECT_EQ(open.size(), 4u);
    }
    EXPECT_EQ(created, 4);
    EXPECT_TRUE(open.empty());
}

TEST(TcpTransport, ALostConnectionIsMadeOnceMore) {
    Peer client({}, TransportType::TCP);
    RawServer server;
    client.stack.send(client.request(OPTIONS, server.address), &client);
    const std::string request = server.read(client);
    ASSERT_TRUE(request.starts_with("OPTIONS")) << request;
    server.hangUp();
    // The client connects again by itself and sends the same bytes, so the branch is unchanged and
    // a server can recognise the copy. After the second hang-up it gives up with a 503, and both
    // lost connections are counted.
    EXPECT_EQ(server.read(client), request);
    server.hangUp();
    const auto response = await(client, client);
    EXPECT_EQ(status(response), 503);
    EXPECT_EQ(response->getReason(), "Transport failure: no transports left to try");
    EXPECT_EQ(client.terminations, 2);
}

TEST(TcpTransport, LeavesAPeerThatHasVanished) {
    const char* const askSoon = "echo 1 > /proc/sys/net/ipv4/tcp_keepalive_time";
    // The setting goes for a whole network namespace, so it is written only after the process has
    // entered an empty one; the order of the two conditions ensures this. From then on an idle
    // connection is probed after one second.
    if (!enterEmptyNetwork() || std::system(askSoon) != 0) {
        GTEST_SKIP() << "needs a network of its own";
    }
    Peer client({}, TransportType::TCP);
    RawServer server;
    client.stack.send(client.request(OPTIONS, server.address), &client);
    ASSERT_NE(server.read(client), "");
    if (!server.vanish()) GTEST_SKIP() << "needs to be root";
    // No hang-up is seen from a vanished peer, so only unanswered probes can end the connection.
    // The wait is at most 50 × 100 ms = 5 seconds.
    for (int i = 0; i < 50 && client.terminations == 0; ++i) await(client, client, 100);
    EXPECT_EQ(client.terminations, 1);
}

/// What `server` says to somebody who sends these pieces; "." when it hangs up.
std::string answersOf(Peer& server, std::initializer_list<std::string_view> pieces) {
    const Tuple& address = server.transport->tuple();
    const int fd = createSocketFor(address);
    ::connect(fd, &address.getSockaddr(), address.length());
    std::string answers;
    for (const auto piece : pieces) {
        ::send(fd, piece.data(), piece.size(), MSG_NOSIGNAL);
        // Three rounds for each piece: the server runs for up to 10 ms, a complete request is
        // answered with 200, then the socket is read. The rounds also keep the pieces apart on the
        // wire. The read must not block, since a round may find nothing.
        for (int silence = 0; silence < 3; ++silence) {
            if (const auto request = await(server, server, 10)) {
                server.stack.send(makeResponse(*request, 200), &server);
            }
            char buffer[2000];
            const auto size = ::recv(fd, buffer, sizeof buffer, 0);
            // Eleven bytes are just enough for "SIP/2.0 200", the status without its reason.
            if (size > 0) answers.append(buffer, std::min<std::size_t>(size, 11));
            // Zero means that the server has closed the connection, a negative size only that
            // nothing has come yet.
            if (size == 0) {
                closeSocket(fd);
                return answers + ".";
            }
        }
    }
    closeSocket(fd);
    return answers;
}

TEST(TcpTransport, AnswersWhatIsUnusual) {
    Peer server({}, TransportType::TCP);
    const std::string head =
        "OPTIONS sip:a@b SIP/2.0\r\nVia: SIP/2.0/TCP h;branch=z9hG4bK1\r\nFrom: <sip:a@b>;tag=1\r\n"
        "To: <sip:a@b>\r\nCall-ID: 1\r\nCSeq: 1 OPTIONS\r\n";
    EXPECT_EQ(answersOf(server, {"\r\n\r\n"}), "\r\n");
    // Cut within the headers and again within the body of 4 bytes. A single answer shows that the
    // pieces were joined.
    EXPECT_EQ(answersOf(server, {head.substr(0, 50), head.substr(50) + "l: 4\r\n\r\nbo", "dy"}),
              "SIP/2.0 200");
    // A negative length still gives a message that can be answered with 400 before the end, while
    // a missing length ends the connection without a word. These are the "last " and "broken " of
    // the framer.
    EXPECT_EQ(answersOf(server, {head + "l: -4\r\n\r\n"}), "SIP/2.0 400.");
    EXPECT_EQ(answersOf(server, {head + "\r\n"}), ".");
}

TEST(TcpTransport, EndsMessagesThatNeverEnd) {
    constexpr int kSenders = 40;
    Peer server({}, TransportType::TCP);
    const Tuple& address = server.transport->tuple();
    // The announced 1048576 bytes are one less than what the framer refuses, but 48,576 of them
    // never come, so each message has to be held unfinished.
    const std::string bytes =
        "MESSAGE sip:a@b SIP/2.0\r\nContent-Length: 1048576\r\n\r\n" + std::string(1'000'000, 'x');
    std::vector<int> senders;
    for (int i = 0; i < kSenders; ++i) {
        senders.push_back(createSocketFor(address));
        ::connect(senders.back(), &address.getSockaddr(), address.length());
        for (std::size_t sent = 0; sent < bytes.size();) {
            // Sender and server share this thread. A send that blocked on a full buffer would keep
            // the server from emptying it, so it returns at once and the server runs in between.
            const auto size = ::send(senders.back(), bytes.data() + sent, bytes.size() - sent,
                                     MSG_NOSIGNAL | MSG_DONTWAIT);
            if (size > 0) sent += static_cast<std::size_t>(size);
            await(server, server, 1);
        }
    }
    await(server, server, 50);
    // 40 unfinished messages of 1 MB make 40 MB. Some have to go, but fewer than 20, so that more
    // than half of the senders stay.
    EXPECT_GT(server.terminations, 0) << "together they take too much";
    EXPECT_LT(server.terminations, kSenders / 2);
    // After 33 seconds the rest are ended too, however little they take together.
    Clock::skip(33'000);
    await(server, server, 50);
    EXPECT_EQ(server.terminations, kSenders) << "each takes too long";
    for (const int sender : senders) closeSocket(sender);
}

TEST(TcpTransport, KeepsFewAnswersForWhoReadsNone) {
    SipStackOptions options;
    const auto shrink = [](int fd, int buffer) {
        // The kernel raises this to the least size that it allows.
        constexpr int kLeast = 1;
        return ::setsockopt(fd, SOL_SOCKET, buffer, &kLeast, sizeof kLeast) == 0;
    };
    // Small buffers on both sides fill up quickly, so that the answers pile up in the server's own
    // memory, where they can be measured.
    options.sockets.onCreated = [=](int fd, TransportType) { return shrink(fd, SO_SNDBUF); };
    Peer server(std::move(options), TransportType::TCP);
    const Tuple& address = server.transport->tuple();
    const int stranger = createSocketFor(address);
    // Set before connecting, because the window offered in the handshake depends on it.
    shrink(stranger, SO_RCVBUF);
    ::connect(stranger, &address.getSockaddr(), address.length());
    std::string pings;
    while (pings.size() < 64 * 1024) pings += "\r\n\r\n";
    const auto before = ::mallinfo2().uordblks;
    // One batch holds 65536 / 4 = 16,384 pings, so twelve bring up to 196,608, and the stranger
    // reads none of the answers. The limit of 4 MB leaves about 20 bytes for each.
    for (int i = 0; i < 12; ++i) {
        ::send(stranger, pings.data(), pings.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        await(server, server, 10);
    }
    EXPECT_LT(::mallinfo2().uordblks, before + 4'000'000);
    closeSocket(stranger);
}

TEST(TcpTransport, LeavesDescriptorsToOthers) {
    Peer server({}, TransportType::TCP);
    const Tuple& address = server.transport->tuple();
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // Only the soft limit is lowered, so that the usual value can be set again at the end.
    const rlimit few{160, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    const auto comeFrom = [&](const char* host) {
        // Port 0 leaves the port to the kernel. The host is what distinguishes the neighbour from
        // the strangers.
        const Tuple own(host, 0, TransportType::TCP);
        const int fd = createSocketFor(own);
        ::bind(fd, &own.getSockaddr(), own.length());
        ::connect(fd, &address.getSockaddr(), address.length());
        return fd;
    };
    std::vector<int> strangers;
    // The neighbour comes first and is alone at its address, while 29 others share one. If age
    // alone decided, it would be the first to go; it has to stay because the crowd comes from
    // elsewhere.
    const int neighbour = comeFrom("127.0.0.2");
    await(server, server, 50);
    for (int i = 0; i < 29; ++i) strangers.push_back(comeFrom("127.0.0.1"));
    await(server, server, 50);
    char none;
    EXPECT_LT(::recv(neighbour, &none, 1, MSG_DONTWAIT), 0) << "has been silent for longest";
    closeSocket(neighbour);
    await(server, server, 50);
    const auto countEnded = [&] {
        int ended = 0;
        // Taking the list over empties it for the next part, and each descriptor in it is closed
        // here. A zero from recv marks a connection that the server has ended.
        for (const int stranger : std::exchange(strangers, {})) {
            char byte;
            ended += ::recv(stranger, &byte, 1, MSG_DONTWAIT) == 0;
            closeSocket(stranger);
        }
        return ended;
    };
    // 20 of 29 are ended and 9 stay, which made 10 together with the neighbour. Both parts below
    // come to the same: 20 of 30 ended, 10 left.
    EXPECT_EQ(countEnded(), 20);

    // They ask and hang up: the answers have to go to where they say that they are.
    for (int i = 0; i < 30; ++i) {
        // The asking socket is closed before the answer is sent, so the server has to connect to
        // the port named in the Via, where home listens.
        RawServer home;
        const int asking = createSocketFor(address);
        ::connect(asking, &address.getSockaddr(), address.length());
        const std::string request = "OPTIONS sip:a@b SIP/2.0\r\nVia: SIP/2.0/TCP 127.0.0.1:" +
                                    std::to_string(home.address.getPort()) +
                                    ";branch=z9hG4bK1\r\nFrom: <sip:a@b>;tag=1\r\nTo: <sip:a@b>\r\n"
                                    "Call-ID: 1\r\nCSeq: 1 OPTIONS\r\nl: 0\r\n\r\n";
        ::send(asking, request.data(), request.size(), MSG_NOSIGNAL);
        closeSocket(asking);
        const auto received = await(server, server);
        ASSERT_TRUE(received);
        server.stack.send(makeResponse(*received, 200), &server);
        ASSERT_TRUE(home.read(server).starts_with("SIP/2.0 200"));
        // The list takes over the descriptor, so that the connection outlives home and can be
        // counted later.
        strangers.push_back(home.release());
    }
    EXPECT_EQ(countEnded(), 20);

    // Or they call, and name another place each time.
    for (int i = 0; i < 30; ++i) {
        RawServer home;
        // An ACK gets no answer, so each round leaves the server with just one outgoing
        // connection.
        auto ack = server.request(ACK, home.address);
        ack->header(h_To).setParam("tag", "1");
        server.stack.send(std::move(ack), &server);
        ASSERT_TRUE(home.read(server).starts_with("ACK"));
        strangers.push_back(home.release());
    }
    EXPECT_EQ(countEnded(), 20);
    ::setrlimit(RLIMIT_NOFILE, &usual);
}

TEST(TcpTransport, TakesLargeRequestsWhereTheServerTakesThem) {
    if (!enterEmptyNetwork()) GTEST_SKIP() << "needs a network of its own";
    Peer client, server;
    client.stack.addTransport(TransportType::TCP, 0, IpVersion::V4, Peer::local());
    // Tells over which transport a request with a body of this size arrived. One that is lost
    // gives UNKNOWN and so fails the comparison.
    const auto carrierOfLargeRequest = [&](MethodTypes method, std::size_t size = 1300) {
        auto request = client.request(method, server);
        request->setContents(std::make_unique<PlainContents>(std::string(size, 'x')));
        client.stack.send(std::move(request), &client);
        const auto received = await(server, client);
        return received ? received->getReceivedType() : TransportType::UNKNOWN;
    };
    // The server has no TCP yet, so the large request has to fall back to UDP. ACK is tried as
    // well, because it has no answer whose absence could reveal the failure.
    for (const auto method : {MESSAGE, ACK}) {
        EXPECT_EQ(carrierOfLargeRequest(method), TransportType::UDP);
    }
    // TCP takes the number of the UDP port, since the client's requests are addressed to that one.
    server.stack.addTransport(TransportType::TCP, server.transport->port(), IpVersion::V4,
                              Peer::local());
    for (const auto method : {MESSAGE, ACK}) {
        EXPECT_EQ(carrierOfLargeRequest(method), TransportType::TCP);
    }
    EXPECT_EQ(carrierOfLargeRequest(MESSAGE, 900), TransportType::UDP);
    // A body of 900 bytes has just gone over UDP. Only the MTU of the loopback interface changes
    // here, which is why the test needs a network of its own.
    ASSERT_EQ(std::system("ip link set lo mtu 1280"), 0);
    EXPECT_EQ(carrierOfLargeRequest(MESSAGE, 900), TransportType::TCP) << "as through a VPN";
}

TEST(TcpTransport, NothingIsLongerThanVpnsTake) {
    Peer server({}, TransportType::TCP);
    const Tuple& address = server.transport->tuple();
    const int stranger = createSocketFor(address);
    ::connect(stranger, &address.getSockaddr(), address.length());
    // Writable means that the connection is made. Before that the segment size has not been agreed
    // on.
    pollfd ready{stranger, POLLOUT, 0};
    ASSERT_EQ(::poll(&ready, 1, 1000), 1);
    int segment = 0;
    socklen_t length = sizeof segment;
    ::getsockopt(stranger, IPPROTO_TCP, TCP_MAXSEG, &segment, &length);
    // 1220 bytes with 20 of TCP and 40 of IPv6 header make 1280, the smallest MTU that IPv6
    // permits.
    EXPECT_LE(segment, 1220);
    closeSocket(stranger);
}

TEST(TcpTransport, ALargeRequestWaitsNotLongForAFirewall) {
    Peer client, server;
    client.stack.addTransport(TransportType::TCP, 0, IpVersion::V4, Peer::local());
    // Holds the server's port number for TCP, where the server itself has only UDP, and leaves
    // connections hanging instead of refusing them.
    const SilentPort silent("127.0.0.1", server.transport->port());
    auto request = client.request(INVITE, server);
    request->setContents(std::make_unique<PlainContents>(std::string(1300, 'x')));
    client.stack.send(std::move(request), &client);
    EXPECT_FALSE(await(server, client, 200)) << "the server may still take it";
    // Two seconds are enough for the client to give up on TCP and send the request over UDP.
    Clock::skip(2'000);
    const auto received = await(server, client);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->getReceivedType(), TransportType::UDP);
}

TEST(TcpTransport, AnAnswerFollowsItsRequestToAnotherConnection) {
    TransportOptions unreachable = Peer::local();
    unreachable.listen = false;
    Peer client({}, TransportType::TCP, unreachable), server({}, TransportType::TCP);
    client.stack.send(client.request(INVITE, server), &client);
    const auto request = await(server, client);
    ASSERT_TRUE(request);
    // The INVITE is still open when its connection goes. The server cannot connect to a client
    // that does not listen, so the client has to connect again and repeat the INVITE, for which
    // the 50 ms below give time. The answer is made from the first copy but has to leave over the
    // new connection.
    server.stack.closeConnection(request->getSource());
    EXPECT_FALSE(await(server, client, 50));  // the copy is no other request
    server.stack.send(makeResponse(*request, 486), &server);
    EXPECT_EQ(status(await(client, server)), 486);
}

TEST(TcpTransport, AByeOutlivesTheNetworkThatItWasSentFrom) {
    TransportOptions unreachable = Peer::local();
    unreachable.listen = false;
    Peer client({}, TransportType::TCP, unreachable), server({}, TransportType::TCP);
    client.stack.send(client.request(BYE, server), &client);
    const auto request = await(server, client);
    ASSERT_TRUE(request);
    // The open BYE must not end with a 430, as the OPTIONS does in the test of the single
    // connection. The 50 ms let it come again over a new connection, and the answer follows it
    // there.
    client.stack.closeConnections(client.transport);
    await(server, client, 50);
    server.stack.send(makeResponse(*request, 200), &server);
    EXPECT_EQ(status(await(client, server)), 200);
}

TEST(TcpTransport, ACallThatRingsOutlivesAChangeOfTheNetworkThatItDoesNotConcern) {
    TransportOptions unreachable = Peer::local();
    unreachable.listen = false;
    Peer client({}, TransportType::TCP, unreachable), server({}, TransportType::TCP);
    client.stack.send(client.request(INVITE, server), &client);
    const auto invite = await(server, client);
    ASSERT_TRUE(invite);
    server.stack.send(makeResponse(*invite, 180), &server);
    EXPECT_EQ(status(await(client, server)), 180);
    // Done twice, because the connection that was spared for the ringing call has to be spared by
    // the next change too.
    for (int i = 0; i < 2; ++i) client.stack.closeConnections(client.transport);

    client.stack.send(client.request(OPTIONS, server), &client);
    const auto next = await(server, client);
    ASSERT_TRUE(next);
    // New requests no longer use the connection that is kept for the call, yet the 200 below still
    // comes over it.
    EXPECT_NE(next->getSource().flowKey(), invite->getSource().flowKey());
    server.stack.send(makeResponse(*invite, 200), &server);
    EXPECT_EQ(status(await(client, server)), 200);
    EXPECT_EQ(client.terminations, 0);

    // Others may still wait for their answer.
    server.stack.closeConnection(invite->getSource());
    // The old connection is still open after the 200. Its loss is counted, but the user gets no
    // error, since the INVITE has had its final answer.
    EXPECT_FALSE(await(client, server, 100));
    EXPECT_EQ(client.terminations, 1);
}

/// As when an application runs a program whenever the network has changed.
TEST(UdpTransport, KeepsItsPortWhileAProgramIsBeingStarted) {
    Peer client({}, TransportType::UDP);
    // The child holds copies of the client's sockets until it ends, so the port stays taken for
    // about 50 ms after the parent has closed its own. The reset has to wait this out instead of
    // failing. The child leaves through _exit, so that it runs no destructors or exit handlers of
    // the test program.
    const pid_t program = ::fork();
    if (program == 0) {
        ::usleep(50'000);
        ::_exit(0);
    }
    EXPECT_NO_THROW(client.stack.resetTransports());
    ::waitpid(program, nullptr, 0);
}

}  // namespace
}  // namespace resip
