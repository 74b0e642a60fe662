#include "Connection.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cerrno>

#include "base/Clock.h"

namespace resip {
namespace {

constexpr std::uint64_t kLongestConnectMs = 10'000;
constexpr std::uint64_t kHurriedConnectMs = 2'000;  ///< the system has asked twice by then
constexpr std::uint64_t kLongestDrainMs = 5'000;
constexpr std::uint64_t kLongestIdleMs = 30 * 60 * 1000;
constexpr std::uint64_t kLongestMessageMs = 32'000;   ///< of a peer, who has given up by then
constexpr std::uint64_t kLongestRingingMs = 180'000;  ///< as long as servers let a call ring
constexpr std::size_t kLongestQueue = 1024 * 1024;

/// So many at a time, so that the other sockets and the timers have their turn.
constexpr int kReadsPerTurn = 16;

/// A peer that has vanished without a word is noticed by what it does not acknowledge, or else when
/// the system asks for it after two hours.
constexpr unsigned kUnacknowledgedMs = 30'000;

void prepare(int socket) {
    const int on = 1;
    ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    ::setsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &kUnacknowledgedMs,
                 sizeof kUnacknowledgedMs);
}

template <typename Call>
std::optional<GenericIPAddress> addressFrom(Call call, int socket) {
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    if (call(socket, reinterpret_cast<sockaddr*>(&address), &length) != 0) return std::nullopt;
    return GenericIPAddress(reinterpret_cast<const sockaddr&>(address));
}

}  // namespace

Connection::Connection(int socket, const Tuple& peer, Side side, std::unique_ptr<Channel> channel,
                       Owner& owner)
    : mSocket(socket),
      mLocalPort(addressFrom(::getsockname, socket).value_or(GenericIPAddress()).getPort()),
      mPeer(peer),
      mSide(side),
      mChannel(std::move(channel)),
      mOwner(owner),
      mState(side == Side::Client ? State::Connecting : State::Handshaking),
      mDeadlineMs(Clock::monoMs() + kLongestConnectMs),
      mLastReadMs(Clock::monoMs()),
      // A server hands on what strangers send. That must not cost the way to it.
      mFramer(side == Side::Client ? StreamFramer::TooLarge::IsReadOver
                                   : StreamFramer::TooLarge::EndsTheStream) {
    prepare(socket);
}

void Connection::enter(State next) {
    mState = next;
    switch (next) {
        case State::Open:
            mWasOpen = true;
            mDeadlineMs = 0;
            noteRead();
            break;
        case State::Draining:
            mDeadlineMs = Clock::monoMs() + kLongestDrainMs;
            break;
        default:
            break;
    }
}

void Connection::noteRead() {
    mLastReadMs = Clock::monoMs();
    if (mFramer.unfinishedBytes() == 0) {
        mUnfinishedSinceMs = 0;
    } else if (mUnfinishedSinceMs == 0) {
        mUnfinishedSinceMs = mLastReadMs;
    }
    limit();
}

void Connection::hurry() {
    if (mState != State::Connecting) return;
    mDeadlineMs = std::min(mDeadlineMs, Clock::monoMs() + kHurriedConnectMs);
}

/// One that is for the peer may not go on with one message for ever, nor stand idle, unless he may
/// still have to hang up by it.
void Connection::limit() {
    const bool mayStandIdle = mSide == Side::Client && mPurpose != Purpose::Answers;
    mDeadlineMs = mayStandIdle ? 0 : mLastReadMs + kLongestIdleMs;
    if (isForPeer() && mUnfinishedSinceMs) mDeadlineMs = mUnfinishedSinceMs + kLongestMessageMs;
    if (isRetired()) mDeadlineMs = mRetiredMs + kLongestRingingMs;
}

void Connection::end(TransportFailure reason, int detail) {
    if (isEnded()) return;
    if (mWasOpen) mChannel->shutdown();
    enter(State::Ended);
    mOwner.onEnd(*this, reason, detail);
}

void Connection::drain() {
    if (mState != State::Open) return;
    enter(State::Draining);
    write();
}

void Connection::serve(Purpose purpose) {
    mPurpose = std::max(mPurpose, purpose);
    if (mState == State::Open) limit();
}

bool Connection::retire() {
    if (mState != State::Open || isForPeer() || !mQueue.empty()) return false;
    mRetiredMs = Clock::monoMs();
    limit();
    return true;
}

// ---- Sending

bool Connection::send(std::string bytes, const Data& transactionId) {
    if (bytes.empty()) return true;
    const std::size_t size = bytes.size() + sizeof(Outgoing);  // answers to keep-alives are short
    if (mQueuedBytes + size > kLongestQueue && !mQueue.empty()) return false;
    mQueuedBytes += size;
    mQueue.push_back({std::move(bytes), transactionId});
    if (mState == State::Open && mQueue.size() == 1) write();
    return true;
}

void Connection::write() {
    while (!mQueue.empty()) {
        const std::string& bytes = mQueue.front().bytes;
        std::size_t written = 0;
        const auto result = mChannel->write(std::string_view(bytes).substr(mWritten), written);
        if (result != Channel::Result::Done) {
            mWaitsFor = result;
            failed(result);
            return;
        }
        mWritten += written;
        if (mWritten < bytes.size()) continue;
        mQueuedBytes -= bytes.size() + sizeof(Outgoing);
        mWritten = 0;
        mQueue.pop_front();
    }
    mWaitsFor = Channel::Result::WantRead;
    if (mState == State::Draining) end(TransportFailure::ConnectionUnknown);
}

bool Connection::failed(Channel::Result result) {
    if (result == Channel::Result::Closed) {
        end(mWasOpen ? TransportFailure::ConnectionUnknown : TransportFailure::BadConnect);
    } else if (result == Channel::Result::Failed) {
        const auto failure = mChannel->failure();
        const bool isLost = failure.reason == TransportFailure::ConnectionException;
        end(isLost && !mWasOpen ? TransportFailure::BadConnect : failure.reason, failure.detail);
    }
    return isEnded();
}

// ---- Receiving

void Connection::buildFdSet(FdSet& fds) const {
    if (isEnded()) return;
    if (mState == State::Open) fds.setRead(mSocket);
    if (mState == State::Connecting || mWaitsFor == Channel::Result::WantWrite) {
        fds.setWrite(mSocket);
    } else {
        fds.setRead(mSocket);
    }
}

void Connection::process(const FdSet& fds) {
    if (mDeadlineMs && Clock::monoMs() >= mDeadlineMs) {
        return end(mWasOpen ? TransportFailure::ConnectionUnknown : TransportFailure::BadConnect,
                   ETIMEDOUT);
    }
    const bool canRead = fds.canRead(mSocket);
    const bool canWrite = fds.canWrite(mSocket);
    if (!canRead && !canWrite && !mHasMoreToRead) return;
    switch (mState) {
        case State::Connecting:
            if (canWrite) finishConnect();
            break;
        case State::Handshaking:
            handshake();
            break;
        case State::Open:
            read();  // first: what the peer said before it hung up still counts
            if (mState == State::Open && !mQueue.empty()) write();
            break;
        case State::Draining:
            write();
            break;
        case State::Ended:
            break;
    }
}

void Connection::finishConnect() {
    int error = 0;
    socklen_t length = sizeof error;
    ::getsockopt(mSocket, SOL_SOCKET, SO_ERROR, &error, &length);
    if (error) return end(TransportFailure::BadConnect, error);
    const auto peer = addressFrom(::getpeername, mSocket);
    // The set may speak of a socket that had the same number before.
    if (!peer) return;
    // Where nobody listens on this host, a socket that gets the same port reaches itself.
    if (peer == addressFrom(::getsockname, mSocket)) {
        return end(TransportFailure::BadConnect, ECONNREFUSED);
    }
    enter(State::Handshaking);
    handshake();
}

void Connection::handshake() {
    mWaitsFor = mChannel->handshake();
    if (failed(mWaitsFor) || mWaitsFor != Channel::Result::Done) return;
    enter(State::Open);
    write();
    if (mState == State::Open) read();
}

void Connection::read() {
    const std::span<char> buffer = receiveBuffer();
    mHasMoreToRead = false;
    for (int i = 0; i < kReadsPerTurn; ++i) {
        std::size_t size = buffer.size();
        const auto result = mChannel->read(buffer.data(), size);
        if (result != Channel::Result::Done) {
            // What is still to be written waits for its own reason.
            if (result == Channel::Result::WantWrite || mQueue.empty()) mWaitsFor = result;
            failed(result);
            return;
        }
        mFramer.add({buffer.data(), size});
        takeFrames();
        if (mState != State::Open) return;
        noteRead();
    }
    mHasMoreToRead = true;
}

void Connection::takeFrames() {
    while (mState == State::Open) {
        auto frame = mFramer.next();
        if (!frame) return;
        mUnfinishedSinceMs = 0;
        mOwner.onFrame(*this, std::move(*frame));
    }
}

}  // namespace resip
