#pragma once

#include <poll.h>

#include <vector>

namespace resip {

/// The descriptors that one wait looks at, however many and however large their numbers.
class FdSet {
public:
    void clear();
    void setRead(int fd);
    void setWrite(int fd);
    void setExcept(int fd);

    /// How many descriptors are ready, 0 when `ms` passed first, below 0 on failure (errno).
    /// A signal counts as nothing ready. A negative `ms` waits without limit.
    int wait(int ms);

    bool canRead(int fd) const;
    bool canWrite(int fd) const;
    bool hasError(int fd) const;

private:
    pollfd& entry(int fd);
    short ready(int fd) const;

    std::vector<pollfd> mEntries;
    std::vector<int> mIndexOf;  ///< by descriptor: its place in mEntries, or -1
};

}  // namespace resip
