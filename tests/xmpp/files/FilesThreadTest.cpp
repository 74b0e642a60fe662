/*
 * Tests the thread that accepts SOCKS5 connections for file transfers, and the FileStream that
 * sends or receives a file over them. Guest plays the peer with a plain socket and exact bytes,
 * request() builds what a peer asks for, and Ending keeps the reason with which a FileStream
 * ended. Timeouts are reached by moving resip::Clock ahead and interrupting the reactor, which
 * then looks at the time again. A test holds the result of listen() while it runs and flushes the
 * reactor before it reads the port.
 */
#include "xmpp/files/FilesThread.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <ctime>
#include <future>
#include <list>
#include <thread>

#include "base/Clock.h"
#include "base/Tuple.h"
#include "xmpp/Prosody.h"
#include "xmpp/files/FileStream.h"

namespace Orvane::XmppFileTransfer {
namespace {

using namespace std::string_literals;

/// Somebody who connects to our port.
class Guest {
public:
    explicit Guest(int port) {
        // A small receive buffer, set before connecting. What the guest does not read soon backs
        // up at the sender and does not vanish in the system's buffers.
        const int room = 4096;
        ::setsockopt(mSocket, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
        const timeval patience{10, 0};
        ::setsockopt(mSocket, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        // Port 0 only creates the socket; connect() can then be called later.
        if (port != 0) connect(port);
    }
    ~Guest() { ::close(mSocket); }
    void connect(int port) {
        const resip::Tuple address("127.0.0.1", port);
        ::connect(mSocket, &address.getSockaddr(), address.length());
    }
    void say(const std::string& bytes) {
        ::send(mSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    /// Until we close the connection, or have said as much.
    std::string hear(std::size_t length = 1000) {
        std::string heard(length, '\0');
        // Waits for the full length unless the connection closes or ten seconds pass. An orderly
        // close without data gives "", an error or a timeout without data gives "nothing", so a
        // test can tell being cut off from being ignored.
        const ssize_t size = ::recv(mSocket, heard.data(), length, MSG_WAITALL);
        return size < 0 ? "nothing" : heard.substr(0, static_cast<std::size_t>(size));
    }

private:
    const int mSocket = ::socket(AF_INET, SOCK_STREAM, 0);
};

std::string request(const std::string& destination) {
    // Version 5, connect, a reserved byte, type 3 for a name, its length in one byte, the name,
    // and port 0. Forty characters make 4 + 1 + 40 + 2 = 47 bytes. The s suffix is needed, as a
    // plain literal would end at the first zero byte.
    return "\x05\x01\0\x03"s + static_cast<char>(destination.size()) + destination + "\0\0"s;
}

TEST(FilesThread, ServesOnlyWhoAsksForWhatIsOffered) {
    FilesThread thread;
    const auto listening = thread.listen();
    thread.reactor().flush();
    ASSERT_NE(thread.port(), 0);
    const std::string offered(40, 'a');
    std::unique_ptr<SOCKS5Bytestream> stream;
    // The offer is made on the reactor's thread, which also calls back with the accepted
    // connection.
    thread.reactor().execute(resip::makeStaticReadCallback(
        [&] { thread.expect(offered, [&](auto& guest) { stream = std::move(guest); }); }));

    const std::string noLogin = "\x05\0"s, refused = "\x05\x02"s;
    // An empty answer means that the connection is closed without a word. A refusal after the
    // greeting has nine bytes: two for noLogin, two for refused, and five with an empty name and
    // port 0.
    const struct {
        std::string says, hears;
    } strangers[] = {
        {"GET / HTTP/1.0\r\n\r\n", ""},
        {"\x05\x01\x02"s, "\x05\xFF"s},  // wants to log in
        {"\x05\x01\0"s + request(std::string(40, 'b')), noLogin + refused + "\0\x03\0\0\0"s},
        {"\x05\x01\0\x05\x02\0\x03\x01x\0\0"s, noLogin + refused + "\0\x03\0\0\0"s},  // to listen
        {"\x05\x01\0\x05\x01\0\x09xxxxxx"s, ""},  // an address of no kind
    };
    for (const auto& stranger : strangers) {
        Guest guest(thread.port());
        guest.say(stranger.says);
        EXPECT_EQ(guest.hear(), stranger.hears) << stranger.says;
    }
    EXPECT_EQ(stream, nullptr);

    // Who says nothing is cut off, and keeps nobody out; one who speaks slowly is heard.
    std::list<Guest> crowd;
    for (int i = 0; i < 60; ++i) crowd.emplace_back(thread.port());
    Guest& silent = crowd.back();
    Guest slow(thread.port());
    // Offers two ways to log in, of which the server must pick 0, no login. Sent byte by byte, so
    // that each message arrives incomplete many times.
    for (const char c : "\x05\x02\x01\0"s + request(offered)) {
        slow.say({c});
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(slow.hear(2), noLogin);
    // Success repeats the name asked for; 0x28 is its length, 40.
    EXPECT_EQ(slow.hear(47), "\x05\0\0\x03\x28"s + offered + "\0\0"s);
    resip::Clock::skip(10'000);
    thread.reactor().interrupt();
    // An empty string, not "nothing", shows that the silent guest was cut off and that hear() did
    // not just run out of patience.
    EXPECT_EQ(silent.hear(), "");
    // Looked at and destroyed on the reactor's thread, which has been using the stream.
    thread.reactor().execute(resip::makeStaticReadCallback([&] {
        ASSERT_NE(stream, nullptr);
        EXPECT_TRUE(stream->isOpen());
        stream.reset();
    }));
}

TEST(FilesThread, RestsWhileTheSystemHasNoDescriptors) {
    FilesThread thread;
    const auto listening = thread.listen();
    thread.reactor().flush();
    Guest guest(0);  // has its socket, and connects when there are no more
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // dup() takes the lowest free number, so all below it are in use. The limit is one above the
    // highest number allowed: if next is 12, only 0 to 11 may exist, and none is left for
    // accept().
    const int next = ::dup(0);
    ::close(next);
    const rlimit none{static_cast<rlim_t>(next), usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    // Succeeds all the same, because the system completes connections to a listening socket before
    // they are accepted. The listener then stays ready while accept() fails.
    guest.connect(thread.port());
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    const std::clock_t used = std::clock() - before;
    ::setrlimit(RLIMIT_NOFILE, &usual);
    // The processor time of all threads counts. A reactor that tried again and again would use up
    // to 0.3 seconds in this while; 0.1 is allowed.
    EXPECT_LT(used, CLOCKS_PER_SEC / 10);
    guest.say("\x05\x01\0"s);
    // The connection that had to wait is accepted after all once there are descriptors again.
    EXPECT_EQ(guest.hear(2), "\x05\0"s);
}

/// What a file on its way tells.
class Ending : public FileStream::Handler {
public:
    /// Ten minutes pass in the wink of an eye.
    FileTransferItemEndReason after(FilesThread& thread, int seconds = 600) {
        // Each round waits at most 20 ms and moves the clock by one second, so 600 rounds take
        // about 12 real seconds. None means that the file is still on its way and after() may be
        // called again; once it has returned another reason, it may not, as a future gives its
        // value only once.
        for (int i = 0; i < seconds; ++i) {
            if (end.wait_for(std::chrono::milliseconds(20)) == std::future_status::ready) {
                return end.get();
            }
            resip::Clock::skip(1000);
            thread.reactor().interrupt();
        }
        return FileTransferItemEndReason_None;
    }

private:
    std::promise<FileTransferItemEndReason> reason;
    std::future<FileTransferItemEndReason> end = reason.get_future();

    void onConnected(const std::string&) override {}
    void onBlock(const std::string&) override {}
    void onBlockStored() override {}
    void onProgress(int) override {}
    void onFileError(const std::string&) override {}
    // May come only once for each Ending, since a promise cannot be set twice.
    void onEnded(FileTransferItemEndReason how) override { reason.set_value(how); }
};

TEST(FilesThread, AFileIsThereWhenThePeerHasAllOfIt) {
    // Far more than the guest's receive buffer holds, so a good part stays undelivered when the
    // peer does not read.
    constexpr std::size_t kSize = 300'000;
    const Xmpp::TestFolder folder;
    const std::string file = folder.write("file", std::string(kSize, 'x'));
    FilesThread thread;
    const auto listening = thread.listen();
    thread.reactor().flush();
    const std::string wanted(40, 'a');
    for (const bool isReading : {false, true}) {
        // Declared before the stream, which refers to it and must be destroyed first.
        Ending ending;
        FileStream stream(thread, thread.reactor(), ending, FileStream::Direction::Out, file,
                          kSize);
        stream.expect(wanted);
        thread.reactor().flush();
        Guest peer(thread.port());
        peer.say("\x05\x01\0"s + request(wanted));
        EXPECT_EQ(peer.hear(49).size(), 49u);
        // One line would do.
        std::list<Guest> again;
        std::string answer;
        for (int i = 0; i < 20; ++i) {
            again.emplace_back(thread.port()).say("\x05\x01\0"s + request(wanted));
            answer = again.back().hear(49);
        }
        // Some spare connections may be accepted, but not any number: the last of twenty must be
        // refused. hear(49) returns these nine bytes because the connection closes.
        EXPECT_EQ(answer, "\x05\0\x05\x02\0\x03\0\0\0"s);
        stream.start();
        // A line may stall for a while.
        EXPECT_EQ(ending.after(thread, 30), FileTransferItemEndReason_None);
        const std::size_t read = isReading ? kSize : 0;  // and he does not close
        // In the first pass hear(0) returns an empty string at once and the peer reads no more. In
        // the second he takes all 300,000 bytes, and the file must count as complete although he
        // keeps the line open.
        EXPECT_EQ(peer.hear(read).size(), read);
        EXPECT_EQ(ending.after(thread), isReading ? FileTransferItemEndReason_Complete
                                                  : FileTransferItemEndReason_BadConnection);
    }
}

/// As when his machine has gone to sleep.
TEST(FilesThread, AFileEndsWhenItsSenderFallsSilent) {
    const Xmpp::TestFolder folder;
    FilesThread thread;
    const auto listening = thread.listen();
    thread.reactor().flush();
    const std::string wanted(40, 'a');
    Ending sent, received;
    FileStream sender(thread, thread.reactor(), sent, FileStream::Direction::Out,
                      folder.write("file", "x"), 1);
    // Accepts the receiver but is never started, so the line stands and the single byte never
    // comes. The receiver has to notice this by the time alone.
    sender.expect(wanted);
    FileStream receiver(thread, thread.reactor(), received, FileStream::Direction::In,
                        folder.write("copy", ""), 1);
    receiver.connect({{"us", "127.0.0.1", static_cast<std::uint16_t>(thread.port())}}, wanted);
    EXPECT_EQ(received.after(thread), FileTransferItemEndReason_BadConnection);
}

}  // namespace
}  // namespace Orvane::XmppFileTransfer
