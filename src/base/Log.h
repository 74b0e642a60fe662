#pragma once

#include <atomic>
#include <cstdint>
#include <ostream>

#include "Data.h"

namespace resip {

class ExternalLogger;
class Subsystem;

/// The process's one log: a level, an output and at most one external logger serve everybody.
class Log {
public:
    enum Level {
        None = -1,
        Emerg = 0,
        Alert = 1,
        Crit = 2,
        Err = 3,
        Warning = 4,
        Notice = 5,
        Info = 6,
        Debug = 7,
        Stack = 8
    };

    enum class Output {
        Console,
        File,
        ExternalOnly,           ///< the external logger alone, with the line's usual head
        ExternalOnlyNoHeaders,  ///< the same; ExternalLogger::writeHeader writes the head
    };

    /// Replaces every setting. A file that cannot be opened gives false and changes nothing.
    static bool initialize(Output output, Level level, const Data& appName,
                           const Data& fileName = {}, ExternalLogger* external = nullptr);

    static void setLevel(Level level) noexcept { sLevel.store(level, std::memory_order_relaxed); }
    static Level level() noexcept { return sLevel.load(std::memory_order_relaxed); }

    /// A file that would pass this size is kept under another name and begun anew. 0: no limit.
    static void setMaxFileSize(std::uint64_t bytes);

    /// Replaces the external logger alone.
    static void setExternalLogger(ExternalLogger* logger);

    /// Whether `logger` is the external logger in use.
    static bool isExternalLogger(const ExternalLogger* logger);

    /// Removes the external logger if it is `logger`. No call into it runs any more when this
    /// returns, except one that the calling thread itself is in.
    static void clearExternalLogger(const ExternalLogger* logger);

    static bool isOn(Level level, const Subsystem& subsystem) noexcept;

    /// Writes one line. Use LOG_AT, which builds the text only when it is wanted.
    static void write(Level level, const Subsystem& subsystem, const char* file, int line,
                      std::string_view message);

private:
    static std::atomic<Level> sLevel;
};

/// Whose line it is: a name, and a level of its own or None to follow the log's. A constant like
/// this exists before any code runs, so static initialisers may log.
class Subsystem {
public:
    /// `name` is a literal, or lives as long as the subsystem.
    explicit constexpr Subsystem(std::string_view name, Log::Level level = Log::None)
        : mName(name), mLevel(level) {}

    constexpr std::string_view name() const noexcept { return mName; }
    constexpr Log::Level level() const noexcept { return mLevel; }

    static const Subsystem RESIP;  ///< the SIP stack's own

private:
    std::string_view mName;
    Log::Level mLevel;
};

inline constexpr Subsystem Subsystem::RESIP{"RESIP"};

inline bool Log::isOn(Level level, const Subsystem& subsystem) noexcept {
    const Level limit = subsystem.level() != None ? subsystem.level() : Log::level();
    return level <= limit;
}

/// Hears every line of the log, on the thread that writes it, from many threads at once and with
/// no lock of the log held: it may log itself.
class ExternalLogger {
public:
    virtual ~ExternalLogger() = default;

    /// True lets the log go on with its own output.
    virtual bool operator()(Log::Level level, const Subsystem& subsystem, const Data& appName,
                            const char* file, int line, const Data& message,
                            const Data& messageWithHeaders) = 0;

    /// Writes what stands before each line when the log writes no head.
    virtual void writeHeader(std::ostream&) {}
};

/// The stream behind one LOG_AT.
class LogLine {
public:
    LogLine(Log::Level level, const Subsystem& subsystem, const char* file, int line);
    ~LogLine();
    LogLine(const LogLine&) = delete;
    LogLine& operator=(const LogLine&) = delete;

    std::ostream& stream();

private:
    struct Buffer;
    Buffer& mBuffer;
    const Log::Level mLevel;
    const Subsystem& mSubsystem;
    const char* const mFile;
    const int mLine;
};

/// LOG_AT(Err, LogSubsystem::PHONE, "no route to " << host);
#define LOG_AT(level, subsystem, text)                                                       \
    do {                                                                                     \
        if (::resip::Log::isOn(::resip::Log::level, subsystem)) {                            \
            ::resip::LogLine(::resip::Log::level, subsystem, __FILE__, __LINE__).stream()    \
                << text;                                                                     \
        }                                                                                    \
    } while (false)

}  // namespace resip
