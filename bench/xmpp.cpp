// XMPP accounts at a prosody on this host, beside libstrophe, which parses, encrypts and logs in,
// and does nothing else. All times are of this process alone.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <orvane/XmppChatManager.h>
#include <orvane/XmppFileTransferManager.h>
#include <strophe.h>
#include <sys/resource.h>

#include "base/Tuple.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane {
namespace {

// Accounts that log in together; time and memory of the login are divided by this number.
constexpr int kAccounts = 50;
constexpr int kMessages = 20'000;
constexpr int kUnderWay = 20;  ///< messages at a time
constexpr const char* kBody = "Hello Bob, how are you?";

// User and system time together. Waiting for the server costs nothing here, so a slow answer does
// not spoil a result.
double cpuSeconds() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

/// Accounts of libstrophe, all in one loop.
class StropheCrowd {
public:
    // Starts all connections first and then runs one loop until each has reported in, so the
    // logins overlap.
    StropheCrowd(int port, int size) {
        xmpp_initialize();
        for (int i = 0; i < size; ++i) {
            xmpp_conn_t* const connection = xmpp_conn_new(mContext);
            // Without this flag libstrophe refuses a certificate that it cannot verify.
            xmpp_conn_set_flags(connection, XMPP_CONN_FLAG_TRUST_TLS);
            // The address has no resource, so the server gives each connection its own. That is
            // how one user can be logged in many times.
            xmpp_conn_set_jid(connection, "alice@example.test");
            xmpp_conn_set_pass(connection, "secret");
            xmpp_connect_client(connection, "127.0.0.1", static_cast<unsigned short>(port),
                                &onConnection, this);
            mConnections.push_back(connection);
        }
        while (mReady < size) xmpp_run_once(mContext, 100);
    }
    ~StropheCrowd() {
        // Connections belong to the context, so they are released before it is freed.
        for (xmpp_conn_t* connection : mConnections) xmpp_conn_release(connection);
        xmpp_ctx_free(mContext);
    }

    // Sends messages to itself, with a fixed number under way. The first twenty are sent here;
    // after that each one heard sends the next, so the load stays even until the end.
    void talk() {
        // Added before the first message is sent, and only to the first connection, which both
        // sends and hears.
        xmpp_handler_add(mConnections[0], &onMessage, nullptr, "message", nullptr, this);
        for (int i = 0; i < kUnderWay; ++i) send();
        while (mHeard < kMessages) xmpp_run_once(mContext, 100);
    }

private:
    static void onConnection(xmpp_conn_t*, xmpp_conn_event_t event, int, xmpp_stream_error_t*,
                             void* self) {
        if (event == XMPP_CONN_CONNECT) ++static_cast<StropheCrowd*>(self)->mReady;
    }
    static int onMessage(xmpp_conn_t*, xmpp_stanza_t*, void* self) {
        auto& crowd = *static_cast<StropheCrowd*>(self);
        // Twenty are already sent, so the last new one goes out when the 19,980th is heard: 19,980
        // + 20 is 20,000. From the next on nothing is sent, and those under way make up the rest.
        if (++crowd.mHeard + kUnderWay <= kMessages) crowd.send();
        // Zero would remove the handler after its first message.
        return 1;
    }
    // The caller owns both the id and the stanza. xmpp_send() does not take the stanza over, so
    // both are given back here, or 20,000 messages would pile up in memory.
    void send() {
        char* const id = xmpp_uuid_gen(mContext);
        // The bound address includes the resource, so the message returns to this connection and
        // not to another one of the same user.
        xmpp_stanza_t* const message =
            xmpp_message_new(mContext, "chat", xmpp_conn_get_bound_jid(mConnections[0]), id);
        xmpp_message_set_body(message, kBody);
        xmpp_send(mConnections[0], message);
        xmpp_stanza_release(message);
        xmpp_free(mContext, id);
    }

    xmpp_ctx_t* const mContext = xmpp_ctx_new(nullptr, nullptr);
    std::vector<xmpp_conn_t*> mConnections;
    int mReady = 0;
    int mHeard = 0;
};

/// The accounts of one phone, through its managers.
class PhoneCrowd : public TestXmppPhone, public XmppChat::XmppChatHandler {
public:
    // Logs in like the other crowd, but through the phone's managers, all driven by process() on
    // this thread.
    PhoneCrowd(int port, int size) : TestXmppPhone("alice", port) {
        settings.publishInitialPresenceAsAvailable = false;  // each would hear of all the others
        settings.legacyChatXepSupport = false;
        // Receipts would add stanzas to each message, which libstrophe does not send.
        settings.enableChatDeliveryReceipts = settings.enableChatReadReceipts = false;
        // The first account needs a resource that is known beforehand, because talk() builds its
        // own address from it.
        settings.resource = "last";
        for (int i = 0; i < size; ++i) {
            if (i > 0) settings.resource = "";
            create();
            // create() leaves the new handle in account, which the next round replaces, so the
            // talker's is kept here. Its chat handler is in place before the account is enabled.
            if (i == 0) chats->setHandler(mTalker = account, this);
            accounts->enable(account);
        }
        phone->process(100);
        resip::Clock::skip(2000);
        XmppAccount::XmppAccountInterface::of(phone)->interruptProcess();
        while (mReady < size) phone->process(100);
    }
    // Done here and not left to the base class, since this object is a handler and its part is
    // gone by the time the base is destroyed.
    ~PhoneCrowd() override { release(); }

    // The same exchange as in StropheCrowd: the chat leads back to the sending account, and the
    // messages heard drive those to be sent.
    void talk() {
        mHeard = 0;
        mChat = chats->createChat(mTalker);
        chats->addParticipant(mChat, address + "/last");
        chats->start(mChat);
        for (int i = 0; i < kUnderWay; ++i) send();
        while (mHeard < kMessages) phone->process(100);
    }

private:
    void send() { chats->sendMessage(mChat, kBody, "", ""); }

    using TestXmppPhone::onError;
    int onError(XmppChat::XmppChatHandle, const XmppChat::ErrorEvent&) override { return 0; }
    int onAccountStatusChanged(XmppAccount::XmppAccountHandle, const Status& event) override {
        // Adds 1 for a connected status and 0 for others; the constructor waits for the sum.
        mReady += event.accountStatus == Status::Status_Connected;
        return 0;
    }
    int onNewMessage(XmppChat::XmppChatHandle, const XmppChat::NewMessageEvent&) override {
        // The same rule as in StropheCrowd::onMessage(), so that both send 20,000 messages with
        // the same number under way.
        if (++mHeard + kUnderWay <= kMessages) send();
        return 0;
    }

    XmppChat::XmppChatManager* const chats = XmppChat::XmppChatManager::getInterface(phone);
    XmppAccount::XmppAccountHandle mTalker = 0;
    XmppChat::XmppChatHandle mChat = 0;
    int mReady = 0;
    int mHeard = 0;
};

// A Crowd needs a constructor that returns once all its accounts are connected, and a talk() that
// returns once all messages are heard. The readings around those two calls are then complete.
template <typename Crowd>
void xmpp(benchmark::State& state) {
    Xmpp::Prosody::trust();
    const Xmpp::Prosody server;
    for (auto _ : state) {
        // Stays alive through the whole iteration, so that what it set up is neither built again
        // nor counted in the memory of the crowd.
        const Crowd warm(server.port, 1);  // what a process does once
        const double before = cpuSeconds();
        const auto memory = mallinfo2().uordblks;
        Crowd crowd(server.port, kAccounts);
        // Processor time for each account: 0.1 s for 50 accounts is 2 ms.
        state.counters["login_ms"] = (cpuSeconds() - before) * 1e3 / kAccounts;
        state.counters["account_KiB"] =
            static_cast<double>(mallinfo2().uordblks - memory) / 1024 / kAccounts;
        // Read again after the login, so that only the messages are in the difference. One second
        // for 20,000 of them is 50 µs each.
        const double quiet = cpuSeconds();
        crowd.talk();
        state.counters["message_us"] = (cpuSeconds() - quiet) * 1e6 / kMessages;
    }
}
BENCHMARK(xmpp<StropheCrowd>)->Name("xmpp/libstrophe")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(xmpp<PhoneCrowd>)->Name("xmpp/accounts")->Iterations(1)->Unit(benchmark::kSecond);

/// What a message costs when there are others.
void amongAccounts(benchmark::State& state) {
    Xmpp::Prosody::trust();
    const Xmpp::Prosody server;
    for (auto _ : state) {
        PhoneCrowd crowd(server.port, static_cast<int>(state.range(0)));
        const double quiet = cpuSeconds();
        crowd.talk();
        state.counters["message_us"] = (cpuSeconds() - quiet) * 1e6 / kMessages;
    }
}
BENCHMARK(amongAccounts)
    ->Name("xmpp/among")
    ->Arg(1)
    ->Arg(1000)
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

constexpr std::size_t kFileSize = 100'000'000;

/// The yardstick: from disk to disk through a socket of this host, by two threads.
void bareCopy(benchmark::State& state) {
    const Xmpp::TestFolder folder;
    // Written before the loop, so making the file is not timed.
    folder.write("film", std::string(kFileSize, 'x'));
    int ends[2];
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    const resip::Tuple address("127.0.0.1", resip::freePort());
    ::bind(listener, &address.getSockaddr(), address.length());
    ::listen(listener, 1);
    ends[0] = ::socket(AF_INET, SOCK_STREAM, 0);
    ::connect(ends[0], &address.getSockaddr(), address.length());
    // The kernel completes a connection to a listening socket by itself, so connect() can return
    // before accept() is called and one thread can do both.
    ends[1] = ::accept(listener, nullptr, nullptr);
    // Counts bytes and does not wait for the end of the stream: the socket stays open for the next
    // iteration, so its reader would never see an end. A read may bring less than the buffer
    // holds, and only that much is written.
    const auto copy = [](int from, int to) {
        // 1 << 17 is 131,072 bytes, or 128 KiB.
        std::vector<char> buffer(1 << 17);
        for (std::size_t done = 0; done < kFileSize;) {
            const auto size = ::read(from, buffer.data(), buffer.size());
            if (size <= 0 || ::write(to, buffer.data(), static_cast<std::size_t>(size)) != size)
                break;
            done += static_cast<std::size_t>(size);
        }
    };
    for (auto _ : state) {
        const int film = ::open((folder.path() + "/film").c_str(), O_RDONLY);
        // O_TRUNC empties the copy of the round before, so each iteration writes the whole file
        // anew.
        const int other =
            ::open((folder.path() + "/copy").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        // Sending needs its own thread. The socket's buffers hold far less than 100 MB, so a
        // single thread would block in write() with nobody reading.
        std::thread sender([&] { copy(film, ends[0]); });
        copy(ends[1], other);
        // The sender reads from film, so it has to be finished before film is closed.
        sender.join();
        ::close(film);
        ::close(other);
    }
    for (const int fd : {ends[0], ends[1], listener}) ::close(fd);
}
// Real time, because half of the work is done by the other thread and much of the rest is waiting.
BENCHMARK(bareCopy)->Name("xmpp/file/socket")->UseRealTime()->Unit(benchmark::kMillisecond);

/// Sends files to itself from another resource, and measures from the consent to the last byte.
class FilePhone : public TestXmppPhone, public XmppFileTransfer::XmppFileTransferHandler {
public:
    explicit FilePhone(const char* user, int port) : TestXmppPhone(user, port) {
        // A fixed resource, so that the other phone can address this one as its address with
        // "/phone".
        settings.resource = "phone";
        create();
        // Set before the account is enabled, so that no offer can come in ahead of it.
        files->setHandler(account, this);
        enable();
    }
    ~FilePhone() override { release(); }

    // Folder and file name are given apart: the path is that of the folder and the name is "film".
    // Item and participant are in place before start() sends the offer out.
    void offer(const std::string& to, const std::string& path) {
        XmppFileTransfer::XmppFileTransferItemDetail item;
        item.handle = files->createFileTransferItem(account);
        item.localfilePath = path;
        item.localfileName = "film";
        const auto transfer = files->createFileTransfer(account);
        files->addParticipant(transfer, to);
        files->configureFileTransferItems(transfer, {item});
        files->start(transfer);
    }

    XmppFileTransfer::XmppFileTransferManager* const files =
        XmppFileTransfer::XmppFileTransferManager::getInterface(phone);
    // Zero as long as no offer has come; sendFile() waits on it.
    XmppFileTransfer::XmppFileTransferHandle incoming = 0;
    // The offered items, kept so that the receiver can fill in a folder and its consent and hand
    // them back.
    orv::vector<XmppFileTransfer::XmppFileTransferItemDetail> items;
    bool isOver = false;

private:
    using TestXmppPhone::onError;
    int onError(const XmppFileTransfer::XmppFileTransferHandle&,
                const XmppFileTransfer::ErrorEvent&) override {
        return 0;
    }
    int onNewFileTransfer(const XmppFileTransfer::XmppFileTransferHandle& transfer,
                          const XmppFileTransfer::NewFileTransferEvent& event) override {
        incoming = transfer;
        // The offer is only stored, not accepted, so the caller can choose the moment at which the
        // clock starts.
        items = event.fileItems;
        return 0;
    }
    int onFileTransferItemEnded(
        const XmppFileTransfer::XmppFileTransferHandle&,
        const XmppFileTransfer::FileTransferItemEndedEvent& event) override {
        // True only for a complete file; another ending leaves the flag false.
        isOver = event.endReason == XmppFileTransfer::FileTransferItemEndReason_Complete;
        return 0;
    }
};

void sendFile(benchmark::State& state) {
    Xmpp::Prosody::trust();
    const Xmpp::Prosody server;
    FilePhone alice("alice", server.port), bob("bob", server.port);
    const Xmpp::TestFolder folder, other;
    folder.write("film", std::string(kFileSize, 'x'));
    for (auto _ : state) {
        // Cleared before the new offer, since the values of the last transfer would end both waits
        // at once.
        bob.incoming = 0;
        bob.isOver = false;
        alice.offer(bob.address + "/phone", folder.path());
        // Both phones live on this thread, so they are run in turn until the offer has reached
        // bob.
        while (!bob.incoming) {
            alice.phone->process(-1);
            bob.phone->process(10);
        }
        // bob saves to a folder of his own, as the file keeps its name and would otherwise meet
        // the one being sent.
        bob.items[0].localfilePath = other.path();
        bob.items[0].acceptedState = XmppFileTransfer::FileTransferItemStatus_Accepted;
        // The offer has arrived by now, so its way through the server is not part of the time.
        const auto start = std::chrono::steady_clock::now();
        // Path and consent were changed in bob's copy alone, so they are handed over before
        // accept() starts the transfer.
        bob.files->configureFileTransferItems(bob.incoming, bob.items);
        bob.files->accept(bob.incoming);
        while (!bob.isOver) bob.phone->process(100);
        // Replaces the measured time of the iteration, which would include the offer. It counts
        // because the benchmark is registered with UseManualTime().
        state.SetIterationTime(
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
}
BENCHMARK(sendFile)
    ->Name("xmpp/file/phones")
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Orvane
