#pragma once

#include <functional>
#include <mutex>

#include "reactor/DeadlineTimer.h"

namespace Orvane::OpenLdap {

/// What the thread of a directory is doing, for those who have to end it. libldap cannot be asked
/// to stop: it returns when the socket that it waits for is cut.
class DirectoryCall final : public resip::DeadlineTimerHandler {
public:
    enum class End { Itself, TooLate, SearchCut, PhoneEnds };

    /// The calls of one search, on the directory thread. Once somebody waits for its end, it has as
    /// many seconds left as one request may take.
    class Search {
    public:
        Search(DirectoryCall& call, int secondsForRequest);
        ~Search();
        Search(const Search&) = delete;
        Search& operator=(const Search&) = delete;

    private:
        DirectoryCall& mCall;
    };

    explicit DirectoryCall(resip::Reactor* worker) : mTimer(worker), mPatience(worker) {}
    ~DirectoryCall();

    // ---- Any thread.

    /// Somebody waits for the thread, until he has his turn.
    void addWaiter();
    void removeWaiter();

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
    void onTimer(unsigned short timer, void* number) override;
    void cut(End reason);
    void limitSearch();

    resip::DeadlineTimer mTimer;

    std::mutex mMutex;  ///< the directory thread against the worker and the application's
    resip::DeadlineTimer mPatience;
    int mWaiters = 0;
    int mSearchSeconds = 0;  ///< 0: no search
    std::uintptr_t mSearch = 0;
    std::uintptr_t mNumber = 0;
    End mEnd = End::Itself;
    int mSocket = -1;
    std::function<void()> mCancel;
};

}  // namespace Orvane::OpenLdap
