#pragma once

#include <map>
#include <vector>

#include "Frame.h"
#include "base/Tuple.h"
#include "reactor/SocketSet.h"

namespace Orvane::Msrp {

class SessionImpl;
class Stack;

/// One TCP connection and the sessions on it. Answers and reports go before any chunk, and the
/// sessions take turns, chunk by chunk.
class Connection final : public resip::ReactorSocket, private FrameSink {
public:
    /// Takes the descriptor. `peer`: we make the connection.
    Connection(Stack& stack, int fd, std::optional<resip::Tuple> peer = {});
    ~Connection();

    /// The session speaks over this connection, and makes itself known to the peer.
    void open(SessionImpl& session);
    void detach(SessionImpl& session);
    void wantToWrite();
    /// Ends the connection, and all that is open on it.
    void fail();
    bool isClosed() const { return mFd < 0; }
    /// Whether sessions with that address can join it.
    bool leadsTo(const resip::Tuple& address) const { return !isClosed() && mPeer == address; }
    /// Whether nobody has named a session on it.
    bool isStranger() const { return mSessions.empty(); }
    /// Whether nothing has come for so long that nothing will.
    bool isOverdue(std::uint64_t nowMs) const;

private:
    struct Request {
        SessionImpl* session;
        std::string messageId;
        std::uint64_t bytes;
    };

    void await(const std::string& transactionId, Request request);
    void onReadable() override;
    void onWritable() override;
    bool write();
    bool fill();
    bool takeChunk();

    bool onFrame(const Frame& frame) override;
    bool onBody(std::span<const char> bytes) override;
    bool onFrameEnd(char flag) override;
    void onResponse(const Frame& response);
    int accept(const Frame& request);
    void turnAway();
    void answer(int status);

    Stack& mStack;
    int mFd;
    const std::optional<resip::Tuple> mPeer;
    FrameReader mReader{*this};
    std::vector<SessionImpl*> mSessions;  ///< the first is next

    std::string mOut;  ///< what the socket takes now, from mWritten on
    std::size_t mWritten = 0;
    bool mWantsToWrite = false;
    std::string mUrgent;                   ///< answers and reports
    std::map<std::string, Request> mOpen;  ///< requests without answer, by transaction
    std::uint64_t mUnanswered = 0;         ///< bytes in them
    bool mHasAnswered = false;             ///< the peer, on this connection
    bool mIsReported = false;              ///< the relay has a way to a peer
    std::uint64_t mWaitingSinceMs;         ///< for the next answer, or for the first request

    Frame mFrame;                    ///< that is arriving
    SessionImpl* mTarget = nullptr;  ///< whose it is
    int mStatus = 200;               ///< of the answer
};

}  // namespace Orvane::Msrp
