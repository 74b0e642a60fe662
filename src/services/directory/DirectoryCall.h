#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "reactor/DeadlineTimer.h"

namespace Orvane::OpenLdap {

/// What the directory thread is doing, for those who have to end it. libldap cannot be asked to
/// stop: it returns when the sockets that it waits for are cut.
class DirectoryCall final : public resip::DeadlineTimerHandler {
public:
    enum class End { Itself, TooLate, PhoneEnds };

    explicit DirectoryCall(resip::Reactor* worker) : mTimer(worker) {}
    ~DirectoryCall();

    // ---- Directory thread.

    /// A call begins that may take so many seconds; 0: without limit.
    void begin(int seconds);
    /// The sockets that it waits for. Duplicates are cut, so that no other descriptor is ever hit.
    void addSocket(int socket);
    void removeSocket(int socket);
    /// What else ends it. On any thread, and at once when the call has been cut already.
    void setCancel(std::function<void()> cancel);
    /// How it ended.
    End end();

    // ---- Worker.

    /// Ends this call, and each that follows as soon as it begins.
    void cutForGood();

private:
    struct Socket {
        int original;
        int duplicate;
    };

    void onTimer(unsigned short, void* call) override;
    void cut(End reason);

    resip::DeadlineTimer mTimer;

    std::mutex mMutex;  ///< the directory thread against the worker
    std::uintptr_t mNumber = 0;
    End mEnd = End::Itself;
    std::vector<Socket> mSockets;
    std::function<void()> mCancel;
};

}  // namespace Orvane::OpenLdap
