/*
 * Holds the output settings of the process's one log and spreads its lines to listeners. Changes
 * of output run one at a time under mOutputMutex, with mListenersMutex taken inside it where the
 * reader or the listeners change. A line comes in through operator(), which copies it into a
 * shared record and offers that to the reader and each listener under mListenersMutex alone. A
 * file and a reader exclude each other: setting up one drops the other.
 */
#include "ProcessLog.h"

#include <sys/resource.h>

#include <algorithm>

#include "base/ThreadIf.h"
#include "base/trace/Trace.h"

namespace Orvane {
namespace {

using resip::Log;

constexpr char kAppName[] = "Orvane";
constexpr std::uint64_t kMaxFileSize = 500'000'000;
constexpr std::uint32_t kUsualEngineKinds = 0x20ff;

/// Beyond the user's own limit (`ulimit -f`) a line would end the application that writes it.
std::uint64_t maxFileSize() {
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // With a user limit of 100'000'000 bytes the result is that limit; with none, it is
    // kMaxFileSize.
    return std::min<std::uint64_t>(kMaxFileSize, limit.rlim_cur);
}

}  // namespace

ProcessLog& ProcessLog::instance() {
    static auto& log = *new ProcessLog;
    return log;
}

void ProcessLog::setLevel(Log::Level level, std::uint32_t engineKinds) {
    webrtc::Trace::setMask(engineKinds);
    Log::setLevel(level);
}

// ---- Output

/// Null when nobody listens: the log then copies no line for us.
resip::ExternalLogger* ProcessLog::hook() {
    // Needs mOutputMutex. Every change to these two is made under it, so reading them here takes
    // no second lock.
    return mReader || !mListeners.empty() ? this : nullptr;
}

void ProcessLog::silenceUnlessHeard() {
    if (!hook()) setLevel(Log::None, 0);
}

bool ProcessLog::useFile(const std::string& path) {
    std::lock_guard lock(mOutputMutex);
    if (!mHasFile) {
        // Leaves before mReader is touched, so a reader goes on when the file cannot be opened.
        if (!Log::initialize(Log::Output::File, Log::Debug, kAppName, path, hook())) return false;
        Log::setMaxFileSize(maxFileSize());
        mHasFile = true;
        std::lock_guard listenersLock(mListenersMutex);
        mReader = nullptr;
    }
    setLevel(Log::Debug, kUsualEngineKinds);
    return true;
}

void ProcessLog::endFile() {
    std::lock_guard lock(mOutputMutex);
    if (mHasFile.exchange(false)) {
        Log::initialize(Log::Output::ExternalOnlyNoHeaders, Log::level(), kAppName, {}, hook());
    }
    silenceUnlessHeard();
}

void ProcessLog::setReader(LogListener& reader) {
    std::lock_guard lock(mOutputMutex);
    {
        std::lock_guard listenersLock(mListenersMutex);
        mReader = &reader;
    }
    mHasFile = false;
    Log::initialize(Log::Output::ExternalOnlyNoHeaders, Log::Stack, kAppName, {}, hook());
    setLevel(Log::Stack, kUsualEngineKinds);
}

bool ProcessLog::isReader(const LogListener& listener) const {
    std::lock_guard lock(mListenersMutex);
    return mReader == &listener;
}

void ProcessLog::addListener(LogListener& listener) {
    std::lock_guard lock(mOutputMutex);
    {
        std::lock_guard listenersLock(mListenersMutex);
        mListeners.push_back(&listener);
    }
    Log::setExternalLogger(this);
}

void ProcessLog::remove(LogListener& listener) {
    std::lock_guard lock(mOutputMutex);
    bool wasReader = false;
    {
        // operator() holds this mutex while it calls onLine, so getting it means that no such call
        // is running. A listener that called remove from onLine would wait for itself.
        std::lock_guard listenersLock(mListenersMutex);
        std::erase(mListeners, &listener);
        wasReader = mReader == &listener;
        if (wasReader) mReader = nullptr;
    }
    // Not for a mere listener: the log may be going to a file, which still needs its level.
    if (wasReader) silenceUnlessHeard();
    if (!hook()) Log::clearExternalLogger(this);
}

// ---- Lines

bool ProcessLog::operator()(Log::Level level, const resip::Subsystem& subsystem,
                            const resip::Data& appName, const char* file, int line,
                            const resip::Data& message, const resip::Data&) {
    // Made on the writing thread, because the thread's number and LogOwner::current() would be
    // those of another one later.
    const auto record = std::make_shared<const LogRecord>(
        LogRecord{level, std::string(subsystem.name()), appName.toString(), Log::fileName(file),
                  line, message.toString(), resip::thisThreadId(), std::chrono::system_clock::now(),
                  LogOwner::current()});
    std::lock_guard lock(mListenersMutex);
    bool taken = mReader && mReader->onLine(record);
    // `|=` does not short-circuit, so each listener is asked even after one has taken the line.
    for (LogListener* listener : mListeners) taken |= listener->onLine(record);
    // True lets the log write the line itself: to the file if there is one, or when nobody took
    // it, as with a line from a logger's own thread.
    return mHasFile || !taken;
}

}  // namespace Orvane
