#pragma once

#include <orvane/PhoneLogger.h>
#include <orvane/String.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/Mutex.h"

namespace Orvane {

class CallbackLog;
class FileLog;

/// Marks a phone that logs for itself alone.
class LocalLogger {
public:
    virtual ~LocalLogger() = default;
};

/// One phone's switches of the log. What they mean stands at Phone and PhoneInternal.
///
/// Any thread, a logger inside its call included.
class PhoneLogging {
public:
    /// `worker` owns the lines of the phone's threads, see LogOwner. A phone that does not control
    /// the log cannot have it delivered to a logger.
    PhoneLogging(const void* worker, bool controlsLog);
    /// Waits for the loggers and for the phone's own file: not on the worker.
    ~PhoneLogging();

    /// Calls `then`, here or on the logger thread, when no logger of the phone is inside a call any
    /// more and none will be called again. Does not wait: a logger may be using the worker.
    void stopCallbacks(std::function<void()> then);
    bool isLoggerThread() const;

    int setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled);
    int setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled);
    int setFileLoggingEnabled(const orv::string& id, bool enabled, const void* phone);
    int setLogDirectory(const orv::string& directory);
    int setLogLevel(LogLevel level);
    void log(LogLevel level, const orv::string& text);
    int createLocalFileLogger(const orv::string& id, bool enabled);
    int setLocalLogger(bool enabled);
    LocalLogger* getLocalLogger();

private:
    template <typename Logger>
    int enableCallbacks(Logger* logger);
    int endCallbacks();
    bool startCallbacks();

    const void* const mWorker;

    mutable resip::Mutex mMutex;  ///< guards the rest; never held while a logger is waited for
    bool mControlsLog;
    std::string mDirectory;
    CallbackLog* mCallbacks = nullptr;  ///< while callback logging is on
    /// With those that a logger itself ended: it could not wait for the end of its own call.
    std::vector<std::unique_ptr<CallbackLog>> mCallbackLogs;
    std::unique_ptr<FileLog> mFile;
    std::unique_ptr<LocalLogger> mLocalLogger;
};

}  // namespace Orvane
