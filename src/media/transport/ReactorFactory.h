#pragma once

#include <memory>

namespace resip {

class Reactor;
class Resolver;

/// Where media transports get their reactors.
struct ReactorFactory {
    virtual ~ReactorFactory() = default;
    /// The next one in turn. Any thread.
    virtual Reactor* getReactor() = 0;
    /// Null for a reactor from elsewhere.
    virtual std::shared_ptr<Resolver> getResolver(Reactor* reactor) = 0;
    /// The last `release` ends the reactors, as soon as their other users let go.
    virtual void addRef() = 0;
    virtual void release() = 0;
};

}  // namespace resip
