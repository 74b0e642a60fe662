#include "LogOutput.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <utility>

namespace resip {

void LogOutput::useConsole() {
    std::lock_guard lock(mMutex);
    if (mFd != STDERR_FILENO) ::close(std::exchange(mFd, STDERR_FILENO));
    mFileName.clear();
}

bool LogOutput::useFile(const Data& name) {
    std::lock_guard lock(mMutex);
    if (!open(name)) return false;
    mFileName = name;
    return true;
}

bool LogOutput::open(const Data& name) {
    const int fd = ::open(name.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0640);
    if (fd < 0) return false;
    if (mFd != STDERR_FILENO) ::close(mFd);
    mFd = fd;
    struct stat status {};
    mSize = ::fstat(fd, &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
    return true;
}

void LogOutput::setMaxFileSize(std::uint64_t bytes) {
    std::lock_guard lock(mMutex);
    mMaxSize = bytes;
}

void LogOutput::append(std::string_view lines) {
    std::lock_guard lock(mMutex);
    if (!mFileName.empty() && mMaxSize && mSize && mSize + lines.size() > mMaxSize) rollOver();
    mSize += lines.size();
    while (!lines.empty()) {
        const auto written = ::write(mFd, lines.data(), lines.size());
        if (written < 0 && errno != EINTR) return;  // a full disk: there is nobody to tell
        if (written > 0) lines.remove_prefix(static_cast<std::size_t>(written));
    }
}

void LogOutput::rollOver() {
    // Where the folder does not allow it, the file goes on and this is tried again a size later.
    // So it is without a descriptor for the next one: by then the file has its other name.
    mSize = 0;
    if (std::rename(mFileName.c_str(), (mFileName + ".old").c_str()) == 0 || errno == ENOENT) {
        open(mFileName);
    }
}

}  // namespace resip
