#include "FileLog.h"

#include <spdlog/logger.h>
#include <spdlog/sinks/rotating_file_sink.h>

#include <set>
#include <thread>

#include "base/Clock.h"
#include "base/LocalFile.h"
#include "base/LogSubsystem.h"
#include "base/Random.h"
#include "reactor/Reactor.h"

namespace Orvane {
namespace {

using resip::Log;

constexpr std::size_t kMaxFileSize = 4'000'000;
constexpr std::size_t kOlderFiles = 3;

/// The next thread of a few that write the files of all phones, in turn. They run no code of the
/// application, so anybody may wait for them, and stay until the process ends.
resip::Reactor& nextLoggerThread() {
    static std::mutex& mutex = *new std::mutex;
    static auto& threads = *new std::vector<resip::Reactor*>;
    static unsigned assigned = 0;
    std::lock_guard lock(mutex);
    const unsigned slot = assigned++ % std::max(1u, std::thread::hardware_concurrency());
    if (slot == threads.size()) {
        auto* thread = new resip::Reactor("Orvane Logger " + std::to_string(slot));
        thread->addRef();
        thread->start();
        threads.push_back(thread);
    }
    return *threads[slot];
}

spdlog::level::level_enum fileLevel(Log::Level level) {
    switch (level) {
        case Log::Stack:
            return spdlog::level::trace;
        case Log::Debug:
            return spdlog::level::debug;
        case Log::Warning:
            return spdlog::level::warn;
        case Log::Err:
            return spdlog::level::err;
        case Log::Emerg:
        case Log::Alert:
        case Log::Crit:
            return spdlog::level::critical;
        default:
            return spdlog::level::info;
    }
}

/// The process's own log is kept from others in the same way.
spdlog::file_event_handlers keepFromOthers() {
    spdlog::file_event_handlers handlers;
    handlers.before_open = [](const std::string& path) {
        std::error_code none;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path(), none);
        makeFileFor(0640, path);
    };
    return handlers;
}

}  // namespace

/// A path that no other phone of the process writes to meanwhile.
class FileLog::Path {
public:
    Path(const std::string& folder, const std::string& name) : mText(folder + "/" + name + ".log") {
        std::lock_guard lock(sMutex);
        if (name.empty() || sTaken.contains(mText)) {
            mText = folder + "/" + name + resip::Random::cryptoHex(8).toString() + ".log";
        }
        sTaken.insert(mText);
    }
    ~Path() {
        std::lock_guard lock(sMutex);
        sTaken.erase(mText);
    }
    const std::string& text() const { return mText; }

private:
    static inline std::mutex sMutex;
    static inline std::set<std::string> sTaken;
    std::string mText;
};

class FileLog::MyLogger final : public spdlog::logger {
public:
    explicit MyLogger(const std::string& path) : logger(path) {
        open();
        set_level(spdlog::level::trace);
        flush_on(spdlog::level::trace);
    }

    void write(const std::shared_ptr<const LogRecord>& record) {
        resip::Data text = record->subsystem + " | " + record->file + ":" +
                           std::to_string(record->line) + " | " + record->message;
        // Text from outside may not pass for a line of the log.
        text.replace("\r", "");
        text.replace("\n", "\n    ");
        spdlog::details::log_msg line(record->time, {}, name(), fileLevel(record->level),
                                      spdlog::string_view_t(text.data(), text.size()));
        line.thread_id = record->threadId;
        if (isOpen()) sink_it_(line);
    }

private:
    void open() {
        spdlog::file_event_handlers handlers = keepFromOthers();
        handlers.after_open = [open = mIsOpen](const auto&, auto*) { *open = true; };
        handlers.before_close = [open = mIsOpen](const auto&, auto*) { *open = false; };
        sinks() = {std::make_shared<spdlog::sinks::rotating_file_sink_st>(
            name(), kMaxFileSize, kOlderFiles, false, handlers)};
        set_pattern("[%D %H:%M:%S:%e][%^%L%$][thrd %t] %v");
    }

    /// When the next file cannot be opened, as on a full disk, spdlog is left without any and
    /// writes through a null pointer. Until one can be, lines are lost.
    bool isOpen() {
        constexpr std::uint64_t kBetweenTriesMs = 1000;  // each takes 50 ms
        if (*mIsOpen || resip::Clock::monoMs() < mNextTryMs) return *mIsOpen;
        try {
            open();
        } catch (const spdlog::spdlog_ex&) {
            mNextTryMs = resip::Clock::monoMs() + kBetweenTriesMs;
        }
        return *mIsOpen;
    }

    const std::shared_ptr<bool> mIsOpen = std::make_shared<bool>(false);
    std::uint64_t mNextTryMs = 0;
};

FileLog::FileLog(const std::string& name, const std::string& directory, const void* worker,
                 const void* phone)
    : mWorker(worker),
      mPhone(phone),
      mPath(std::make_unique<Path>(directory.empty() ? "logs" : directory + "/logs", name)),
      mLogger(std::make_unique<MyLogger>(mPath->text())),
      mThread(nextLoggerThread()) {
    ProcessLog::instance().addListener(*this);
}

FileLog::~FileLog() {
    ProcessLog::instance().remove(*this);
    mThread.execute(new resip::ReadCallbackNoOp);
}

bool FileLog::onLine(const std::shared_ptr<const LogRecord>& record) {
    const void* const owner = record->owner;
    if (owner && owner != mWorker && owner != mPhone) return false;
    return mThread.post(resip::makeReadCallback(&MyLogger::write, mLogger.get(), record));
}

}  // namespace Orvane
