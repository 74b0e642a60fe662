/*
 * Takes one offered file from its peer, from the offer to the stored bytes, with `mState` deciding
 * which request is welcome. accept() agrees to a way; then takeHosts() leads through a queue to
 * connect() and onConnected(), or takeOpen() and takeBlock() bring the bytes in band. Requests
 * that cannot be answered at once wait in `mUnanswered`, and takeLeave() answers whatever is left
 * there at the end. One timer limits the wait for the peer until the first progress.
 */
#include "XmppFileReceiver.h"

#include <charconv>

#include "XmppFileTransferManagerImpl.h"

namespace Orvane::XmppFileTransfer {
namespace {

using Xmpp::Element;

/// He may have others to serve first. One who has begun anew answers, and knows nothing of the
/// file.
constexpr std::chrono::hours kToBegin{1};
constexpr std::chrono::seconds kToConnect{60};
constexpr std::chrono::seconds kToFallBack{30};
/// Who sends in band waits for the answer to each block, or to a few.
constexpr std::size_t kMostUnanswered = 64;
constexpr std::size_t kMostHosts = 20;

// Text that is no number, or too large for the type, gives 0: as a 16-bit number "70000" gives 0,
// and so does "". Trailing characters are ignored, so "12ab" gives 12.
template <typename Number>
Number number(const std::string& text) {
    Number value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

}  // namespace

// The base is built before the members, so it reads `request` and `offer` before they are moved
// away.
XmppFileReceiver::XmppFileReceiver(XmppFileTransferManagerImpl& engine, Place place,
                                   Element request, FileOffer offer)
    : XmppFilePassage(engine, place, "receiver", offer.sid, Xmpp::Jid(request.attribute("from")),
                      offer.name),
      mOffer(std::move(offer)),
      mUnanswered{std::move(request)},
      mTimer(&engine.worker()) {}

void XmppFileReceiver::accept(const std::filesystem::path& path, int streamTypes) {
    if (mState != State::Offered || isOver()) return;
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER, mSide << "accept file" << mName);
    constexpr int kOurs = FileTransferStreamType_Socks5 | FileTransferStreamType_InBand;
    // Whoever offers to send in band may do so when nothing else works.
    if (streamTypes) streamTypes |= FileTransferStreamType_InBand;
    // Both sides must know a way. If the peer offers both and the caller wants SOCKS5 only, both
    // remain and `first` is SOCKS5; 0 from the caller leaves nothing.
    mTypes = mOffer.streamTypes & streamTypes & kOurs;
    // Still in Offered here, so that takeLeave() answers the offer with "bad-request" and not with
    // "forbidden".
    if (!mTypes) return end(FileTransferItemEndReason_BadConnection);
    const int first = mTypes & FileTransferStreamType_Socks5 ? FileTransferStreamType_Socks5
                                                             : FileTransferStreamType_InBand;
    attempt(first);
    mState = State::Accepted;
    arm(kToBegin);
    openFile(FileStream::Direction::In, path, mOffer.size);
    reply(answerTo(mUnanswered.front()).add(FileOffer::agree(first)));
    mUnanswered.clear();
}

void XmppFileReceiver::reject(const std::string& reason) {
    if (mState != State::Offered || isOver()) return;
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER, mSide << "reject file" << mName);
    reply(errorTo(mUnanswered.front(), "forbidden", "cancel", reason));
    // Emptied before end(), or takeLeave() would answer the offer a second time.
    mUnanswered.clear();
    end(FileTransferItemEndReason_Cancelled);
}

void XmppFileReceiver::reply(Element answer) {
    stream().send(std::move(answer));
}

void XmppFileReceiver::takeLeave(FileTransferItemEndReason reason) {
    mTimer.cancel();
    const bool isNoWay =
        mState == State::Offered && reason == FileTransferItemEndReason_BadConnection;
    // The sender's fail() reads these: "forbidden" and "service-unavailable" mean to it that we
    // cancelled, while "bad-request" counts as a bad connection.
    const char* const condition = isNoWay                    ? "bad-request"
                                  : mState == State::Offered ? "forbidden"
                                                             : "service-unavailable";
    const bool isComplete = reason == FileTransferItemEndReason_Complete;
    const bool isCancelled = reason == FileTransferItemEndReason_Cancelled ||
                             reason == FileTransferItemEndReason_RemoteCancelled;
    if (isCancelled && (mState == State::Connecting || mState == State::FallingBack)) {
        mEngine.fireError(place().transfer,
                          "XMPP (receiver): finished NOT complete " + mOffer.name);
    }
    for (const Element& request : mUnanswered) {
        reply(isComplete ? answerTo(request) : errorTo(request, condition));
    }
    mUnanswered.clear();
}

void XmppFileReceiver::arm(std::chrono::seconds time) {
    mTimer.expires_from_now(static_cast<std::uint32_t>(std::chrono::milliseconds(time).count()));
    mTimer.async_wait(this, 0, nullptr);
}

void XmppFileReceiver::onTimer(unsigned short, void*) {
    // This one is not under way itself, so only another file from the same resource can prolong
    // the wait, by an hour at a time.
    if (mState == State::Accepted && mEngine.isReceivingFrom(peer())) return arm(kToBegin);
    LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER,
           mSide << "cancel due to " << (mState == State::FallingBack ? "fallback" : "connect")
                 << " timeout" << mName);
    end(FileTransferItemEndReason_Cancelled);
}

void XmppFileReceiver::onProgress(int percent) {
    mState = State::Receiving;
    mTimer.cancel();
    XmppFilePassage::onProgress(percent);
}

// ---- SOCKS5

void XmppFileReceiver::takeHosts(const Element& request) {
    if (mState != State::Accepted || !(mTypes & FileTransferStreamType_Socks5)) {
        return reply(errorTo(request, "not-acceptable", "auth"));
    }
    mState = State::Connecting;
    mUnanswered.push_back(request);
    // The turn may come later; until then the request stays in `mUnanswered`, where connect()
    // reads the hosts from it.
    mEngine.incoming().enter(id(), peer().text(), [this] { connect(); });
}

void XmppFileReceiver::connect() {
    std::vector<StreamHost> hosts;
    for (const Element& host : mUnanswered.front().child("query", kBytestreams).children()) {
        const std::string& jid = host.attribute("jid");
        if (!host.is("streamhost") || jid.empty() || hosts.size() == kMostHosts) continue;
        hosts.push_back(
            {jid, host.attribute("host"), number<std::uint16_t>(host.attribute("port"))});
    }
    // The minute starts here and not in takeHosts(), so that time in the queue does not use it up.
    arm(kToConnect);
    // Initiator first, target second, as the sender does it, so both ends name the same stream.
    mFile->connect(hosts, destination(peer(), stream().address()));
}

void XmppFileReceiver::onConnected(const std::string& jid) {
    if (mState != State::Connecting || mUnanswered.empty()) return;
    // Taken out of the queue first: both outcomes answer it here, and end() must not answer it
    // again.
    const Element request = std::move(mUnanswered.front());
    mUnanswered.pop_front();
    if (!jid.empty()) {
        Element query("query", kBytestreams);
        query.set("sid", sid()).add(Element("streamhost-used").set("jid", jid));
        return reply(answerTo(request).add(std::move(query)));
    }
    LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER, mSide << "stream failed to connect" << mName);
    // "item-not-found" is the one condition on which the sender turns to in band by itself.
    reply(errorTo(request, "item-not-found"));
    if (!(mTypes & FileTransferStreamType_InBand)) {
        return end(FileTransferItemEndReason_BadConnection);
    }
    mState = State::FallingBack;
    arm(kToFallBack);
}

// ---- In band

void XmppFileReceiver::takeOpen(const Element& request) {
    const Element& open = request.child("open", kInBand);
    const std::string& stanza = open.attribute("stanza");
    const auto blockSize = number<std::uint16_t>(open.attribute("block-size"));
    const bool isExpected = mState == State::Accepted || mState == State::FallingBack;
    // A block size that is missing, unreadable or above 65535 has become 0. Without `stanza` the
    // standard means iq.
    if (!isExpected || !(mTypes & FileTransferStreamType_InBand) || blockSize == 0 ||
        (!stanza.empty() && stanza != "iq")) {
        return reply(errorTo(request, "not-acceptable"));
    }
    attempt(FileTransferStreamType_InBand);
    mBlockSize = blockSize;
    mState = State::Receiving;
    arm(kToConnect);  // for the first block
    reply(answerTo(request));
}

void XmppFileReceiver::takeBlock(const Element& request) {
    const Element& data = request.child("data", kInBand);
    const std::string bytes = resip::Data(data.text()).fromBase64().toString();
    const bool isNext = number<std::uint16_t>(data.attribute("seq")) == mBlocks;
    // Before takeOpen() `mBlockSize` is 0, so any data is too large. `mBlocks` wraps like the
    // 16-bit `seq`: 65535 is followed by 0.
    if (bytes.empty() || bytes.size() > mBlockSize || !isNext ||
        mUnanswered.size() == kMostUnanswered) {
        reply(errorTo(request, isNext ? "bad-request" : "unexpected-request"));
        return end(FileTransferItemEndReason_BadConnection);
    }
    ++mBlocks;
    // Answered only when the block is stored, in onBlockStored(), which slows a peer that waits to
    // the pace of the disk.
    mUnanswered.push_back(request);
    mFile->storeBlock(bytes);
}

void XmppFileReceiver::onBlockStored() {
    if (mUnanswered.empty()) return;
    reply(answerTo(mUnanswered.front()));
    mUnanswered.pop_front();
    // The peer has closed, and the last block has not made the file complete, so it is cut short.
    if (mIsClosed && mUnanswered.empty()) end(FileTransferItemEndReason_RemoteCancelled);
}

void XmppFileReceiver::takeClose(const Element& request) {
    reply(answerTo(request));
    // Of an empty file there is nothing else to hear.
    if (mBlockSize && mOffer.size == 0) return mFile->storeBlock("");
    // Blocks on their way to the disk may make it complete: not everybody waits for the last
    // answer.
    mIsClosed = mBlockSize && !mUnanswered.empty();
    if (!mIsClosed) end(FileTransferItemEndReason_RemoteCancelled);
}

}  // namespace Orvane::XmppFileTransfer
