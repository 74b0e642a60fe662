/*
 * Runs each blocking look-up on a detached thread of its own and brings the result back to the
 * caller's context. lookUp files the callback under a number, ask resolves, answer posts to the
 * context, and there take fetches the callback and it is called.
 */
#include "HostNames.h"

#include <boost/asio/post.hpp>
#include <map>
#include <mutex>
#include <thread>

#include "base/ThreadIf.h"

namespace Orvane {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using Error = boost::system::error_code;

/// What a context waits for. Its threads may outlive the context, but not see it then.
class HostNames final : public std::enable_shared_from_this<HostNames> {
public:
    explicit HostNames(asio::io_context& context) : mContext(&context) {}

    void lookUp(const std::string& host, const std::string& port, HostFound found) {
        const std::uint64_t id = add(std::move(found));
        try {
            std::thread([=, self = shared_from_this()] { self->ask(id, host, port); }).detach();
        } catch (const std::system_error&) {
            // Goes through the context too, so the callback does not run before lookUp has
            // returned.
            answer(id, asio::error::no_memory, {});  // no thread is left
        }
    }

    void end() {
        // Declared before the lock, so it is destroyed after the mutex is free: what a callback
        // owns may call back into this object as it goes.
        std::map<std::uint64_t, HostFound> waiting;
        const std::lock_guard lock(mMutex);
        mContext = nullptr;
        waiting.swap(mWaiting);
    }

private:
    std::uint64_t add(HostFound found) {
        const std::lock_guard lock(mMutex);
        mWaiting.emplace(++mLast, std::move(found));
        return mLast;
    }

    void ask(std::uint64_t id, const std::string& host, const std::string& port) {
        resip::nameThisThread("Orvane_Names");
        // A context of its own, as the caller's may be destroyed while the resolver blocks.
        asio::io_context own;
        Error error;
        const auto addresses = tcp::resolver(own).resolve(host, port, error);
        answer(id, error, addresses);
    }

    void answer(std::uint64_t id, const Error& error, const tcp::resolver::results_type& found) {
        // Held while posting, so that `end` cannot let the context go between the test and its
        // use.
        const std::lock_guard lock(mMutex);
        if (!mContext) return;
        asio::post(*mContext, [=, self = shared_from_this()] {
            if (const HostFound waiting = self->take(id)) waiting(error, found);
        });
    }
    HostFound take(std::uint64_t id) {
        const std::lock_guard lock(mMutex);
        const auto waiting = mWaiting.extract(id);
        // Empty if `end` has emptied the map meanwhile. The caller gets the callback after the
        // lock is released, so it may start another look-up.
        return waiting ? std::move(waiting.mapped()) : nullptr;
    }

    std::mutex mMutex;
    asio::io_context* mContext;  ///< null once it has ended
    std::map<std::uint64_t, HostFound> mWaiting;
    std::uint64_t mLast = 0;
};

/// Ends them with their context.
class Service final : public asio::execution_context::service {
public:
    inline static asio::execution_context::id id;

    explicit Service(asio::io_context& context)
        : asio::execution_context::service(context), names(std::make_shared<HostNames>(context)) {}

    const std::shared_ptr<HostNames> names;

private:
    // Boost.Asio calls this when the context is being destroyed.
    void shutdown() override { names->end(); }
};

}  // namespace

void lookUpHostName(asio::io_context& context, const std::string& host, const std::string& port,
                    HostFound found) {
    // The first use creates the service, later ones find it, so one context has one HostNames.
    asio::use_service<Service>(context).names->lookUp(host, port, std::move(found));
}

}  // namespace Orvane
