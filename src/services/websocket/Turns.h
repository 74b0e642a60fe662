#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <deque>
#include <functional>
#include <memory>

namespace Orvane::WebSocket {

/// Work that takes long and that many may want at once. One piece after the other: whatever else
/// the thread of the context has to do comes in between.
class Turns : public std::enable_shared_from_this<Turns> {
public:
    explicit Turns(boost::asio::io_context& context) : mContext(context) {}

    void take(std::function<void()> work) {
        mWork.push_back(std::move(work));
        if (mWork.size() == 1) next();
    }

private:
    void next() {
        boost::asio::post(mContext, [self = shared_from_this()] {
            self->mWork.front()();
            self->mWork.pop_front();
            if (!self->mWork.empty()) self->next();
        });
    }

    boost::asio::io_context& mContext;
    std::deque<std::function<void()>> mWork;  ///< the first is under way
};

}  // namespace Orvane::WebSocket
