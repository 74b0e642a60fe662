#pragma once

#include <chrono>
#include <functional>
#include <memory>

namespace boost::asio {
class io_context;
}

namespace Orvane {

/// Calls back once, on the thread of its context, to which it belongs. Nothing comes after `stop`,
/// another `start`, or the end of this object.
class AsioTimer {
public:
    explicit AsioTimer(boost::asio::io_context& context);
    ~AsioTimer();

    void start(std::chrono::milliseconds after, std::function<void()> work);
    void stop();

private:
    struct Wait;
    const std::shared_ptr<Wait> mWait;
};

}  // namespace Orvane
