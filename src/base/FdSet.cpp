#include "FdSet.h"

#include <cerrno>

namespace resip {

void FdSet::clear() {
    for (const auto& entry : mEntries) mIndexOf[static_cast<std::size_t>(entry.fd)] = -1;
    mEntries.clear();
}

pollfd& FdSet::entry(int fd) {
    const auto position = static_cast<std::size_t>(fd);
    if (position >= mIndexOf.size()) mIndexOf.resize(position + 1, -1);
    if (mIndexOf[position] < 0) {
        mIndexOf[position] = static_cast<int>(mEntries.size());
        mEntries.push_back({fd, 0, 0});
    }
    return mEntries[static_cast<std::size_t>(mIndexOf[position])];
}

void FdSet::setRead(int fd) { entry(fd).events |= POLLIN; }
void FdSet::setWrite(int fd) { entry(fd).events |= POLLOUT; }
void FdSet::setExcept(int fd) { entry(fd).events |= POLLPRI; }

int FdSet::wait(int ms) {
    const int ready = ::poll(mEntries.data(), mEntries.size(), ms);
    if (ready >= 0 || errno != EINTR) return ready;
    for (auto& entry : mEntries) entry.revents = 0;
    return 0;
}

short FdSet::ready(int fd) const {
    const auto position = static_cast<std::size_t>(fd);
    if (position >= mIndexOf.size() || mIndexOf[position] < 0) return 0;
    return mEntries[static_cast<std::size_t>(mIndexOf[position])].revents;
}

// A closed or broken connection is readable: the read tells what happened.
bool FdSet::canRead(int fd) const { return ready(fd) & (POLLIN | POLLHUP | POLLERR); }
bool FdSet::canWrite(int fd) const { return ready(fd) & (POLLOUT | POLLERR); }
bool FdSet::hasError(int fd) const { return ready(fd) & (POLLERR | POLLNVAL); }

}  // namespace resip
