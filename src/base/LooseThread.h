#pragma once

#include <chrono>
#include <future>
#include <optional>
#include <thread>

namespace resip {

/// A thread whose work may hang in somebody else's server. Nobody waits long for its end: then it
/// is left behind, so the work has to own all that it touches.
class LooseThread {
public:
    template <class Work>
    explicit LooseThread(Work work) {
        std::promise<void> ended;
        mEnded = ended.get_future();
        mThread = std::thread(
            [work = std::optional(std::move(work)), ended = std::move(ended)]() mutable {
                (*work)();
                work.reset();
                ended.set_value();
            });
    }
    ~LooseThread() { end(); }
    LooseThread(const LooseThread&) = delete;
    LooseThread& operator=(const LooseThread&) = delete;

    /// False when it has been left behind. Whatever makes the work end comes before.
    bool end(std::chrono::milliseconds patience = std::chrono::milliseconds(200)) {
        if (!mThread.joinable()) return mHasEnded;
        mHasEnded = mEnded.wait_for(patience) == std::future_status::ready;
        mHasEnded ? mThread.join() : mThread.detach();
        return mHasEnded;
    }

private:
    std::future<void> mEnded;
    std::thread mThread;
    bool mHasEnded = false;
};

}  // namespace resip
