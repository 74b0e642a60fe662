#include "DirectoryCall.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Orvane::OpenLdap {
namespace {

constexpr int kLongest = 24 * 60 * 60;

}  // namespace

DirectoryCall::~DirectoryCall() {
    end();
}

void DirectoryCall::begin(int seconds) {
    std::lock_guard lock(mMutex);
    ++mNumber;
    if (seconds <= 0) return;
    mTimer.expires_from_now(static_cast<std::uint32_t>(std::min(seconds, kLongest)) * 1000);
    mTimer.async_wait(this, 0, reinterpret_cast<void*>(mNumber));
}

void DirectoryCall::addSocket(int socket) {
    std::lock_guard lock(mMutex);
    const int duplicate = ::fcntl(socket, F_DUPFD_CLOEXEC, 0);
    mSockets.push_back({socket, duplicate});
    if (mEnd != End::Itself) ::shutdown(duplicate, SHUT_RDWR);
}

void DirectoryCall::removeSocket(int socket) {
    std::lock_guard lock(mMutex);
    std::erase_if(mSockets, [&](const Socket& known) {
        return known.original == socket && ::close(known.duplicate) == 0;
    });
}

void DirectoryCall::setCancel(std::function<void()> cancel) {
    std::lock_guard lock(mMutex);
    mCancel = std::move(cancel);
    if (mEnd != End::Itself) mCancel();
}

DirectoryCall::End DirectoryCall::end() {
    mTimer.cancel();
    std::lock_guard lock(mMutex);
    ++mNumber;  // the timer may be on its way
    for (const Socket& socket : mSockets) ::close(socket.duplicate);
    mSockets.clear();
    mCancel = nullptr;
    return mEnd == End::PhoneEnds ? mEnd : std::exchange(mEnd, End::Itself);
}

void DirectoryCall::cutForGood() {
    std::lock_guard lock(mMutex);
    cut(End::PhoneEnds);
}

void DirectoryCall::onTimer(unsigned short, void* call) {
    std::lock_guard lock(mMutex);
    if (reinterpret_cast<std::uintptr_t>(call) == mNumber && mEnd == End::Itself) {
        cut(End::TooLate);
    }
}

void DirectoryCall::cut(End reason) {
    mEnd = reason;
    for (const Socket& socket : mSockets) ::shutdown(socket.duplicate, SHUT_RDWR);
    if (mCancel) mCancel();
}

}  // namespace Orvane::OpenLdap
