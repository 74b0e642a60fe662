/*
 * Wraps poll for a loop that clears the set, asks for descriptors, waits, then reads the answers.
 * mIndexOf leads from a descriptor to its entry in mEntries without a search, and both must change
 * together. Answers hold until the next wait or clear.
 */
#include "FdSet.h"

#include <algorithm>
#include <cerrno>

namespace resip {

void FdSet::clear() {
    // Resets just the slots in use, so the cost follows the entries and not the highest
    // descriptor.
    for (const auto& entry : mEntries) mIndexOf[static_cast<std::size_t>(entry.fd)] = -1;
    mEntries.clear();
    mReturnsAtOnce = false;
}

void FdSet::ask(int fd, short events) {
    if (fd < 0) return;
    const auto place = static_cast<std::size_t>(fd);
    if (place >= mIndexOf.size()) mIndexOf.resize(place + 1, -1);
    if (mIndexOf[place] < 0) {
        mIndexOf[place] = static_cast<int>(mEntries.size());
        mEntries.push_back({fd, 0, 0});
    }
    // Asking for read and then write leaves one entry with both events.
    pollfd& entry = mEntries[static_cast<std::size_t>(mIndexOf[place])];
    entry.events = static_cast<short>(entry.events | events);
}

void FdSet::setRead(int fd) {
    ask(fd, POLLIN);
}
void FdSet::setWrite(int fd) {
    ask(fd, POLLOUT);
}
// Not POLLPRI: nobody reads urgent data, so a peer could keep the loop spinning with one byte of
// it.
void FdSet::setExcept(int fd) {
    ask(fd, 0);
}

int FdSet::wait(int ms) {
    const int ready = ::poll(mEntries.data(), mEntries.size(), mReturnsAtOnce ? 0 : ms);
    if (ready < 0) {
        // After a failed poll, revents may still hold the answers of an earlier wait.
        for (auto& entry : mEntries) entry.revents = 0;
        return errno == EINTR ? 0 : ready;
    }
    // poll counts a closed descriptor as ready instead of failing, so the failure is made here.
    const auto isClosed = [](const pollfd& entry) { return (entry.revents & POLLNVAL) != 0; };
    if (ready > 0 && std::any_of(mEntries.begin(), mEntries.end(), isClosed)) {
        errno = EBADF;
        return -1;
    }
    return ready;
}

short FdSet::answer(int fd) const {
    // A negative descriptor turns into a huge index and so gets 0, like one never asked for.
    const auto place = static_cast<std::size_t>(fd);
    if (place >= mIndexOf.size() || mIndexOf[place] < 0) return 0;
    return mEntries[static_cast<std::size_t>(mIndexOf[place])].revents;
}

// A broken connection can be read and written: the call tells what happened.
bool FdSet::canRead(int fd) const {
    return answer(fd) & (POLLIN | POLLHUP | POLLERR);
}
bool FdSet::canWrite(int fd) const {
    return answer(fd) & (POLLOUT | POLLHUP | POLLERR);
}
bool FdSet::hasError(int fd) const {
    return answer(fd) & (POLLERR | POLLNVAL);
}

}  // namespace resip
