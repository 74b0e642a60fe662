#pragma once

#include <atomic>
#include <memory>

namespace boost::asio {
class io_context;
}

namespace Orvane {

/// One thread that runs one Boost.Asio context, for the modules that work with Boost.Asio. Shared
/// by the phones of one worker.
class AsioHolder {
public:
    static std::shared_ptr<AsioHolder> create();

    virtual ~AsioHolder() = default;
    virtual void start() = 0;
    /// Ends the context and waits for its thread, five seconds at most: a thread that is stuck in a
    /// handler is left to itself.
    virtual void stop() = 0;
    virtual boost::asio::io_context& ioContext() = 0;

    /// Posts a call to the thread.
    virtual void post(void (*function)(void*), void* context) = 0;
    /// Becomes true once everything posted before has run.
    virtual std::shared_ptr<const std::atomic<bool>> mark() = 0;
};

}  // namespace Orvane
