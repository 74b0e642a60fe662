#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/Log.h"

namespace Orvane {

/// One line of the log on its way to another thread.
struct LogRecord {
    resip::Log::Level level;
    std::string subsystem;
    std::string appName;
    const char* file;  ///< without its folder
    int line;
    std::string message;
    unsigned threadId;
    std::chrono::system_clock::time_point time;
    const void* owner;  ///< see LogOwner; null: nobody's line
};

/// Somebody who wants the lines of the log.
class LogListener {
public:
    /// On the thread that writes the line, with a lock held: pass it on and return whether you did.
    virtual bool onLine(const std::shared_ptr<const LogRecord>& record) = 0;

protected:
    ~LogListener() = default;
};

/// Says whose lines the calling thread writes, for as long as the object lives: a phone's worker
/// stands for all phones on it. A module marks every thread that it starts for a phone.
class LogOwner {
public:
    explicit LogOwner(const void* owner) : mFormer(std::exchange(sCurrent, owner)) {}
    ~LogOwner() { sCurrent = mFormer; }
    LogOwner(const LogOwner&) = delete;
    LogOwner& operator=(const LogOwner&) = delete;

    /// The same until the thread ends.
    static void setForThread(void* owner) { sCurrent = owner; }
    static const void* current() { return sCurrent; }

private:
    static inline thread_local const void* sCurrent = nullptr;
    const void* const mFormer;
};

/// The process's one log as phones switch it: a level, and either a file or a reader that gets
/// every line. The last phone to switch it decides for all.
///
/// Never destroyed, for lines come from any thread until the process ends.
class ProcessLog final : public resip::ExternalLogger {
public:
    static ProcessLog& instance();

    /// How much goes into the log, and which kinds of trace the media engine adds.
    static void setLevel(resip::Log::Level level, std::uint32_t engineKinds);

    /// Writes the log to a new file at `path`, or goes on with the one that is in use. False, and
    /// nothing changed, when the file cannot be opened.
    bool useFile(const std::string& path);
    void endFile();

    /// Gives the log to `reader`, in place of a file or another reader.
    void setReader(LogListener& reader);
    bool isReader(const LogListener& listener) const;

    /// Tells `listener` of every line as well, wherever the log goes. A line that somebody takes
    /// does not go to the console.
    void addListener(LogListener& listener);

    /// Removes a reader or listener. No call into it runs any more when this returns.
    void remove(LogListener& listener);

private:
    ProcessLog() = default;
    bool operator()(resip::Log::Level level, const resip::Subsystem& subsystem,
                    const resip::Data& appName, const char* file, int line,
                    const resip::Data& message, const resip::Data& messageWithHeaders) override;
    resip::ExternalLogger* hook();
    void silenceUnlessHeard();

    std::mutex mOutputMutex;  ///< one change of output or listeners at a time
    std::atomic<bool> mHasFile{false};

    mutable std::mutex mListenersMutex;  ///< held while they hear a line; taken after the other
    std::vector<LogListener*> mListeners;
    LogListener* mReader = nullptr;
};

}  // namespace Orvane
