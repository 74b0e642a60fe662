/*
 * Switches logging for one phone: callbacks to the application, the process's file, a file of the
 * phone's own, and the level. The process-wide switches go on to ProcessLog, so they affect other
 * phones too, while mMutex guards this phone's state. A callback log is made on first use, and an
 * ended one stays in mCallbackLogs until a thread other than a logger's can destroy it. Waiting
 * for a logger happens after the mutex is released, because the logger may call back into this
 * class.
 */
#include "PhoneLogging.h"

#include <orvane/Result.h>

#include <stdexcept>

#include "CallbackLog.h"
#include "FileLog.h"
#include "MediaStackLog.h"
#include "base/LogSubsystem.h"
#include "base/Utils.h"
#include "base/trace/DebugRecordings.h"
#include "phone/PhoneInterface.h"

namespace Orvane {
namespace {

using resip::Lock;
using resip::Log;

/// What a public level means for the log, and for the trace of the media engine.
struct Levels {
    Log::Level log;
    std::uint32_t engineKinds;
};
// Indexed by the numeric value of the public level. Each row's engine mask contains all bits of
// the row before it, so a higher level never loses a kind of trace.
constexpr Levels kLevels[] = {{Log::None, 0},      {Log::Err, 0x200c},   {Log::Warning, 0x200e},
                              {Log::Info, 0x20ff}, {Log::Debug, 0x28ff}, {Log::Stack, 0x29ff}};

/// A user's identifier as part of a file name. Throws for one that points out of its folder.
std::string fileNameOf(const orv::string& id) {
    std::string name = id.c_str();
    // The added slashes let one search find \"..\" at the start, in the middle and at the end:
    // \"..\" and \"a/../b\" throw, \"a..b\" passes. It has to come before the replacement below,
    // which turns \"a/b\" into \"a_b\" and leaves no slash to find.
    if (("/" + name + "/").find("/../") != std::string::npos) {
        throw std::invalid_argument("\"" + name + "\" cannot name a file");
    }
    std::replace(name.begin(), name.end(), '/', '_');
    return name;
}

/// Turns what `work` throws into a line and a result code.
template <typename Work>
int guarded(const char* what, Work work) {
    try {
        work();
        return 0;
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::PHONE, what << " failed: " << error.what());
        return kFailed;
    }
}

}  // namespace

PhoneLogging::PhoneLogging(const void* worker, bool controlsLog)
    : mWorker(worker), mControlsLog(controlsLog) {}

PhoneLogging::~PhoneLogging() {
    endCallbacks();
}

// ---- Callbacks

int PhoneLogging::setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled) {
    // Switching off ends the callbacks of both kinds of logger, whichever one is passed.
    return enabled ? enableCallbacks(logger) : endCallbacks();
}

int PhoneLogging::setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled) {
    return enabled ? enableCallbacks(logger) : endCallbacks();
}

template <typename Logger>
int PhoneLogging::enableCallbacks(Logger* logger) {
    std::future<bool> accepted;
    {
        Lock lock(mMutex);
        if (!logger || !startCallbacks()) return kFailed;
        accepted = mCallbacks->setLogger(logger);
    }
    // Waited for without the lock, since a logger that is being told of its thread may call in
    // here. False means that another PhoneLogger is already set.
    return accepted.get() ? 0 : kFailed;
}

/// False when no line would ever arrive.
bool PhoneLogging::startCallbacks() {
    // Another phone may have become the reader meanwhile, or a file may have replaced it; then
    // this log is still here but hears nothing.
    if (mCallbacks) return ProcessLog::instance().isReader(*mCallbacks);
    if (!mControlsLog || mLocalLogger) return false;
    mCallbacks = mCallbackLogs.emplace_back(std::make_unique<CallbackLog>()).get();
    ProcessLog::instance().setReader(*mCallbacks);
    MediaStackLog::start();
    return true;
}

int PhoneLogging::endCallbacks() {
    std::vector<std::unique_ptr<CallbackLog>> ended;  // destroyed, and waited for, without the lock
    Lock lock(mMutex);
    if (mCallbacks) std::exchange(mCallbacks, nullptr)->stop();
    // A logger's own thread cannot wait for its own end, so there the logs stay for a later call
    // or the destructor. isLoggerThread locks mMutex again, which therefore has to be recursive.
    if (!isLoggerThread()) ended.swap(mCallbackLogs);
    return 0;
}

void PhoneLogging::stopCallbacks(std::function<void()> then) {
    // Whoever lets go of this last calls `then`: a logger's thread, or we when there is none.
    const std::shared_ptr<void> last(nullptr, [then = std::move(then)](void*) { then(); });
    Lock lock(mMutex);
    // Keeps startCallbacks from making a new log after `then` has been promised that no logger is
    // called again.
    mControlsLog = false;
    if (mCallbacks) std::exchange(mCallbacks, nullptr)->stop();
    // Each log holds a copy of the token. With two logs there are three holders, and `then` runs
    // once, when the third lets go; our own copy goes after the lock is released.
    for (const auto& log : mCallbackLogs) log->passThrough(last);
}

bool PhoneLogging::isLoggerThread() const {
    Lock lock(mMutex);
    return std::any_of(mCallbackLogs.begin(), mCallbackLogs.end(),
                       [](const auto& log) { return log->isCurrentThread(); });
}

// ---- Files

int PhoneLogging::setLogDirectory(const orv::string& directory) {
    return guarded("Setting the log directory", [&] {
        const std::string path = directory.c_str();
        if (!path.empty() && !Utils::createDirectory(path.c_str(), true)) {
            throw std::runtime_error("cannot create " + path);
        }
        webrtc_recon::setAudioProcessingLogDirectory(path);
        Lock lock(mMutex);
        mDirectory = path;
    });
}

int PhoneLogging::setFileLoggingEnabled(const orv::string& id, bool enabled, const void* phone) {
    // Ends the file of the whole process, even if another phone started it.
    if (!enabled) {
        ProcessLog::instance().endFile();
        return 0;
    }
    return guarded("Logging to a file", [&] {
        std::ostringstream path;
        {
            Lock lock(mMutex);
            path << mDirectory;
        }
        path << "Orvane_" << fileNameOf(id) << "_" << phone << ".log";
        if (!ProcessLog::instance().useFile(path.str())) {
            throw std::runtime_error("cannot write " + path.str());
        }
        MediaStackLog::start();
        PhoneInterface::logBuildInfo();
    });
}

int PhoneLogging::createLocalFileLogger(const orv::string& id, bool enabled) {
    if (!enabled) return 0;
    return guarded("Creating a phone's own log file", [&] {
        Lock lock(mMutex);
        if (mFile) return;
        LOG_AT(Debug, LogSubsystem::PHONE, "About to create a per user log for id " << id);
        // May throw, so it comes before the other changes: a failure leaves the phone's callbacks
        // and marker as they were. `this` is the same owner that log sets for the application's
        // lines.
        mFile = std::make_unique<FileLog>(fileNameOf(id), mDirectory, mWorker, this);
        if (!mLocalLogger) mLocalLogger = std::make_unique<LocalLogger>();
        mControlsLog = false;
        MediaStackLog::start();
    });
}

int PhoneLogging::setLocalLogger(bool enabled) {
    Lock lock(mMutex);
    if (mFile) return kFailed;
    // Never replaced or reset once made, so a pointer from getLocalLogger holds as long as this
    // object.
    if (enabled && !mLocalLogger) mLocalLogger = std::make_unique<LocalLogger>();
    return 0;
}

LocalLogger* PhoneLogging::getLocalLogger() {
    Lock lock(mMutex);
    return mLocalLogger.get();
}

// ---- Level and text

int PhoneLogging::setLogLevel(LogLevel level) {
    // A negative level becomes a huge index, so the one comparison below turns it away too.
    const auto index = static_cast<unsigned>(level);
    if (index >= std::size(kLevels)) {
        LOG_AT(Err, LogSubsystem::PHONE, "Set log level failed");
        return kFailed;
    }
    ProcessLog::setLevel(kLevels[index].log, kLevels[index].engineKinds);
    LOG_AT(Info, LogSubsystem::PHONE, "Log level set to: " << index);
    return 0;
}

void PhoneLogging::log(LogLevel level, const orv::string& text) {
    if (level == LogLevel_None || level == LogLevel_Max) return;
    const bool known = level > LogLevel_None && level < LogLevel_Max;
    // A value outside the enumeration, such as -1, is written as Debug and never used as an index.
    const Log::Level at = known ? kLevels[level].log : Log::Debug;
    if (!Log::isOn(at, LogSubsystem::EXTERNAL)) return;
    // Puts the line into this phone's own file and keeps it out of those of other phones, until
    // the function returns.
    const LogOwner owner(this);
    Log::write(at, LogSubsystem::EXTERNAL, __FILE__, __LINE__,
               std::string_view(text.c_str(), text.size()));
}

}  // namespace Orvane
