#include "ApplicationSound.h"

#include <algorithm>
#include <thread>

#include "base/Clock.h"

namespace Orvane {
namespace SipConversation {
namespace {

thread_local bool tAsks = false;

}  // namespace

bool ApplicationSound::isAskingHere() {
    return tAsks;
}

void ApplicationSound::stop() {
    if (mIsStopped) return;
    mStoppedMs = resip::Clock::monoMs();
    mIsStopped = true;
}

bool ApplicationSound::isBeingAsked() {
    const std::unique_lock lock(mAsking, std::try_to_lock);
    return !lock.owns_lock();
}

bool ApplicationSound::isInUse() {
    constexpr std::uint64_t kPatienceMs = 1000;
    return !mIsStopped || (isBeingAsked() && resip::Clock::monoMs() < mStoppedMs + kPatienceMs);
}

void ApplicationSound::waitUntilUnused() {
    while (isInUse()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

int ApplicationSound::Read(void* buffer, int length) {
    const std::lock_guard lock(mAsking);
    if (const auto former = std::exchange(mFormer, nullptr)) former->waitUntilUnused();
    if (mIsStopped) return 0;
    tAsks = true;
    const int size = mStream->read(buffer, length);
    tAsks = false;
    return std::clamp(size, 0, length);
}

int ApplicationSound::Rewind() {
    const std::lock_guard lock(mAsking);
    return mIsStopped ? -1 : mStream->rewind();
}

}  // namespace SipConversation
}  // namespace Orvane
