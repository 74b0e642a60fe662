#pragma once

#include <list>
#include <map>

#include "Frame.h"
#include "RangeSet.h"
#include "Session.h"

namespace Orvane::Msrp {

class Connection;
class Stack;

/// The messages of one session, in both directions; a Connection moves their chunks.
class SessionImpl final : public Session {
public:
    SessionImpl(Stack& stack, Uri localUri, SessionHandler& handler);
    ~SessionImpl() override;

    const Uri& localUri() const override { return mLocalUri; }
    void send(const std::string& id, const std::string& contentType,
              std::unique_ptr<Source> source) override;
    void cancel(const std::string& id) override;

    // ---- For the stack and the connection

    /// From now on the peer has his time to come, or we to reach him.
    void start(std::vector<Uri> remotePath);
    /// Whether a request with this From-Path can be the peer's: the last URI is his own.
    bool isPeer(const std::vector<Uri>& fromPath) const;
    Connection* connection() const { return mConnection; }
    void attach(Connection* connection) { mConnection = connection; }
    /// The peer knows the session: messages may go.
    void becomeReady();
    bool isReady() const { return mIsReady; }
    /// Everything that is open ends. The session may be deleted by then.
    void lose();
    /// Since when it waits for the peer, to be ready or to report the rest of a message; far in the
    /// future when it does not.
    std::uint64_t waitsSince() const { return mWaitsSinceMs; }

    /// A request to the peer without a message, which makes the session known to him.
    Frame greeting() const;
    /// The next piece of some message, with head and end-line. False when there is none.
    struct Chunk {
        std::string transactionId, messageId, text;
        std::uint64_t bytes = 0;
    };
    bool nextChunk(Chunk& chunk);
    /// Bytes that a relay may still hold for the peer.
    std::uint64_t heldByRelay() const;
    /// The peer has answered that chunk.
    void onAnswer(const std::string& messageId, std::uint64_t bytes, int status);
    void onReport(const Frame& report);

    // A SEND: its head, the pieces of its body, and its end. They return the status of the answer.
    int beginChunk(const Frame& frame);
    int writeChunk(std::span<const char> bytes);
    int endChunk(char flag);

private:
    struct Outgoing {
        std::string id, contentType;
        std::unique_ptr<Source> source;
        std::uint64_t size = 0, sent = 0, answered = 0;
        std::uint64_t sinceMs = 0;  ///< its first chunk went
        RangeSet reported;          ///< by a peer behind a relay
        bool isAllSent = false;
        bool isOver = false;  ///< its outcome is told: a last chunk tells the peer
    };
    struct Incoming {
        std::unique_ptr<Sink> sink;  ///< null: refused, or cancelled
        std::optional<std::uint64_t> total;
        RangeSet received;
        bool hasEnd = false;
    };

    Frame request() const;
    /// Then answers are a relay's own (RFC 4976): the peer may never get what it has.
    bool isRelayed() const { return mRemotePath.size() > 1; }
    std::list<Outgoing>::iterator findOutgoing(const std::string& id);
    /// The peer has so many bytes of it.
    void arrive(std::list<Outgoing>::iterator message, std::uint64_t bytes);
    void finish(std::list<Outgoing>::iterator message, Outcome outcome);
    int refuse(Outcome outcome);

    Stack& mStack;
    SessionHandler& mHandler;
    const Uri mLocalUri;
    std::vector<Uri> mRemotePath;
    Connection* mConnection = nullptr;
    bool mIsReady = false;
    static constexpr std::uint64_t kNotWaiting = 1ull << 62;
    std::uint64_t mWaitsSinceMs = kNotWaiting;

    std::list<Outgoing> mOutgoing;  ///< the first is next; they take turns
    std::map<std::string, Incoming> mIncoming;
    std::string mChunkId;  ///< the message whose chunk is arriving
    std::uint64_t mChunkOffset = 0;
    std::uint64_t mChunkEnd = 0;  ///< where its range says that it ends
    const std::shared_ptr<int> mAlive = std::make_shared<int>();  ///< goes with the session
};

}  // namespace Orvane::Msrp
