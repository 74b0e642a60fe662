#include "Log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <streambuf>
#include <vector>

#include "Clock.h"
#include "ThreadIf.h"

namespace resip {
namespace {

/// The log's output. Never destroyed: lines are written while the process exits.
struct Sink {
    std::mutex mutex;
    Log::Output output = Log::Output::Console;
    Data appName;
    Data fileName;
    int fd = STDERR_FILENO;
    std::uint64_t size = 0;
    std::uint64_t maxSize = 0;

    ExternalLogger* external = nullptr;
    std::vector<const ExternalLogger*> inUse;  ///< one entry for each call under way
    std::condition_variable callEnded;

    void open(const Data& name) {
        fd = ::open(name.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0640);
        struct stat status {};
        size = ::fstat(fd, &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
    }
    void append(std::string_view line) {
        if (maxSize && size && size + line.size() > maxSize && output == Log::Output::File) {
            ::close(fd);
            std::rename(fileName.c_str(), (fileName + ".old").c_str());
            open(fileName);
        }
        size += line.size();
        // A full disk loses lines; nothing could be done about it here.
        [[maybe_unused]] const auto written = ::write(fd, line.data(), line.size());
    }
};

Sink& sink() {
    static auto* const theSink = new Sink;
    return *theSink;
}

/// Loggers that this thread is inside of: it does not wait for itself.
thread_local std::vector<const ExternalLogger*> insideOf;

const char* levelName(Log::Level level) {
    static constexpr const char* kNames[] = {"EMERG", "ALERT", "CRIT", "ERR",  "WARNING",
                                             "NOTICE", "INFO",  "DEBUG", "STACK"};
    return level < 0 || level > Log::Stack ? "" : kNames[level];
}

const char* withoutFolder(const char* file) {
    const char* const slash = std::strrchr(file, '/');
    return slash ? slash + 1 : file;
}

void appendHead(std::string& line, Log::Level level, const Subsystem& subsystem, const char* file,
                int number) {
    const auto ms = Clock::wallMs() - Clock::kUnixEpochMs;
    const auto seconds = static_cast<std::time_t>(ms / 1000);
    std::tm time{};
    ::localtime_r(&seconds, &time);
    char head[160];
    const int length = std::snprintf(
        head, sizeof head, "%-7s | %04d%02d%02d-%02d%02d%02d.%03d | %.*s | %u | %s:%d | ",
        levelName(level), time.tm_year + 1900, time.tm_mon + 1, time.tm_mday, time.tm_hour,
        time.tm_min, time.tm_sec, static_cast<int>(ms % 1000),
        static_cast<int>(subsystem.name().size()), subsystem.name().data(), thisThreadId(),
        withoutFolder(file), number);
    line.append(head, static_cast<std::size_t>(std::clamp<int>(length, 0, sizeof head - 1)));
}

/// Further lines of a message are indented, so that text from outside cannot pass for a line of
/// the log.
void appendIndented(std::string& line, std::string_view message) {
    for (const char c : message) {
        if (c == '\r') continue;
        line += c;
        if (c == '\n') line += "    ";
    }
    line += '\n';
}

class StringBuffer final : public std::streambuf {
public:
    std::string text;

private:
    int_type overflow(int_type c) override {
        if (c != traits_type::eof()) text += static_cast<char>(c);
        return traits_type::not_eof(c);
    }
    std::streamsize xsputn(const char* bytes, std::streamsize length) override {
        text.append(bytes, static_cast<std::size_t>(length));
        return length;
    }
};

}  // namespace

std::atomic<Log::Level> Log::sLevel{Log::None};

bool Log::initialize(Output output, Level level, const Data& appName, const Data& fileName,
                     ExternalLogger* external) {
    Sink& log = sink();
    std::lock_guard lock(log.mutex);
    const int former = log.fd;
    if (output == Output::File) {
        log.open(fileName);
        if (log.fd < 0) {
            log.fd = former;
            return false;
        }
    } else {
        log.fd = STDERR_FILENO;
    }
    if (former != STDERR_FILENO) ::close(former);
    log.output = output;
    log.appName = appName;
    log.fileName = fileName;
    log.external = external;
    setLevel(level);
    return true;
}

void Log::setMaxFileSize(std::uint64_t bytes) {
    Sink& log = sink();
    std::lock_guard lock(log.mutex);
    log.maxSize = bytes;
}

void Log::setExternalLogger(ExternalLogger* logger) {
    Sink& log = sink();
    std::lock_guard lock(log.mutex);
    log.external = logger;
}

bool Log::isExternalLogger(const ExternalLogger* logger) {
    Sink& log = sink();
    std::lock_guard lock(log.mutex);
    return logger && log.external == logger;
}

void Log::clearExternalLogger(const ExternalLogger* logger) {
    Sink& log = sink();
    const auto own = std::count(insideOf.begin(), insideOf.end(), logger);
    std::unique_lock lock(log.mutex);
    if (log.external == logger) log.external = nullptr;
    log.callEnded.wait(lock, [&] {
        return std::count(log.inUse.begin(), log.inUse.end(), logger) <= own;
    });
}

void Log::write(Level level, const Subsystem& subsystem, const char* file, int line,
                std::string_view message) {
    Sink& log = sink();
    std::unique_lock lock(log.mutex);
    if (ExternalLogger* const external = log.external) {
        const Data appName = log.appName;
        const bool ownHead = log.output == Output::ExternalOnlyNoHeaders;
        log.inUse.push_back(external);
        lock.unlock();

        insideOf.push_back(external);
        std::string whole;
        if (ownHead) {
            StringBuffer head;
            std::ostream out(&head);
            external->writeHeader(out);
            whole = std::move(head.text);
        } else {
            appendHead(whole, level, subsystem, file, line);
        }
        whole += message;
        const bool goOn = (*external)(level, subsystem, appName, file, line,
                                      ownHead ? Data(whole) : Data(message), Data(whole));
        insideOf.pop_back();

        lock.lock();
        log.inUse.erase(std::find(log.inUse.begin(), log.inUse.end(), external));
        log.callEnded.notify_all();
        if (!goOn) return;
    }
    if (log.output == Output::ExternalOnly || log.output == Output::ExternalOnlyNoHeaders) return;
    static std::string text;  // under the lock
    text.clear();
    appendHead(text, level, subsystem, file, line);
    appendIndented(text, message);
    log.append(text);
}

// ---- LogLine

struct LogLine::Buffer {
    StringBuffer characters;
    std::ostream stream{&characters};
};

LogLine::LogLine(Log::Level level, const Subsystem& subsystem, const char* file, int line)
    : mBuffer(*new Buffer), mLevel(level), mSubsystem(subsystem), mFile(file), mLine(line) {}

LogLine::~LogLine() {
    const std::unique_ptr<Buffer> buffer(&mBuffer);
    Log::write(mLevel, mSubsystem, mFile, mLine, buffer->characters.text);
}

std::ostream& LogLine::stream() { return mBuffer.stream; }

}  // namespace resip
