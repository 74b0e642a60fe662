#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <memory>

#include "ProcessLog.h"

namespace resip {
class Reactor;
}

namespace Orvane {

class PhoneLogger;
class PhoneLogger2;

/// Hands the log to an application's loggers, one line at a time, on a thread of its own.
///
/// What a logger itself causes to be written on that thread does not come back to it: that would
/// never end.
class CallbackLog final : public LogListener {
public:
    CallbackLog();
    /// Returns when the loggers are out of use and their thread has ended. Not on that thread.
    ~CallbackLog();

    /// False when there is another one already. Ready once `logger` has been told of its thread.
    std::future<bool> setLogger(PhoneLogger* logger);
    /// Takes the place of the former one. Ready, with true, once that is out of use.
    std::future<bool> setLogger(PhoneLogger2* logger);

    /// No more lines; those that still wait for the PhoneLogger are dropped.
    void stop();
    /// Lets go of `token` when everything that waits has been delivered.
    void passThrough(std::shared_ptr<void> token);

    bool isCurrentThread() const;

private:
    bool onLine(const std::shared_ptr<const LogRecord>& record) override;
    void deliver(const std::shared_ptr<const LogRecord>& record);
    std::future<bool> run(std::function<bool()> change);

    resip::Reactor* const mThread;
    std::atomic<bool> mStopped{false};

    // Of that thread alone.
    PhoneLogger* mLogger = nullptr;
    PhoneLogger2* mLogger2 = nullptr;
};

}  // namespace Orvane
