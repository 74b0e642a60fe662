/*
 * Hands out two reactors in alternation, built by the first call that succeeds and shared by the
 * whole process.
 */
#include "RecvReactorPool.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <system_error>

#include "reactor/Reactor.h"

namespace Orvane::Xmpp {
namespace {

using Pool = std::array<resip::Reactor*, 2>;

Pool start() {
    std::array<std::unique_ptr<resip::Reactor>, std::tuple_size_v<Pool>> threads;
    for (std::size_t i = 0; i < threads.size(); ++i) {
        threads[i] = std::make_unique<resip::Reactor>("RecvReactorPool" + std::to_string(i));
        threads[i]->addRef();
        threads[i]->start();
    }
    Pool pool{};
    std::ranges::transform(threads, pool.begin(), [](auto& thread) { return thread.release(); });
    return pool;
}

}  // namespace

resip::Reactor& RecvReactorPool::next(resip::Reactor& worker) {
    static std::atomic<unsigned> count{0};
    try {
        static const Pool pool = start();
        // Counts 0, 1, 2 give reactors 0, 1, 0; the wrap of the unsigned counter keeps that order.
        return *pool[count++ % pool.size()];
    } catch (const std::system_error&) {
        // The throw left the static uninitialized, so the next call runs start() again.
        return worker;
    }
}

}  // namespace Orvane::Xmpp
