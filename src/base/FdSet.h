#pragma once

#include <poll.h>

#include <vector>

namespace resip {

/// The descriptors that one wait looks at, however many and however large their numbers. Belongs to
/// the loop that waits; to use it again costs no memory.
class FdSet {
public:
    void clear();

    /// Asks to hear of a descriptor, as often as you like. One below 0 is left out.
    void setRead(int fd);
    void setWrite(int fd);
    /// Asks for errors alone. The others hear of them as well.
    void setExcept(int fd);
    /// There is work already: the next wait only looks.
    void returnAtOnce() { mReturnsAtOnce = true; }

    /// How many descriptors are ready, 0 when `ms` passed first, below 0 on failure (errno).
    /// A signal counts as nothing ready. A negative `ms` waits without limit. EBADF: one of the
    /// descriptors is closed; the answers for the others hold all the same.
    int wait(int ms);

    bool canRead(int fd) const;
    bool canWrite(int fd) const;
    bool hasError(int fd) const;

private:
    void ask(int fd, short events);
    short answer(int fd) const;

    std::vector<pollfd> mEntries;
    bool mReturnsAtOnce = false;
    std::vector<int> mIndexOf;  ///< by descriptor: its place in mEntries, or -1
};

}  // namespace resip
