/*
 * Runs one WebSocket over plain TCP or TLS, for the end that dials as well as the end that
 * accepts. The dialling end looks up a host, races its addresses and tries each socket that
 * connects; the accepting end takes over a socket and waits for its turn at the handshake. Both
 * arrive at onUpgraded, which starts the reader and the queue of outgoing frames, and every end
 * goes through finish, which tells the owner. Everything runs on the thread of one io_context
 * without locks, so calls must come from there. Reads, writes and handshakes hold a shared pointer
 * to the connection, which keeps it alive while they are under way.
 */
#include "WebSocketConnection.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sys/ioctl.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <deque>
#include <list>

#include "AsioTimer.h"
#include "Backlog.h"
#include "Turns.h"
#include "base/ConnectRace.h"
#include "base/Data.h"
#include "base/LogSubsystem.h"
#include "phone/HostNames.h"
#include "security/BaseSecurity.h"

namespace Orvane::WebSocket {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = boost::beast::websocket;
using asio::ip::tcp;
using Error = boost::system::error_code;
// Executors of this one type keep a connection small.
using Executor = asio::io_context::executor_type;
using Tcp = asio::basic_stream_socket<tcp, Executor>;
using Tls = asio::ssl::stream<Tcp>;

constexpr std::chrono::seconds kPatience{5};  // for each step
// Compared in onRead with all that has been collected, so a message in many parts is stopped
// before it is whole.
constexpr std::size_t kMaxMessage = 32'000'000;
// A read buffer that has grown beyond this is given back after its message, so one long message
// does not cost memory for the rest of the line's life.
constexpr std::size_t kKeptBuffer = 16'384;
constexpr std::size_t kMostAtOnce = 65'536;
// After this much silence the kernel sends its first keepalive probe; the next constant is the gap
// between further probes.
constexpr int kSilenceSeconds = 60;
constexpr int kKeepAliveSeconds = 10;
// How long sent data may stay unacknowledged before the kernel gives the line up.
constexpr unsigned kDeadLineMs = 20'000;

/// How to build the layers below the WebSocket, and how to make them secure.
template <typename Layer>
struct Layers;

// Plain TCP has nothing to secure, so the next step runs at once, before `secure` returns. With
// TLS it runs later, from the context. Callers therefore make `secure` their last statement.
template <>
struct Layers<Tcp> {
    template <typename Then>
    static void secure(Tcp&, asio::ssl::stream_base::handshake_type, Then then) {
        then(Error());
    }
};

template <>
struct Layers<Tls> {
    template <typename Then>
    static void secure(Tls& tls, asio::ssl::stream_base::handshake_type type, Then then) {
        tls.async_handshake(type, std::move(then));
    }
};

// What both ends have in common. It must be made with make_shared, because nearly every operation
// takes shared_from_this, and for the same reason nothing can be started in a constructor.
template <typename Layer>
class Connection : public WebSocketConnection,
                   public std::enable_shared_from_this<Connection<Layer>>,
                   Backlog::Line {
public:
    // Without a backlog from outside the line gets one of its own and is measured alone, as a
    // client is; guests are handed one that they can share.
    Connection(asio::io_context& context, std::weak_ptr<Owner> owner,
               std::shared_ptr<Backlog> backlog = std::make_shared<Backlog>())
        : mContext(context),
          mOwner(std::move(owner)),
          mLimit(context),
          mBacklog(std::move(backlog)),
          mPongLimit(context) {}

    // Payloads are taken while the line is still opening, too: they stay in the queue until
    // onUpgraded calls write.
    bool send(std::string payload, bool isBinary) override {
        if (mState >= State::Closing) return false;
        // Read before the payload is moved: the braces below are evaluated from left to right, so
        // by the time of `wait` the string has been emptied.
        const std::size_t size = payload.size();
        mOut.push_back({std::move(payload), isBinary, wait(size)});
        write();
        return true;
    }

    void ping() override {
        // The stream allows one ping operation at a time, so a ping that comes while another is
        // being written is dropped.
        if (mState != State::Open || mIsPinging) return;
        mIsPinging = true;
        // The first missing pong counts: another ping does not begin the wait anew.
        if (!std::exchange(mAwaitsPong, true)) limitPong();
        mStream->async_ping({}, [self = this->shared_from_this()](const Error&) {
            self->mIsPinging = false;  // the reader notices a broken line
        });
    }

    void close(std::uint16_t code, const std::string& reason) override {
        if (mState >= State::Closing) return;
        // Before the upgrade there is nobody to say goodbye to. The wait is then zero seconds, and
        // the timer still ends the line from the context and not inside this call.
        const bool isOpen = std::exchange(mState, State::Closing) == State::Open;
        // A control frame holds at most 125 bytes, and the code takes two of them, which leaves
        // 123 for the reason.
        mGoodbye = websocket::close_reason(static_cast<websocket::close_code>(code),
                                           resip::Data(reason).substr(0, 123).c_str());
        mLimit.start(
            isOpen ? kPatience : std::chrono::seconds(0),
            [self = this->shared_from_this()] { self->finish(1006, "closed without an answer"); });
        // The goodbye goes out at once only if the queue is empty and no write is under way;
        // otherwise the end of the last write leads to it.
        if (isOpen) write();
    }

    void cut() override { finish(1006, "cut"); }

    // Only sets a flag, which onRead looks at once onMessage has returned. A read that has already
    // begun is not stopped.
    void pause() override { mIsPaused = true; }
    void readOn() override {
        // A line that was not paused goes on reading by itself, and the stream allows only one
        // read at a time; hence the exchange.
        if (std::exchange(mIsPaused, false) && mState != State::Closed) read();
    }

    const WebSocketUrl& requested() const override { return mRequested; }
    std::string remoteAddress() const override {
        Error error;
        const auto endpoint = mStream ? socket().remote_endpoint(error) : tcp::endpoint();
        // There is no stream while addresses are still being raced, and the endpoint gives an
        // error once the socket is closed.
        if (!mStream || error) return {};
        return WebSocketUrl{
            false, endpoint.address().to_string(), std::to_string(endpoint.port()), {}}
            .authority();
    }

protected:
    // The order counts: `>= State::Closing` stands for both closing and closed.
    enum class State { Opening, Open, Closing, Closed };

    template <typename... Args>
    void makeStream(Args&&... args) {
        // Each address that is tried gets a new stream. A list leaves the earlier ones where they
        // are, so cancelled operations still find theirs.
        mStream = &mStreams.emplace_back(std::forward<Args>(args)...);
        // Each message goes out as a single frame.
        mStream->auto_fragment(false);
        mStream->read_message_max(0);  // with TLS its own limit ends in any error: see onRead
        // Runs while the stream is being read, so pongs are only noticed as long as a read is
        // under way. The stream belongs to this object, which is why a bare `this` is enough.
        mStream->control_callback([this](websocket::frame_type type, beast::string_view) {
            if (type == websocket::frame_type::pong) {
                // With the flag down, the next ping begins a new wait.
                mAwaitsPong = false;
                mPongLimit.stop();
            } else if (type == websocket::frame_type::close) {
                // The reader only returns when the other end has closed its socket.
                mLimit.start(kPatience, [this] { finishAsTold(); });
            }
        });
    }
    Tcp& socket() { return beast::get_lowest_layer(*mStream); }
    const Tcp& socket() const { return beast::get_lowest_layer(*mStream); }

    /// A dead line is noticed, also one that is silent, and programs that the application starts do
    /// not inherit it.
    void tuneSocket() {
        // Failures are passed over: a line works without these options, too.
        Error ignored;
        const int descriptor = socket().native_handle();
        ::fcntl(descriptor, F_SETFD, FD_CLOEXEC);
        // Small messages leave at once and do not wait until earlier ones are acknowledged.
        socket().set_option(tcp::no_delay(true), ignored);
        socket().set_option(tcp::socket::keep_alive(true), ignored);
        ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &kSilenceSeconds,
                     sizeof kSilenceSeconds);
        ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, &kKeepAliveSeconds,
                     sizeof kKeepAliveSeconds);
        ::setsockopt(descriptor, IPPROTO_TCP, TCP_USER_TIMEOUT, &kDeadLineMs, sizeof kDeadLineMs);
    }

    void onUpgraded() {
        mLimit.stop();
        while (mStreams.size() > 1) mStreams.pop_front();
        // Set before the owner hears of it, so that what it sends from inside onOpen can go out
        // directly.
        mState = State::Open;
        if (const auto owner = mOwner.lock()) owner->onOpen(*this);
        // Also needed when the owner has closed the line in onOpen: the answer to the goodbye
        // comes through the reader.
        read();
        // Sends what was queued while the line was opening.
        write();
    }

    /// The end, from inside a callback of the context.
    void finish(std::uint16_t code, const std::string& reason) {
        // Several ends can meet, such as a timer, the reader and a failed goodbye. The first one
        // wins, and so the owner hears of it once.
        if (mState == State::Closed) return;
        mState = State::Closed;
        // The owner may let go of the last other reference inside onClosed.
        const auto self = this->shared_from_this();
        mLimit.stop();
        mPongLimit.stop();
        // The frames no longer count as waiting, but their payloads stay: a write under way may
        // still read from the first one.
        for (Frame& frame : mOut) frame.isWaiting.reset();
        mParts.clear();
        Error ignored;
        // Operations under way now end with an error. Their handlers find the state Closed and let
        // go of the connection.
        if (mStream) socket().close(ignored);
        if (const auto owner = mOwner.lock()) owner->onClosed(*this, code, reason);
    }

    bool isOpening() const { return mState == State::Opening; }

    asio::io_context& mContext;
    // Weak, because a connection that says goodbye can outlive its owner.
    const std::weak_ptr<Owner> mOwner;
    AsioTimer mLimit;  ///< for the step under way
    // Points to the last entry of mStreams; null until the first makeStream.
    websocket::stream<Layer, false>* mStream = nullptr;
    WebSocketUrl mRequested;

private:
    struct Frame {
        std::string payload;
        bool isBinary;
        // What the backlog gave for this frame. It goes with the frame, or earlier in `finish`.
        std::shared_ptr<void> isWaiting;
    };

    std::shared_ptr<void> wait(std::size_t size) {
        std::shared_ptr<void> isWaiting = mBacklog->add(*this, size);
        // Later: what the network has taken meanwhile does not wait any more.
        if (mBacklog->isTooMuch()) {
            // Posted, as relieving may end a line through giveUp, and that must not happen in the
            // middle of `send` or onRead. The handler holds the backlog itself, since this
            // connection may be gone by then.
            asio::post(mContext, [backlog = mBacklog] { backlog->relieve(); });
        }
        return isWaiting;
    }
    void giveUp() override { finish(1006, "too much waits for the other end"); }
    /// A ping waits behind all that is on its way. TCP notices by itself when that does not arrive.
    void limitPong() {
        // Stays 0 if the call below fails; then only mIsWriting decides.
        int onItsWay = 0;
        ::ioctl(socket().native_handle(), SIOCOUTQ, &onItsWay);
        // What was on its way when the wait began decides at its end. If a ping starts behind a
        // long write, the first five seconds prove nothing and a second wait begins. If the queue
        // is empty by then, the line ends after ten seconds with code 0.
        mPongLimit.start(kPatience, [this, isBehind = mIsWriting || onItsWay > 0] {
            isBehind ? limitPong() : finish(0, "Pong timeout");
        });
    }

    void read() {
        // Appends to mIn, so the parts of a message gather there; the handler's size is that of
        // the new part alone.
        mStream->async_read_some(
            mIn, kMostAtOnce,
            [self = this->shared_from_this()](const Error& error, std::size_t size) {
                self->onRead(error, size);
            });
    }
    void onRead(const Error& error, std::size_t size) {
        // The read that `finish` has cancelled ends here.
        if (mState == State::Closed) return;
        // The closing frames have been exchanged, so the other end's code and reason are known.
        if (error == websocket::error::closed) return finishAsTold();
        if (error) return finish(1006, error.message());
        if (mIn.size() > kMaxMessage) return finish(1009, "a message is above the limit");
        if (mAwaitsPong) limitPong();  // it can only come behind a long message
        if (!mStream->is_message_done()) {
            // Parts of an unfinished message count in the backlog like frames that wait to be
            // sent, and are let go when the message is whole.
            mParts.push_back(wait(size));
            return read();
        }
        mParts.clear();
        std::string payload(static_cast<const char*>(mIn.data().data()), mIn.size());
        mIn.consume(mIn.size());
        if (mIn.capacity() > kKeptBuffer) mIn = {};
        // While the line is closing, messages are still read but dropped, because the closing
        // frame comes behind them.
        const auto owner = mState == State::Open ? mOwner.lock() : nullptr;
        if (owner) owner->onMessage(*this, std::move(payload));
        // Asked only now, since the owner may have paused the line inside onMessage.
        if (mState != State::Closed && !mIsPaused) read();
    }

    /// One write at a time; the goodbye comes last.
    void write() {
        if (mIsWriting || mState == State::Opening || mState == State::Closed) return;
        if (mOut.empty()) {
            if (mState == State::Closing) sayGoodbye();
            return;
        }
        mIsWriting = true;
        mStream->binary(mOut.front().isBinary);
        // The payload is not copied: it must stay at the front until the handler removes it.
        // Appending to a deque does not move its elements, so `send` may go on meanwhile.
        mStream->async_write(asio::buffer(mOut.front().payload),
                             [self = this->shared_from_this()](const Error& error, std::size_t) {
                                 self->mIsWriting = false;
                                 self->mOut.pop_front();
                                 if (!error) self->write();  // the reader notices a broken line
                             });
    }
    void sayGoodbye() {
        // Never taken back, because no frame may follow the closing one.
        mIsWriting = true;
        mStream->async_close(mGoodbye, [self = this->shared_from_this()](const Error& error) {
            error ? self->finish(1006, error.message()) : self->finishAsTold();
        });
    }

    void finishAsTold() {
        // The code and reason from the other end's closing frame, not those given to `close`.
        const auto& reason = mStream->reason();
        finish(static_cast<std::uint16_t>(reason.code), reason.reason.c_str());
    }

    /// The last one is in use. Those before it are kept for the operations that their end leaves.
    std::list<websocket::stream<Layer, false>> mStreams;
    State mState = State::Opening;
    beast::flat_buffer mIn;
    std::vector<std::shared_ptr<void>>
        mParts;  ///< of a message that is not whole yet, as they wait
    std::deque<Frame> mOut;
    const std::shared_ptr<Backlog> mBacklog;
    bool mIsPaused = false;
    bool mIsWriting = false;
    bool mIsPinging = false;
    bool mAwaitsPong = false;
    AsioTimer mPongLimit;
    websocket::close_reason mGoodbye;
};

/// Connects to the addresses of a server side by side, and keeps the first that lets us in.
template <typename Layer>
class Client final : public Connection<Layer> {
public:
    Client(asio::io_context& context, WebSocketConnection::Server server,
           std::weak_ptr<WebSocketConnection::Owner> owner)
        : Connection<Layer>(context, std::move(owner)),
          mServer(std::move(server)),
          mRaceNews(context) {}

    void lookUp() {
        const auto isAddress = resip::GenericIPAddress::parse(mServer.url.host);
        if (isAddress) {
            // Posted, so that `dial` has returned before the owner can hear of an end.
            return asio::post(this->mContext, [self = self(), address = *isAddress]() mutable {
                address.setPort(std::atoi(self->mServer.url.port.c_str()));
                self->race({address});
            });
        }
        limit([this] { this->finish(1006, "the name server does not answer"); });
        lookUpHostName(this->mContext, mServer.url.host, mServer.url.port,
                       [weak = std::weak_ptr(self())](const Error& error, const auto& found) {
                           // The lookup does not keep the client alive. If it is gone or was
                           // closed meanwhile, the result is dropped.
                           const auto self = weak.lock();
                           if (!self || !self->isOpening()) return;
                           if (error) return self->finish(1006, error.message());
                           std::vector<resip::GenericIPAddress> addresses;
                           for (const auto& one : found) {
                               addresses.emplace_back(*one.endpoint().data());
                           }
                           self->race(addresses);
                       });
    }

private:
    std::shared_ptr<Client> self() {
        return std::static_pointer_cast<Client>(this->shared_from_this());
    }
    template <typename OnLimit>
    void limit(OnLimit onLimit) {
        this->mLimit.start(kPatience, std::move(onLimit));
    }

    void race(const std::vector<resip::GenericIPAddress>& addresses) {
        if (!this->isOpening()) return;
        // Ends the limit of the name lookup; the race gets the same patience for itself.
        this->mLimit.stop();
        mRace.emplace(kPatience);
        // A descriptor of its own: each of the two closes one.
        Error error;
        mRaceNews.assign(::fcntl(mRace->descriptor(), F_DUPFD_CLOEXEC, 0), error);
        if (error) return this->finish(1006, error.message());
        for (const resip::GenericIPAddress& address : addresses) mRace->add(address);
        tryNext();
    }
    /// While one that has connected is tried, the others wait.
    void tryNext() {
        // Takes in what has happened on the sockets. Then there is a connected one to try, or the
        // race is over, or the descriptor is watched for more news.
        mRace->process();
        if (const auto line = mRace->take()) return secure(*line);
        if (mRace->isOver()) {
            const Error error(mRace->error(), boost::system::system_category());
            // A server that was reached and refused tells more than the error of an address that
            // never connected.
            return this->finish(1006, mRefusal.empty() ? error.message() : mRefusal);
        }
        mRaceNews.async_wait(mRaceNews.wait_read,
                             [weak = std::weak_ptr(self())](const Error& error) {
                                 const auto self = weak.lock();
                                 if (self && !error && self->isOpening()) self->tryNext();
                             });
    }

    /// Wraps what comes after a step. Steps of an address that has been given up mean nothing.
    template <typename Next>
    auto step(Next next) {
        // The attempt is captured as a number. If address 0 runs out of time, giveUpAddress raises
        // mAttempt to 1; the cancelled handshake then comes back with 0 and is ignored, and does
        // not harm address 1.
        return [self = self(), attempt = mAttempt, next](const Error& error) {
            if (!self->isOpening() || attempt != self->mAttempt) return;
            if (error) return self->giveUpAddress(self->reasonOf(error));
            // Each step that succeeds gives the next one a fresh five seconds.
            self->limitStep();
            next(*self);
        };
    }
    /// Whether it is the path, the token or the server's own trouble, its HTTP status tells.
    std::string reasonOf(const Error& error) const {
        // Only in this case has the server answered with a status that explains the refusal, such
        // as " (401)" behind the message.
        const bool isDeclined = error == websocket::error::upgrade_declined;
        return error.message() +
               (isDeclined ? " (" + std::to_string(mAnswer.result_int()) + ")" : "");
    }
    void limitStep() {
        // The text names the length of kPatience, so the two must change together.
        limit([this] { giveUpAddress("no answer within five seconds"); });
    }
    void giveUpAddress(const std::string& refusal) {
        // Raised before the socket is closed, so that the operations which this cancels already
        // count as old.
        ++mAttempt;
        mRefusal = refusal;
        this->mLimit.stop();
        Error ignored;
        this->socket().close(ignored);
        // Begins with the next address only after the current handler has returned, as that may
        // belong to the stream just given up.
        asio::post(this->mContext, [self = self()] {
            if (self->isOpening()) self->tryNext();
        });
    }

    void makeLayers();
    void secure(const resip::ConnectRace::Connected& line) {
        makeLayers();
        Error error;  // the next step fails, too
        // From here on the stream owns the descriptor and closes it.
        this->socket().assign(line.address.isV4() ? tcp::v4() : tcp::v6(), line.socket, error);
        this->tuneSocket();
        limitStep();
        Layers<Layer>::secure(this->mStream->next_layer(), asio::ssl::stream_base::client,
                              step([](Client& client) { client.upgrade(); }));
    }
    void upgrade() {
        const WebSocketUrl& url = mServer.url;
        this->mStream->async_handshake(mAnswer, url.authority(), url.target,
                                       step([](Client& client) {
                                           // Not earlier: until the server has accepted the
                                           // upgrade, a refusal leads back to the race and its
                                           // other addresses.
                                           client.mRaceNews.close();
                                           client.mRace.reset();
                                           client.onUpgraded();
                                       }));
    }

    const WebSocketConnection::Server mServer;
    std::optional<resip::ConnectRace> mRace;  ///< until one of them is the server
    asio::posix::basic_stream_descriptor<Executor> mRaceNews;
    websocket::response_type mAnswer;
    std::string mRefusal;  ///< by the last one that had connected
    unsigned mAttempt = 0;
    resip::BaseSecurity::Peer mPeer;
};

template <>
void Client<Tcp>::makeLayers() {
    makeStream(mContext);
}

template <>
void Client<Tls>::makeLayers() {
    SSL_CTX* const shared = mServer.security->getContext();
    // The asio context made from this pointer frees it in its destructor, so it needs a reference
    // of its own; otherwise the shared one would be lost. The session holds its own, too, and so
    // the local context may end with this function.
    SSL_CTX_up_ref(shared);
    asio::ssl::context context(shared);
    makeStream(mContext, context);
    SSL* const session = mStream->next_layer().native_handle();
    mPeer = {resip::Data(mServer.url.host), {}, mServer.accepts, true};
    mServer.security->attach(session, mPeer);
    // The name goes into the TLS greeting, so it must be set before the handshake. The extension
    // is meant for names, not for IP addresses.
    if (!resip::GenericIPAddress::parse(mServer.url.host)) {
        SSL_set_tlsext_host_name(session, mServer.url.host.c_str());
    }
}

template <typename Layer>
class Guest final : public Connection<Layer> {
public:
    using Connection<Layer>::Connection;

    template <typename... Context>
    void serve(int socket, const std::shared_ptr<Turns>& handshakes, Context&... context) {
        // The pack is empty for plain TCP and holds the TLS context otherwise.
        this->makeStream(this->mContext, context...);
        sockaddr_storage address{};
        // Only the family is of interest: asio wants to know the protocol of a descriptor it takes
        // over.
        socklen_t length = sizeof address;
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
        Error error;
        this->socket().assign(address.ss_family == AF_INET6 ? tcp::v6() : tcp::v4(), socket, error);
        this->tuneSocket();
        // These five seconds cover the wait for the first bytes, the wait for a turn and the TLS
        // handshake together.
        limitStep();
        const auto self = std::static_pointer_cast<Guest>(this->shared_from_this());
        // Strangers who all begin at once would hold up those who are in.
        this->socket().async_wait(Tcp::wait_read, [self, handshakes](const Error&) {
            handshakes->take([self] {
                // The time may have run out while the guest waited for its turn.
                if (self->isOpening()) self->secure(self);
            });
        });
    }

private:
    void limitStep() {
        this->mLimit.start(kPatience, [this] { this->finish(1006, "too slow"); });
    }
    void secure(const std::shared_ptr<Guest>& self) {
        Layers<Layer>::secure(this->mStream->next_layer(), asio::ssl::stream_base::server,
                              [self](const Error& secured) {
                                  if (secured) return self->finish(1006, secured.message());
                                  self->upgrade(self);
                              });
    }
    void upgrade(const std::shared_ptr<Guest>& self) {
        limitStep();
        // A request for an upgrade has no body, so one that announces a body ends in an error.
        mRequest.body_limit(0);
        // The request is read here and not by async_accept, because its host and target are needed
        // for `requested`.
        beast::http::async_read(
            this->mStream->next_layer(), mRead, mRequest, [self](const Error& error, std::size_t) {
                if (!self->isOpening()) return;
                error ? self->finish(1006, error.message()) : self->answer(self);
            });
    }
    void answer(const std::shared_ptr<Guest>& self) {
        const auto& request = mRequest.get();
        const std::string scheme = std::is_same_v<Layer, Tls> ? "wss://" : "ws://";
        const auto url = WebSocketUrl::parse(scheme + std::string(request["Host"]) +
                                             std::string(request.target()));
        if (url) this->mRequested = *url;
        this->mStream->async_accept(request, [self](const Error& error) {
            if (!self->isOpening()) return;
            error ? self->finish(1006, error.message()) : self->onUpgraded();
        });
    }

    beast::flat_buffer mRead;
    beast::http::request_parser<beast::http::empty_body> mRequest;
};

}  // namespace

std::shared_ptr<WebSocketConnection> WebSocketConnection::dial(asio::io_context& context,
                                                               Server server,
                                                               std::weak_ptr<Owner> owner) {
    // Starts the lookup only once a shared pointer exists, as the client asks for a pointer to
    // itself.
    const auto begin = [&](const auto& client) -> std::shared_ptr<WebSocketConnection> {
        client->lookUp();
        return client;
    };
    // isSecure is read before the chosen branch moves the server away.
    return server.url.isSecure
               ? begin(std::make_shared<Client<Tls>>(context, std::move(server), std::move(owner)))
               : begin(std::make_shared<Client<Tcp>>(context, std::move(server), std::move(owner)));
}

std::shared_ptr<WebSocketConnection> WebSocketConnection::accept(
    asio::io_context& context, int socket, std::shared_ptr<asio::ssl::context> tls,
    std::weak_ptr<Owner> owner, std::shared_ptr<Backlog> backlog,
    const std::shared_ptr<Turns>& handshakes) {
    // Without a TLS context the guest is served in plain TCP.
    if (tls) {
        const auto guest =
            std::make_shared<Guest<Tls>>(context, std::move(owner), std::move(backlog));
        guest->serve(socket, handshakes, *tls);
        return guest;
    }
    const auto guest = std::make_shared<Guest<Tcp>>(context, std::move(owner), std::move(backlog));
    guest->serve(socket, handshakes);
    return guest;
}

}  // namespace Orvane::WebSocket
