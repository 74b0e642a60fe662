// What rooms tell of their past, written to disk, beside SQLite's own interface with the same
// table and rows. And the phone's worker, which must not notice that somebody reads.

#include <benchmark/benchmark.h>
#include <orvane/Phone.h>
#include <sqlite3.h>
#include <stdlib.h>

#include "phone/PhoneInterface.h"
#include "services/store/MessageStoreImpl.h"

namespace Orvane::MessageStore {
namespace {

// Measures how long it takes to store ten thousand messages through MessageStoreImpl, and how long
// plain SQLite calls need for the same rows. Both write into a database that the store's own
// create() has laid out, each time in a new temporary folder. A third benchmark posts calls to a
// phone's worker and times them, with or without a history query queued just before. There the
// file is filled first, and the phone opens it only when the filling store is gone.
constexpr int kMessages = 10'000;
constexpr int kCalls = 100'000;
constexpr const char* kRoom = "kitchen@rooms.example.org";

// mkdtemp puts the unique letters into name itself and returns it, so name must be a writable
// array. A store declared after its Folder is destroyed first and no longer uses the files when
// they are removed.
struct Folder {
    Folder() { path = ::mkdtemp(name); }
    ~Folder() { std::filesystem::remove_all(path); }
    char name[32] = "/tmp/orvane-store-XXXXXX";
    std::string path;
};

const std::atomic<bool> isEnding{false};

// The number keeps ID, time and stanza ID apart: 42 gives an ID ending in 678942, the time
// 1'700'000'000'042 and "s42". Fields not set here, such as recipientAlias, keep their defaults.
MessageInfo message(int number) {
    MessageInfo result;
    result.ID = "0123456789abcdef0123456789" + std::to_string(number);
    result.senderID = "bob@example.org";
    result.senderAlias = "Bob";
    result.recipientID = kRoom;
    result.plainText = "Hello everybody, who cooks today? And what?";
    result.timestampMillis = 1'700'000'000'000 + static_cast<std::uint64_t>(number);
    result.stanzaID = "s" + std::to_string(number);
    return result;
}

void fill(MessageStoreImpl& store, int count) {
    for (int i = 0; i < count; ++i) store.storeMessage(message(i), "");
    MessageInfo last;
    store.queryLastMessageInfo(last);  // commits
}

void storedByStore(benchmark::State& state) {
    resip::Reactor reactor("bench");
    for (auto _ : state) {
        const Folder folder;
        MessageStoreImpl store(&reactor, folder.path, isEnding);
        if (!store.create(kRoom)) return state.SkipWithError("no file");
        fill(store, kMessages);
    }
    state.SetItemsProcessed(state.iterations() * kMessages);
}
// The CPU time is that of the whole process, so work the store gives to other threads counts too.
BENCHMARK(storedByStore)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void storedBySqlite(benchmark::State& state) {
    resip::Reactor reactor("bench");
    for (auto _ : state) {
        const Folder folder;
        // This store lives only until the semicolon, so it is gone before SQLite opens the file.
        MessageStoreImpl(&reactor, folder.path, isEnding)
            .create(kRoom);  // the same table and indexes
        sqlite3* database = nullptr;
        sqlite3_stmt* insertion = nullptr;
        const std::string path = folder.path + "/" + MessageStoreImpl::fileNameForRoom(kRoom);
        sqlite3_open(path.c_str(), &database);
        sqlite3_exec(database, "PRAGMA synchronous = 1; BEGIN", nullptr, nullptr, nullptr);
        sqlite3_prepare_v2(database,
                           "INSERT INTO Messages VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, 0, 0, 0, "
                           "0, '', ?9) ON CONFLICT(ID) DO UPDATE SET plainText = ?7, HTMLText = ?8",
                           -1, &insertion, nullptr);
        for (int i = 0; i < kMessages; ++i) {
            const MessageInfo one = message(i);
            // In the order of the parameters, leaving out ?2, the time. SQLITE_STATIC makes no
            // copies, so the strings of one must stay as they are until the step is done.
            const orv::string* const texts[] = {
                &one.ID,          &one.senderID,       &one.senderAlias,
                &one.recipientID, &one.recipientAlias, &one.plainText,
                &one.HTMLText,    &one.stanzaID};
            sqlite3_bind_int64(insertion, 2, static_cast<sqlite3_int64>(one.timestampMillis));
            int position = 1;
            for (const orv::string* text : texts) {
                sqlite3_bind_text(insertion, position, text->c_str(),
                                  static_cast<int>(text->size()), SQLITE_STATIC);
                // Goes 1, 3, 4 and on to 9, jumping over the time at 2.
                position += position == 1 ? 2 : 1;
            }
            sqlite3_step(insertion);
            // A statement that has been stepped takes new values only after a reset.
            sqlite3_reset(insertion);
        }
        // Must come before sqlite3_close, which answers SQLITE_BUSY while a statement is left.
        sqlite3_finalize(insertion);
        sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
        if (sqlite3_close(database) != SQLITE_OK) return state.SkipWithError("not stored");
    }
    state.SetItemsProcessed(state.iterations() * kMessages);
}
BENCHMARK(storedBySqlite)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

/// With 1: while the store reads 20,000 messages, over and over.
void callsOfTheWorker(benchmark::State& state) {
    const Folder folder;
    {
        resip::Reactor reactor("bench");
        MessageStoreImpl store(&reactor, folder.path, isEnding);
        store.create(kRoom);
        fill(store, 2 * kMessages);
    }
    struct App : MessageStoreHandler {
        int onCreate(unsigned int, const KreateEvent& event) override {
            room = event.hMessageStore;
            return 0;
        }
        // Stays 0 until onCreate brings the handle; the loop after applySettings waits for that.
        unsigned int room = 0;
    } app;
    Phone* const phone = Phone::create();
    phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
    auto* const manager = MessageStoreManager::getInterface(phone);
    manager->setHandler(&app);
    Settings settings;
    settings.cacheDir = folder.path;
    manager->applySettings(settings);
    while (!app.room) manager->process(100);
    resip::Reactor* const worker = PhoneInterface::from(phone)->getSdkReactor();
    int done = 0;
    for (auto _ : state) {
        if (state.range(0)) manager->queryCachedHistory(app.room, 0);
        for (int i = 0; i < kCalls; ++i) {
            worker->post(resip::makeStaticReadCallback([&] { ++done; }));
        }
        worker->flush();
        state.PauseTiming();
        // Takes the events of the query off the clock, so that they neither count nor pile up for
        // the next round.
        manager->process(MessageStoreManager::kBlockingModeNonBlocking);
        state.ResumeTiming();
    }
    state.SetItemsProcessed(done);
    // app lives on this stack, so the manager lets go of it before the phone is released.
    manager->setHandler(nullptr);
    Phone::release(phone);
}
BENCHMARK(callsOfTheWorker)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Orvane::MessageStore
