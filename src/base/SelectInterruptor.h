#pragma once

#include <atomic>

#include "FdSet.h"

namespace resip {

/// Whoever must be woken when work was queued for its loop.
class AsyncProcessHandler {
public:
    virtual ~AsyncProcessHandler() = default;
    virtual void notify() = 0;
};

/// Ends another thread's wait on an FdSet. Many calls before the wait count as one, and while the
/// loop works they cost nothing.
class SelectInterruptor final : public AsyncProcessHandler {
public:
    SelectInterruptor();
    ~SelectInterruptor() override;
    SelectInterruptor(const SelectInterruptor&) = delete;
    SelectInterruptor& operator=(const SelectInterruptor&) = delete;

    /// Any thread; never blocks.
    void interrupt();
    void notify() override { interrupt(); }

    /// Before each wait. The loop's thread only, as with `process`.
    void buildFdSet(FdSet& fds);
    /// Takes the pending wake-ups back, when there are any.
    void process(FdSet& fds);

private:
    enum class State { Working, Waiting, Notified };

    int mEvent;
    std::atomic<State> mState{State::Working};
};

}  // namespace resip
