#pragma once

#include <orvane/PhoneLogger.h>
#include <orvane/String.h>

namespace resip {
class Reactor;
}

namespace Orvane {

class LocalLogger;

/// One phone's switches of the process's log, and the delivery of its lines to the application.
class PhoneLogging {
public:
    /// `loggerReactor` null: the phone controls the process's log. Otherwise it leaves that alone
    /// and delivers through another phone's logger thread.
    explicit PhoneLogging(resip::Reactor* loggerReactor = nullptr);
    ~PhoneLogging();

    /// Ends the delivery of lines. Gives back the logger thread that has to be waited for, with the
    /// caller's reference on it, or null.
    resip::Reactor* shutDown();

    int setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled);
    int setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled);
    int setFileLoggingEnabled(const orv::string& id, bool enabled, const void* phone);
    int setLogDirectory(const orv::string& directory);
    int setLogLevel(LogLevel level);
    void log(LogLevel level, const orv::string& text);
    int createLocalFileLogger(const orv::string& id, bool enabled);
    int setLocalLogger(bool enabled);
    LocalLogger* getLocalLogger();
};

}  // namespace Orvane
