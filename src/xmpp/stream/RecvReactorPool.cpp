#include "RecvReactorPool.h"

#include <array>
#include <atomic>

#include "reactor/Reactor.h"

namespace Orvane::Xmpp {
namespace {

using Pool = std::array<resip::Reactor*, 2>;

Pool start() {
    Pool pool{};
    for (std::size_t i = 0; i < pool.size(); ++i) {
        pool[i] = new resip::Reactor("RecvReactorPool" + std::to_string(i));
        pool[i]->addRef();
        pool[i]->start();
    }
    return pool;
}

}  // namespace

resip::Reactor& RecvReactorPool::next() {
    static const Pool pool = start();
    static std::atomic<unsigned> count{0};
    return *pool[count++ % pool.size()];
}

}  // namespace Orvane::Xmpp
