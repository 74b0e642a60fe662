/*
 * Checks how a byte stream is cut into SIP messages, and how TCP connections are shared, closed
 * and made again. The framer is fed directly through kindsOf(). The transport tests use real
 * sockets: two Peers that await() drives, or one Peer against a RawServer that can hang up.
 */
#include <gtest/gtest.h>

#include <set>

#include "Peer.h"
#include "RawServer.h"
#include "sip/message/Responses.h"
#include "sip/transport/StreamFramer.h"

namespace resip {
namespace {

std::string kindsOf(std::string_view stream, std::size_t step) {
    // In the order of StreamFramer::Kind, whose value is the index.
    static constexpr const char* kNames[] = {"message ", "ping ", "pong ", "last ", "broken "};
    StreamFramer framer;
    std::string kinds;
    for (std::size_t at = 0; at < stream.size(); at += step) {
        framer.add(stream.substr(at, step));
        // One piece may complete several frames, so all are taken before the next is added.
        while (const auto frame = framer.next()) {
            kinds += kNames[static_cast<int>(frame->kind)];
            // From LastMessage on, a kind ends the stream, and what follows is not looked at.
            if (frame->kind >= StreamFramer::Kind::LastMessage) return kinds;
        }
    }
    return kinds;
}

TEST(StreamFramer, CutsAStreamWhereverItIsSplit) {
    // In the second case " l: 9" continues the Via line, so the length is 1. In the third only 3
    // of 4 body bytes have come, so there is no frame yet. Without a length the end of a message
    // on a stream cannot be known. 1048577 is 2^20 + 1.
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
        for (const std::size_t step : {1ul, 2ul, 7ul, c.stream.size()}) {
            EXPECT_EQ(kindsOf(c.stream, step), c.kinds) << c.stream.substr(0, 80) << " by " << step;
        }
    }
    // A double line break is a ping and a single one a pong, here before and after a message in
    // one piece.
    EXPECT_EQ(kindsOf("\r\n\r\nA b SIP/2.0\r\nl: 0\r\n\r\n\r\n", 100), "ping message pong ");
}

TEST(TcpTransport, OneConnectionCarriesAllRequestsAndTheirAnswers) {
    Peer client({}, TransportType::TCP), server({}, TransportType::TCP);
    std::set<std::uint64_t> flows;
    for (int i = 0; i < 3; ++i) {
        client.stack.send(client.request(OPTIONS, server), &client);
        const auto request = await(server, client);
        ASSERT_TRUE(request);
        flows.insert(request->getSource().flowKey());
        server.stack.send(makeResponse(*request, 200), &server);
        EXPECT_EQ(status(await(client, server)), 200);
    }
    // All three requests came over the same connection.
    EXPECT_EQ(flows.size(), 1u);
    client.stack.send(client.request(OPTIONS, server), &client);
    ASSERT_TRUE(await(server, client));
    client.stack.closeConnections(client.transport);
    // The request is still open when its connection closes, so the client's own stack answers it
    // with 430. Closing by itself is not counted as a termination.
    EXPECT_EQ(status(await(client, server)), 430);
    EXPECT_EQ(client.terminations, 0);
}

TEST(TcpTransport, ALostConnectionIsMadeOnceMore) {
    Peer client({}, TransportType::TCP);
    RawServer server;
    client.stack.send(client.request(OPTIONS, server.address), &client);
    const std::string request = server.read(client);
    ASSERT_TRUE(request.starts_with("OPTIONS")) << request;
    server.hangUp();
    // The same bytes come over a new connection, branch included, so it is the same transaction.
    // After the second loss it gives up with 503, hence two terminations.
    EXPECT_EQ(server.read(client), request);
    server.hangUp();
    const auto response = await(client, client);
    EXPECT_EQ(status(response), 503);
    EXPECT_EQ(response->getReason(), "Transport failure: no transports left to try");
    EXPECT_EQ(client.terminations, 2);
}

}  // namespace
}  // namespace resip
