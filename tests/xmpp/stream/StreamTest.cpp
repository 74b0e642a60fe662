#include "xmpp/stream/Stream.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

#include "reactor/Reactor.h"
#include "security/XWinSecurity.h"
#include "xmpp/Prosody.h"

namespace Orvane::Xmpp {
namespace {

/// A stream on a worker of its own, and what it has told.
class Client : public StreamOwner {
public:
    explicit Client(const char* user, int port) {
        mWorker->addRef();
        mWorker->start();
        settings.address = Jid(user, "example.test");
        settings.password = "secret";
        settings.host = "127.0.0.1";
        settings.port = port;
        settings.logStanzas = true;
        settings.security = std::make_shared<resip::XWinSecurity>(
            "", resip::XWinSecurity::FromSystem, "DEFAULT", resip::SecurityTypes::TLS_HIGHEST);
        settings.security->preload();
        run([this] { mStream = std::make_unique<Stream>(mWorker, *this); });
    }
    ~Client() {
        run([this] {
            mStream->close();
            mStream.reset();
        });
        mWorker->release();
    }

    /// On the worker.
    template <typename Work>
    void run(Work work) {
        mWorker->execute(resip::makeStaticReadCallback(std::move(work)));
    }
    void connect() {
        run([this] { mStream->connect(settings); });
    }
    Stream& stream() { return *mStream; }

    template <typename Done>
    bool until(Done done, int seconds = 10) {
        std::unique_lock lock(mMutex);
        return mChanged.wait_for(lock, std::chrono::seconds(seconds), done);
    }
    template <typename Change>
    void note(Change change) {
        std::lock_guard lock(mMutex);
        change();
        mChanged.notify_all();
    }
    bool isReady() {
        return until([this] { return ready > 0 || end; }) && ready > 0;
    }

    StreamSettings settings;
    int ready = 0;
    int resumed = 0;
    std::optional<StreamEnd> end;
    unsigned failures = 0;

private:
    bool onCertificate(resip::TlsConnectionInfo& info) override {
        failures = info.failures;
        return !info.failures;
    }
    void onStreamReady(bool isResumed) override {
        note([&] { ++(isResumed ? resumed : ready); });
    }
    void onStreamAcknowledged() override {
        note([] {});
    }
    void onStreamEnded(const StreamEnd& how) override {
        note([&] { end = how; });
    }

    resip::Reactor* const mWorker = new resip::Reactor("Test");
    std::unique_ptr<Stream> mStream;
    std::mutex mMutex;
    std::condition_variable mChanged;
};

class StreamTest : public testing::Test {
protected:
    static void SetUpTestSuite() { Prosody::trust(); }
    void SetUp() override {
        if (!Prosody::isInstalled()) GTEST_SKIP() << "needs prosody";
    }
};

TEST_F(StreamTest, TwoUsersTalk) {
    Prosody server;
    Client alice("alice", server.port);
    Client bob("bob", server.port);
    std::string heard;
    Subscription messages;
    bob.run([&] {
        messages = bob.stream().onMessage(Stream::Order::Chats, [&](const Element& message) {
            bob.note([&] { heard = message.child("body").text(); });
            return true;
        });
    });
    alice.connect();
    bob.connect();
    ASSERT_TRUE(alice.isReady()) << *alice.end << server.log();
    ASSERT_TRUE(bob.isReady()) << *bob.end;
    alice.run([&] {
        alice.stream().send(Element("message")
                                .set("to", bob.stream().address().text())
                                .add(Element("body").setText("Grüße & <Küsse>")));
    });
    EXPECT_TRUE(bob.until([&] { return !heard.empty(); }));
    EXPECT_EQ(heard, "Grüße & <Küsse>");
}

}  // namespace
}  // namespace Orvane::Xmpp
