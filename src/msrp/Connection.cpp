#include "Connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "SessionImpl.h"
#include "Stack.h"
#include "base/Clock.h"
#include "base/Socket.h"

namespace Orvane::Msrp {
namespace {

constexpr int kUnsentInKernel = 128 * 1024;  ///< a cancel and an answer are soon on their way
constexpr int kChunksInARow = 16;            ///< then others on the thread have a turn
/// A relay drops peers for whom it would have to keep much more; first it has to connect to them.
constexpr std::uint64_t kMostRelayed = 64 * 1024, kFirstRelayed = 16 * 1024;
constexpr std::size_t kWorthACall = 8 * 1024;         ///< of the system
constexpr std::size_t kMostUnread = 4 * 1024 * 1024;  ///< answers to a peer who reads none
constexpr std::size_t kFirstWords = 2 * 1024;         ///< of somebody who has named no session yet
constexpr int kNoSuchSession = 481, kUnknownMethod = 501, kOtherConnection = 506;

/// Once the other end is gone, a read or a write fails within a minute. Keep-alive alone does not
/// see to that: it rests while our own bytes wait for their acknowledgement.
void prepare(int fd) {
    const struct {
        int level, name, value;
    } options[] = {
        {IPPROTO_TCP, TCP_NODELAY, 1},           {IPPROTO_TCP, TCP_NOTSENT_LOWAT, kUnsentInKernel},
        {SOL_SOCKET, SO_KEEPALIVE, 1},           {IPPROTO_TCP, TCP_KEEPIDLE, 30},
        {IPPROTO_TCP, TCP_KEEPINTVL, 10},        {IPPROTO_TCP, TCP_KEEPCNT, 3},
        {IPPROTO_TCP, TCP_USER_TIMEOUT, 60'000},
    };
    for (const auto& option : options) {
        ::setsockopt(fd, option.level, option.name, &option.value, sizeof option.value);
    }
}

}  // namespace

Connection::Connection(Stack& stack, int fd, std::optional<resip::Tuple> peer)
    : mStack(stack), mFd(fd), mPeer(std::move(peer)), mWaitingSinceMs(resip::Clock::monoMs()) {
    prepare(fd);
    mStack.mReactor.watch(fd, this);
}

Connection::~Connection() {
    if (isClosed()) return;
    mStack.mReactor.unwatch(mFd);
    resip::closeSocket(mFd);
}

void Connection::fail() {
    if (isClosed()) return;
    mStack.mReactor.unwatch(mFd);
    resip::closeSocket(std::exchange(mFd, -1));
    mTarget = nullptr;
    mOpen.clear();
    while (!mSessions.empty()) {
        SessionImpl* const session = mSessions.back();
        mSessions.pop_back();
        // It has joined what the peer was about to end: it needs a connection of its own.
        const bool isTooLate = mPeer && mHasAnswered && !session->isReady();
        if (!isTooLate) {
            session->lose();
            continue;
        }
        session->attach(nullptr);
        mStack.connect(*session, *mPeer);
    }
}

bool Connection::isOverdue(std::uint64_t nowMs) const {
    const bool waits = mSessions.empty() || !mOpen.empty();
    return waits && nowMs >= mWaitingSinceMs + mStack.mLimits.patienceMs;
}

void Connection::open(SessionImpl& session) {
    session.attach(this);
    mSessions.push_back(&session);
    const Frame greeting = session.greeting();
    await(greeting.transactionId, {&session, "", 0});
    mUrgent += greeting.head() + greeting.endLine('$');
    wantToWrite();
}

/// The peer has to answer that one.
void Connection::await(const std::string& transactionId, Request request) {
    if (mOpen.empty()) mWaitingSinceMs = resip::Clock::monoMs();
    mUnanswered += request.bytes;
    mOpen[transactionId] = std::move(request);
}

void Connection::detach(SessionImpl& session) {
    std::erase(mSessions, &session);
    std::erase_if(mOpen, [&](const auto& entry) {
        if (entry.second.session != &session) return false;
        mUnanswered -= entry.second.bytes;
        return true;
    });
    if (mTarget == &session) {
        mTarget = nullptr;
        mStatus = kNoSuchSession;
    }
    if (!mSessions.empty() || isClosed()) return;
    write();  // the last answers
    fail();
}

// ---- Out

void Connection::wantToWrite() {
    if (!isClosed() && !std::exchange(mWantsToWrite, true)) mStack.mReactor.watchWriting(mFd, true);
}

void Connection::onWritable() {
    for (int chunk = 0; chunk < kChunksInARow; ++chunk) {
        if (!write()) return;
        if (fill()) continue;
        mWantsToWrite = false;
        return mStack.mReactor.watchWriting(mFd, false);
    }
}

/// False when the socket takes no more now, or never again.
bool Connection::write() {
    for (;;) {
        if (mWritten == mOut.size()) {
            mOut.clear();
            mWritten = 0;
            if (mUrgent.empty()) return true;
            mOut.swap(mUrgent);
        }
        const ssize_t count =
            ::send(mFd, mOut.data() + mWritten, mOut.size() - mWritten, MSG_NOSIGNAL);
        if (count < 0) {
            if (errno != EAGAIN && errno != EINTR) fail();
            return false;
        }
        mWritten += static_cast<std::size_t>(count);
    }
}

/// Takes a chunk, and more as long as they are small. False when nobody has one.
bool Connection::fill() {
    while (mOut.size() < kWorthACall && takeChunk()) {
    }
    return !mOut.empty();
}

/// The next one of the session whose turn it is.
bool Connection::takeChunk() {
    if (isClosed() || mUnanswered >= mStack.mLimits.mostUnanswered) return false;
    std::uint64_t relayed = 0;
    for (const SessionImpl* const session : mSessions) relayed += session->heldByRelay();
    if (!mIsReported && relayed >= kFirstRelayed) return false;
    const bool isFull = relayed >= kMostRelayed;
    for (std::size_t i = 0; i < mSessions.size(); ++i) {
        SessionImpl* const session = mSessions.front();
        std::rotate(mSessions.begin(), mSessions.begin() + 1, mSessions.end());
        // One chunk each, however slow the peers of others are.
        if (isFull && session->heldByRelay() > 0) continue;
        SessionImpl::Chunk chunk;
        if (!session->nextChunk(chunk)) continue;
        if (isClosed()) return false;
        const bool isHere = std::ranges::find(mSessions, session) != mSessions.end();
        if (!isHere) continue;  // its source has failed, and whoever heard of that has ended it
        await(chunk.transactionId, {session, chunk.messageId, chunk.bytes});
        mOut.empty() ? mOut.swap(chunk.text) : void(mOut += chunk.text);
        return true;
    }
    return false;
}

// ---- In

void Connection::onReadable() {
    std::array<char, 64 * 1024> bytes;
    for (int i = 0; i < kChunksInARow && !isClosed(); ++i) {
        const std::size_t most = isStranger() ? kFirstWords : bytes.size();
        const ssize_t count = ::recv(mFd, bytes.data(), most, 0);
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
        if (count <= 0 || !mReader.read({bytes.data(), static_cast<std::size_t>(count)})) {
            return fail();
        }
    }
}

bool Connection::onFrame(const Frame& frame) {
    mFrame = frame;
    mTarget = nullptr;
    mStatus = 200;
    if (frame.isRequest()) mStatus = accept(frame);
    if (isStranger()) turnAway();
    return !isClosed();
}

/// What else he has to say is not worth reading.
void Connection::turnAway() {
    if (mFrame.isRequest()) answer(mStatus);
    if (!isClosed()) write();
    fail();
}

/// Finds the session that a request is for, and tells it.
int Connection::accept(const Frame& request) {
    if (request.isMalformed || request.toPath.empty() || request.fromPath.empty()) return 400;
    const auto entry = mStack.mSessions.find(request.toPath.front().sessionId);
    if (entry == mStack.mSessions.end()) return kNoSuchSession;
    SessionImpl* const session = entry->second;
    if (!session->isPeer(request.fromPath)) return kNoSuchSession;
    if (!session->connection()) {
        session->attach(this);
        mSessions.push_back(session);
    } else if (session->connection() != this) {
        return kOtherConnection;
    }
    mTarget = session;
    session->becomeReady();  // which may end the session
    if (!mTarget) return kNoSuchSession;
    wantToWrite();
    if (request.kind == Frame::Kind::Report) {
        mIsReported = true;
        session->onReport(request);
    } else if (request.kind == Frame::Kind::Send) {
        return session->beginChunk(request);
    }
    return request.kind == Frame::Kind::OtherRequest ? kUnknownMethod : 200;
}

bool Connection::onBody(std::span<const char> bytes) {
    // What is refused still has to be read.
    if (mTarget && mStatus == 200) mStatus = mTarget->writeChunk(bytes);
    return !isClosed();
}

bool Connection::onFrameEnd(char flag) {
    if (!mFrame.isRequest()) {
        onResponse(mFrame);
    } else {
        if (mTarget && mFrame.kind == Frame::Kind::Send && !mFrame.messageId.empty()) {
            const int before = mStatus;
            const int status = mTarget->endChunk(flag);  // which may end the session
            mStatus = before == 200 ? status : before;
        }
        answer(mStatus);
    }
    return !isClosed();
}

void Connection::answer(int status) {
    using enum Frame::FailureReport;
    const bool wantsAnswer =
        mFrame.failureReport == Yes || (mFrame.failureReport == Partial && status != 200);
    if (mFrame.kind == Frame::Kind::Report || isClosed()) return;
    if (wantsAnswer) {
        const Frame response = Frame::response(mFrame, status);
        mUrgent += response.head() + response.endLine('$');
    }
    if (mFrame.successReport && status == 200) {
        Frame report;
        report.kind = Frame::Kind::Report;
        report.transactionId = makeMessageId();
        report.toPath = mFrame.fromPath;
        report.fromPath = {mFrame.toPath.front()};
        report.messageId = mFrame.messageId;
        report.byteRange = mFrame.byteRange;
        report.status = 200;
        mUrgent += report.head() + report.endLine('$');
    }
    if (mUrgent.size() > kMostUnread) return fail();
    if (!mUrgent.empty()) wantToWrite();
}

void Connection::onResponse(const Frame& response) {
    auto request = mOpen.extract(response.transactionId);
    if (request.empty()) return;
    mHasAnswered = true;
    mWaitingSinceMs = resip::Clock::monoMs();  // slow is not dead
    mUnanswered -= request.mapped().bytes;
    wantToWrite();
    request.mapped().session->onAnswer(request.mapped().messageId, request.mapped().bytes,
                                       response.status);
}

}  // namespace Orvane::Msrp
