#include "DirectoryCall.h"

#include <sys/socket.h>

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

void DirectoryCall::setSocket(int socket) {
    std::lock_guard lock(mMutex);
    mSocket = socket;
    if (mEnd != End::Itself) ::shutdown(socket, SHUT_RDWR);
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
    mSocket = -1;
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
    ::shutdown(mSocket, SHUT_RDWR);
    if (mCancel) mCancel();
}

}  // namespace Orvane::OpenLdap
