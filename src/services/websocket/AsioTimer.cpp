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
    std::function<void()> work;
    unsigned number = 0;  ///< of the latest start
};

AsioTimer::AsioTimer(boost::asio::io_context& context) : mWait(std::make_shared<Wait>(context)) {}

AsioTimer::~AsioTimer() {
    stop();
}

void AsioTimer::start(std::chrono::milliseconds after, std::function<void()> work) {
    mWait->work = std::move(work);
    mWait->timer.expires_after(after);
    mWait->timer.async_wait([wait = mWait, number = ++mWait->number](const auto& error) {
        // One that has expired already is not cancelled any more.
        if (!error && number == wait->number) std::exchange(wait->work, nullptr)();
    });
}

void AsioTimer::stop() {
    ++mWait->number;
    mWait->work = nullptr;
    mWait->timer.cancel();
}

}  // namespace Orvane
