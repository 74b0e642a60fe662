/*
 * Opens a file only if it is a regular one of the expected size, then reads it at given offsets.
 * The descriptor belongs to the object from the moment it is open, so a file that is turned down
 * is closed by the destructor.
 */
#include "SourceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace Orvane {

std::unique_ptr<SourceFile> SourceFile::open(const std::filesystem::path& path,
                                             std::uint64_t size) {
    // A pipe without a writer must not hold us up.
    const int fd = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (fd < 0) return nullptr;
    std::unique_ptr<SourceFile> file(new SourceFile(fd, size));
    // Asks the descriptor, not the path, which might name another file by now.
    struct stat status {};
    const bool isThat = ::fstat(fd, &status) == 0 && S_ISREG(status.st_mode) &&
                        static_cast<std::uint64_t>(status.st_size) == size;
    return isThat ? std::move(file) : nullptr;
}

SourceFile::~SourceFile() {
    ::close(mFd);
}

std::size_t SourceFile::read(std::uint64_t offset, std::span<char> room) {
    std::size_t done = 0;
    // `pread` may give less than asked for, so it is repeated until the room is full, the file
    // ends or an error comes. The last two look alike to the caller: a count below `room.size()`.
    while (done < room.size()) {
        const ssize_t count =
            ::pread(mFd, room.data() + done, room.size() - done, static_cast<off_t>(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += static_cast<std::size_t>(count);
    }
    return done;
}

}  // namespace Orvane
