/*
 * Finds a server's addresses, lets them race for a connection and then moves bytes over the socket
 * that wins. connect starts the lookups; their answers add addresses to the race, and tryNext
 * decides after each step whether to take a winner, wait, turn to the next server or give up. Once
 * connected, a Reader receives on a receive thread and posts bytes, room and the end to the
 * worker, where the connection itself lives. What is sent gathers in mUnsent until a posted flush.
 * close undoes whatever stage was reached, and must stop the Reader before the socket goes.
 */
#include "XmppConnectionTcpClient.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>
#include <mutex>
#include <sstream>
#include <utility>

#include "RecvReactorPool.h"
#include "base/BaseException.h"
#include "base/LogSubsystem.h"
#include "base/Socket.h"

namespace Orvane::Xmpp {
namespace {

constexpr int kDefaultPort = 5222;
/// Of a server before the next one is tried as well. A far one needs more than an address's 250 ms,
/// and the next may be there for emergencies alone.
constexpr std::uint32_t kHeadStartMs = 2'000;
/// A line on which nobody answers is dead after this time, and not after the system's 15 minutes.
constexpr std::chrono::seconds kDeadAfter(20);
/// What may wait for the worker before the socket has to wait. It is handled in one go, and calls
/// wait meanwhile.
constexpr std::size_t kMostReceived = 1 << 16;
/// Who gets this much at once soon gets as much again.
constexpr std::size_t kMuch = 1 << 15;

/// 0: no address was found.
StreamEnd::Reason reasonOf(int error) {
    switch (error) {
        case 0:
        case ENETUNREACH:
        case EHOSTUNREACH:
            return StreamEnd::Reason::DnsError;
        case ECONNREFUSED:
            return StreamEnd::Reason::ConnectionRefused;
        default:
            return StreamEnd::Reason::IoError;
    }
}

/// `side`: getsockname for ours, getpeername for the other.
template <typename Side>
resip::GenericIPAddress addressOf(int socket, Side side) {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    side(socket, reinterpret_cast<sockaddr*>(&address), &length);
    return resip::GenericIPAddress(reinterpret_cast<const sockaddr&>(address));
}

}  // namespace

/// The socket as a receive thread sees it. What it says to the connection is posted to the worker.
class XmppConnectionTcpClient::Reader final : public resip::ReactorSocket,
                                              public std::enable_shared_from_this<Reader> {
public:
    // Posted callbacks hold a shared pointer, so the Reader may outlive its connection;
    // mConnection, which the worker alone touches, tells them whether it is still there.
    Reader(int socket, resip::Reactor& worker, XmppConnectionTcpClient& connection)
        : mSocket(socket), mWorker(worker), mConnection(&connection) {}

    // ---- On the worker

    void start() {
        mReceiver.post(
            resip::makeStaticReadCallback([self = shared_from_this()] { self->watch(); }));
    }
    /// When this returns the receive thread has let go of the socket.
    void stop() {
        // Callbacks already posted to the worker now do nothing, and with mIsOver a watch still
        // queued for the receive thread cannot take up the closed descriptor again.
        mConnection = nullptr;
        mReceiver.execute(resip::makeStaticReadCallback([this] {
            mIsOver = true;
            mReceiver.unwatch(mSocket);
        }));
    }
    void flushSoon() {
        mWorker.post(resip::makeStaticReadCallback([self = shared_from_this()] {
            if (self->mConnection) self->mConnection->flush();
        }));
    }
    /// The same as soon as there is room.
    void awaitRoom() {
        // The wish is kept in mWantsRoom because reading may be paused just now; watch then asks
        // for room when it resumes.
        mReceiver.post(resip::makeStaticReadCallback([self = shared_from_this()] {
            self->mWantsRoom = true;
            if (self->mIsWatched) self->mReceiver.watchWriting(self->mSocket, true);
        }));
    }

private:
    void deliver() {
        std::string bytes = std::exchange(mSpare, {});
        bool wasPaused;
        {
            std::lock_guard lock(mMutex);
            // The swap empties mReceived, so the next bytes post a new delivery, and hands over
            // the spare memory. The lock is not held while the connection handles the bytes.
            std::swap(bytes, mReceived);
            wasPaused = std::exchange(mIsPaused, false);
        }
        if (wasPaused) start();
        // This may close the connection and let go of the Reader; the callback that runs deliver
        // keeps it alive.
        if (mConnection) mConnection->received(bytes);
        if (bytes.size() < kMuch) return;
        bytes.clear();
        mSpare = std::move(bytes);
    }

    // ---- On the receive thread

    void watch() {
        if (mIsOver || mIsWatched) return;
        mIsWatched = mReceiver.watch(mSocket, this);
        if (!mIsWatched) return end(StreamEnd::Reason::IoError);
        if (mWantsRoom) mReceiver.watchWriting(mSocket, true);
    }
    void unwatch() {
        mIsWatched = false;
        mReceiver.unwatch(mSocket);
    }

    void end(StreamEnd::Reason reason) {
        mIsOver = true;
        unwatch();
        // Bytes received earlier had their delivery posted before this, so the worker has them in
        // its queue ahead of the end.
        tell([=](XmppConnectionTcpClient& connection) { connection.end(reason); });
    }

    void onReadable() override {
        thread_local char buffer[1 << 16];
        const auto size = ::recv(mSocket, buffer, sizeof buffer, 0);
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
        if (size <= 0) {
            logEnd(size);
            const auto reason = size == 0 ? StreamEnd::Reason::Closed : StreamEnd::Reason::IoError;
            return end(reason);
        }
        bool isFirst;
        {
            std::lock_guard lock(mMutex);
            // Only bytes that find mReceived empty post a delivery. If 1,000 come and then 500
            // before the worker gets there, one delivery brings 1,500.
            isFirst = mReceived.empty();
            mReceived.append(buffer, static_cast<std::size_t>(size));
            // Checked after the append, so up to 128 KiB can wait: 64 KiB that just passed and one
            // full buffer more. Reading then rests until deliver finds mIsPaused and starts it
            // again.
            if (mReceived.size() > kMostReceived) {
                mIsPaused = true;
                unwatch();
            }
        }
        if (!isFirst) return;
        mWorker.post(
            resip::makeStaticReadCallback([self = shared_from_this()] { self->deliver(); }));
    }

    void logEnd(ssize_t size) const {
        if (size == 0) {
            LOG_AT(Debug, LogSubsystem::XMPP_CONNECTION, "recv() returned zero socket=" << mSocket);
        } else {
            LOG_AT(Warning, LogSubsystem::XMPP_CONNECTION,
                   "recv() failed socket=" << mSocket << " " << std::strerror(errno));
        }
    }

    void onWritable() override {
        mWantsRoom = false;
        mReceiver.watchWriting(mSocket, false);
        tell([](XmppConnectionTcpClient& connection) { connection.flush(); });
    }

    template <typename Work>
    void tell(Work work) {
        mWorker.post(resip::makeStaticReadCallback([=, self = shared_from_this()] {
            // Checked on the worker when the work runs, as stop may have come since it was posted.
            if (self->mConnection) work(*self->mConnection);
        }));
    }

    const int mSocket;
    resip::Reactor& mWorker;
    resip::Reactor& mReceiver = RecvReactorPool::next(mWorker);

    // Of the worker.
    XmppConnectionTcpClient* mConnection;  ///< null once it is over
    std::string mSpare;                    ///< memory for what comes next

    std::mutex mMutex;  ///< guards the next two
    std::string mReceived;
    bool mIsPaused = false;

    // Of the receive thread.
    bool mIsWatched = false;
    bool mWantsRoom = false;
    bool mIsOver = false;
};

XmppConnectionTcpClient::XmppConnectionTcpClient(resip::Reactor* worker, Handler& handler)
    : mWorker(worker), mHandler(&handler), mHeadStart(worker) {}

// close cuts the Reader's pointer to this object; what it has posted could otherwise reach a
// deleted one.
XmppConnectionTcpClient::~XmppConnectionTcpClient() {
    close();
}

// ---- Which addresses

void XmppConnectionTcpClient::connect(const Target& target) {
    close();
    mTarget = target;
    constexpr unsigned kLongest = 24 * 60 * 60;
    mRace.emplace(std::chrono::seconds(std::min(target.timeoutSeconds, kLongest)));
    if (!mWorker->watch(mRace->descriptor(), this)) return end(StreamEnd::Reason::IoError);
    const int port = target.port > 0 ? target.port : kDefaultPort;
    if (const auto address = resip::GenericIPAddress::parse(target.host)) {
        return add(*address, port);
    }
    try {
        mDns = std::make_unique<resip::DnsStub>(target.dns, nullptr, &mWorker->interruptor());
    } catch (const resip::BaseException& error) {
        LOG_AT(Err, LogSubsystem::XMPP_CONNECTION, "No DNS: " << error.message());
        return tryNext();
    }
    mWorker->registerEventHandler(this);
    if (target.port > 0) {
        lookupHost(resip::Data(target.host), port);
    } else {
        mDns->prepare<resip::DnsHostRecord>(resip::Data(target.host));
        lookup<resip::DnsSrvRecord>("_xmpp-client._tcp." + resip::Data(target.host), port);
    }
}

template <typename Record>
void XmppConnectionTcpClient::lookup(const resip::Data& name, int port) {
    ++mLookups;
    // The port travels as the answer's tag, so that addresses of different servers under way
    // together each get their own.
    mDns->lookup<Record>(name, resip::DnsStub::Xmpp, this, static_cast<std::uint64_t>(port));
}

void XmppConnectionTcpClient::lookupHost(const resip::Data& name, int port) {
    // Picks the family to ask for first. The two automatic modes ask for the other one when this
    // answer is in; the rest stop after it.
    const bool isV6First =
        mTarget.ipVersion == IpVersion_V6 || mTarget.ipVersion == IpVersion_Auto_PreferV6;
    isV6First ? lookup<resip::DnsAAAARecord>(name, port) : lookup<resip::DnsHostRecord>(name, port);
}

void XmppConnectionTcpClient::onDnsResult(const resip::DnsAnswer<resip::DnsSrvRecord>& answer) {
    --mLookups;
    LOG_AT(Debug, LogSubsystem::XMPP_CONNECTION,
           "XmppConnectionTcpClient::onDnsResult (Srv) status:" << answer.status << ", records:"
                                                                << answer.records.size());
    // Without SRV records the host itself is tried on 5222. If records came but all had empty
    // targets, mServers stays empty and no host is looked up.
    if (answer.records.empty()) return lookupHost(resip::Data(mTarget.host), kDefaultPort);
    for (const auto& record : answer.records) {
        // RFC 2782: an empty target says that there is no such service.
        if (!record.target.empty()) mServers.push_back(record);
    }
    tryNext();
}

void XmppConnectionTcpClient::onDnsResult(const resip::DnsAnswer<resip::DnsHostRecord>& answer) {
    takeAddresses(answer);
    if (mTarget.ipVersion == IpVersion_Auto) {
        // Counted before tryNext looks: mLookups goes from 1 to 0 and back to 1, so a host without
        // IPv4 addresses is not given up early.
        lookup<resip::DnsAAAARecord>(answer.name, static_cast<int>(answer.tag));
    }
    tryNext();
}

void XmppConnectionTcpClient::onDnsResult(const resip::DnsAnswer<resip::DnsAAAARecord>& answer) {
    takeAddresses(answer);
    if (mTarget.ipVersion == IpVersion_Auto_PreferV6) {
        lookup<resip::DnsHostRecord>(answer.name, static_cast<int>(answer.tag));
    }
    tryNext();
}

template <typename Record>
void XmppConnectionTcpClient::takeAddresses(const resip::DnsAnswer<Record>& answer) {
    --mLookups;
    for (const Record& record : answer.records) add(record.address, static_cast<int>(answer.tag));
}

void XmppConnectionTcpClient::finishLookup() {
    if (!mDns) return;
    mWorker->unregisterEventHandler(this);
    mDns->cancel(this);
    // An answer may be what brought us here.
    mWorker->post(
        resip::makeStaticReadCallback([dns = std::shared_ptr<resip::DnsStub>(std::move(mDns))] {}));
}

// ---- Which one answers

void XmppConnectionTcpClient::add(resip::GenericIPAddress address, int port) {
    address.setPort(port);
    LOG_AT(Info, LogSubsystem::XMPP_CONNECTION, "Connecting to " << address);
    mRace->add(address);
}

void XmppConnectionTcpClient::onReadable() {
    mRace->process();
    tryNext();
}

void XmppConnectionTcpClient::tryNext() {
    if (const auto line = mRace->take()) {
        mSocket = line->socket;
        mAddress = line->address;
        // Lookups end before the race does, since an answer would add to it. Both end before the
        // handler is told, as it may close from inside.
        finishLookup();
        endRace();
        return connected();
    }
    if (mLookups > 0 || !mRace->isOver()) return;
    if (mServers.empty()) return end(reasonOf(mRace->error()));
    tryNextServer();
}

void XmppConnectionTcpClient::tryNextServer() {
    const resip::DnsSrvRecord server = mServers.front();
    mServers.pop_front();
    mHeadStart.cancel();  // the one before may have failed within its own
    // With servers A and B, A starts and the timer runs for 2 seconds. If A fails after half a
    // second, tryNext calls this at once, the timer is cancelled, and B gets none, as nobody is
    // behind it.
    if (!mServers.empty()) {
        mHeadStart.expires_from_now(kHeadStartMs);
        mHeadStart.async_wait(this, 0, nullptr);
    }
    // Its addresses join the race already running, so earlier servers can still win.
    lookupHost(server.target, server.port);
}

void XmppConnectionTcpClient::endRace() {
    if (!mRace) return;
    mHeadStart.cancel();
    mWorker->unwatch(mRace->descriptor());
    mRace.reset();
}

// ---- The connection

void XmppConnectionTcpClient::adopt(int socket) {
    close();
    // The socket must be connected already, and belongs to this object from here on: close will
    // close it.
    mSocket = socket;
    mAddress = addressOf(socket, ::getpeername);
    connected();
}

void XmppConnectionTcpClient::connected() {
    const int on = 1;
    ::setsockopt(mSocket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    setPatience(kDeadAfter);
    LOG_AT(Info, LogSubsystem::XMPP_CONNECTION,
           "Connected socket=" << mSocket << " " << addressOf(mSocket, ::getsockname));
    mReader = std::make_shared<Reader>(mSocket, *mWorker, *this);
    mReader->start();
    // Last, as the handler may send or close at once; the Reader is in place for both.
    mHandler->onConnected();
}

void XmppConnectionTcpClient::received(std::string_view bytes) {
    if (mHandler) mHandler->onReceived(bytes);
}

void XmppConnectionTcpClient::send(std::string_view bytes) {
    if (!mReader) {
        LOG_AT(Warning, LogSubsystem::XMPP_CONNECTION,
               "cannot send buffer=" << bytes.size() << " socket=" << mSocket);
        return;
    }
    mUnsent += bytes;
    sendSoon();
}

void XmppConnectionTcpClient::setPatience(std::chrono::milliseconds patience) {
    // 20 seconds become 20,000. The time runs for bytes sent but not acknowledged; 0 gives the
    // system's default.
    const auto ms = static_cast<unsigned>(patience.count());
    ::setsockopt(mSocket, IPPROTO_TCP, TCP_USER_TIMEOUT, &ms, sizeof ms);
}

void XmppConnectionTcpClient::sendSoon() {
    // The flag stays set until flush, so three sends before it post one callback.
    if (mReader && !std::exchange(mIsFlushDue, true)) mReader->flushSoon();
}

void XmppConnectionTcpClient::flush() {
    // The handler may add its last bytes here. The flag is cleared after it, so these go out in
    // the loop below and post no further flush.
    if (mHandler) mHandler->onSending();
    mIsFlushDue = false;
    std::size_t sent = 0;
    while (sent < mUnsent.size()) {
        const auto size =
            ::send(mSocket, mUnsent.data() + sent, mUnsent.size() - sent, MSG_NOSIGNAL);
        if (size >= 0) {
            sent += static_cast<std::size_t>(size);
        } else if (errno == EAGAIN) {
            // While the socket is full the flag keeps send from posting flushes in vain;
            // onWritable brings the next one.
            mIsFlushDue = true;
            mReader->awaitRoom();
            break;
        } else if (errno != EINTR) {
            LOG_AT(Warning, LogSubsystem::XMPP_CONNECTION,
                   "send() failed socket=" << mSocket << " " << std::strerror(errno));
            // The reader hears of the end, and is the one to report it.
            ::shutdown(mSocket, SHUT_RDWR);
            break;
        }
    }
    mUnsent.erase(0, sent);
    if (!mUnsent.empty()) return;
    // The deferred half of finish: the last byte is out. Reading goes on until the server closes
    // too.
    if (mIsFinishing) {
        ::shutdown(mSocket, SHUT_WR);
    } else if (mHandler) {
        mHandler->onSent();
    }
}

void XmppConnectionTcpClient::close() {
    finishLookup();
    endRace();
    mLookups = 0;
    mServers.clear();
    mUnsent.clear();
    mIsFlushDue = mIsFinishing = false;
    if (mSocket < 0) return;
    LOG_AT(Debug, LogSubsystem::XMPP_CONNECTION,
           "XmppConnectionTcpClient::cleanup(): " << this << " socket=" << mSocket);
    // Were the socket closed first, its number could be given to a new one while the receive
    // thread still watches it.
    mReader->stop();
    mReader.reset();
    resip::closeSocket(std::exchange(mSocket, -1));
}

void XmppConnectionTcpClient::finish() {
    if (!mReader) return close();
    mIsFinishing = true;
    // Closed at once, with something unread, the system would drop what we have sent.
    if (mUnsent.empty()) ::shutdown(mSocket, SHUT_WR);
}

void XmppConnectionTcpClient::retire() {
    mHandler = nullptr;
    // An attempt still under way is useless without a handler; an open connection stays to send
    // the rest.
    if (!mReader) close();
}

void XmppConnectionTcpClient::end(StreamEnd::Reason reason) {
    // Done before the handler hears of it, so that it can call connect from inside.
    close();
    if (mHandler) mHandler->onDisconnected(reason);
}

std::string XmppConnectionTcpClient::remote() const {
    // mAddress still holds the last connection's address after close, so the Reader tells whether
    // there is one.
    if (!mReader) return {};
    std::ostringstream out;
    out << mAddress;
    return out.str();
}

}  // namespace Orvane::Xmpp
