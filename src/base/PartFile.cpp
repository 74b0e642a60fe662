#include "PartFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "Random.h"

namespace Orvane {
namespace {

/// A file without a name goes with the process, even if that is killed. Not every file system has
/// them, and only /proc can name them later.
int makeNameless(const std::filesystem::path& folder) {
    if (::access("/proc/self/fd", X_OK) != 0) return -1;
    return ::open(folder.empty() ? "." : folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0666);
}

}  // namespace

PartFile::PartFile(std::filesystem::path path, std::optional<std::uint64_t> size)
    : mPath(std::move(path)),
      mPart(mPath.parent_path() / (".orvane-" + resip::Random::cryptoHex(8).toString() + ".part")),
      mSize(size),
      mFd(makeNameless(mPath.parent_path())),
      mHasName(mFd < 0) {
    if (mHasName) mFd = ::open(mPart.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
}

PartFile::~PartFile() {
    if (mFd >= 0) ::close(mFd);
    if (!mIsStored && mHasName && mFd != kNone) ::unlink(mPart.c_str());
}

bool PartFile::isReady() const {
    if (mFd < 0) return false;
    if (!mSize || *mSize == 0) return true;
    // A file system that cannot reserve finds out on the way.
    return ::fallocate(mFd, 0, 0, static_cast<off_t>(*mSize)) == 0 || errno == EOPNOTSUPP;
}

bool PartFile::write(std::uint64_t offset, std::span<const char> bytes) {
    if (mSize && offset + bytes.size() > *mSize) return false;
    while (!bytes.empty()) {
        const ssize_t count = ::pwrite(mFd, bytes.data(), bytes.size(), static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        offset += static_cast<std::uint64_t>(count);
        bytes = bytes.subspan(static_cast<std::size_t>(count));
        mEnd = std::max(mEnd, offset);
    }
    return true;
}

/// That beside its place: only renaming can take a name from another file.
bool PartFile::takeName() {
    if (mHasName) return true;
    const std::string file = "/proc/self/fd/" + std::to_string(mFd);
    mHasName = ::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, mPart.c_str(), AT_SYMLINK_FOLLOW) == 0;
    return mHasName;
}

bool PartFile::finish() {
    if ((mSize && mEnd != *mSize) || !takeName()) return false;
    mIsStored =
        ::close(std::exchange(mFd, kClosed)) == 0 && ::rename(mPart.c_str(), mPath.c_str()) == 0;
    return mIsStored;
}

void PartFile::keep() {
    if (mFd < 0 || mEnd == 0) return;
    // Without what was reserved.
    mIsStored =
        ::ftruncate(mFd, static_cast<off_t>(mEnd)) == 0 && takeName() &&
        ::renameat2(AT_FDCWD, mPart.c_str(), AT_FDCWD, mPath.c_str(), RENAME_NOREPLACE) == 0;
}

}  // namespace Orvane
