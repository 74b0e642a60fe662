#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <ostream>

#include "Data.h"

namespace resip {

class ExternalLogger;
class Subsystem;

/// The process's one log: a level, an output and at most one external logger serve everybody, on
/// any thread.
///
/// A message may have several lines. The output marks the further ones with an empty first column,
/// so that text from outside cannot pass for a line of the log:
///
///     DEBUG | 20260401-093000.125 |             RESIP | 4711 | Transport.cpp:88 | received
///           | OPTIONS sip:example.org SIP/2.0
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
        Console,  ///< standard error
        File,
        ExternalOnly,           ///< the external logger alone, with the line's usual head
        ExternalOnlyNoHeaders,  ///< the same; ExternalLogger::writeHeader writes the head
    };

    /// Replaces all but the size limit. A file that cannot be opened gives false and changes
    /// nothing. Before a replaced external logger is deleted, clearExternalLogger waits for it.
    static bool initialize(Output output, Level level, const Data& appName,
                           const Data& fileName = {}, ExternalLogger* external = nullptr);

    static void setLevel(Level level) noexcept { sLevel.store(level, std::memory_order_relaxed); }
    static Level level() noexcept { return sLevel.load(std::memory_order_relaxed); }

    /// A file that would pass this size is renamed to NAME.old, in place of the one before, and
    /// begun anew. 0: no limit.
    static void setMaxFileSize(std::uint64_t bytes);

    /// Replaces the external logger alone.
    static void setExternalLogger(ExternalLogger* logger);

    /// Whether `logger` is the external logger in use.
    static bool isExternalLogger(const ExternalLogger* logger);

    /// Removes the external logger if it is `logger`, and waits for the calls into it that other
    /// threads are in. From inside such a call it does not wait for others that do the same.
    static void clearExternalLogger(const ExternalLogger* logger);

    static bool isOn(Level level, const Subsystem& subsystem) noexcept;

    /// Writes one line, whatever the level. LOG_AT asks first, and builds the text only if wanted.
    static void write(Level level, const Subsystem& subsystem, const char* file, int line,
                      std::string_view message);

    /// A source file without its folders, as a line names it.
    static const char* fileName(const char* path);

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

    /// `message` is as it was written, line breaks included; `messageWithHeaders` is the line of
    /// the log's own output. With ExternalOnlyNoHeaders both are the message behind what
    /// `writeHeader` wrote. True lets the log go on with its own output.
    virtual bool operator()(Log::Level level, const Subsystem& subsystem, const Data& appName,
                            const char* file, int line, const Data& message,
                            const Data& messageWithHeaders) = 0;

    /// Writes what stands before each line when the log writes no head.
    virtual void writeHeader(std::ostream&) {}
};

/// One line that is being built; its end writes it. It leaves errno as it found it.
class LogLine {
public:
    LogLine(Log::Level level, const Subsystem& subsystem, const char* file, int line);
    ~LogLine();
    LogLine(const LogLine&) = delete;
    LogLine& operator=(const LogLine&) = delete;

    std::ostream& stream();

private:
    class Buffer;
    void write();

    const int mErrno;
    std::unique_ptr<Buffer> mBuffer;
    const Log::Level mLevel;
    const Subsystem& mSubsystem;
    const char* const mFile;
    const int mLine;
};

/// LOG_AT(Err, LogSubsystem::PHONE, "no route to " << host);
#define LOG_AT(level, subsystem, text)                                                             \
    do {                                                                                           \
        if (::resip::Log::isOn(::resip::Log::level, subsystem)) [[unlikely]] {                     \
            ::resip::LogLine(::resip::Log::level, subsystem, __FILE__, __LINE__).stream() << text; \
        }                                                                                          \
    } while (false)

}  // namespace resip
