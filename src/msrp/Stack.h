#pragma once

#include <map>

#include "Session.h"
#include "base/Tuple.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::Msrp {

class Connection;
class SessionImpl;

/// A port that peers can connect to: both IP versions where the system has both.
struct Listener {
    int fd = -1;   ///< whoever has the listener closes it
    int port = 0;  ///< 0 when none can be had
    static Listener open();
};

/// MSRP over TCP (RFC 4975): the sessions and connections of one thread, and the port on which
/// peers reach them. It outlives its sessions.
class Stack final : private resip::ReactorSocket, private resip::DeadlineTimerHandler {
public:
    struct Limits {
        std::uint32_t patienceMs = 30'000;  ///< for a connection, an answer, a first request
        std::uint64_t mostUnanswered = 8 * 1024 * 1024;  ///< bytes on one connection
    };

    explicit Stack(resip::Reactor& reactor) : Stack(reactor, Limits()) {}
    Stack(resip::Reactor& reactor, const Limits& limits);
    ~Stack();

    /// A session of ours, known under `localUri` from now on. The listener opens with the first one
    /// and closes after the last; 0 as port when none can be had. `host` is our own address.
    std::unique_ptr<Session> createSession(const std::string& host, SessionHandler& handler);
    /// The same with an address that has been told already. `listener` is taken when there is none
    /// yet, and closed when there is.
    std::unique_ptr<Session> createSession(const Uri& localUri, const Listener& listener,
                                           SessionHandler& handler);

    /// What the peer's description says. `connectTo`: we make the connection; else the peer does.
    /// The path may lead over relays.
    void start(Session& session, std::vector<Uri> remotePath,
               const std::optional<resip::GenericIPAddress>& connectTo);

private:
    friend class Connection;
    friend class SessionImpl;

    void connect(SessionImpl& session, const resip::Tuple& address);
    void listen(const Listener& listener);
    void onReadable() override;
    void leaveOldestStranger();
    void onTimer(unsigned short, void*) override;
    void forget(SessionImpl& session);
    void tick();

    resip::Reactor& mReactor;
    const Limits mLimits;
    Listener mListener;
    bool mIsResting = false;                        ///< it takes nobody until the next tick
    std::map<std::string, SessionImpl*> mSessions;  ///< by our session id
    /// One that has been closed may still be on the stack above us: the timer takes it out.
    std::vector<std::unique_ptr<Connection>> mConnections;
    resip::DeadlineTimer mTimer;  ///< once a second while there are sessions or connections
    bool mTicks = false;
};

}  // namespace Orvane::Msrp
