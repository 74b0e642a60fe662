/*
 * Checks the base of the JSON proxies and the client beneath it against a mock server. A small
 * proxy stands for the real ones: create waits for an answer, enable only sends, and onThing comes
 * in as an event. The test mostly plays the server itself, taking the questions as they arrive and
 * sending answers while callers wait on threads of their own. An answer does not say whose
 * question it belongs to, so the proxy has to work that out from the order.
 */
#include "services/remote/JsonProxy.h"

#include "services/remote/RemotePhone.h"

namespace Orvane::JsonApi {
namespace {

struct ThingEvent {
    // Stays -1 when an event has no such member or one of the wrong type, so the tests can tell
    // that nothing was read.
    int number = -1;
};
RECORD(ThingEvent) {
    FIELDS(number);
}

struct ThingHandler {
    virtual ~ThingHandler() = default;
    virtual int onThing(unsigned thing, const ThingEvent& event) = 0;
};
struct ThingManager {
    virtual ~ThingManager() = default;
    virtual unsigned create(const orv::string& name) = 0;
    virtual int enable(unsigned thing) = 0;
};

// Sends to the module ThingApi but receives as Thing, the name under which the fixture creates it.
// The thing in a createResult goes to a caller waiting on mCreated.
class ThingProxy final : public JsonProxy<ThingManager, ThingHandler> {
public:
    explicit ThingProxy(PhoneInterface* phone)
        : JsonProxy(phone, "ThingApi", {.handle = "thing", .record = "args"}) {
        answer("createResult", "thing", mCreated);
        EVENT(onThing);
    }
    unsigned create(const orv::string& name) override { return ASK(mCreated, name); }
    int enable(unsigned thing) override { return REQUEST(thing); }

private:
    // create returns 99 when it gets no answer, at the latest after one second. The tests must not
    // use 99 as a real answer.
    Answers<unsigned> mCreated{99, std::chrono::seconds(1)};
};

class JsonProxyTest : public testing::Test {
protected:
    void created(unsigned thing) {
        server.send({{"moduleId", "Thing"},
                     {"functionObject", {{"functionName", "createResult"}, {"thing", thing}}}});
    }
    // create blocks, so a caller needs his own thread while the test answers him. Only the pointer
    // is copied, so the name has to outlive the call, as a literal does.
    std::future<unsigned> create(const char* name) {
        return std::async(std::launch::async, [=, this] { return things->create(name); });
    }
    std::string nextName() { return server.next("create")["functionObject"]["name"]; }

    MockService server;
    RemotePhone remote;
    // Has to come after remote, whose phone it needs when it is initialised.
    ThingProxy* things = PhoneInterface::getOrCreateModule<ThingProxy>(remote.phone, "Thing");
};

// Takes one client through its whole life, each block starting from the state in which the last
// one left it, so the blocks cannot be reordered.
TEST_F(JsonProxyTest, LogsInAgainAndElsewhere) {
    EXPECT_THROW(remote.client->connect(""), std::invalid_argument);
    remote.client->login("early", "");
    EXPECT_TRUE(remote.hears("refused "));
    EXPECT_EQ(things->enable(1), kFailed);
    remote.client->disconnect();  // from nowhere
    EXPECT_TRUE(remote.hears("disconnected "));
    remote.connect(server);

    // Nobody waits for ever for an answer that is lost, however often.
    for (int i = 0; i < 2; ++i) {
        remote.client->login("unheard", "");
        server.next("login");
        things->setHandler(1, nullptr);  // the phone's thread has come so far, too
        // Moves the clock on by 30,000 ms instead of sleeping. The log-in without an answer must
        // then count as refused, the second time as well as the first.
        resip::Clock::skip(30'000);
        remote.client->interruptProcess();
        EXPECT_TRUE(remote.hears("refused "));
    }
    const auto answer = [&](bool success) {
        server.answer("login", {{{"moduleId", "JsonApiClient"},
                                 {"functionObject",
                                  {{"functionName", "onLoginResult"},
                                   {"success", success},
                                   {"serverGeneratedHandle", 70000},
                                   {"jsonApiUser", 5}}}}});
    };
    answer(false);
    remote.client->login("wrong", "home");
    EXPECT_TRUE(remote.hears("refused "));
    answer(true);
    remote.client->login("secret", "home");
    // Asking again for the same log-in sends nothing more. Of the successful ones the server gets
    // only this and the next user's, and is silent afterwards.
    remote.client->login("secret", "home");
    EXPECT_TRUE(remote.hears("login "));
    EXPECT_EQ(server.next("login").dump(),
              R"({"functionObject":{"authToken":"wrong","functionName":"login","realm":"home"},)"
              R"("moduleId":"JsonApiServer"})");
    server.next("login");

    // The next user need not wait for the goodbye of the last one, which may have no answer.
    remote.client->logout();
    remote.client->login("next", "home");
    EXPECT_TRUE(remote.hears("login "));
    server.next("logout");
    server.next("login");
    server.answer("logout", R"({"moduleId":"JsonApiClient","functionObject":
                                {"functionName":"onLogoutResult","success":true}})");
    remote.client->logout();
    EXPECT_TRUE(remote.hears("logout "));
    EXPECT_EQ(server.next("logout")["functionObject"]["jsonApiUser"], 5);
    EXPECT_TRUE(server.isSilent("login", 50));
    remote.client->connect(server.url().c_str());  // stands already
    EXPECT_TRUE(remote.hears("connected "));

    // Another server, with and without a goodbye to the first: nobody else gets its token.
    for (const bool leavesFirst : {true, false}) {
        MockService other;
        // Whether the client says goodbye first or is simply sent elsewhere, it must report the
        // same states, and the old server must not see the new log-in.
        if (leavesFirst) remote.client->disconnect();
        remote.client->connect(other.url().c_str());
        EXPECT_TRUE(remote.hears("disconnected connecting connected "));
        remote.client->login("other", "");
        other.next("login");
        EXPECT_TRUE(server.isSilent("login", 50));
        if (!leavesFirst) break;
        for (int i = 0; i < 2; ++i) {
            // Disconnecting twice is allowed, and each call is reported.
            remote.client->disconnect();
            EXPECT_TRUE(remote.hears("disconnected "));
        }
        remote.connect(server);
    }
}

TEST_F(JsonProxyTest, EachCallerGetsHisOwnAnswer) {
    EXPECT_EQ(things->create("no connection"), 99u);
    remote.connect(server);

    std::map<std::string, std::future<unsigned>> callers;
    for (const char* name : {"a", "b", "c", "d"}) callers[name] = create(name);
    std::vector<std::string> order;
    for (std::size_t i = 0; i < callers.size(); ++i) order.push_back(nextName());
    for (unsigned i = 0; i < order.size(); ++i) created(i);
    // The threads ask in an order that nobody can foresee, so it is read off at the server. If c
    // arrives there first, c must get 0.
    for (unsigned i = 0; i < order.size(); ++i) EXPECT_EQ(callers[order[i]].get(), i);

    // Who has given up leaves his answer to nobody.
    EXPECT_EQ(things->create("late"), 99u);
    auto next = create("next");
    for (const char* name : {"late", "next"}) EXPECT_EQ(nextName(), name);
    created(10);
    // There are two questions and two answers. 10 belongs to late, whose second is over, so it is
    // dropped and next gets 11.
    created(11);
    EXPECT_EQ(next.get(), 11u);

    // An answer that never comes spoils no other one.
    EXPECT_EQ(things->create("lost"), 99u);
    for (const char* name : {"lost", "first", "second"}) {
        if (name != std::string("lost")) callers[name] = create(name);
        EXPECT_EQ(nextName(), name);
    }
    // Here three questions get only two answers. 20 must go to first and 21 to second, although
    // lost was asked before them, and after that third gets its 22 as if nothing had happened.
    created(20);
    created(21);
    EXPECT_EQ(callers["first"].get(), 20u);
    EXPECT_EQ(callers["second"].get(), 21u);
    next = create("third");
    nextName();
    created(22);
    EXPECT_EQ(next.get(), 22u);

    // Before the log-in the server says nothing, and nobody waits for that afterwards.
    EXPECT_EQ(things->create("early"), 99u);
    remote.client->login("secret", "");
    server.next("login");
    next = create("next");
    EXPECT_EQ(nextName(), "early");
    EXPECT_EQ(nextName(), "next");
    server.send(R"({"moduleId":"JsonApiClient","functionObject":
                    {"functionName":"onLoginResult","success":true}})");
    // The only answer since the log-in. It must go to next, although early reached the server
    // before it.
    created(12);
    EXPECT_EQ(next.get(), 12u);

    const auto begin = resip::Clock::monoMs();
    next = create("cut off");
    EXPECT_EQ(nextName(), "cut off");
    server.cut();
    EXPECT_EQ(next.get(), 99u);
    // Less than the second that create would wait, so it was the broken connection that woke the
    // caller and not the end of his patience.
    EXPECT_LT(resip::Clock::monoMs() - begin, 900u);
    EXPECT_TRUE(remote.hears("failed connecting connected "));
    next = create("again");
    nextName();
    created(13);
    EXPECT_EQ(next.get(), 13u);

    unsigned onWorker = 0;
    // A call from the phone's own thread must come back with 99 instead of hanging. The lambda
    // writes to a local variable, so the check after it relies on execute having finished.
    PhoneInterface::from(remote.phone)->getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        onWorker = things->create("worker");
    }));
    EXPECT_EQ(onWorker, 99u);

    next = create("while the phone ends");
    nextName();
    remote.release();
    EXPECT_EQ(next.get(), 99u);
}

// Most of these messages are malformed or meant for somebody else. The good ones come last, so
// hearing them also shows that the others have not ended the connection.
TEST_F(JsonProxyTest, EventsReachTheirHandlerWhateverElseComes) {
    struct App : ThingHandler {
        int onThing(unsigned thing, const ThingEvent& event) override {
            heard += std::to_string(thing) + ":" + std::to_string(event.number) + " ";
            return 0;
        }
        std::string heard;
    } app;
    // Static because the hook is a lambda without captures, which could not reach a local variable
    // otherwise.
    static std::atomic<int> hooked = 0;
    things->setCallbackHook([](void*) { ++hooked; }, nullptr);
    things->setHandler(7, &app);
    remote.connect(server);
    for (const char* message :
         {R"([])", R"({})", R"({"moduleId":5})", R"({"moduleId":"Thing"})",
          R"({"moduleId":"Thing","functionObject":[]})",
          R"({"moduleId":"Thing","functionObject":{}})",
          R"({"moduleId":"Thing","functionObject":{"functionName":7}})",
          R"({"moduleId":"Thing","functionObject":{"functionName":"unknown"}})",
          R"({"moduleId":"NetworkChangeManagerInterface","functionObject":{"functionName":"x"}})",
          R"({"moduleId":"Nobody","functionObject":{"functionName":"onThing","thing":7}})",
          R"({"moduleId":"Thing","functionObject":{"functionName":"onThing","thing":8}})",
          R"({"moduleId":"Thing","functionObject":{"functionName":"onThing","thing":7}})",
          R"({"moduleId":"Thing","functionObject":
              {"functionName":"onThing","thing":7,"args":{"number":"5"}}})",
          R"({"moduleId":"Thing","functionObject":
              {"functionName":"onThing","thing":7,"args":{"number":5}}})"}) {
        server.send(message);
    }
    while (hooked < 3) things->process(10);
    things->process(-1);
    // Three messages name onThing of thing 7. The first has no args and the second a text for the
    // number, so both keep -1, and only the third brings 5. Thing 8 has no handler and is not
    // counted.
    EXPECT_EQ(app.heard, "7:-1 7:-1 7:5 ");
    EXPECT_EQ(hooked, 3);
    EXPECT_EQ(things->enable(512), 0);
    EXPECT_EQ(server.next("enable").dump(),
              R"({"functionObject":{"functionName":"enable","thing":512},"moduleId":"ThingApi"})");
}

TEST(JsonApiClient, EndsSoonInEveryState) {
    MockService server;
    const int silentPort = resip::freePort();
    // Listens but never accepts. The system still completes the connection, so the client gets
    // through and then waits for an answer to its upgrade that never comes.
    const int silent = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = resip::loopback(silentPort);
    ::bind(silent, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    ::listen(silent, 5);
    struct Case {
        const char* state;
        std::string url;
        const char* heard;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"just asked", server.url(), ""},
             {"no answer to the upgrade", "ws://127.0.0.1:" + std::to_string(silentPort),
              "connecting "},
             {"waits to try again", "ws://127.0.0.1:1", "failed "},
             {"a setting that cannot work", "nonsense", "disconnected "},
             {"open", server.url(), "connected "},
         }) {
        RemotePhone remote;
        remote.client->connect(c.url.c_str());
        EXPECT_TRUE(remote.hears(c.heard)) << c.state;
        const auto begin = resip::Clock::monoMs();
        // The phone is ended in the middle of each state, and none of them may hold it up until
        // some longer wait has run out.
        remote.release();
        EXPECT_LT(resip::Clock::monoMs() - begin, 2500u) << c.state;
    }
    ::close(silent);
}

TEST(JsonApiClient, HandlesAreUnique) {
    RemotePhone remote;
    std::set<unsigned> handles;
    for (int i = 0; i < 65'000; ++i) handles.insert(remote.client->generateHandle());
    // Equal handles would fall together in the set and make it smaller than the number of calls.
    EXPECT_EQ(handles.size(), 65'000u);
    EXPECT_FALSE(handles.contains(0));
    EXPECT_FALSE(handles.contains(0xFFFFFFFF));
}

}  // namespace
}  // namespace Orvane::JsonApi
