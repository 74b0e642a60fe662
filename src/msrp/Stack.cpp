/*
 * Ties sessions to TCP connections on one reactor. createSession() opens the listening port if
 * there is none and starts the timer; start() then connects, sharing a connection that already
 * leads to the address, or leaves that to the peer, whom onReadable() accepts. onTimer() ends what
 * has waited longer than patienceMs and removes closed connections. Sessions belong to the caller:
 * mSessions holds plain pointers, which ~SessionImpl() takes out through forget().
 */
#include "Stack.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "Connection.h"
#include "SessionImpl.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "base/Socket.h"

namespace Orvane::Msrp {
namespace {

constexpr std::size_t kMostStrangers = 200;  ///< connections that have named no session yet
constexpr int kAcceptsInARow = 8;            ///< then others on the thread have a turn

}  // namespace

// Tries IPv6 first, with V6ONLY off so that IPv4 peers can come in too, and then IPv4 alone. The
// zeroed address stands for any interface and a port of the system's choice, which getsockname()
// reads back. When both fail, fd is -1 and port 0.
Listener Listener::open() {
    for (const int family : {AF_INET6, AF_INET}) {
        const int fd = ::socket(family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
        if (fd < 0) continue;
        const int off = 0;
        if (family == AF_INET6) ::setsockopt(fd, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
        sockaddr_storage address{};
        address.ss_family = static_cast<sa_family_t>(family);
        socklen_t length = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        if (::bind(fd, any, length) == 0 && ::listen(fd, 64) == 0 &&
            ::getsockname(fd, any, &length) == 0) {
            // The port stands at the same place for both.
            return {fd, ntohs(reinterpret_cast<const sockaddr_in*>(any)->sin_port)};
        }
        resip::closeSocket(fd);
    }
    LOG_AT(Err, LogSubsystem::SIP_CHAT, "no port for MSRP: " << std::strerror(errno));
    return {};
}

Stack::Stack(resip::Reactor& reactor, const Limits& limits)
    : mReactor(reactor), mLimits(limits), mTimer(&reactor) {}

Stack::~Stack() {
    if (mListener.fd < 0) return;
    // Unwatched before it is closed, as the system may give the same number to another socket
    // right after.
    mReactor.unwatch(mListener.fd);
    resip::closeSocket(mListener.fd);
}

void Stack::listen(const Listener& listener) {
    mListener = listener;
    if (mListener.fd >= 0) mReactor.watch(mListener.fd, this);
}

std::unique_ptr<Session> Stack::createSession(const std::string& host, SessionHandler& handler) {
    // This comes first because the URI below needs the port.
    if (mListener.fd < 0) listen(Listener::open());
    return createSession(Uri::ours(host, mListener.port), {}, handler);
}

std::unique_ptr<Session> Stack::createSession(const Uri& localUri, const Listener& listener,
                                              SessionHandler& handler) {
    if (mListener.fd < 0) {
        listen(listener);
    } else if (listener.fd >= 0) {
        resip::closeSocket(listener.fd);
    }
    tick();
    auto session = std::make_unique<SessionImpl>(*this, localUri, handler);
    mSessions[localUri.sessionId] = session.get();
    return session;
}

void Stack::start(Session& session, std::vector<Uri> remotePath,
                  const std::optional<resip::GenericIPAddress>& connectTo) {
    // The cast holds because createSession() makes nothing but SessionImpl.
    auto& impl = static_cast<SessionImpl&>(session);
    impl.start(std::move(remotePath));
    // The peer may have connected before his description came; then there is nothing left to do.
    if (!connectTo || impl.connection()) return;
    connect(impl, resip::Tuple(*connectTo, resip::TransportType::TCP));
}

void Stack::connect(SessionImpl& session, const resip::Tuple& address) {
    // RFC 4975 5.4: sessions with the same neighbour share a connection.
    for (const auto& connection : mConnections) {
        if (connection->leadsTo(address)) return connection->open(session);
    }
    const int fd = resip::createSocketFor(address);
    if (fd < 0) return;  // it is lost when its time is over
    // Whatever comes of it: a failure shows when the socket is read.
    (void)::connect(fd, &address.getSockaddr(), address.length());
    auto connection = std::make_unique<Connection>(*this, fd, address);
    Connection& made = *connection;
    mConnections.push_back(std::move(connection));
    made.open(session);
}

void Stack::forget(SessionImpl& session) {
    mSessions.erase(session.localUri().sessionId);
    // The port closes with the last session, and the next createSession() opens another.
    // Connections are not touched here.
    if (!mSessions.empty() || mListener.fd < 0) return;
    mReactor.unwatch(mListener.fd);
    resip::closeSocket(std::exchange(mListener, {}).fd);
}

void Stack::onReadable() {
    for (int i = 0; i < kAcceptsInARow; ++i) {
        const int fd = ::accept4(mListener.fd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
        if (fd < 0) {
            if (errno == EAGAIN) return;
            // Without descriptors the peer goes on waiting, and the loop would never rest.
            mIsResting = true;
            return mReactor.unwatch(mListener.fd);
        }
        // With 3 sessions, the 204th connection costs the oldest stranger his place.
        if (mConnections.size() >= mSessions.size() + kMostStrangers) leaveOldestStranger();
        mConnections.push_back(std::make_unique<Connection>(*this, fd));
    }
}

/// Whoever is expected says at once what he comes for.
void Stack::leaveOldestStranger() {
    // New connections go to the end, so the first match is the oldest. Without a stranger nothing
    // is dropped, and the new one still comes in.
    const auto oldest = std::find_if(mConnections.begin(), mConnections.end(),
                                     [](const auto& one) { return one->isStranger(); });
    if (oldest != mConnections.end()) mConnections.erase(oldest);
}

void Stack::tick() {
    if (std::exchange(mTicks, true)) return;
    // A tenth of the patience, within bounds: 30000 ms gives 3000, cut to 1000, and 500 ms gives
    // 50. What is overdue is thus noticed about one tick late at worst.
    mTimer.expires_from_now(std::clamp(mLimits.patienceMs / 10, 10u, 1000u));
    mTimer.async_wait(this, 0, nullptr);
}

void Stack::onTimer(unsigned short, void*) {
    // Cleared first, so that tick() can set the timer again, below or from a handler.
    mTicks = false;
    if (std::exchange(mIsResting, false) && mListener.fd >= 0) mReactor.watch(mListener.fd, this);
    const std::uint64_t now = resip::Clock::monoMs();
    // An index stays good when a call in the loop appends a connection; an iterator might not.
    for (std::size_t i = 0; i < mConnections.size(); ++i) {
        if (mConnections[i]->isOverdue(now)) mConnections[i]->fail();
        // heldByRelay() can fall through time alone, with no event on the socket to tell of it.
        mConnections[i]->wantToWrite();  // what a missing report has held up
    }
    std::erase_if(mConnections, [](const auto& connection) { return connection->isClosed(); });
    std::vector<std::string> late;
    for (const auto& [id, session] : mSessions) {
        // kNotWaiting is 2^62, so adding the patience cannot wrap. The largest 64-bit value plus
        // 30000 would become 29999 and look late.
        if (session->waitsSince() + mLimits.patienceMs <= now) late.push_back(id);
    }
    // lose() calls handlers that may delete any session, so the ids are gathered first and each is
    // looked up again.
    for (const std::string& id : late) {
        if (const auto entry = mSessions.find(id); entry != mSessions.end()) entry->second->lose();
    }
    if (!mSessions.empty() || !mConnections.empty()) tick();
}

}  // namespace Orvane::Msrp
