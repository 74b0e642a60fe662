#pragma once

#include <unistd.h>

#include <cstdint>
#include <mutex>
#include <string_view>

#include "Data.h"

namespace resip {

/// Where the log's own lines go: standard error, or a file. The log owns it; any thread.
class LogOutput {
public:
    void useConsole();
    /// Appends to this file from now on. False when it cannot be opened: nothing changes then.
    bool useFile(const Data& name);

    /// A file that would pass this size is renamed to NAME.old, in place of the one before, and
    /// begun anew. 0: no limit.
    void setMaxFileSize(std::uint64_t bytes);

    /// Writes complete lines, all at once.
    void append(std::string_view lines);

private:
    bool open(const Data& name);
    void rollOver();

    std::mutex mMutex;
    int mFd = STDERR_FILENO;
    Data mFileName;  ///< empty for the console
    std::uint64_t mSize = 0;
    std::uint64_t mMaxSize = 0;
};

}  // namespace resip
