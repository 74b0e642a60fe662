/*
 * Checks the message store through its manager: rooms live on a real Prosody server, their history
 * in a test folder. A Visitor ties a phone's chat rooms to its store; the callbacks put what they
 * are told into members, and until() and untilStored() wait for these to change. The store's
 * events are fetched by its process(), so a test that waits for them has to use untilStored() or
 * call process() itself. The first test needs no server: it writes the files directly and counts
 * what a Reader is told.
 */
#include <orvane/MessageStoreManager.h>
#include <orvane/Result.h>
#include <orvane/XmppMultiUserChatManager.h>

#include <sys/resource.h>

#include <csignal>

#include "base/Clock.h"
#include "services/store/MessageStoreImpl.h"
#include "xmpp/TestXmppPhone.h"

namespace Orvane::MessageStore {
namespace {

using namespace XmppMultiUserChat;
using MessageStoreManagerTest = WithProsody;

/// Somebody in the kitchen, who may keep its history.
class Visitor : public TestXmppPhone, public XmppMultiUserChatHandler, public MessageStoreHandler {
public:
    Visitor(const char* user, int port) : TestXmppPhone(user, port) {
        create();
        rooms->setHandler(account, this);
        store->setHandler(this);
    }
    ~Visitor() override {
        store->setHandler(nullptr);
        release();
    }
    void keepIn(const std::string& folder, bool skipPersistentRooms = false) {
        Settings settings;
        settings.cacheDir = folder;
        settings.skipPersistentRooms = skipPersistentRooms;
        store->applySettings(settings);
    }
    bool visit() {
        room = rooms->create(account, "kitchen");
        rooms->join(room, {true, true}, settings.username, "", "", {});
        return until([this] { return isReady; });
    }
    /// The message with this text as the room repeats it.
    MultiUserChatNewMessageEvent say(const char* text, const orv::string& replaces = "") {
        if (replaces.empty()) {
            rooms->sendMessage(room, text, "");
        } else {
            rooms->replaceMessage(room, replaces, text, "");
        }
        // Looks only at the text, so it must differ from that of the message before, or the wait
        // would end at once with the old event.
        EXPECT_TRUE(until([&] { return last.plain == orv::string(text); }));
        return last;
    }
    bool untilStored(const std::function<bool()>& done) {
        return until([&] {
            store->process(MessageStoreManager::kBlockingModeNonBlocking);
            return done();
        });
    }
    HistoryEvent history() {
        // An answer left from an earlier call would end the wait before the new one has come.
        answer.reset();
        store->queryCachedHistory(kept, 0);
        EXPECT_TRUE(untilStored([this] { return answer.has_value(); }));
        return answer.value_or(HistoryEvent());
    }

    XmppMultiUserChatManager* rooms = XmppMultiUserChatManager::getInterface(phone);
    MessageStoreManager* store = MessageStoreManager::getInterface(phone);
    XmppMultiUserChatHandle room = 0;
    bool isReady = false;
    MultiUserChatNewMessageEvent last;
    // The store's handle for the room's history, 0 until onCreate() has told it; `offline` waits
    // for just that.
    unsigned int kept = 0;
    int loaded = 0;
    orv::string problem;  ///< of the history that was loaded last
    std::optional<HistoryEvent> answer;
    std::optional<int> destroyed;

private:
    void onMultiUserChatReady(unsigned, const MultiUserChatReadyEvent&) override { isReady = true; }
    void onMultiUserChatNewMessage(unsigned, const MultiUserChatNewMessageEvent& event) override {
        last = event;
    }
    int onCreate(unsigned, const KreateEvent& event) override {
        EXPECT_EQ(event.roomID.view(), "kitchen@rooms.example.test");
        kept = event.hMessageStore;
        return 0;
    }
    int onHistoryLoaded(unsigned, const HistoryLoadedEvent& event) override {
        problem = event.errorText;
        EXPECT_EQ(event.result, problem.empty() ? 0 : kFailed);
        return ++loaded;
    }
    int onQueryHistory(unsigned, const HistoryEvent& event) override {
        answer = event;
        return 0;
    }
    int onDestroy(unsigned, const DestroyEvent& event) override {
        destroyed = event.result;
        return 0;
    }
};

/// Counts the rooms that have a history, and those whose history can be read.
struct Reader final : MessageStoreHandler {
    int onCreate(unsigned, const KreateEvent& event) override {
        known.push_back(event.hMessageStore);
        return 0;
    }
    int onQueryHistory(unsigned, const HistoryEvent& event) override {
        // Each room was given one message, so only an answer with exactly one counts as read.
        // `answers` counts failed ones too, which lets the waiting loop end.
        read += event.result == 0 && event.messages.size() == 1;
        ++answers;
        return 0;
    }
    std::vector<unsigned> known;
    std::size_t read = 0, answers = 0;
};

TEST(MessageStoreManager, KnowsMoreRoomsThanFilesCanBeOpen) {
    constexpr std::size_t kRooms = 100;
    const Xmpp::TestFolder folder;
    resip::Reactor notStarted("test");
    const std::atomic<bool> isEnding{false};
    for (std::size_t i = 0; i < kRooms; ++i) {
        // Lives for one turn only, so no two of these rooms are open at once while the files are
        // written.
        MessageStoreImpl store(&notStarted, folder.path(), isEnding);
        store.create("room" + std::to_string(i));
        MessageInfo message;
        message.ID = "1";
        store.storeMessage(message, "");
    }
    Phone* const phone = Phone::create();
    auto* const manager = MessageStoreManager::getInterface(phone);
    Reader reader;
    manager->setHandler(&reader);
    const std::filesystem::directory_iterator open("/proc/self/fd");
    const auto before = static_cast<rlim_t>(std::distance(begin(open), end(open)));
    // Leaves 100 descriptors beyond those in use, one for each room: with 12 in use the limit is
    // 112. A store that kept all databases open, each with its write-ahead log, would run out. The
    // phone exists already, so its own descriptors are in the count.
    const rlimit few{before + kRooms, before + kRooms};
    ::setrlimit(RLIMIT_NOFILE, &few);

    Settings settings;
    settings.cacheDir = folder.path();
    manager->applySettings(settings);
    const auto end = resip::Clock::monoMs() + 30'000;
    while (reader.known.size() < kRooms && resip::Clock::monoMs() < end) manager->process(20);
    for (const unsigned room : reader.known) manager->queryCachedHistory(room, 0);
    while (reader.answers < kRooms && resip::Clock::monoMs() < end) manager->process(20);
    EXPECT_EQ(reader.read, kRooms);
    Phone::release(phone);
}

TEST_F(MessageStoreManagerTest, KeepsWhatARoomTells) {
    Xmpp::Prosody::Options options;
    // muc_mam stamps the messages with the stanza ids by which the reaction and the retraction
    // below name their targets.
    options.end = "Component \"rooms.example.test\" \"muc\"\nmodules_enabled = { \"muc_mam\" }\n";
    Xmpp::Prosody server(options);
    const Xmpp::TestFolder folder;
    Visitor bob("bob", server.port);
    ASSERT_TRUE(bob.enable() && bob.visit());
    EXPECT_EQ(bob.history().result, kFailed);  // nobody has said where to keep any
    const auto typo = bob.say("Who coks?");
    const auto secret = bob.say("I do not");
    bob.say("Who cooks?", typo.messageId);
    bob.rooms->sendReaction(bob.room, typo.stanzaId, {"+1"});
    bob.rooms->sendMessageRetraction(bob.room, secret.stanzaId);
    // The two calls above are not waited for. The server handles what one client sends in order,
    // so once this comes back they are done as well.
    bob.say("Bye");
    const auto check = [&](Visitor& reader) {
        const HistoryEvent history = reader.history();
        EXPECT_EQ(history.result, 0);
        // Four messages were said, but the correction goes into the first. The retracted one keeps
        // its place and is only marked.
        ASSERT_EQ(history.messages.size(), 3u);
        EXPECT_EQ(history.messages[0].plainText.view(), "Who cooks?");
        EXPECT_TRUE(history.messages[0].isEdited);
        ASSERT_EQ(history.messages[0].reactions.size(), 1u);
        EXPECT_EQ(history.messages[0].reactions[0].view(), "{\"+1\":[\"bob\"]}");
        EXPECT_EQ(history.messages[1].senderAlias.view(), "bob");
        EXPECT_TRUE(history.messages[1].isDeleted);
    };
    {
        Visitor alice("alice", server.port);
        alice.keepIn(folder.path());
        ASSERT_TRUE(alice.enable());
        // The second visit replays what is already stored, and three messages must still be all
        // there is.
        for (int visit = 1; visit <= 2; ++visit) {
            ASSERT_TRUE(alice.visit());
            ASSERT_TRUE(alice.untilStored([&] { return alice.loaded == visit; }));
            EXPECT_EQ(alice.problem, "");
            check(alice);
            alice.rooms->leave(alice.room, "");
        }
        // The disk is full.
        std::signal(SIGXFSZ, SIG_IGN);
        rlimit none{};
        ::getrlimit(RLIMIT_FSIZE, &none);
        // Only the soft limit goes to 0: the hard one stays, or the limit could not be lifted
        // below. Writes then fail instead of ending the process, as the signal is ignored.
        const rlimit nothing{0, none.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &nothing);
        ASSERT_TRUE(alice.visit());
        ASSERT_TRUE(alice.untilStored([&] { return alice.loaded == 3; }));
        ::setrlimit(RLIMIT_FSIZE, &none);
        EXPECT_NE(alice.problem, "");
    }  // what is not committed yet is so when the phone has gone

    // Never enabled, so no server takes part: what it finds comes from the files.
    Visitor offline("alice", 1);
    offline.keepIn(folder.path());
    ASSERT_TRUE(offline.untilStored([&] { return offline.kept; }));
    check(offline);
    offline.store->destroy(offline.kept);
    ASSERT_TRUE(offline.untilStored([&] { return offline.destroyed.has_value(); }));
    EXPECT_EQ(offline.destroyed, 0);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    EXPECT_EQ(offline.history().result, kFailed);
}

TEST_F(MessageStoreManagerTest, LeavesOutRoomsThatKeepTheirHistoryThemselves) {
    for (const bool isPersistent : {false, true}) {
        Xmpp::Prosody::Options options;
        options.end = "Component \"rooms.example.test\" \"muc\"\nmuc_room_default_persistent = " +
                      std::string(isPersistent ? "true" : "false") + "\n";
        Xmpp::Prosody server(options);
        const Xmpp::TestFolder folder;
        Visitor bob("bob", server.port), alice("alice", server.port);
        ASSERT_TRUE(bob.enable() && bob.visit());
        // Said before alice comes, so that it reaches her as history. Bob stays, as a room that is
        // not persistent ends with its last occupant.
        bob.say("Hello");
        alice.keepIn(folder.path(), true);
        ASSERT_TRUE(alice.enable() && alice.visit());
        // A persistent room is left out, so there is no loading to wait for.
        if (!isPersistent) {
            EXPECT_TRUE(alice.untilStored([&] { return alice.loaded == 1; }));
        }
        EXPECT_EQ(alice.history().messages.size(), isPersistent ? 0u : 1u);
        EXPECT_EQ(std::filesystem::is_empty(folder.path()), isPersistent);
    }
}

TEST_F(MessageStoreManagerTest, EndsWhateverIsUnderWay) {
    Xmpp::Prosody::Options options;
    options.end = "Component \"rooms.example.test\" \"muc\"\n";
    Xmpp::Prosody server(options);
    const Xmpp::TestFolder folder;
    Visitor bob("bob", server.port);
    ASSERT_TRUE(bob.enable() && bob.visit());
    for (int i = 0; i < 20; ++i) bob.say(std::to_string(i).c_str());
    // Each turn lets alice get a little further, from 0 to 11 calls of process(), before her
    // destructor cuts off the join, the room list, the query and the message. Nothing is expected
    // of their results: the test passes if every turn comes to its end.
    for (int turns = 0; turns < 12; ++turns) {
        Visitor alice("alice", server.port);
        alice.keepIn(folder.path());
        ASSERT_TRUE(alice.enable());
        alice.room = alice.rooms->create(alice.account, "kitchen");
        alice.rooms->join(alice.room, {true, true}, "Alice", "", "", {});
        alice.rooms->getRoomList(alice.account);
        for (int i = 0; i < turns; ++i) alice.phone->process(2);
        // Handle 1 rather than `kept`, which may still be 0 this early.
        alice.store->queryCachedHistory(1, 0);
        alice.rooms->sendMessage(alice.room, "I must go", "");
    }
}

}  // namespace
}  // namespace Orvane::MessageStore
