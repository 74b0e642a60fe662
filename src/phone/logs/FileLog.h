#pragma once

#include <memory>
#include <string>

#include "ProcessLog.h"

namespace resip {
class Reactor;
}

namespace Orvane {

/// A phone's own log file, "logs/<name>.log" in the log directory; three older ones of 4 MB each
/// stay beside it.
///
/// In it stand the lines that the phone's threads write, those that the application writes through
/// the phone, and those of threads that belong to no phone. Phones on one worker share its lines.
class FileLog final : public LogListener {
public:
    /// `worker` and `phone` are the owners of the lines that belong here. A name that is empty, or
    /// in use by another phone, gets 16 random digits. Throws when the file cannot be opened.
    FileLog(const std::string& name, const std::string& directory, const void* worker,
            const void* phone);
    /// Returns when every line is in the file.
    ~FileLog();

private:
    class Path;
    class MyLogger;
    bool onLine(const std::shared_ptr<const LogRecord>& record) override;

    const void* const mWorker;
    const void* const mPhone;
    const std::unique_ptr<Path> mPath;
    const std::unique_ptr<MyLogger> mLogger;
    resip::Reactor& mThread;  ///< the only one that writes
};

}  // namespace Orvane
