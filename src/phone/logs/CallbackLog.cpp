/*
 * Carries log lines from the threads that write them to an application's loggers. onLine posts
 * each record to a reactor thread, where deliver formats it and calls the loggers. The logger
 * pointers are touched on that thread alone, so setLogger changes them through run and they need
 * no lock. The destructor first cuts the supply of lines with stop, then tells the logger that its
 * thread is ending, and lets go of the thread last.
 */
#include "CallbackLog.h"

#include <orvane/PhoneLogger.h>

#include "phone/BuildInfo.h"
#include "reactor/Reactor.h"

namespace Orvane {
namespace {

using resip::Log;

LogLevel publicLevel(Log::Level level) {
    switch (level) {
        case Log::Crit:
        case Log::Err:
            return LogLevel_Error;
        case Log::Warning:
            return LogLevel_Warning;
        case Log::Info:
            return LogLevel_Info;
        case Log::Debug:
            return LogLevel_Debug;
        case Log::Stack:
            return LogLevel_Max;
        default:
            return LogLevel_None;
    }
}

unsigned length(std::string_view text) {
    return static_cast<unsigned>(text.size());
}

}  // namespace

CallbackLog::CallbackLog() : mThread(new resip::Reactor("Orvane_LoggerThread")) {
    mThread->addRef();
    mThread->start();
}

CallbackLog::~CallbackLog() {
    stop();
    // Uses `this` and reads mLogger on the logger thread, so it has to be over before the members
    // go.
    mThread->execute(resip::makeStaticReadCallback([this] {
        if (auto* told = dynamic_cast<PhoneLoggerInternal*>(mLogger)) told->loggerThreadStopping();
    }));
    mThread->release();
}

bool CallbackLog::isCurrentThread() const {
    return mThread->isCurrentThread();
}

/// On the logger thread; at once when called there. What `change` throws is in the result.
std::future<bool> CallbackLog::run(std::function<bool()> change) {
    std::packaged_task<bool()> task(std::move(change));
    // Taken before the task is moved into a callback, which leaves `task` without a state to give
    // one from.
    auto result = task.get_future();
    // A caller on the logger thread that waited for a posted task would block the very thread that
    // has to run it.
    if (isCurrentThread()) {
        task();
    } else {
        mThread->post(resip::makeStaticReadCallback(std::move(task)));
    }
    return result;
}

std::future<bool> CallbackLog::setLogger(PhoneLogger* logger) {
    return run([this, logger] {
        // A different logger is refused; the same one again counts as success and is not told of
        // its thread twice.
        if (mLogger) return mLogger == logger;
        mLogger = logger;
        if (auto* told = dynamic_cast<PhoneLoggerInternal*>(logger)) told->loggerThreadStarted();
        return true;
    });
}

std::future<bool> CallbackLog::setLogger(PhoneLogger2* logger) {
    return run([this, logger] {
        mLogger2 = logger;
        return true;
    });
}

void CallbackLog::stop() {
    // Waits for an onLine in progress, so the log posts no record after this. mStopped then deals
    // with those already queued.
    ProcessLog::instance().remove(*this);
    mStopped = true;
}

void CallbackLog::passThrough(std::shared_ptr<void> token) {
    mThread->post(resip::makeStaticReadCallback([token = std::move(token)] {}));
}

bool CallbackLog::onLine(const std::shared_ptr<const LogRecord>& record) {
    return !isCurrentThread() &&
           mThread->post(resip::makeReadCallback(&CallbackLog::deliver, this, record));
}

void CallbackLog::deliver(const std::shared_ptr<const LogRecord>& record) {
    const LogLevel level = publicLevel(record->level);
    const std::string threadId = std::to_string(record->threadId);
    const std::string message =
        std::string(BuildInfo::kBuildStamp) + " t" + threadId + " " + record->message;
    // Read anew for each record, so that a stop from another thread counts from the next one on.
    // The PhoneLogger2 below still gets what was queued.
    if (mLogger && !mStopped) {
        (*mLogger)(level, record->subsystem.c_str(), record->appName.c_str(), record->file,
                   record->line, message.c_str(), message.c_str());
    }
    if (mLogger2) {
        const PhoneLogRecord line{
            .level = level,
            .subsystem = record->subsystem.c_str(),
            .file = record->file,
            .line = record->line,
            .message = message.c_str(),
            .threadId = threadId.c_str(),
            .subsystemLength = length(record->subsystem),
            .fileLength = length(record->file),
            .messageLength = length(message),
            .threadIdLength = length(threadId),
            .appName = record->appName.c_str(),
            .appNameLength = length(record->appName),
            .messageWithHeaders = message.c_str(),
            .messageWithHeadersLength = length(message),
        };
        (*mLogger2)(&line);
    }
}

}  // namespace Orvane
