#include "AsioTimer.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <optional>

namespace Orvane {

struct AsioTimer::Wait {
    using Timer =
        boost::asio::basic_waitable_timer<std::chrono::steady_clock,
                                          boost::asio::wait_traits<std::chrono::steady_clock>,
                                          boost::asio::io_context::executor_type>;

    explicit Wait(boost::asio::io_context& context) : context(context) {}

    boost::asio::io_context& context;
    std::optional<Timer> timer;  ///< its end cancels the wait
    unsigned number = 0;         ///< of the latest start
};

AsioTimer::AsioTimer(boost::asio::io_context& context) : mWait(std::make_shared<Wait>(context)) {}

AsioTimer::~AsioTimer() {
    stop();
}

void AsioTimer::start(std::chrono::milliseconds after, std::function<void()> work) {
    mWait->timer.emplace(mWait->context, after);
    // The context owns the work: what that holds is free when the context ends.
    mWait->timer->async_wait(
        [wait = mWait, number = ++mWait->number, work = std::move(work)](const auto& error) {
            // One that has expired already is not cancelled any more.
            if (!error && number == wait->number) work();
        });
}

void AsioTimer::stop() {
    ++mWait->number;
    mWait->timer.reset();
}

}  // namespace Orvane
