#include "Log.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <condition_variable>
#include <ctime>
#include <mutex>
#include <vector>

#include "Clock.h"
#include "DataStream.h"
#include "LogOutput.h"
#include "ThreadIf.h"

namespace resip {
namespace {

class Delivery;

struct State {
    LogOutput output;

    std::mutex mutex;  ///< guards the rest; nobody is called while it is held
    Log::Output kind = Log::Output::Console;
    Data appName;
    ExternalLogger* external = nullptr;
    std::vector<Delivery*> calls;  ///< those that are in an external logger
    std::condition_variable callEnded;
};

/// Never destroyed: lines are written while the process exits.
State& state() {
    static State& theState = *new State;
    return theState;
}

/// One line on its way, on the stack of its thread. While it lives its logger counts as in use.
class Delivery {
public:
    Delivery() {
        State& log = state();
        std::lock_guard lock(log.mutex);
        kind = log.kind;
        if (!log.external) return;
        appName = log.appName;
        log.calls.push_back(this);
        logger = log.external;
    }
    ~Delivery() {
        if (!logger) return;
        State& log = state();
        std::lock_guard lock(log.mutex);
        std::erase(log.calls, this);
        log.callEnded.notify_all();
    }
    Delivery(const Delivery&) = delete;
    Delivery& operator=(const Delivery&) = delete;

    bool hasOutput() const { return kind == Log::Output::Console || kind == Log::Output::File; }

    Log::Output kind;
    ExternalLogger* logger = nullptr;
    Data appName;
    const unsigned thread = thisThreadId();
    bool removesLogger = false;  ///< waits, inside the logger, for its removal
};

// ---- The text of a line

constexpr std::string_view kNextLine = "\n        | ";

std::string_view levelName(Log::Level level) {
    static constexpr std::string_view kNames[] = {"  EMERG", "  ALERT", "   CRIT",
                                                  "    ERR", "WARNING", " NOTICE",
                                                  "   INFO", "  DEBUG", "  STACK"};
    return kNames[std::clamp<int>(level, Log::Emerg, Log::Stack)];
}

void appendNumber(Data& line, std::uint64_t number, std::size_t width = 1) {
    char digits[20];
    const auto length =
        static_cast<std::size_t>(std::to_chars(digits, std::end(digits), number).ptr - digits);
    for (std::size_t i = length; i < width; ++i) line += '0';
    line.append(digits, length);
}

void appendTime(Data& line) {
    // The zone's rules cost more than the rest of the line: once a second is enough.
    struct Stamp {
        std::time_t second = -1;
        char text[32];
        std::size_t length = 0;
    };
    static thread_local constinit Stamp stamp{};

    const auto now = Clock::wallMs() - Clock::kUnixEpochMs;
    const auto second = static_cast<std::time_t>(now / 1000);
    if (stamp.second != second) {
        std::tm time{};
        ::localtime_r(&second, &time);
        stamp.length = std::strftime(stamp.text, sizeof stamp.text, "%Y%m%d-%H%M%S.", &time);
        stamp.second = second;
    }
    line.append(stamp.text, stamp.length);
    appendNumber(line, now % 1000, 3);
}

void appendHead(Data& line, Log::Level level, const Subsystem& subsystem, const char* file,
                int number) {
    constexpr std::string_view kBlanks = "                 ";
    line += levelName(level);
    line += " | ";
    appendTime(line);
    line += " | ";
    line += kBlanks.substr(std::min(kBlanks.size(), subsystem.name().size()));
    line += subsystem.name();
    line += " | ";
    appendNumber(line, thisThreadId());
    line += " | ";
    line += Log::fileName(file);
    line += ':';
    appendNumber(line, static_cast<std::uint64_t>(number));
    line += " | ";
}

void appendMessage(Data& line, std::string_view message) {
    while (true) {
        const auto end = std::min(message.find('\n'), message.find('\r'));
        line += message.substr(0, end);
        if (end == message.npos) return;
        message.remove_prefix(end + (message.substr(end).starts_with("\r\n") ? 2 : 1));
        if (message.empty()) return;
        line += kNextLine;
    }
}

}  // namespace

// ---- Log

std::atomic<Log::Level> Log::sLevel{Log::None};

bool Log::initialize(Output output, Level level, const Data& appName, const Data& fileName,
                     ExternalLogger* external) {
    State& log = state();
    std::lock_guard lock(log.mutex);
    if (output != Output::File) {
        log.output.useConsole();
    } else if (!log.output.useFile(fileName)) {
        return false;
    }
    log.kind = output;
    log.appName = appName;
    log.external = external;
    setLevel(level);
    return true;
}

void Log::setMaxFileSize(std::uint64_t bytes) {
    state().output.setMaxFileSize(bytes);
}

void Log::setExternalLogger(ExternalLogger* logger) {
    State& log = state();
    std::lock_guard lock(log.mutex);
    log.external = logger;
}

bool Log::isExternalLogger(const ExternalLogger* logger) {
    State& log = state();
    std::lock_guard lock(log.mutex);
    return logger && log.external == logger;
}

void Log::clearExternalLogger(const ExternalLogger* logger) {
    State& log = state();
    std::unique_lock lock(log.mutex);
    if (log.external == logger) log.external = nullptr;

    std::vector<Delivery*> around;  // the calls that this thread is in
    for (Delivery* call : log.calls) {
        if (call->logger == logger && call->thread == thisThreadId()) around.push_back(call);
    }
    const auto setRemoving = [&](bool removing) {
        for (Delivery* call : around) call->removesLogger = removing;
    };
    const auto mustWaitFor = [&](const Delivery* call) {
        // Two threads that remove the logger from inside it would wait for each other.
        return call->logger == logger && call->thread != thisThreadId() &&
               (around.empty() || !call->removesLogger);
    };
    setRemoving(true);
    log.callEnded.notify_all();
    log.callEnded.wait(
        lock, [&] { return std::none_of(log.calls.begin(), log.calls.end(), mustWaitFor); });
    setRemoving(false);
}

const char* Log::fileName(const char* path) {
    return path + (std::string_view(path).find_last_of("/\\") + 1);
}

void Log::write(Level level, const Subsystem& subsystem, const char* file, int line,
                std::string_view message) {
    LogLine(level, subsystem, file, line).stream() << message;
}

// ---- LogLine

/// The memory of a line, kept for the next one.
class LogLine::Buffer {
public:
    struct Text {
        Data text;
        DataStream stream{text};

        void reset();
    };

    Text message;
    Text line;

    /// One that the calling thread has kept. A line whose text writes lines itself takes several.
    static std::unique_ptr<Buffer> take();
    static void giveBack(std::unique_ptr<Buffer> buffer);

private:
    static constexpr std::size_t kMostKept = 16'384;

    struct Spare {
        std::unique_ptr<Buffer> first;
        ~Spare() { sThreadEnds = true; }
    };
    static thread_local constinit Spare sSpare;
    static thread_local constinit bool sThreadEnds;  ///< sSpare is gone; lines are still written

    std::unique_ptr<Buffer> mNext;
};

thread_local constinit LogLine::Buffer::Spare LogLine::Buffer::sSpare{};
thread_local constinit bool LogLine::Buffer::sThreadEnds = false;

void LogLine::Buffer::Text::reset() {
    text.clear();
    stream.clear();
    stream.flags(std::ios_base::dec | std::ios_base::skipws);
    stream.precision(6);
    stream.width(0);
    stream.fill(' ');
}

std::unique_ptr<LogLine::Buffer> LogLine::Buffer::take() {
    if (sThreadEnds || !sSpare.first) return std::make_unique<Buffer>();
    auto buffer = std::move(sSpare.first);
    sSpare.first = std::move(buffer->mNext);
    return buffer;
}

void LogLine::Buffer::giveBack(std::unique_ptr<Buffer> buffer) {
    if (sThreadEnds || buffer->line.text.toString().capacity() > kMostKept) return;
    buffer->message.reset();
    buffer->line.reset();
    buffer->mNext = std::move(sSpare.first);
    sSpare.first = std::move(buffer);
}

LogLine::LogLine(Log::Level level, const Subsystem& subsystem, const char* file, int line)
    : mErrno(errno),
      mBuffer(Buffer::take()),
      mLevel(level),
      mSubsystem(subsystem),
      mFile(file),
      mLine(line) {}

std::ostream& LogLine::stream() {
    return mBuffer->message.stream;
}

LogLine::~LogLine() {
    try {
        write();
    } catch (...) {
        // No memory, or a logger that threw. The line is lost; its writer goes on.
    }
    Buffer::giveBack(std::move(mBuffer));
    errno = mErrno;
}

void LogLine::write() {
    const Data& message = mBuffer->message.text;
    Data& line = mBuffer->line.text;
    const Delivery to;
    if (!to.logger && !to.hasOutput()) return;

    if (to.kind == Log::Output::ExternalOnlyNoHeaders) {
        to.logger->writeHeader(mBuffer->line.stream);
        line += message;
        (*to.logger)(mLevel, mSubsystem, to.appName, mFile, mLine, line, line);
        return;
    }
    appendHead(line, mLevel, mSubsystem, mFile, mLine);
    appendMessage(line, message);
    if (to.logger && !(*to.logger)(mLevel, mSubsystem, to.appName, mFile, mLine, message, line)) {
        return;
    }
    if (!to.hasOutput()) return;
    line += '\n';
    state().output.append(line);
}

}  // namespace resip
