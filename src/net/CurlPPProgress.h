#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <utility>

namespace Orvane {

/// Ends a transfer of curlpp when it is cancelled, or stands still for too long. The transfer gets
/// a copy; cancelling one cancels all:
///
///     request.setOpt(ProgressFunction([copy = progress](auto... counts) mutable {
///         return copy.progress(counts...);
///     }));
class CurlPPProgress {
public:
    /// 0 lets a transfer stand still for ever.
    explicit CurlPPProgress(std::chrono::seconds timeout) : mTimeout(timeout) {}
    virtual ~CurlPPProgress() = default;

    /// On the transfer's thread. 0 to go on, -1 to end.
    virtual int progress(double downloadTotal, double downloaded, double uploadTotal,
                         double uploaded);

    /// On any thread.
    void cancel() noexcept { *mIsCancelled = true; }

private:
    std::shared_ptr<std::atomic<bool>> mIsCancelled = std::make_shared<std::atomic<bool>>(false);
    std::chrono::milliseconds mTimeout;
    std::chrono::steady_clock::time_point mLastTime;  ///< of the last progress; the epoch: none yet
    std::pair<double, double> mLast;
};

}  // namespace Orvane
