/*
 * Runs a WebSocket server over real TLS connections, with Python clients in processes of their own
 * on the other end. An Echo object owns the phone and the server and is its handler: the callbacks
 * append short words to one string, and hears() drives the server with process() and cuts that
 * string up to the words it waited for. A test thus goes step by step: start, wait for the start,
 * let a client in, wait for what it caused, then check the exit code of its process. The later
 * tests put clients that read nothing, say nothing or send too much beside one that behaves, and
 * check that this one is still served.
 */
#include <gtest/gtest.h>
#include <orvane/Phone.h>
#include <orvane/WebSocketServerManager.h>
#include <sys/resource.h>

#include <fstream>
#include <functional>
#include <thread>

#include "Program.h"
#include "TestAuthority.h"
#include "base/Clock.h"

namespace Orvane::WebSocketServer {
namespace {

/// An application that answers every text with the same text, and writes down what happens.
class Echo final : public WebSocketServerHandler {
public:
    Echo() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        server = WebSocketServerManager::getInterface(phone);
        const auto identity = resip::TestAuthority().issue({"DNS:localhost"});
        settings.certificate = identity.certificate.c_str();
        settings.privateKey = identity.key.c_str();
        // The clients below come to localhost, so only the port of this URL has to agree with
        // theirs.
        settings.serverUrl = ("wss://elsewhere:" + std::to_string(port)).c_str();
        server->setHandler(this);
    }
    ~Echo() override { Phone::release(phone); }

    ::testing::AssertionResult hears(const std::string& text, int ms = 10'000) {
        const auto end = resip::Clock::monoMs() + static_cast<std::uint64_t>(ms);
        // The text is looked for before the clock, so words that are already there succeed without
        // another process(), however late it is.
        while (heard.find(text) == std::string::npos) {
            if (resip::Clock::monoMs() > end) {
                return ::testing::AssertionFailure() << "heard only: " << heard;
            }
            server->process(10);
        }
        // Everything up to the end of the match goes, also words nobody asked for. After
        // hears("opened") the rest is " localhost /way?in. ", and a second wait for "opened" needs
        // a new connection. Waits must therefore stand in the order of the events.
        heard.erase(0, heard.find(text) + text.size());
        return ::testing::AssertionSuccess();
    }
    /// A client of another make; `work` is done with the open `line`.
    resip::Program client(const std::string& work) const {
        // `work` goes in after two spaces, so each further line in it must begin with at least two
        // to stay inside the `async with`. A failed assert ends Python with a code other than 0,
        // which is how wait() shows it. max_size=None lifts the library's limit on received
        // messages; the long echo would not pass it.
        return resip::Program(
            {"/usr/bin/python3", "-c",
             "import asyncio, ssl, sys, websockets\n"
             "async def main():\n"
             " tls = ssl._create_unverified_context()\n"
             " async with websockets.connect('wss://localhost:" +
                 std::to_string(port) +
                 "/way?in', ssl=tls, max_size=None, close_timeout=1) as line:\n  " + work +
                 "\nasyncio.run(main())\n"});
    }

    Phone* const phone = Phone::create();
    WebSocketServerManager* server;
    WebSocketServerSettings settings;
    const int port = resip::freePort();
    std::string heard;
    // Set by each opening, so with several clients it is the one that came last, and a test must
    // keep the handle of an earlier one itself.
    ConnectionHandle latest = 0;
    bool answers = true;

private:
    int onConnectionOpened(unsigned int, const ConnectionOpenedEvent& event) override {
        latest = event.connection;
        heard += "opened " + std::string(event.host) + " " + std::string(event.resource) + ". ";
        return 0;
    }
    int onConnectionClosed(unsigned int, const ConnectionClosedEvent& event) override {
        // "another closed. " also contains "closed. ", so a wait for the short form is met by
        // either.
        heard += event.connection == latest ? "closed. " : "another closed. ";
        return 0;
    }
    int onMessageReceived(unsigned int, const MessageReceivedEvent& event) override {
        // Twenty characters at most are kept, so a message of 9,000,000 adds only 26 to the
        // string: "got ", twenty letters and ". ".
        heard += "got " + std::string(event.message).substr(0, 20) + ". ";
        return answers ? server->send(event.connection, event.message) : 0;
    }
    int onServerStateChange(unsigned int, const ServerStateChangeEvent& event) override {
        heard += std::string(event.description) + " ";
        return 0;
    }
    int onError(unsigned int, const ErrorEvent& event) override {
        heard +=
            "error " + std::to_string(event.connection) + " " + std::string(event.errorText) + " ";
        return 0;
    }
};

TEST(WebSocketServer, ServesWhoeverComes) {
    Echo app;
    app.server->start(&app.settings);
    EXPECT_TRUE(app.hears("Server started. "));

    // The last message is binary, and its byte FC is not valid UTF-8. The application gets the
    // byte as it is, but the echo comes back as text with U+FFFD in its place.
    auto friendly = app.client(
        "await line.send('hello'); assert await line.recv() == 'hello'; await line.send('x' * "
        "9000000);"
        " assert len(await line.recv()) == 9000000;"
        " await line.send(b'no \\xfc'); assert await line.recv() == 'no \\ufffd'");
    EXPECT_TRUE(app.hears(
        "opened localhost /way?in. got hello. got xxxxxxxxxxxxxxxxxxxx. got no \xFC. closed. "));
    EXPECT_EQ(friendly.wait(), 0);
    // The handle is out of date by now. The refusal comes as an error event that names the handle,
    // so it takes another hears() to see it.
    app.server->send(app.latest, "too late");
    EXPECT_TRUE(app.hears("error " + std::to_string(app.latest) + " Invalid connection handle. "));

    // The exit code is the WebSocket close code less 1000: 1003 for unsupported data gives 3, a
    // normal 1000 gives 0, and 1001, which stop() sends, gives 1.
    const std::string sayHow = "await line.wait_closed(); sys.exit(line.close_code - 1000)";
    for (const auto& [reason, code] :
         {std::pair{CloseReason_UnsupportedData, 3}, {CloseReason_Normal, 0}}) {
        auto unwanted = app.client(sayHow);
        EXPECT_TRUE(app.hears("opened"));
        app.server->close(app.latest, reason);
        // No process() lies between close() and this, so the handle is still known and the error
        // differs from the one for a connection that has gone.
        app.server->send(app.latest, "too late");
        EXPECT_TRUE(app.hears("Send failed: the connection is closing"));
        EXPECT_EQ(unwanted.wait(), code);
        EXPECT_TRUE(app.hears("closed. "));
    }
    auto last = app.client(sayHow);
    EXPECT_TRUE(app.hears("opened"));
    app.server->stop();
    // Nobody calls process() while wait() blocks, so the close has to reach the client without
    // help from the application.
    EXPECT_EQ(last.wait(), 1);
    EXPECT_TRUE(app.hears("Server stopped. "));
    // hears() has cut the string behind "Server stopped. ", so this checks that no end of a
    // connection is told after the server's own.
    EXPECT_EQ(app.heard.find("closed"), std::string::npos);

    // Null takes up the settings of the earlier start; ServesForEver connects to the same port
    // after such a call.
    app.server->start(nullptr);
    EXPECT_TRUE(app.hears("Server started. "));
    // Taking the handler away stops the server and tells the old handler so before the call
    // returns: there is no process() before the comparison.
    app.server->setHandler(nullptr);
    EXPECT_EQ(app.heard, "Server stopped. ");
}

TEST(WebSocketServer, StrangersCostNobodyElseAnything) {
    Echo app;
    app.server->start(&app.settings);
    EXPECT_TRUE(app.hears("Server started. "));
    // Somebody who never reads what he is sent, and silence before TLS.
    auto deaf = app.client("line.transport.pause_reading(); await asyncio.sleep(60)");
    EXPECT_TRUE(app.hears("opened"));
    const sockaddr_in address = resip::loopback(app.port);
    const int silent = ::socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(::connect(silent, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const ConnectionHandle deafOne = app.latest;
    const std::string much(20'000'000, 'x');
    // Eight times 20 MB is more than the server keeps for one who does not read, so it closes him.
    // Six times, in ServesForEver, may still wait.
    for (int i = 0; i < 8; ++i) app.server->send(deafOne, much.c_str());
    EXPECT_TRUE(app.hears("closed. "));

    auto friendly = app.client("await line.send('hello'); assert await line.recv() == 'hello'");
    EXPECT_TRUE(app.hears("got hello. "));
    EXPECT_EQ(friendly.wait(), 0);
    char byte;
    // recv() blocks until the server hangs up; 0 is an orderly end, where an error would be -1.
    // The words behind it are printed only on failure.
    EXPECT_EQ(::recv(silent, &byte, 1, 0), 0) << "after five seconds";
    ::close(silent);

    // Many begin a message of 32 MB, and never end it.
    auto crowd = app.client(
        "import os\n  for i in range(9):\n"
        "   one = await websockets.connect('wss://localhost:" +
        std::to_string(app.port) +
        "', ssl=tls, compression=None)\n"
        "   one.transport.write(b'\\x82\\xff' + (31000000).to_bytes(8, 'big') + bytes(30000000))\n"
        "   globals()[f'keep{i}'] = one\n"
        "  await keep0.wait_closed(); os._exit(0)");
    // Each of the nine announces 31,000,000 bytes and sends at most 30,000,000, together some 270
    // MB that can't be delivered. The script leaves with 0 once the first connection, keep0, is
    // closed, so the server has to give that one up. The globals keep the other connections from
    // being collected meanwhile.
    EXPECT_EQ(crowd.wait(), 0);

    // The application is busy: whoever floods it waits behind his own messages, and nobody else.
    const auto flood = app.client("while True: await line.send('y' * 20000)");
    EXPECT_TRUE(app.hears("got yyy"));
    auto patient = app.client("await line.send('z' * 60000); await line.recv()");
    EXPECT_TRUE(app.hears("opened"));
    // Two seconds without process(), in which the flood goes on and the patient one's message has
    // to wait its turn.
    std::this_thread::sleep_for(std::chrono::seconds(2));
    while (app.heard.find("got zzz") == std::string::npos) app.server->process(10);
    // A message of the flood adds 26 characters, so fewer than about 75 of them may come before
    // the patient one's.
    EXPECT_LT(app.heard.size(), 2'000u);
    EXPECT_EQ(patient.wait(), 0);
}

/// What has long been sent counts no more. Too much waits for somebody who never reads: he goes,
/// not the one who is written to, and nobody waits for his goodbye.
TEST(WebSocketServer, ServesForEver) {
    Echo app;
    app.server->start(&app.settings);
    EXPECT_TRUE(app.hears("Server started. "));
    const std::string isDeaf = "line.transport.pause_reading(); await asyncio.sleep(60)";
    const std::string readsMuch =
        "for i in range(6): await line.send('x' * 20000000); await line.recv()";
    const auto deaf = app.client(isDeaf);
    EXPECT_TRUE(app.hears("opened"));
    const ConnectionHandle deafOne = app.latest;
    for (int i = 0; i < 6; ++i) app.server->send(deafOne, std::string(20'000'000, 'y').c_str());

    // The echoes to this reader add up to 120 MB, as much as still waits for the deaf one. He must
    // survive it, since what he has taken no longer counts.
    auto reader = app.client(readsMuch);
    // The reader has become `latest`, so "another" is the deaf one.
    EXPECT_TRUE(app.hears("another closed. "));
    EXPECT_TRUE(app.hears("closed. ", 80'000));  // 240 MB take long under a sanitizer
    EXPECT_EQ(reader.wait(), 0);

    const auto secondDeaf = app.client(isDeaf);
    EXPECT_TRUE(app.hears("opened"));
    app.server->send(app.latest, std::string(20'000'000, 'y').c_str());
    app.server->stop();
    app.server->start(nullptr);
    // Two seconds are far less than the minute for which the deaf client sleeps. Both phrases
    // stand in one string, so nothing may be told between them.
    EXPECT_TRUE(app.hears("Server stopped. Server started. ", 2'000));
    EXPECT_EQ(app.client("pass").wait(), 0);
}

TEST(WebSocketServer, ACrowdLeavesSocketsForCalls) {
    constexpr rlimit kFew{200, 200};
    // Both the soft and the hard limit change, for the whole process. Without privileges the hard
    // one can't be raised again, so tests that run later in this process have 200 descriptors too.
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &kFew), 0);
    Echo app;
    app.server->start(&app.settings);
    EXPECT_TRUE(app.hears("Server started. "));
    const resip::Program crowd({"/usr/bin/python3", "-c",
                                "import socket, time\n"
                                "all = [socket.create_connection(('127.0.0.1', " +
                                    std::to_string(app.port) +
                                    ")) for i in range(300)]\n"
                                    "time.sleep(60)"});
    for (int i = 0; i < 200; ++i) {
        // dup() needs a free descriptor and gives -1 when none is left, so for two seconds this
        // asks whether the application could still open a socket of its own.
        const int mine = ::dup(0);
        ASSERT_GE(mine, 0);
        ::close(mine);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }

    // Whoever says something finds a place among those who are only there.
    const auto idle = app.client(
        "await line.send('here'); all = []\n"
        "  for i in range(200):\n"
        "   try: all.append(await websockets.connect('wss://localhost:" +
        std::to_string(app.port) +
        "', ssl=tls))\n"
        "   except Exception: break\n"
        "  await line.send('full'); await asyncio.sleep(60)");
    // The script opens connections until one fails or there are 200, each with its own TLS
    // handshake, and only then says "full". It keeps them all open while the friendly client
    // comes.
    EXPECT_TRUE(app.hears("got full. ", 60'000));
    auto friendly = app.client("await line.send('hello'); assert await line.recv() == 'hello'");
    EXPECT_TRUE(app.hears("got hello. "));
    EXPECT_EQ(friendly.wait(), 0);
}

TEST(WebSocketServer, SettingsThatCannotWork) {
    Echo app;
    WebSocketServerSettings settings = app.settings;
    settings.certificate = "/nowhere/at/all.pem";
    app.server->start(&settings);
    // Connection 0 stands for the server itself. A start that fails leaves it able to be started
    // again, and each case begins from the good settings so that only one thing is wrong.
    EXPECT_TRUE(app.hears("error 0 error setting certificate "));
    settings = app.settings;
    settings.privateKey = "";
    app.server->start(&settings);
    EXPECT_TRUE(app.hears("error 0 error setting private key "));
    settings = app.settings;
    settings.ciphers = "NONE-SUCH";
    app.server->start(&settings);
    EXPECT_TRUE(app.hears("error 0 error setting ciphers"));

    // The certificate without its first and last line, and the key in a file.
    const std::string keyFile = testing::TempDir() + "server-key.pem";
    // The unnamed stream is closed at the end of this statement, so the key is on disk before
    // start() reads it.
    std::ofstream(keyFile) << app.settings.privateKey.c_str();
    std::string bare(app.settings.certificate);
    bare.erase(0, bare.find('\n') + 1);
    bare.erase(bare.find("-----END"));
    settings = app.settings;
    settings.certificate = bare.c_str();
    settings.privateKey = keyFile.c_str();
    app.server->start(&settings);
    EXPECT_TRUE(app.hears("Server started. "));
    EXPECT_EQ(app.client("pass").wait(), 0);

    Echo second;
    // The same URL means the same port, on which the first server is still listening.
    second.settings.serverUrl = settings.serverUrl;
    second.server->start(&second.settings);
    EXPECT_TRUE(second.hears("error 0 cannot listen on port "));
    ::unlink(keyFile.c_str());
}

}  // namespace
}  // namespace Orvane::WebSocketServer
