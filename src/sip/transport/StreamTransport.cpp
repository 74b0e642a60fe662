/*
 * Carries SIP over TCP and TLS: accepts and opens connections, picks one for a message to be sent,
 * and hands what arrives to the listener. send() looks for a connection that leads to the
 * destination, may open one, and queues the bytes there. The loop calls buildFdSet() and
 * process(), which drive the connections, and these report back through onFrame() and onEnd(). An
 * ended connection has its socket closed at once but stays in mConnections until process() erases
 * it, so pointers to it hold during callbacks.
 */
#include "StreamTransport.h"

#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/Clock.h"
#include "base/Log.h"
#include "base/Socket.h"
#include "sip/message/HeaderLines.h"
#include "sip/message/SipMessage.h"

namespace resip {
namespace {

constexpr int kTlsPort = 5061;
constexpr std::size_t kMostConnections = 1000;
constexpr std::size_t kShareOfDescriptors = 16;  // calls, files and other accounts need some, too
constexpr std::size_t kMostUnfinishedBytes = 32 * 1024 * 1024;
constexpr std::size_t kMostFormerServers = 1000;
constexpr int kWaitingConnections = 128;
constexpr std::uint64_t kNoDescriptorsMs = 1000;
constexpr std::uint64_t kFormerPortMs = 180'000;  // a server that restarts is back by then

TransportFailure reasonOf(int error) {
    const bool noRoute = error == ENETUNREACH || error == EHOSTUNREACH || error == EADDRNOTAVAIL;
    return noRoute ? TransportFailure::NoRoute : TransportFailure::BadConnect;
}

/// How many connections strangers may bring about.
std::size_t mostForPeers() {
    // The soft limit of the process decides: 1024 descriptors allow 64 connections, while from
    // 16000 on the cap of 1000 holds.
    rlimit descriptors{};
    ::getrlimit(RLIMIT_NOFILE, &descriptors);
    return std::min<std::size_t>(kMostConnections, descriptors.rlim_cur / kShareOfDescriptors);
}

// With the port set to 0 all connections from one host compare equal, so makeRoom() can count them
// by host.
GenericIPAddress hostOf(const Connection& connection) {
    GenericIPAddress host = connection.peer();
    host.setPort(0);
    return host;
}

// Goes by the raw bytes: a response starts with "SIP/", and a request whose To has a tag belongs
// to a dialog. One without a tag, or without a To, counts as Requests.
Connection::Purpose purposeOf(std::string_view message) {
    if (message.starts_with("SIP/")) return Connection::Purpose::Answers;
    ParseBuffer in(message);
    skipLine(in);
    const auto to = findHeader(HeaderType::To, in.rest());
    const bool isInDialog = to && to->find(";tag=") != to->npos;
    return isInDialog ? Connection::Purpose::Dialogs : Connection::Purpose::Requests;
}

/// A server that names itself by its address in Contact or Record-Route has proven, on the way to
/// this address, the name that the user gave it.
bool isNumeric(const Data& host) {
    return host.empty() || GenericIPAddress::parse(host);
}

}  // namespace

StreamTransport::StreamTransport(const Tuple& address, const TransportOptions& options,
                                 Listener& listener, const SocketHooks& hooks)
    : Transport(address, options, listener, hooks) {
    if (options.listen) listen();
}

// Closes without telling the listener. The sockets of ended connections are closed already, and
// their numbers may belong to others by now.
StreamTransport::~StreamTransport() {
    for (const auto& connection : mConnections) {
        if (!connection->isEnded()) closeSocket(connection->socket());
    }
    if (mSocket >= 0) closeSocket(mSocket);
}

// ---- Connections

Connection& StreamTransport::add(int socket, Tuple peer, Connection::Side side) {
    // The flow key names this one connection: send() returns it, and leadsTo() matches a
    // destination that carries it with nothing else.
    peer.setFlowKey(newFlowKey());
    peer.setTransportKey(mTuple.transportKey());
    Connection::Owner& owner = *this;
    mConnections.push_back(
        std::make_unique<Connection>(socket, peer, side, makeChannel(socket, peer, side), owner));
    return *mConnections.back();
}

void StreamTransport::listen() {
    mSocket = openSocket(mTuple);
    if (::listen(mSocket, kWaitingConnections) != 0) {
        // Read before closeSocket(), which may change errno.
        const Data reason = std::strerror(errno);
        closeSocket(std::exchange(mSocket, -1));
        throw Exception("cannot listen on port " + Data(port()) + ": " + reason);
    }
    notePort(mSocket);
}

void StreamTransport::accept() {
    for (int i = 0; i < kWaitingConnections; ++i) {
        sockaddr_storage from{};
        socklen_t length = sizeof from;
        const int socket = ::accept4(mSocket, reinterpret_cast<sockaddr*>(&from), &length,
                                     SOCK_NONBLOCK | SOCK_CLOEXEC);
        // EAGAIN just means that nobody is waiting any more. After another error buildFdSet()
        // leaves the listening socket out for a second, until process() lifts the pause.
        if (socket < 0) {
            // Without descriptors the connection goes on waiting, and so would the loop not.
            if (errno != EAGAIN) mAcceptAgainMs = Clock::monoMs() + kNoDescriptorsMs;
            return;
        }
        if (mHooks.onCreated && !mHooks.onCreated(socket, transport())) {
            closeSocket(socket);
            continue;
        }
        // Before add(), so that the newcomer itself is neither counted nor a candidate.
        makeRoom();
        add(socket, Tuple(GenericIPAddress(reinterpret_cast<const sockaddr&>(from)), transport()),
            Connection::Side::Server);
    }
}

/// When strangers have brought about too many, those go that have been silent for longest of the
/// host that has most: nobody cuts off others.
void StreamTransport::makeRoom() {
    const auto isForPeer = [](const auto& connection) {
        return connection->isForPeer() && !connection->isEnded();
    };
    const std::size_t most = mostForPeers();
    const auto count = static_cast<std::size_t>(std::ranges::count_if(mConnections, isForPeer));
    if (count == 0 || count < most) return;

    std::vector<Connection*> theirs;
    std::map<GenericIPAddress, int> countOf;
    for (const auto& connection : mConnections) {
        if (!isForPeer(connection)) continue;
        theirs.push_back(connection.get());
        ++countOf[hostOf(*connection)];
    }
    // Several, so that the next ones need no search.
    const auto end = theirs.begin() + static_cast<std::ptrdiff_t>(std::min(count, 1 + most / 20));
    // The count is negated so that ascending order puts the host with most connections first: one
    // with 60 sorts as -60, before one with 4. Within a host the earliest read comes first. At a
    // limit of 1000, 51 go; at 64, four.
    std::ranges::partial_sort(theirs, end, {}, [&](const Connection* one) {
        return std::pair(-countOf.at(hostOf(*one)), one->lastReadMs());
    });
    std::for_each(theirs.begin(), end,
                  [](Connection* one) { one->end(TransportFailure::ConnectionUnknown); });
}

/// Messages that never end shall not fill the memory: the oldest go, but none of servers of ours.
void StreamTransport::limitUnfinished() {
    std::vector<Connection*> unfinished;
    std::size_t bytes = 0;
    for (const auto& connection : mConnections) {
        if (!connection->isForPeer() || !connection->unfinishedBytes()) continue;
        unfinished.push_back(connection.get());
        bytes += connection->unfinishedBytes();
    }
    if (bytes <= kMostUnfinishedBytes) return;
    std::sort(unfinished.begin(), unfinished.end(), [](const auto* a, const auto* b) {
        return a->unfinishedSinceMs() < b->unfinishedSinceMs();
    });
    for (Connection* const connection : unfinished) {
        if (bytes <= kMostUnfinishedBytes) return;
        // Before end(), as an ended connection reports 0 unfinished bytes and the sum would not go
        // down.
        bytes -= connection->unfinishedBytes();
        connection->end(TransportFailure::ConnectionUnknown, ENOBUFS);
    }
}

bool StreamTransport::leadsTo(const Connection& connection, const Tuple& destination) const {
    if (connection.isEnded() || connection.isRetired() ||
        connection.state() == Connection::State::Draining) {
        return false;
    }
    const Tuple& peer = connection.peer();
    if (destination.flowKey()) return peer.flowKey() == destination.flowKey();
    if (connection.side() == Connection::Side::Server) {
        // Many phones give their own end of the connection as Contact, where nobody listens.
        if (peer == destination && transport() != TransportType::TLS) return true;
        // Over TLS the address is not enough for a connection that the peer made: it must also
        // have proven the name that the destination asks for.
        return (peer == destination || connection.alias() == destination) &&
               connection.channel().isPeer(destination.targetDomain());
    }
    // Two names at one address get a TLS connection each, since a connection counts only for the
    // name it was opened for. A destination with no name, or a numeric one, takes either.
    return peer == destination &&
           (transport() != TransportType::TLS || isNumeric(destination.targetDomain()) ||
            peer.targetDomain().equalsNoCase(destination.targetDomain()));
}

Connection* StreamTransport::find(const Tuple& destination) const {
    const auto found =
        std::find_if(mConnections.begin(), mConnections.end(),
                     [&](const auto& connection) { return leadsTo(*connection, destination); });
    return found == mConnections.end() ? nullptr : found->get();
}

/// With the name that a server there has proven before, where the destination has none.
Tuple StreamTransport::named(Tuple destination) const {
    // forget() has noted the name when an earlier connection ended. It becomes part of the new
    // peer, where makeChannel() and leadsTo() find it.
    if (!isNumeric(destination.targetDomain())) return destination;
    const auto proven = mProvenNames.find(destination);
    if (proven != mProvenNames.end()) destination.setTargetDomain(proven->second);
    return destination;
}

/// A socket on its way there; -1 and errno when there is no way. Throws Exception.
int StreamTransport::openTo(const Tuple& destination, int localPort) const {
    Tuple source = mTuple;
    source.setPort(localPort);
    const int socket = openSocket(source);
    if (::connect(socket, &destination.getSockaddr(), destination.length()) == 0 ||
        errno == EINPROGRESS) {
        return socket;
    }
    // connect() reads errno after this returns, and closing may change it.
    const int error = errno;
    closeSocket(socket);
    errno = error;
    return -1;
}

/// From the port of the connection that the server has ended; -1 when there is none to be had.
int StreamTransport::reopenTo(const Tuple& destination) const {
    const auto former = mFormerPorts.find(destination);
    if (former == mFormerPorts.end() || Clock::monoMs() >= former->second.untilMs) return -1;
    try {
        return openTo(destination, former->second.port);
    } catch (const Exception&) {
        return -1;
    }
}

// Tries the former port first, then any. What it returns may still be connecting;
// Connection::send() queues the bytes until it is open.
Connection* StreamTransport::connect(const Tuple& destination, const Data& transactionId) {
    int socket = reopenTo(destination);
    try {
        if (socket < 0) socket = openTo(destination, 0);
    } catch (const Exception& error) {
        LOG_AT(Info, Subsystem::RESIP, error.message());
        mListener.onSendFailed(transactionId, TransportFailure::NoSocket, 0);
        return nullptr;
    }
    if (socket < 0) {
        const int error = errno;
        LOG_AT(Info, Subsystem::RESIP, destination << ": " << std::strerror(error));
        mListener.onSendFailed(transactionId, reasonOf(error), error);
        return nullptr;
    }
    return &add(socket, named(destination), Connection::Side::Client);
}

std::uint64_t StreamTransport::send(const Tuple& destination, std::string_view bytes,
                                    const Data& transactionId) {
    Connection* connection = find(destination);
    // A flow that is gone is not replaced: the caller asked for that connection, not for the
    // address.
    if (!connection && destination.flowKey()) {
        mListener.onSendFailed(transactionId, TransportFailure::FlowGone, 0);
        return 0;
    }
    const auto purpose = purposeOf(bytes);
    if (!connection) {
        // Answers and requests within dialogs count as caused by peers, so they make room first.
        // Requests that begin something are not held to that limit.
        if (purpose != Connection::Purpose::Requests) makeRoom();
        connection = connect(destination, transactionId);
    }
    if (!connection) return 0;
    // The purpose only ever rises: after one request outside a dialog, a client connection no
    // longer counts among those for peers.
    connection->serve(purpose);
    if (!connection->send(std::string(bytes), transactionId)) {
        mListener.onSendFailed(transactionId, TransportFailure::General, ENOBUFS);
        return 0;
    }
    // Still valid if send() has just ended the connection: the object lives on until process()
    // erases it, and forget() has reported the bytes as unsent.
    return connection->peer().flowKey();
}

// ---- The loop

void StreamTransport::buildFdSet(FdSet& fds) {
    if (mSocket >= 0 && !mAcceptAgainMs) fds.setRead(mSocket);
    for (const auto& connection : mConnections) connection->buildFdSet(fds);
}

void StreamTransport::process(FdSet& fds) {
    if (mAcceptAgainMs && Clock::monoMs() >= mAcceptAgainMs) mAcceptAgainMs = 0;
    // What is answered on the way may open further connections.
    for (std::size_t i = 0; i < mConnections.size(); ++i) {
        mConnections[i]->process(fds);
        // Headers alone cannot become too much.
        if (mConnections[i]->unfinishedBytes() > StreamFramer::kLongestHeaders) limitUnfinished();
    }
    if (mSocket >= 0 && fds.canRead(mSocket)) accept();
    // Last, because callbacks hold references to connections and the loop above goes by index.
    std::erase_if(mConnections, [](const auto& connection) { return connection->isEnded(); });
}

std::uint32_t StreamTransport::getTimeTillNextProcessMS() const {
    std::uint64_t due = mAcceptAgainMs ? mAcceptAgainMs : UINT64_MAX;
    for (const auto& connection : mConnections) {
        // dueMs() is 0 for never, and 1 for a connection with more to read, which makes the wait
        // 0. A deadline at 52000 with the clock at 50000 gives 2000.
        if (connection->dueMs()) due = std::min(due, connection->dueMs());
    }
    if (due == UINT64_MAX) return 0xFFFFFFFF;
    const auto now = Clock::monoMs();
    return due <= now ? 0 : static_cast<std::uint32_t>(due - now);
}

void StreamTransport::reset() {
    LOG_AT(Info, Subsystem::RESIP, "InternalTransport::reset()");
}

void StreamTransport::closeConnections() {
    for (const auto& connection : mConnections) {
        if (connection->isRetired()) continue;
        // A retired connection keeps its socket for up to three minutes to hear what is still to
        // come, yet its users learn now that the flow is gone. One that is for a peer, is not open
        // or has bytes queued cannot retire and ends at once.
        if (connection->retire()) {
            forget(*connection, TransportFailure::FlowGone, 0);
        } else {
            connection->end(TransportFailure::FlowGone);
        }
    }
}

void StreamTransport::hurryConnection(std::uint64_t flowKey) {
    for (const auto& connection : mConnections) {
        if (connection->peer().flowKey() == flowKey) return connection->hurry();
    }
}

void StreamTransport::closeConnection(std::uint64_t flowKey) {
    for (const auto& connection : mConnections) {
        if (connection->peer().flowKey() != flowKey) continue;
        return connection->end(TransportFailure::ConnectionUnknown);
    }
}

// ---- What the connections tell

void StreamTransport::onFrame(Connection& connection, StreamFramer::Frame frame) {
    using Kind = StreamFramer::Kind;
    switch (frame.kind) {
        case Kind::Ping:
            connection.send("\r\n", {});
            break;
        case Kind::Pong:
            mListener.onPong(connection.peer());
            break;
        case Kind::Message:
            receive(connection, std::move(frame.bytes));
            break;
        case Kind::LastMessage:
            receive(connection, std::move(frame.bytes));  // to be refused
            // After receive(): leadsTo() passes over a draining connection, so an answer has to be
            // queued by now to go out.
            connection.drain();
            break;
        case Kind::Broken:
            LOG_AT(Info, Subsystem::RESIP, "no SIP from " << connection.peer());
            connection.end(TransportFailure::ConnectionException);
            break;
    }
}

void StreamTransport::receive(Connection& connection, std::string bytes) {
    try {
        auto message = SipMessage::fromWire(std::move(bytes));
        message->setSource(connection.peer(), this);
        message->setDestination(mTuple);
        message->setWaited(waitedMs(connection.socket()));
        // Before onMessage(), which takes the message away; the alias is then also in place for
        // whatever the listener sends in reply.
        noteAlias(connection, *message);
        mListener.onMessage(std::move(message));
    } catch (const ParseException& error) {
        LOG_AT(Info, Subsystem::RESIP,
               "no SIP message from " << connection.peer() << ": " << error.message());
    }
}

/// RFC 5923: who has proven its name may ask for requests over the connection that it made.
void StreamTransport::noteAlias(Connection& connection, const SipMessage& message) {
    if (connection.side() != Connection::Side::Server || !message.isRequest() ||
        !message.isWellFormed(h_Vias)) {
        return;
    }
    if (message.header(h_Vias).empty()) return;
    const Via& via = message.header(h_Vias).front();
    // PlainChannel proves no name, so an alias needs TLS.
    if (!via.hasParam("alias") || !connection.channel().isPeer(via.sentByHost())) return;
    Tuple alias = connection.peer();
    // The port that the connection came from need not be one where the peer listens, so the one in
    // Via counts: 5071 there gives 5071, and no port gives 5061.
    alias.setPort(via.sentByPort() ? via.sentByPort() : kTlsPort);
    connection.setAlias(alias);
}

/// The peers of running calls know us by the port that the server saw. When it restarts, they reach
/// us again if we come back from there.
void StreamTransport::noteFormerPort(const Connection& connection, TransportFailure reason,
                                     int detail) {
    if (connection.side() != Connection::Side::Client) return;
    const bool isDown = reason == TransportFailure::BadConnect && detail != ETIMEDOUT;
    if (isDown) return;  // it may be on its way up
    // After silence, something on the way may still hold the former connection, and let no other
    // pass from the same port.
    const bool hasHungUp = connection.wasOpen() && reason != TransportFailure::FlowGone &&
                           (detail == 0 || detail == ECONNRESET || detail == EPIPE);
    // When the server closes an open connection, detail is 0 and the port is noted. After
    // ETIMEDOUT or FlowGone the entry is erased, so the next connection starts from any port.
    if (!hasHungUp) return void(mFormerPorts.erase(connection.peer()));
    if (mFormerPorts.size() == kMostFormerServers) mFormerPorts.clear();
    mFormerPorts[connection.peer()] = {connection.localPort(), Clock::monoMs() + kFormerPortMs};
}

void StreamTransport::onEnd(Connection& connection, TransportFailure reason, int detail) {
    // First, so that this socket no longer holds the port when the listener, called from forget(),
    // sends again and reopenTo() wants it back.
    closeSocket(connection.socket());
    if (!connection.isRetired()) return forget(connection, reason, detail);
    mListener.onConnectionTerminated(connection.peer());  // a call may still ring by it
}

/// Whoever counts on the connection has to look for another one.
void StreamTransport::forget(const Connection& connection, TransportFailure reason, int detail) {
    const Tuple& flow = connection.peer();
    LOG_AT(Info, Subsystem::RESIP,
           "connection with " << flow << " ended, reason " << static_cast<int>(reason)
                              << (detail ? ": " : "") << (detail ? std::strerror(detail) : ""));
    // The port and the name are noted before the listener hears anything, as it may send again at
    // once and connect() looks them up.
    noteFormerPort(connection, reason, detail);
    if (connection.side() == Connection::Side::Client && connection.wasOpen() &&
        !isNumeric(flow.targetDomain())) {
        if (mProvenNames.size() == kMostFormerServers) mProvenNames.clear();
        mProvenNames[flow] = flow.targetDomain();
    }
    // A message that went out only in part is still in the queue and is reported too.
    for (const auto& unsent : connection.unsent()) {
        mListener.onSendFailed(unsent.transactionId, reason, detail);
    }
    mListener.onFlowFailed(flow, reason, detail);
    // With FlowGone the end is not reported here: a retired connection is still open, and onEnd()
    // reports it once it is over.
    if (connection.wasOpen() && reason != TransportFailure::FlowGone) {
        mListener.onConnectionTerminated(flow);
    }
}

}  // namespace resip
