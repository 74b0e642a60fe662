#include "ModuleThread.h"

#include <algorithm>
#include <chrono>

#include "base/ThreadIf.h"

namespace webrtc {
inline namespace engine {

ModuleThread::~ModuleThread() {
    if (!mThread.joinable()) return;
    {
        const std::lock_guard lock(mMutex);
        mModules.clear();
    }
    mChanged.notify_all();
    mThread.join();
}

void ModuleThread::add(Module& module) {
    const std::lock_guard owner(mOwner);
    const std::lock_guard lock(mMutex);
    mModules.push_back(&module);
    mHasNewModule = true;
    mChanged.notify_all();
    if (!mThread.joinable()) mThread = std::thread([this] { run(); });
}

void ModuleThread::remove(Module& module) {
    const std::lock_guard owner(mOwner);
    std::unique_lock lock(mMutex);
    std::erase(mModules, &module);
    mChanged.wait(lock, [&] { return mCalled != &module; });
    if (!mModules.empty() || !mThread.joinable()) return;
    lock.unlock();
    mChanged.notify_all();
    mThread.join();
}

void ModuleThread::run() {
    resip::nameThisThread(mName.c_str());
    auto next = std::chrono::steady_clock::now();
    std::unique_lock lock(mMutex);
    while (!mModules.empty()) {
        mHasNewModule = false;
        // A module may go while another is called; those that stay are called at the next round.
        for (std::size_t i = 0; i < mModules.size(); ++i) {
            mCalled = mModules[i];
            lock.unlock();
            mCalled->process();
            lock.lock();
            mCalled = nullptr;
            mChanged.notify_all();
        }
        // A round for a new module alone does not put off the next one.
        const auto now = std::chrono::steady_clock::now();
        next = std::clamp(next + mPeriod, now, now + mPeriod);
        mChanged.wait_until(lock, next, [this] { return mModules.empty() || mHasNewModule; });
    }
}

}  // namespace engine
}  // namespace webrtc
