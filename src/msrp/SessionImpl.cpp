/*
 * Cuts the outgoing messages of one session into chunks and puts the incoming ones together again.
 * A message given to send() waits in mOutgoing until nextChunk() takes pieces of it in turn;
 * answers or reports then lead through arrive() to finish(), which tells the outcome. On the way
 * in, beginChunk(), writeChunk() and endChunk() have to be called in that order, as they share
 * mChunkId and mChunkOffset. A handler may delete the session from inside a call, so no member is
 * touched after such a call unless mAlive has been checked.
 */
#include "SessionImpl.h"

#include <cstring>
#include <limits>

#include "Connection.h"
#include "Stack.h"
#include "base/Clock.h"

namespace Orvane::Msrp {
namespace {

constexpr std::size_t kChunk = 32 * 1024;
constexpr std::size_t kLongestNamedEnd = 2048;  ///< RFC 4975 7.1.1: longer ones can be interrupted

constexpr std::size_t kMostIncoming = 1000;
// Ranges that never join would let a RangeSet grow without end. Past this many pieces the message
// is refused, in either direction.
constexpr std::size_t kMostPieces = 1000;
constexpr std::uint64_t kFirstReportMs = 3000;  ///< later, a peer reports whole messages alone

// 413 answers every refusal here, whatever its cause.
constexpr int kOk = 200, kTooLarge = 413;

}  // namespace

SessionImpl::SessionImpl(Stack& stack, Uri localUri, SessionHandler& handler)
    : mStack(stack), mHandler(handler), mLocalUri(std::move(localUri)) {}

SessionImpl::~SessionImpl() {
    if (mConnection) mConnection->detach(*this);
    mStack.forget(*this);
}

bool SessionImpl::isPeer(const std::vector<Uri>& fromPath) const {
    // Until start() has set the remote path, any From-Path that is not empty passes.
    return !fromPath.empty() &&
           (mRemotePath.empty() || fromPath.back().sessionId == mRemotePath.back().sessionId);
}

void SessionImpl::start(std::vector<Uri> remotePath) {
    mRemotePath = std::move(remotePath);
    if (!mIsReady) mWaitsSinceMs = resip::Clock::monoMs();
    if (mConnection) mConnection->wantToWrite();  // the peer was faster than his description
}

void SessionImpl::becomeReady() {
    if (std::exchange(mIsReady, true)) return;
    mWaitsSinceMs = kNotWaiting;
    mHandler.onReady();
}

void SessionImpl::lose() {
    if (Connection* const connection = std::exchange(mConnection, nullptr)) {
        connection->detach(*this);
    }
    mIsReady = false;
    mWaitsSinceMs = kNotWaiting;
    const std::weak_ptr<int> alive = mAlive;
    // The lists are moved out first, since a handler may send or cancel from inside these calls
    // and would change the list being walked. `alive` is a local, so it can still be asked once
    // the session is gone.
    for (const auto& message : std::exchange(mOutgoing, {})) {
        if (!message.isOver) mHandler.onSent(message.id, Outcome::Lost);
        if (alive.expired()) return;
    }
    for (const auto& [id, message] : std::exchange(mIncoming, {})) {
        if (message.sink) mHandler.onReceived(id, Outcome::Lost);
        if (alive.expired()) return;
    }
    mHandler.onLost();
}

// ---- Outgoing

Frame SessionImpl::request() const {
    Frame frame;
    frame.transactionId = makeMessageId();
    frame.toPath = mRemotePath;
    frame.fromPath = {mLocalUri};
    return frame;
}

Frame SessionImpl::greeting() const {
    return request();
}

void SessionImpl::send(const std::string& id, const std::string& contentType,
                       std::unique_ptr<Source> source) {
    // Asked only once: this size goes into each Byte-Range and decides when all is sent.
    const std::uint64_t size = source->size();
    mOutgoing.push_back({id, contentType, std::move(source), size});
    if (mConnection) mConnection->wantToWrite();
}

bool SessionImpl::nextChunk(Chunk& chunk) {
    if (!mIsReady || mRemotePath.empty()) return false;
    // A message that is over but not all sent is found here too, for its '#' chunk. Moving it to
    // the back gives the others their turn, and splice keeps the iterator good.
    auto message = std::find_if(mOutgoing.begin(), mOutgoing.end(),
                                [](const Outgoing& one) { return !one.isAllSent; });
    if (message == mOutgoing.end()) return false;
    mOutgoing.splice(mOutgoing.end(), mOutgoing, message);

    Frame frame = request();
    frame.messageId = message->id;
    frame.successReport = isRelayed();
    // A direct peer gets 70000 bytes as 32768, 32768 and 4464, each with '*' as its end because
    // each is over 2048. Over relays no chunk is longer than 2048, so each names its end.
    const std::size_t longest = isRelayed() ? kLongestNamedEnd : kChunk;
    std::string body(
        message->isOver ? 0 : std::min<std::uint64_t>(longest, message->size - message->sent),
        '\0');
    const bool isWhole = message->source->read(message->sent, body) == body.size();
    // The loop below draws a new transaction id while the body contains it, since that could pass
    // for the end-line. head() has to come after it, to carry the same id.
    if (!isWhole) body.clear();
    while (body.find(frame.transactionId) != body.npos) frame.transactionId = makeMessageId();
    // Counted from 1, with the last byte included: after 2048 sent bytes, the next 2048 are
    // 2049-4096.
    ByteRange range{message->sent + 1, message->sent + body.size(), message->size};
    if (body.size() > kLongestNamedEnd) range.end.reset();
    frame.byteRange = range;
    if (!body.empty()) frame.contentType = message->contentType;

    if (message->sent == 0) message->sinceMs = resip::Clock::monoMs();
    message->sent += body.size();
    const bool isAborted = message->isOver || !isWhole;
    message->isAllSent = isAborted || message->sent == message->size;
    chunk = {frame.transactionId, message->id, frame.head(), body.size()};
    chunk.text += body;
    chunk.text += frame.endLine(isAborted ? '#' : message->isAllSent ? '$' : '+');
    // The chunk is complete before the record goes.
    if (message->isOver) {
        mOutgoing.erase(message);
    } else if (!isWhole) {
        finish(message, Outcome::Cancelled);
    }
    return true;
}

std::uint64_t SessionImpl::heldByRelay() const {
    if (!isRelayed()) return 0;
    const std::uint64_t now = resip::Clock::monoMs();
    std::uint64_t bytes = 0;
    for (const Outgoing& one : mOutgoing) {
        // Without any report 3 seconds after its first chunk, a message counts as nothing held;
        // else a peer that reports only whole messages would hold it up.
        const bool isReported = one.reported.count() > 0 || now < one.sinceMs + kFirstReportMs;
        // onReport() cuts ranges off at `sent`, so this cannot fall below 0.
        if (isReported && !one.isOver) bytes += one.sent - one.reported.count();
    }
    return bytes;
}

/// Tells the outcome. The record stays for as long as the peer must still hear of the end.
void SessionImpl::finish(std::list<Outgoing>::iterator message, Outcome outcome) {
    const std::string id = message->id;
    // Before the session is ready, the clock measures the wait for the peer himself and has to run
    // on.
    if (mIsReady) mWaitsSinceMs = kNotWaiting;
    if (message->isAllSent) {
        mOutgoing.erase(message);
    } else {
        message->isOver = true;
        if (mConnection) mConnection->wantToWrite();
    }
    mHandler.onSent(id, outcome);
}

std::list<SessionImpl::Outgoing>::iterator SessionImpl::findOutgoing(const std::string& id) {
    return std::find_if(mOutgoing.begin(), mOutgoing.end(),
                        [&](const Outgoing& one) { return one.id == id && !one.isOver; });
}

void SessionImpl::onAnswer(const std::string& messageId, std::uint64_t bytes, int status) {
    const bool isAccepted = status >= 200 && status < 300;
    // A greeting has no Message-ID, so an empty one means its answer: 2xx makes the session ready,
    // anything else ends it.
    if (messageId.empty()) return isAccepted ? becomeReady() : lose();
    const auto message = findOutgoing(messageId);
    if (message == mOutgoing.end()) return;
    if (!isAccepted) return finish(message, Outcome::Refused);
    if (isRelayed()) return;  // he reports
    // Each chunk goes once, so the answers add up without overlap: 32768, 65536, 70000, and the
    // message is delivered.
    message->answered += bytes;
    arrive(message, message->answered);
}

void SessionImpl::arrive(std::list<Outgoing>::iterator message, std::uint64_t bytes) {
    // Without isAllSent, a report could complete an empty message before its one chunk went, as 0
    // equals 0.
    if (message->isAllSent && bytes == message->size) return finish(message, Outcome::Delivered);
    // The id is copied because the handler may cancel the message, which can destroy the record.
    mHandler.onProgress(std::string(message->id), bytes);
}

void SessionImpl::onReport(const Frame& report) {
    const auto message = findOutgoing(report.messageId);
    if (message == mOutgoing.end()) return;
    if (report.status >= 300) return finish(message, Outcome::Refused);
    if (!isRelayed() || !report.byteRange) return;
    // A report without an end adds nothing, as RangeSet ignores empty ranges.
    const std::uint64_t end = report.byteRange->end.value_or(0);
    message->reported.add(report.byteRange->start - 1, std::min(end, message->sent));
    if (message->reported.pieces() > kMostPieces) return finish(message, Outcome::Refused);
    // Each report restarts the patience for the rest. This stands before arrive(), which may
    // finish the message and stop the clock.
    mWaitsSinceMs = resip::Clock::monoMs();
    arrive(message, message->reported.count());
}

void SessionImpl::cancel(const std::string& id) {
    const auto message = findOutgoing(id);
    if (message != mOutgoing.end()) return finish(message, Outcome::Cancelled);
    const auto incoming = mIncoming.find(id);
    if (incoming == mIncoming.end() || !incoming->second.sink) return;
    incoming->second.sink.reset();  // the next chunk is refused
    mHandler.onReceived(id, Outcome::Cancelled);
}

// ---- Incoming

int SessionImpl::beginChunk(const Frame& frame) {
    mChunkId = frame.messageId;
    if (mChunkId.empty()) return kOk;
    // Without a Byte-Range the chunk starts at offset 0 and has no set end. Range 2049-4096 gives
    // offset 2048 and end 4096: the last byte, counted from 1, is also the offset after it.
    const ByteRange range = frame.byteRange.value_or(ByteRange{});
    mChunkOffset = range.start - 1;
    mChunkEnd = range.end.value_or(std::numeric_limits<std::uint64_t>::max());
    auto message = mIncoming.find(mChunkId);
    if (message == mIncoming.end()) {
        // With the id cleared, writeChunk() and endChunk() find no record for this chunk.
        if (mIncoming.size() >= kMostIncoming) return mChunkId.clear(), kTooLarge;
        const std::weak_ptr<int> alive = mAlive;
        auto sink = mHandler.onMessage(frame.messageId, frame.contentType, range.total);
        if (alive.expired()) return kOk;
        // A null sink is stored as well, so later chunks are refused without asking the handler
        // again.
        message = mIncoming.emplace(mChunkId, Incoming{std::move(sink), range.total}).first;
    }
    return message->second.sink ? kOk : kTooLarge;
}

int SessionImpl::writeChunk(std::span<const char> bytes) {
    const auto message = mIncoming.find(mChunkId);
    if (message == mIncoming.end() || !message->second.sink) return kTooLarge;
    Incoming& incoming = message->second;
    // A sum that wraps round comes out below mChunkOffset and counts as not fitting.
    const std::uint64_t end = mChunkOffset + bytes.size();
    // The bytes that come count, not those that were announced.
    const bool fits =
        end >= mChunkOffset && end <= mChunkEnd && (!incoming.total || end <= *incoming.total);
    if (!fits || !incoming.sink->write(mChunkOffset, bytes)) return refuse(Outcome::Refused);
    incoming.received.add(mChunkOffset, end);
    mChunkOffset = end;
    if (incoming.received.pieces() > kMostPieces) return refuse(Outcome::Refused);
    mHandler.onProgress(message->first, incoming.received.count());
    return kOk;
}

int SessionImpl::refuse(Outcome outcome) {
    // The record stays without its sink, so that further chunks are refused until endChunk() sees
    // the last one.
    mIncoming.at(mChunkId).sink.reset();
    mHandler.onReceived(std::string(mChunkId), outcome);
    return kTooLarge;
}

int SessionImpl::endChunk(char flag) {
    const auto message = mIncoming.find(mChunkId);
    if (message == mIncoming.end()) return kOk;
    Incoming& incoming = message->second;
    if (!incoming.sink) {
        if (flag != '+') mIncoming.erase(message);
        return kTooLarge;
    }
    if (flag == '#') {
        const std::string id = mIncoming.extract(message).key();
        mHandler.onReceived(id, Outcome::Cancelled);
        return kOk;
    }
    if (flag == '$') {
        incoming.hasEnd = true;
        // If 2049-3000 comes first with '$', the total becomes 3000 while 952 bytes are there. The
        // '+' chunk 1-2048 then brings the count to 3000 and completes the message.
        if (!incoming.total) incoming.total = mChunkOffset;
    }
    // A chunk that came twice, or out of order, completes nothing by itself.
    if (!incoming.hasEnd || incoming.received.count() < *incoming.total) return kOk;
    const std::string id = message->first;
    // The record owns the sink, so finish() comes before erase().
    const bool isStored = incoming.sink->finish();
    mIncoming.erase(message);
    mHandler.onReceived(id, isStored ? Outcome::Delivered : Outcome::Refused);
    return isStored ? kOk : kTooLarge;
}

}  // namespace Orvane::Msrp
