/*
 * Runs a WebSocket server: accepts sockets, keeps the table of guests, and passes their openings,
 * messages and closings to the owner. A Door accepts a socket and hands it to admit, which makes a
 * connection of it; the connection then reports through onOpen, onMessage and onClosed. The owner
 * addresses a guest by a handle that exists from onOpen on. Messages count as unheard until the
 * owner calls the function that came with them, and these counts decide when a guest is paused or
 * closed. What arrives from a connection that is no longer in the table is ignored.
 */
#include "WebSocketServerManagerImpl.h"

#include <fcntl.h>
#include <sys/resource.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/v6_only.hpp>
#include <boost/asio/post.hpp>

#include "base/LogSubsystem.h"
#include "base/Utf8.h"
#include "services/websocket/AsioTimer.h"

namespace Orvane::WebSocketServer {
namespace {

using boost::asio::ip::tcp;

constexpr std::uint16_t kDefaultPort = 9003;
constexpr std::size_t kMuch = 128'000'000;
constexpr std::size_t kShare = 65'536;    // is everybody's, also when others have taken all else
constexpr std::size_t kPerMessage = 256;  // what an empty one takes on its way
constexpr std::chrono::milliseconds kPause{100};

std::uint16_t portOf(const orv::string& url) {
    const auto parsed = WebSocket::WebSocketUrl::parse(std::string(url));
    const int port = parsed ? std::atoi(parsed->port.c_str()) : 0;
    return port > 0 && port <= 0xFFFF ? static_cast<std::uint16_t>(port) : kDefaultPort;
}

/// A quarter of the descriptors stays free for calls and all else. New ones get the lowest number.
bool isHouseFull(int newest) {
    // With a limit of 1024, descriptors from 768 on count as too many. If the limit cannot be
    // read, nobody is turned away.
    rlimit all{};
    return ::getrlimit(RLIMIT_NOFILE, &all) == 0 &&
           static_cast<rlim_t>(newest) >= all.rlim_cur - all.rlim_cur / 4;
}

// The first handle is 1. Zero stays free to mean a guest who is not open yet.
ConnectionHandle nextHandle() {
    static std::atomic<ConnectionHandle> last{0};
    return ++last;
}

}  // namespace

/// Where guests come in. Its callbacks keep it, and mean nothing once it is closed.
struct WebSocketServerManagerImpl::Door : std::enable_shared_from_this<Door> {
    Door(boost::asio::io_context& context, WebSocketServerManagerImpl& server)
        : acceptor(context), pause(context), server(server) {}

    /// On IPv6 with IPv4 mapped, or on IPv4 alone where there is no other.
    void open(std::uint16_t port) {
        boost::system::error_code noV6;
        acceptor.open(tcp::v6(), noV6);
        if (!noV6) acceptor.set_option(boost::asio::ip::v6_only(false), noV6);
        // Also reached when the IPv6 socket opened but refuses mapped IPv4; it has to be closed
        // before the acceptor can open again. From here on the calls throw, and listen() turns
        // that into its message.
        if (noV6) {
            if (acceptor.is_open()) acceptor.close();
            acceptor.open(tcp::v4());
        }
        ::fcntl(acceptor.native_handle(), F_SETFD, FD_CLOEXEC);
        // Must come before bind. It lets a restarted server take its port while old connections
        // still linger in TIME_WAIT.
        acceptor.set_option(tcp::acceptor::reuse_address(true));
        acceptor.bind({noV6 ? tcp::v4() : tcp::v6(), port});
        acceptor.listen();
    }
    void wait() {
        acceptor.async_accept([self = shared_from_this()](const auto& error, tcp::socket guest) {
            // Closing the acceptor ends the pending accept with an error and brings it here too.
            // The server may be gone by then, so this test comes before anything that touches it.
            if (!self->acceptor.is_open()) return;
            if (error) {  // perhaps no descriptor is left
                // Accepting again at once would fail again at once and keep the thread busy. The
                // timer belongs to the door, so its callback holds a plain pointer: a shared one
                // would make the door keep itself alive.
                return self->pause.start(kPause, [self = self.get()] { self->wait(); });
            }
            // release() gives up the descriptor, and from here admit has to close it or pass it
            // on.
            self->server.admit(guest.release());
            self->wait();
        });
    }
    void close() {
        boost::system::error_code ignored;
        acceptor.close(ignored);
        pause.stop();
    }

    tcp::acceptor acceptor;
    AsioTimer pause;
    WebSocketServerManagerImpl& server;
};

WebSocketServerManagerImpl::WebSocketServerManagerImpl(boost::asio::io_context& context,
                                                       ServerOwner& owner)
    : mContext(context), mOwner(owner), mHandshakes(std::make_shared<WebSocket::Turns>(context)) {}

// A pending accept can keep the door alive longer than the server. Closed, it no longer uses its
// reference to it.
WebSocketServerManagerImpl::~WebSocketServerManagerImpl() {
    if (mDoor) mDoor->close();
}

// ---- Beginning and end

void WebSocketServerManagerImpl::start(const WebSocketServerSettings* settings) {
    if (mDoor) {
        LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
               "WebSocketServerManagerImpl::start: server already started.");
        return;
    }
    // Null keeps the settings of the last start. A server that is already running does not take
    // new ones, because of the return above.
    if (settings) mSettings = *settings;
    try {
        // The result is not needed yet, but unusable TLS settings are reported before a port is
        // opened.
        mTls.get(mSettings);
        listen();
    } catch (const std::exception& error) {
        LOG_AT(Crit, LogSubsystem::WEBSOCKET_SERVER,
               "WebSocketServerManagerImpl::start: " << error.what());
        // mDoor is still null here, as listen() sets it after the port is open, so start can be
        // called again.
        mOwner.onError({0, error.what()});
        return;
    }
    mOwner.onState({1, "Server started."});
}

void WebSocketServerManagerImpl::listen() {
    const std::uint16_t port = portOf(mSettings.serverUrl);
    const auto door = std::make_shared<Door>(mContext, *this);
    try {
        door->open(port);
    } catch (const std::exception& error) {
        throw std::runtime_error("cannot listen on port " + std::to_string(port) + ": " +
                                 error.what());
    }
    boost::system::error_code ignored;
    const auto address = door->acceptor.local_endpoint(ignored).address().to_string();
    LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
           "WebSocketServerManagerImpl::start: server listening on " << address << ":" << port);
    mDoor = door;
    mDoor->wait();
}

void WebSocketServerManagerImpl::stop() {
    if (!mDoor) {
        LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
               "WebSocketServerManagerImpl::stop: server already stopped.");
        return;
    }
    // The members are emptied before anything is closed. An onClosed that follows finds no entry,
    // so the owner hears of one stopped server and not of each guest.
    std::exchange(mDoor, nullptr)->close();
    mSilent.clear();
    for (const auto& [connection, guest] : std::exchange(mGuests, {})) {
        guest.connection->close(1001, "");
    }
    mOwner.onState({0, "Server stopped."});
}

// ---- Guests

void WebSocketServerManagerImpl::admit(int socket) {
    if (isHouseFull(socket) && !makeRoom()) {
        LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER, "a guest is sent away: too many sockets");
        ::close(socket);
        return;
    }
    std::shared_ptr<boost::asio::ssl::context> tls;
    try {
        // Asked for each guest, so that changed certificate files serve the next one without a
        // restart. A failure costs this guest his connection, while the server goes on listening.
        tls = mTls.get(mSettings);
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::WEBSOCKET_SERVER,
               "WebSocketServerManagerImpl::onTlsInit: " << error.what());
        ::close(socket);
        return;
    }
    const auto connection =
        Connection::accept(mContext, socket, tls, weak_from_this(), mWaitingOut, mHandshakes);
    // The guest has no handle until onOpen. He counts as silent from now on, handshake included,
    // until his first message.
    mGuests[connection.get()] = {connection};
    mSilent.push_back(connection.get());
}

/// Whoever is only there must not keep out somebody who has something to say.
bool WebSocketServerManagerImpl::makeRoom() {
    if (mSilent.empty()) return false;
    // Guests are appended on arrival, so the front one has been silent the longest.
    mSilent.front()->cut();
    return true;
}

void WebSocketServerManagerImpl::onOpen(Connection& connection) {
    const auto entry = mGuests.find(&connection);
    if (entry == mGuests.end()) return;
    entry->second.handle = nextHandle();
    LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
           "WebSocketServerManagerImpl::onOpen: " << connection.remoteAddress() << "["
                                                  << entry->second.handle << "]");
    const WebSocket::WebSocketUrl& asked = connection.requested();
    mOwner.onOpened(
        {entry->second.handle, asked.host.c_str(), asked.port.c_str(), asked.target.c_str()});
}

void WebSocketServerManagerImpl::onMessage(Connection& connection, std::string payload) {
    const auto entry = mGuests.find(&connection);
    if (entry == mGuests.end()) return;
    mSilent.remove(&connection);
    // The fixed addition makes a flood of empty messages count as well.
    const std::size_t size = payload.size() + kPerMessage;
    // Tested before the message is counted: a refused one never gets a call of heard that would
    // take it off again.
    if (isTooMuch(entry->second, size)) {
        LOG_AT(Warning, LogSubsystem::WEBSOCKET_SERVER,
               "connection " << entry->second.handle
                             << " is closed: the application does not keep up");
        return connection.close(1013, "Try again later");
    }
    *mUnheard += size;
    // Others' messages would wait behind all of his.
    if ((*entry->second.unheard += size) > kShare) connection.pause();
    // Holds the counters and a weak reference, but not the server or the connection, so the owner
    // may call it after the guest has left. It has to be called once for each message, as each
    // call subtracts the size.
    const auto heard = [size, &context = mContext, all = mUnheard, his = entry->second.unheard,
                        line = std::weak_ptr(entry->second.connection)] {
        *all -= size;
        const std::size_t left = *his -= size;
        // Only the call that brings the guest back to his share resumes reading. With 60,000
        // unheard, a message of 10,000 makes 70,256 and pauses him; when it is heard, 60,000 are
        // left and he reads on. Calls that stay above or below the limit do nothing.
        if (left > kShare || left + size <= kShare) return;
        boost::asio::post(context, [line] {
            if (const auto his = line.lock()) his->readOn();
        });
    };
    mOwner.onMessage({entry->second.handle, orv::string(payload.data(), payload.size())}, heard);
}

bool WebSocketServerManagerImpl::isTooMuch(const Guest& guest, std::size_t size) const {
    // Up to 128,000,000 in all, nobody is refused. Beyond that it hits guests who would exceed
    // their own 65,536, and beyond 256,000,000 anybody who sends.
    const std::size_t all = *mUnheard + size;
    return all > kMuch && (all > 2 * kMuch || *guest.unheard + size > kShare);
}

void WebSocketServerManagerImpl::onClosed(Connection& connection, std::uint16_t code,
                                          const std::string& reason) {
    const auto entry = mGuests.find(&connection);
    if (entry == mGuests.end()) return;
    // Copied because the entry is erased before the owner is told. If the owner uses the handle
    // from inside onClosed, it is already invalid.
    const ConnectionHandle handle = entry->second.handle;
    mSilent.remove(&connection);
    mGuests.erase(entry);
    LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
           "WebSocketServerManagerImpl::onClose: [" << handle << "] " << code << ' ' << reason);
    // Without a handle the owner never heard of this guest, so there is no closing to report.
    if (handle) mOwner.onClosed({handle});
}

WebSocket::WebSocketConnection* WebSocketServerManagerImpl::find(ConnectionHandle handle,
                                                                 const char* call) {
    for (const auto& [connection, guest] : mGuests) {
        // Handle 0 must not match, or it would find a guest who is still in his handshake.
        if (handle && guest.handle == handle) return guest.connection.get();
    }
    LOG_AT(Debug, LogSubsystem::WEBSOCKET_SERVER,
           "WebSocketServerManagerImpl::" << call << ": Invalid connection handle.");
    // The owner learns of the unknown handle here, so callers just return on null.
    mOwner.onError({handle, "Invalid connection handle."});
    return nullptr;
}

void WebSocketServerManagerImpl::send(ConnectionHandle handle, const orv::string& message) {
    Connection* const connection = find(handle, "send");
    // Browsers end a connection that brings them other text (RFC 6455, 8.1).
    if (connection && !connection->send(inUtf8(message.view()), false)) {
        mOwner.onError({handle, "Send failed: the connection is closing"});
    }
}

// The guest stays in the table until his connection reports onClosed, which then tells the owner.
// Every reason but unsupported data goes out as a normal close.
void WebSocketServerManagerImpl::close(ConnectionHandle handle, CloseReason reason) {
    Connection* const connection = find(handle, "close");
    if (!connection) return;
    if (reason == CloseReason_UnsupportedData) {
        connection->close(1003, "Unsupported data");
    } else {
        connection->close(1000, "Normal close");
    }
}

}  // namespace Orvane::WebSocketServer
