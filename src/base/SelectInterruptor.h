#pragma once

#include "FdSet.h"

namespace resip {

/// Whoever must be woken when work was queued for its loop.
class AsyncProcessHandler {
public:
    virtual ~AsyncProcessHandler() = default;
    virtual void notify() = 0;
};

/// Ends another thread's wait on an FdSet. Many calls before the wait count as one.
class SelectInterruptor final : public AsyncProcessHandler {
public:
    SelectInterruptor();
    ~SelectInterruptor() override;
    SelectInterruptor(const SelectInterruptor&) = delete;
    SelectInterruptor& operator=(const SelectInterruptor&) = delete;

    /// Any thread; never blocks.
    void interrupt();
    void notify() override { interrupt(); }

    void buildFdSet(FdSet& fds);
    /// Takes the pending wake-ups back, when there are any.
    void process(FdSet& fds);

private:
    int mEvent;
};

}  // namespace resip
