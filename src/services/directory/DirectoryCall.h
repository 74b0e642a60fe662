#pragma once

#include <functional>
#include <mutex>

#include "reactor/DeadlineTimer.h"

namespace Orvane::OpenLdap {

/// What the thread of a directory is doing, for those who have to end it. libldap cannot be asked
/// to stop: it returns when the socket that it waits for is cut.
class DirectoryCall final : public resip::DeadlineTimerHandler {
public:
    enum class End { Itself, TooLate, PhoneEnds };

    explicit DirectoryCall(resip::Reactor* worker) : mTimer(worker) {}
    ~DirectoryCall();

    // ---- Directory thread.

    /// A call begins that may take so many seconds; 0: without limit.
    void begin(int seconds);
    /// What it waits for: open until the call ends.
    void setSocket(int socket);
    /// What else ends it. On any thread, and at once when the call has been cut already.
    void setCancel(std::function<void()> cancel);
    /// How it ended.
    End end();

    // ---- Worker.

    /// Ends this call, and each that follows as soon as it begins.
    void cutForGood();

private:
    void onTimer(unsigned short, void* call) override;
    void cut(End reason);

    resip::DeadlineTimer mTimer;

    std::mutex mMutex;  ///< the directory thread against the worker
    std::uintptr_t mNumber = 0;
    End mEnd = End::Itself;
    int mSocket = -1;
    std::function<void()> mCancel;
};

}  // namespace Orvane::OpenLdap
