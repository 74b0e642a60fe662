#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>

#include "DeadlineTimer.h"
#include "ReactorBinded.h"

namespace Orvane::Utils {

/// Runs a function on a reactor at most once per interval. Any thread may ask; the owner ends it
/// with `releaseOnReactor`.
class ThrottledInvoker final : public resip::DeadlineTimerHandler, public resip::ReactorBinded {
public:
    enum class WhilePending { Refuse, Replace };

    ThrottledInvoker(resip::Reactor* reactor, std::uint32_t intervalMs);

    /// Runs `function` at once when the last run lies more than an interval back, otherwise one
    /// interval from now. While an earlier request still waits, the new one is refused (false) or
    /// takes its place.
    bool invoke(std::function<void()> function, WhilePending whilePending = WhilePending::Refuse);

private:
    ~ThrottledInvoker() override = default;
    void release() override { delete this; }
    void onTimer(unsigned short, void*) override { invokeNow(); }
    void startTimer();
    void invokeNow();

    resip::Reactor* const mReactor;
    const std::uint32_t mIntervalMs;
    resip::DeadlineTimer mTimer;
    std::mutex mMutex;               ///< callers against the reactor: guards the rest
    std::function<void()> mWaiting;  ///< empty: nothing waits
    std::optional<std::uint64_t> mLastInvokeMs;
};

}  // namespace Orvane::Utils
