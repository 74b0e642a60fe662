#include "AsioTimer.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

namespace Orvane {

struct AsioTimer::Wait {
    explicit Wait(boost::asio::io_context& context) : timer(context) {}

    boost::asio::basic_waitable_timer<std::chrono::steady_clock,
                                      boost::asio::wait_traits<std::chrono::steady_clock>,
                                      boost::asio::io_context::executor_type>
        timer;
    unsigned number = 0;  ///< of the latest start
};

AsioTimer::AsioTimer(boost::asio::io_context& context) : mWait(std::make_shared<Wait>(context)) {}

AsioTimer::~AsioTimer() {
    stop();
}

void AsioTimer::start(std::chrono::milliseconds after, std::function<void()> work) {
    mWait->timer.expires_after(after);
    // The context owns the work: what that holds is free when the context ends.
    mWait->timer.async_wait(
        [wait = mWait, number = ++mWait->number, work = std::move(work)](const auto& error) {
            // One that has expired already is not cancelled any more.
            if (!error && number == wait->number) work();
        });
}

void AsioTimer::stop() {
    ++mWait->number;
    mWait->timer.cancel();
}

}  // namespace Orvane
