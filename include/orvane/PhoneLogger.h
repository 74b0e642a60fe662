#pragma once

#include <orvane/Export.h>

namespace Orvane {

enum LogLevel : int {
    LogLevel_None = 0,
    LogLevel_Error = 1,
    LogLevel_Warning = 2,
    LogLevel_Info = 3,
    LogLevel_Debug = 4,
    LogLevel_Max = 5,
};

/// Hears every line of the log, one at a time, on the logger thread. The texts live as long as the
/// call. It may use the phone; the lines that this writes on its own thread do not come back to it.
class ORVANE_API PhoneLogger {
public:
    virtual ~PhoneLogger() = default;
    virtual bool operator()(LogLevel level, const char* subsystem, const char* appName,
                            const char* file, int line, const char* message,
                            const char* messageWithHeaders) = 0;
};

/// A PhoneLogger that implements this too is told when its thread begins and ends.
class ORVANE_API PhoneLoggerInternal {
public:
    virtual ~PhoneLoggerInternal() = default;
    virtual void loggerThreadStarted() = 0;
    virtual void loggerThreadStopping() = 0;
};

/// One line of the log. Every text is zero-terminated; the lengths leave the terminator out.
struct PhoneLogRecord {
    LogLevel level;
    const char* subsystem;
    const char* file;
    int line;
    const char* message;
    const char* threadId;
    unsigned subsystemLength;
    unsigned fileLength;
    unsigned messageLength;
    unsigned threadIdLength;
    const char* appName;
    unsigned appNameLength;
    const char* messageWithHeaders;
    unsigned messageWithHeadersLength;
};

class ORVANE_API PhoneLogger2 {
public:
    virtual ~PhoneLogger2() = default;
    virtual void operator()(const PhoneLogRecord* record) = 0;
};

}  // namespace Orvane
