/*
 * Checks the logger through the files it writes and the external loggers it calls. The settings of
 * Log are shared by the whole process, so the fixture gives each test a folder of its own and
 * resets the log at the end. Tests first initialize an output, then write lines with the macros,
 * and read the file back either whole or without the heads.
 */
#include "base/Log.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>

#include "base/APILogger.h"

namespace {

namespace fs = std::filesystem;
using Orvane::LogSubsystem;
using resip::Data;
using resip::ExternalLogger;
using resip::Log;
using resip::Subsystem;

class LogTest : public testing::Test {
protected:
    LogTest() {
        // mkdtemp() writes the final name over the X's, so this must be an array that can be
        // changed.
        char name[] = "/tmp/orvane-log-XXXXXX";
        folder = mkdtemp(name);
        file = folder / "log";
    }
    ~LogTest() override {
        // Turns the log away from the file before its folder is deleted, so that the next test
        // starts without it.
        Log::initialize(Log::Output::Console, Log::None, "");
        fs::remove_all(folder);
    }

    bool writeToFile(ExternalLogger* external = nullptr) {
        return Log::initialize(Log::Output::File, Log::Info, "test", file.string(), external);
    }

    static std::vector<std::string> linesOf(const fs::path& path) {
        std::ifstream in(path);
        std::vector<std::string> lines;
        for (std::string line; std::getline(in, line);) lines.push_back(line);
        return lines;
    }
    /// What stands behind the head of each line.
    std::vector<std::string> messages() const {
        std::vector<std::string> found;
        for (const auto& line : linesOf(file)) {
            // A line without "name.cpp:number | " is left whole. That holds for the continuation
            // of a text with several lines and for the lines of the API log.
            found.push_back(std::regex_replace(line, std::regex(R"(^.*\.cpp:\d+ \| )"), ""));
        }
        return found;
    }

    fs::path folder;
    fs::path file;
};

/// Keeps what it hears, and does `then`.
struct Listener : ExternalLogger {
    bool operator()(Log::Level, const Subsystem&, const Data&, const char*, int,
                    const Data& message, const Data& messageWithHeaders) override {
        heard.emplace_back(message.toString(), messageWithHeaders.toString());
        if (then) then();
        // With false the logger keeps the line to itself and the file does not get it.
        return goOn;
    }
    void writeHeader(std::ostream& out) override { out << "head "; }

    std::vector<std::pair<std::string, std::string>> heard;
    std::function<void()> then;
    bool goOn = true;
};

TEST_F(LogTest, LinesHaveAHeadOfFixedWidth) {
    ASSERT_TRUE(writeToFile());
    LOG_AT(Err, LogSubsystem::PTT, "one");
    LOG_AT(Warning, Subsystem::RESIP, "two");
    // Levels are padded on the left to 7 characters and subsystems to 17. The thread is the
    // calling one.
    const auto head = [](const std::string& levelName, const std::string& subsystem) {
        return std::regex(levelName + R"( \| \d{8}-\d{6}\.\d{3} \| )" + subsystem + R"( \| )" +
                          std::to_string(gettid()) + R"( \| LogTest\.cpp:\d+ \| \w+)");
    };
    const auto lines = linesOf(file);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_TRUE(std::regex_match(lines[0], head("    ERR", "              PTT"))) << lines[0];
    EXPECT_TRUE(std::regex_match(lines[1], head("WARNING", "            RESIP"))) << lines[1];
}

TEST_F(LogTest, ALineDisturbsNothingAroundIt) {
    ASSERT_TRUE(writeToFile());
    // Writes a line while another is being built. The inner one is finished first and so stands
    // ahead of the outer one.
    const auto logsItself = [] {
        LOG_AT(Info, LogSubsystem::PHONE, "inner");
        return 10;
    };
    // Code around a log line may still need errno, so writing must leave it as it was.
    errno = EAGAIN;
    LOG_AT(Info, LogSubsystem::PHONE, "outer " << std::hex << logsItself());
    // Gives "10" and not "a": the std::hex of the line before must not carry over.
    LOG_AT(Info, LogSubsystem::PHONE, logsItself());
    // Debug lies below the chosen level, so the arguments are not evaluated and no further "inner"
    // appears.
    LOG_AT(Debug, LogSubsystem::PHONE, "never built " << logsItself());
    EXPECT_EQ(errno, EAGAIN);
    // The folder "no" does not exist. A failed call leaves the former output and level in force,
    // so the next line is written.
    EXPECT_FALSE(Log::initialize(Log::Output::File, Log::None, "", (folder / "no/log").string()));
    LOG_AT(Info, LogSubsystem::PHONE, "still here");
    EXPECT_EQ(messages(),
              (std::vector<std::string>{"inner", "outer a", "inner", "10", "still here"}));
}

TEST_F(LogTest, TextFromOutsideForgesNoLine) {
    ASSERT_TRUE(writeToFile());
    // Each of \n, \r\n and a lone \r begins a new line, marked by an indent in place of a head, so
    // the false INFO is seen to belong to the text. The break at the very end adds no line.
    LOG_AT(Info, LogSubsystem::PHONE, "a\n   INFO | b\r\n\rc\r\n");
    EXPECT_EQ(messages(), (std::vector<std::string>{"a", "        |    INFO | b", "        | ",
                                                    "        | c"}));
}

TEST_F(LogTest, AFullFileIsKeptAndBegunAnew) {
    ASSERT_TRUE(writeToFile());
    Log::setMaxFileSize(10'000);
    const auto write = [](int from, int to) {
        for (int i = from; i < to; ++i) LOG_AT(Info, LogSubsystem::PHONE, "line " << i);
    };
    // Two threads write at once, so the change of files happens while both are busy.
    std::thread other(write, 0, 60);
    write(60, 120);
    other.join();
    EXPECT_LE(fs::file_size(file), 10'000u);
    EXPECT_LE(fs::file_size(folder / "log.old"), 10'000u);
    // A line takes less than a hundred bytes, so 120 of them fill 10,000 once at the most, and
    // both files together must hold every one.
    EXPECT_EQ(linesOf(file).size() + linesOf(folder / "log.old").size(), 120u);

    // Also when there was no descriptor for the new one.
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // Open descriptors stay usable, but no new one can be had. The hard limit is kept so that the
    // usual one can be restored.
    const rlimit none{0, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    write(0, 120);
    ::setrlimit(RLIMIT_NOFILE, &usual);
    // The full file has been moved away and the new one could not be opened.
    EXPECT_FALSE(fs::exists(file));
    // Once descriptors are available again, writing resumes without another call of initialize().
    write(0, 120);
    EXPECT_TRUE(fs::exists(file));
}

TEST_F(LogTest, TheExternalLoggerComesFirst) {
    struct Case {
        Log::Output output;
        bool goOn;
        const char* message;
        const char* withHeaders;
        bool written;
    };
    for (const Case& c : std::initializer_list<Case>{
             {Log::Output::File, true, "a\nb", R"(   INFO \| .* \| a\n        \| b)", true},
             {Log::Output::File, false, "a\nb", R"(   INFO \| .* \| a\n        \| b)", false},
             {Log::Output::ExternalOnly, true, "a\nb", R"(   INFO \| .* \| a\n        \| b)",
              false},
             {Log::Output::ExternalOnlyNoHeaders, true, "head a\nb", "head a\nb", false},
         }) {
        Listener listener;
        listener.goOn = c.goOn;
        ASSERT_TRUE(Log::initialize(c.output, Log::Info, "", file.string(), &listener));
        LOG_AT(Info, LogSubsystem::PHONE, "a\nb");
        Log::clearExternalLogger(&listener);
        // Comes after the clearing, so the listener must have heard one line only. It may still
        // reach the file.
        LOG_AT(Info, LogSubsystem::PHONE, "unheard");
        ASSERT_EQ(listener.heard.size(), 1u);
        EXPECT_EQ(listener.heard[0].first, c.message);
        EXPECT_TRUE(std::regex_match(listener.heard[0].second, std::regex(c.withHeaders)));
        // Asks for the first line, because a file may exist with nothing but "unheard" in it. A
        // missing file has no first line to ask for.
        EXPECT_EQ(fs::exists(file) && messages().front() == "a", c.written);
        fs::remove(file);
    }
}

// A logger may be deleted as soon as it is cleared, whatever the other threads are writing. It may
// write lines itself, and several threads may clear it while they are inside of it.
TEST_F(LogTest, AClearedLoggerIsOutOfUse) {
    struct Mortal : ExternalLogger {
        bool operator()(Log::Level level, const Subsystem&, const Data&, const char*, int,
                        const Data&, const Data&) override {
            EXPECT_TRUE(alive);
            // The inner line has the level Info and so does not lead to a third one.
            if (level == Log::Err) LOG_AT(Info, LogSubsystem::PHONE, "from inside");
            // Clears the logger from within its own call, which therefore must not wait for that
            // call to end.
            if (++calls % 16 == 0) Log::clearExternalLogger(this);
            EXPECT_TRUE(alive);
            return true;
        }
        ~Mortal() override { alive = false; }
        std::atomic<int> calls{0};
        std::atomic<bool> alive{true};
    };
    std::atomic<bool> stop{false};
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i) {
        writers.emplace_back([&] {
            while (!stop) LOG_AT(Err, LogSubsystem::PHONE, "a line");
        });
    }
    for (int round = 0; round < 100; ++round) {
        const auto logger = std::make_unique<Mortal>();
        Log::initialize(Log::Output::ExternalOnly, Log::Info, "", "", logger.get());
        while (Log::isExternalLogger(logger.get()) && logger->calls < 40) std::this_thread::yield();
        // The logger is destroyed right after this, so the call may return only when no writer is
        // inside of it any more.
        Log::clearExternalLogger(logger.get());
    }
    stop = true;
    for (auto& writer : writers) writer.join();
}

// The parameter puts parentheses and a template into the signature, from which the log still has
// to find the plain name of the function.
void callOfTheApi(const std::function<void(int)>&, const char* directory) {
    LOG_API_CALL("cache dir set to: %s", directory);
}

TEST_F(LogTest, ApiCallsAndEventsLeaveATrace) {
    ASSERT_TRUE(writeToFile());
    const std::string threadId = std::to_string(gettid());
    // The percent signs arrive in an argument and must be printed as they are, not taken for a
    // format.
    callOfTheApi({}, "/tmp/%s%n");
    LOG_API_EVENT("Handler::onCreate", "done");
    Orvane::APILogger::log("%s", std::string(5000, 'x').c_str());
    const auto found = messages();
    ASSERT_EQ(found.size(), 3u);
    EXPECT_TRUE(std::regex_match(
        found[0],
        std::regex(
            R"(\| PUBLIC_API \| INVOKE \| )" + threadId +
            R"( \| LogTest\.cpp \(\d+\) \| \S*::callOfTheApi \| cache dir set to: /tmp/%s%n)")))
        << found[0];
    EXPECT_TRUE(std::regex_match(
        found[1], std::regex(R"(\| PUBLIC_API \| EVENT  \| )" + threadId +
                             R"( \| LogTest\.cpp \(\d+\) \| Handler::onCreate \| done)")))
        << found[1];
    // A longer text is cut to 2047 characters.
    EXPECT_EQ(found[2], std::string(2047, 'x'));
}

}  // namespace
