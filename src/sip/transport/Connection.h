#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "Channel.h"
#include "StreamFramer.h"

namespace resip {

/// One TCP connection, and TLS over it where its channel speaks that. Its transport owns and drives
/// it.
class Connection {
public:
    /// Hears of everything in the middle of a call, `send` too.
    class Owner {
    public:
        virtual void onFrame(Connection& connection, StreamFramer::Frame frame) = 0;
        /// It is of no use any more; what was queued has not gone out. Close its socket.
        virtual void onEnd(Connection& connection, TransportFailure reason, int detail) = 0;

    protected:
        ~Owner() = default;
    };

    enum class Side { Client, Server };
    enum class State {
        Connecting,
        Handshaking,
        Open,
        Draining,  ///< reads nothing more and ends when all is sent
        Ended
    };

    /// `peer` has a flow key. The socket of a client may still be connecting.
    Connection(int socket, const Tuple& peer, Side side, std::unique_ptr<Channel> channel,
               Owner& owner);

    /// Goes out when the connection is open. False when too much is waiting already.
    bool send(std::string bytes, const Data& transactionId);
    /// Ends it now.
    void end(TransportFailure reason, int detail = 0);
    /// Ends it when all is sent.
    void drain();
    /// There is another way: who does not answer soon is not waited for.
    void hurry();
    /// What one that we have made is there for. It stays for the greatest of all that has gone over
    /// it.
    enum class Purpose {
        Answers,   ///< it may not stand idle for ever
        Dialogs,   ///< the peer may have begun them, and have said where he is
        Requests,  ///< that we begin: it leads to a server
    };
    void serve(Purpose purpose);
    /// Nothing more is sent over it. What is still to come counts: the answer to a call that rings.
    /// It ends by itself. False for one that waits for nothing of the kind.
    bool retire();

    void buildFdSet(FdSet& fds) const;
    void process(const FdSet& fds);
    /// When `process` is due whatever the socket does, on the monotonic clock; 0: never.
    std::uint64_t dueMs() const noexcept { return mHasMoreToRead ? 1 : mDeadlineMs; }

    State state() const noexcept { return mState; }
    bool isEnded() const noexcept { return mState == State::Ended; }
    bool isRetired() const noexcept { return mRetiredMs != 0; }
    bool wasOpen() const noexcept { return mWasOpen; }
    Side side() const noexcept { return mSide; }
    /// Whether a peer has brought it about: he made it, or something of his has to go there.
    bool isForPeer() const noexcept {
        return mSide == Side::Server || mPurpose != Purpose::Requests;
    }
    const Tuple& peer() const noexcept { return mPeer; }
    int socket() const noexcept { return mSocket; }
    int localPort() const noexcept { return mLocalPort; }
    const Channel& channel() const noexcept { return *mChannel; }
    /// Where the peer takes requests, when they may go over a connection that it made.
    const std::optional<Tuple>& alias() const noexcept { return mAlias; }
    void setAlias(const Tuple& alias) { mAlias = alias; }
    /// Or when it was made.
    std::uint64_t lastReadMs() const noexcept { return mLastReadMs; }
    /// Of a message whose end is still missing: what there is, and since when.
    std::size_t unfinishedBytes() const noexcept {
        return isEnded() ? 0 : mFramer.unfinishedBytes();
    }
    std::uint64_t unfinishedSinceMs() const noexcept { return mUnfinishedSinceMs; }

    struct Outgoing {
        std::string bytes;
        Data transactionId;
    };
    const std::deque<Outgoing>& unsent() const noexcept { return mQueue; }

private:
    void enter(State next);
    void finishConnect();
    void handshake();
    void read();
    void write();
    void takeFrames();
    bool failed(Channel::Result result);
    void noteRead();
    void limit();

    const int mSocket;
    const int mLocalPort;
    const Tuple mPeer;
    const Side mSide;
    const std::unique_ptr<Channel> mChannel;
    Owner& mOwner;
    std::optional<Tuple> mAlias;

    State mState;
    Purpose mPurpose = Purpose::Answers;
    std::uint64_t mRetiredMs = 0;  ///< since when nothing is sent any more; 0: it is in use
    bool mWasOpen = false;
    bool mHasMoreToRead = false;
    Channel::Result mWaitsFor = Channel::Result::WantRead;  ///< beside what there is to read
    std::uint64_t mDeadlineMs = 0;
    std::uint64_t mLastReadMs;
    std::uint64_t mUnfinishedSinceMs = 0;  ///< 0: nothing is unfinished

    StreamFramer mFramer;
    std::deque<Outgoing> mQueue;
    std::size_t mQueuedBytes = 0;
    std::size_t mWritten = 0;  ///< of the first in the queue
};

}  // namespace resip
