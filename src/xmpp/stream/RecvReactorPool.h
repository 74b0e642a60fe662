#pragma once

namespace resip {
class Reactor;
}

namespace Orvane::Xmpp {

/// The two threads that read the sockets of all XMPP connections of the process. They start with
/// the first connection and are never ended.
class RecvReactorPool {
public:
    /// In turn; `worker` itself while the system has no threads or descriptors for them. Any
    /// thread.
    static resip::Reactor& next(resip::Reactor& worker);
};

}  // namespace Orvane::Xmpp
