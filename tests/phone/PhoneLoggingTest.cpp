/*
 * Drives a phone's logging by way of callbacks, files and the media engine's traces, and compares
 * what arrives with what was written. A listener gathers the lines of one subsystem under a lock,
 * and the test thread waits there until a known last line has come. The fixture gives its phones a
 * fresh temporary folder and releases those that are left before it deletes the folder. Loggers
 * are locals of the tests, so a phone has to be released, or its logger switched off, before they
 * go out of scope.
 */
#include "phone/logs/PhoneLogging.h"

#include <orvane/Result.h>

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/LogSubsystem.h"
#include "base/trace/TextLog.h"
#include "base/trace/Trace.h"
#include "phone/PhoneInterface.h"

namespace Orvane {
namespace {

namespace fs = std::filesystem;
using webrtc::TraceKind;

// A typed null. The call is overloaded for both kinds of logger, so a bare nullptr would be
// ambiguous, as would a Listener without a cast, since it is both.
constexpr PhoneLogger* kNoLogger = nullptr;

/// Writes down the lines of one subsystem.
class Listener : public PhoneLogger, public PhoneLogger2 {
public:
    using Lines = std::vector<std::pair<LogLevel, std::string>>;

    // Compared with the end of a line's subsystem name, so a prefix before it does no harm.
    explicit Listener(std::string_view subsystem = "EXTERNAL") : mSubsystem(subsystem) {}

    // Runs `then` before the line is stored and without holding mMutex, so `then` may log or
    // switch the logging without blocking on this listener. The check on the file expects a bare
    // name without folders.
    bool operator()(LogLevel level, const char* subsystem, const char*, const char* file, int,
                    const char* message, const char*) override {
        EXPECT_EQ(std::string_view(file).find('/'), std::string_view::npos) << file;
        if (then) then();
        add(level, subsystem, message);
        return true;
    }
    // The texts come as pointer and length, so the views are built from both and need no
    // terminating zero.
    void operator()(const PhoneLogRecord* line) override {
        add(line->level, {line->subsystem, line->subsystemLength},
            {line->message, line->messageLength});
    }

    /// What came up to the line `last`.
    Lines until(std::string_view last) {
        // Gives up after 20 seconds and returns what has come by then, so a missing line shows up
        // as a failed comparison and not as a hang. The condition looks at the newest line alone:
        // `last` has to be the final line the test expects. The copy is made while the lock is
        // held.
        std::unique_lock lock(mMutex);
        mCame.wait_for(lock, std::chrono::seconds(20),
                       [&] { return !mLines.empty() && mLines.back().second == last; });
        return mLines;
    }

    // Read without the lock, so set it before the listener is handed to a phone.
    std::function<void()> then;

private:
    // Filters first, so that lines of other subsystems are neither checked nor stored.
    void add(LogLevel level, std::string_view subsystem, std::string_view message) {
        if (!subsystem.ends_with(mSubsystem)) return;
        EXPECT_TRUE(message.starts_with("131592 t")) << message;
        std::lock_guard lock(mMutex);
        // Cuts off the two leading words. The checked start fills positions 0 to 7, so the search
        // for the next blank begins at 8: in "131592 t5 again" it finds position 9, and "again" is
        // kept.
        mLines.emplace_back(level, message.substr(message.find(' ', 8) + 1));
        mCame.notify_all();
    }

    const std::string mSubsystem;
    std::mutex mMutex;
    std::condition_variable mCame;
    Lines mLines;
};

class PhoneLoggingTest : public testing::Test {
protected:
    PhoneLoggingTest() {
        // mkdtemp writes the final name into this array, so it can't be a pointer to a literal.
        char name[] = "/tmp/orvane-log-XXXXXX";
        folder = mkdtemp(name);
    }
    // release() takes the phone out of the set, which is what ends the loop. The phones go before
    // the folder because they may still be writing into it.
    ~PhoneLoggingTest() override {
        while (!phones.empty()) release(*phones.begin());
        fs::remove_all(folder);
    }

    PhoneInternal* newPhone() {
        auto* phone = dynamic_cast<PhoneInternal*>(Phone::create());
        EXPECT_EQ(phone->setLogDirectory((folder.string() + "/").c_str()), 0);
        phones.insert(phone);
        return phone;
    }
    // Erased first, so that the destructor doesn't release the same phone a second time.
    void release(PhoneInternal* phone) {
        phones.erase(phone);
        Phone::release(phone);
    }

    fs::path folder;
    std::set<PhoneInternal*> phones;
};

// Levels 0 to 7 are logged, each with its number as text. Six lines are expected: 0 and 5 are not
// heard, while 6 and 7 arrive as Debug like 4. Both loggers, one of each kind, must get the same
// lines in the same order.
TEST_F(PhoneLoggingTest, LoggersHearEveryLineInOrder) {
    auto* phone = newPhone();
    Listener one, two;
    ASSERT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&one), true), 0);
    ASSERT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger2*>(&two), true), 0);
    for (int level = 0; level <= 7; ++level) {
        phone->log(static_cast<LogLevel>(level), std::to_string(level).c_str());
    }
    const Listener::Lines expected{{LogLevel_Error, "1"}, {LogLevel_Warning, "2"},
                                   {LogLevel_Info, "3"},  {LogLevel_Debug, "4"},
                                   {LogLevel_Debug, "6"}, {LogLevel_Debug, "7"}};
    EXPECT_EQ(one.until("7"), expected);
    EXPECT_EQ(two.until("7"), expected);

    // Switching off needs no logger. The level drops to None, and the place is free for another
    // logger.
    EXPECT_EQ(phone->setCallbackLoggingEnabled(kNoLogger, false), 0);
    EXPECT_EQ(resip::Log::level(), resip::Log::None);
    Listener next;
    ASSERT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&next), true), 0);
    phone->log(LogLevel_Info, "again");
    EXPECT_EQ(next.until("again").size(), 1u);
    // Still ends with "7", so "again" went to the new logger and not to the one that was switched
    // off.
    EXPECT_EQ(one.until("7"), expected);
    // Released here and not in the fixture's destructor, because `next` is still registered and
    // dies at the end of this body.
    release(phone);
}

// In each case something else already takes the lines of a new phone, and the attempt to add a
// callback logger has to fail openly instead of leaving it silent.
TEST_F(PhoneLoggingTest, RefusesALoggerThatWouldHearNothing) {
    struct Case {
        const char* name;
        std::function<void(PhoneInternal*)> before;
    };
    Listener first;
    for (const Case& c : std::initializer_list<Case>{
             {"another logger",
              [&](auto* phone) {
                  phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&first), true);
              }},
             {"a local logger", [](auto* phone) { phone->setLocalLogger(nullptr, true); }},
             {"a file of its own", [](auto* phone) { phone->createLocalFileLogger("a", true); }},
         }) {
        auto* phone = newPhone();
        c.before(phone);
        Listener second;
        EXPECT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&second), true),
                  kFailed)
            << c.name;
        release(phone);
    }
    // The order matters: a file may join a callback logger that is already there, but after that
    // even the same logger is refused when it is enabled again.
    auto* phone = newPhone();
    ASSERT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&first), true), 0);
    ASSERT_EQ(phone->setFileLoggingEnabled("all", true), 0);
    EXPECT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&first), true), kFailed);
    release(phone);
}

// Lines come from every thread while phones begin, switch their logging and end, and their loggers
// use them.
TEST_F(PhoneLoggingTest, SwitchesWhileEverybodyWrites) {
    // Read by the writers without a lock, hence atomic.
    std::atomic<bool> stop{false};
    std::vector<std::thread> writers;
    for (int i = 0; i < 3; ++i) {
        writers.emplace_back([&] {
            while (!stop) LOG_AT(Err, LogSubsystem::PHONE, "a line");
        });
    }
    std::vector<std::thread> users;
    for (int i = 0; i < 2; ++i) {
        users.emplace_back([i] {
            for (int round = 0; round < 6; ++round) {
                auto* phone = dynamic_cast<PhoneInternal*>(PhoneInternal::create(i));
                Listener logger;
                int calls = 0;
                // A logger that uses its phone from inside the call: it logs again, waits for the
                // worker and may switch itself off. A lock held around the call, or a worker that
                // waits for the logger, would show as a hang here. `calls` is a plain int, so this
                // also relies on calls to one logger not overlapping.
                logger.then = [&] {
                    phone->log(LogLevel_Error, "from inside");
                    phone->setErrorHandler(nullptr);  // waits for the worker
                    // Odd rounds switch off from inside at the fifth call, and the line after the
                    // sleep switches off from outside unless the round divides by three. So round
                    // 0 leaves it to the release, 3 does it inside, 2 and 4 outside, and 1 and 5
                    // try both.
                    if (++calls == 5 && round % 2)
                        phone->setCallbackLoggingEnabled(kNoLogger, false);
                };
                phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&logger), true);
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                if (round % 3) phone->setCallbackLoggingEnabled(kNoLogger, false);
                // Comes before the end of the loop body, where `logger` and `calls` die.
                Phone::release(phone);
            }
        });
    }
    // The users are joined before the writers are stopped, so lines keep coming through the last
    // release.
    for (auto& user : users) user.join();
    stop = true;
    for (auto& writer : writers) writer.join();
}

// Two phones write at the same time, each into its own set of files. A line from a thread that
// belongs to no phone goes to both, one from a phone's worker to that phone alone.
TEST_F(PhoneLoggingTest, APhonesFileHoldsItsOwnLinesAndThoseOfNobody) {
    constexpr int kLines = 60'000;  // more than one file takes
    const std::string filler(100, '.');
    const auto fill = [&](PhoneInternal* phone) {
        for (int i = 0; i < kLines; ++i) phone->log(LogLevel_Info, ("own" + filler).c_str());
    };
    PhoneInternal* alice = newPhone();
    PhoneInternal* bob = newPhone();
    ASSERT_EQ(alice->createLocalFileLogger("alice", true), 0);
    ASSERT_EQ(bob->createLocalFileLogger("bob", true), 0);
    // Set on one phone, yet the Info lines of the other are expected in its file too.
    alice->setLogLevel(LogLevel_Debug);
    LOG_AT(Info, LogSubsystem::PHONE, "nobody's");
    alice->runOnSdkThreadSync([](void*) { LOG_AT(Info, LogSubsystem::PHONE, "worker's"); },
                              nullptr);
    std::thread other([&] { fill(bob); });
    fill(alice);
    // Ends one phone while the other may still be writing, which must cost the other no line.
    release(alice);
    other.join();
    release(bob);

    // Adds up the matching lines over the current file and two older ones. A file that doesn't
    // exist can't be read from and counts as zero.
    const auto count = [&](const std::string& user, std::string_view text) {
        int found = 0;
        for (const char* ending : {".log", ".1.log", ".2.log"}) {
            std::ifstream file(folder / "logs" / (user + ending));
            for (std::string line; std::getline(file, line);) found += line.find(text) != line.npos;
        }
        return found;
    };
    for (const char* user : {"alice", "bob"}) {
        EXPECT_EQ(count(user, "own" + filler), kLines) << user;
        EXPECT_EQ(count(user, "nobody's"), 1) << user;
        // The second file proves that the lines did run over into another one. Neither may be open
        // to other users of the machine.
        for (const char* ending : {".log", ".1.log"}) {
            const fs::path file = folder / "logs" / (std::string(user) + ending);
            ASSERT_TRUE(fs::exists(file));
            EXPECT_EQ(fs::status(file).permissions() & fs::perms::others_all, fs::perms::none);
        }
    }
    EXPECT_EQ(count("alice", "worker's"), 1);
    EXPECT_EQ(count("bob", "worker's"), 0);
}

// Deletes the folder under an open log and puts a plain file in its place, so that no new log can
// be created there. Once the obstacle is gone, the log has to come back by itself.
TEST_F(PhoneLoggingTest, APhonesFileOutlivesAFolderThatTakesNoNewOne) {
    PhoneInternal* alice = newPhone();
    ASSERT_EQ(alice->createLocalFileLogger("alice", true), 0);
    alice->setLogLevel(LogLevel_Debug);
    const fs::path logs = folder / "logs";
    fs::remove_all(logs);
    std::ofstream(logs) << "in the way";
    const std::string filler(1000, '.');
    // Lines of 101 to 1000 characters, about 5 MB in total, to make the log want a new file while
    // it can't have one.
    for (int i = 0; i < 9000; ++i) alice->log(LogLevel_Info, filler.substr(i % 900).c_str());
    const auto hasFile = [&] { return fs::exists(logs / "alice.log"); };
    for (int i = 0; i < 1000 && !hasFile(); ++i) {
        // The obstacle stays for the first 20 rounds, some 200 ms. After that the loop goes on
        // writing for up to about ten seconds, until the file is there.
        if (i == 20) fs::remove(logs);
        alice->log(LogLevel_Info, "again");
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_TRUE(hasFile());
    release(alice);
}

// A slash inside an identifier becomes an underscore, and two dots within a name are harmless. An
// identifier with ".." as a whole part of a path is refused. Both ways of opening a file must
// judge alike.
TEST_F(PhoneLoggingTest, IdentifiersNameFilesInsideTheFolderOnly) {
    struct Case {
        const char* id;
        int result;
        const char* file;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"alice@example.org", 0, "alice@example.org.log"},
             {"sip/alice", 0, "sip_alice.log"},
             {"a..b", 0, "a..b.log"},
             {"..", kFailed, nullptr},
             {"../../alice", kFailed, nullptr},
             {"a/../b", kFailed, nullptr},
         }) {
        // Used directly, without a phone.
        PhoneLogging phone(nullptr, true);
        phone.setLogDirectory((folder.string() + "/").c_str());
        EXPECT_EQ(phone.createLocalFileLogger(c.id, true), c.result) << c.id;
        EXPECT_EQ(phone.setFileLoggingEnabled(c.id, true, this), c.result) << c.id;
        EXPECT_TRUE(!c.file || fs::exists(folder / "logs" / c.file)) << c.id;
        phone.setFileLoggingEnabled(c.id, false, this);
    }
    // A plain file can't have a folder beneath it, so setting this directory has to fail.
    std::ofstream(folder / "file") << "in the way";
    PhoneLogging phone(nullptr, true);
    EXPECT_EQ(phone.setLogDirectory((folder / "file" / "logs").c_str()), kFailed);
}

// One setting governs both the log and the mask of the media engine's traces, and the engine's own
// lines come out under a subsystem of their own.
TEST_F(PhoneLoggingTest, TheMediaEngineWritesIntoTheSameLog) {
    struct Level {
        LogLevel level;
        resip::Log::Level log;
        unsigned mask;
    };
    auto* phone = newPhone();
    for (const Level& l : std::initializer_list<Level>{{LogLevel_Error, resip::Log::Err, 0x200c},
                                                       {LogLevel_Info, resip::Log::Info, 0x20ff},
                                                       {LogLevel_Max, resip::Log::Stack, 0x29ff}}) {
        EXPECT_EQ(phone->setLogLevel(l.level), 0);
        // Values that are not accepted as a setting. The two checks below show that a refused call
        // leaves the level and the mask as they were.
        EXPECT_EQ(phone->setLogLevel(static_cast<LogLevel>(6)), kFailed);
        EXPECT_EQ(phone->setLogLevel(static_cast<LogLevel>(-1)), kFailed);
        EXPECT_EQ(resip::Log::level(), l.log);
        EXPECT_EQ(webrtc::Trace::mask(), l.mask);
    }

    Listener logger("MEDIA_STACK");
    ASSERT_EQ(phone->setCallbackLoggingEnabled(static_cast<PhoneLogger*>(&logger), true), 0);
    // Of five lines three are expected: this one and the "ping" are dropped. A trace is put
    // together from module, number and formatted text, as in "mixer (-1): no device". Errors of
    // the text log arrive as warnings.
    webrtc::Trace::write(TraceKind::Debug, "mixer", 0, "masked");
    webrtc::Trace::write(TraceKind::Critical, "mixer", -1, "no %s", "device");
    webrtc::Trace::write(TraceKind::ApiCall, "mixer", 7, "start");
    rtc::TextLog::write(rtc::TextLog::Severity::Info, "ping");
    rtc::TextLog::write(rtc::TextLog::Severity::Error, "no route");
    EXPECT_EQ(logger.until("no route"), (Listener::Lines{{LogLevel_Error, "mixer (-1): no device"},
                                                         {LogLevel_Debug, "mixer (7): start"},
                                                         {LogLevel_Warning, "no route"}}));
    release(phone);
}

}  // namespace
}  // namespace Orvane
