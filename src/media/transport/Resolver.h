#pragma once

#include <memory>
#include <vector>

#include "base/Tuple.h"

namespace resip {

class DnsStub;
class Reactor;

/// Hears the addresses of a host, on the resolver's reactor.
struct ResolverHandler {
    /// No addresses: `errorType` says why, 11001 for a host that there is not.
    virtual void onResolved(unsigned short requestId, const std::vector<Tuple>& addresses,
                            void* userData, int errorType) = 0;

protected:
    ~ResolverHandler() = default;
};

/// Finds the addresses of STUN and TURN servers for the sockets of one reactor. Lives on that
/// reactor, but for the static cache.
class Resolver {
public:
    /// Without a stub the resolver has one of its own.
    explicit Resolver(Reactor& reactor, std::shared_ptr<DnsStub> stub = nullptr);
    ~Resolver();
    Resolver(const Resolver&) = delete;
    Resolver& operator=(const Resolver&) = delete;

    /// Any thread. From then on the host has these addresses.
    void updateStaticCache(const Data& host, std::vector<Tuple> addresses);
    /// True when the cache knows the host: the handler will be called.
    bool lookupStaticCache(const Data& host, const Data& port, ResolverHandler* handler,
                           unsigned short requestId, void* userData);
    /// Asks for addresses of version 4, 6 or both; one answer comes.
    void async_resolveImpl(const Data& host, bool v4, bool v6, const Data& port,
                           ResolverHandler* handler, unsigned short requestId, void* userData);
    /// No call to `handler` comes afterwards.
    void cancel(ResolverHandler* handler);

private:
    class Impl;
    Reactor& mReactor;
    const std::shared_ptr<Impl> mImpl;
};

}  // namespace resip
