#include "StreamLine.h"

#include <utility>

#include "TlsLayer.h"
#include "ZlibLayer.h"
#include "base/LogSubsystem.h"

namespace Orvane::Xmpp {
namespace {

/// Of compressed bytes, before others have their turn: each can become a thousand.
constexpr std::size_t kMostUnpacked = 4096;
/// They wait only behind a flood of stanzas.
constexpr std::size_t kMostPacked = 10 << 20;

}  // namespace

StreamLine::StreamLine(resip::Reactor* worker, Owner& owner)
    : mWorker(worker), mOwner(owner), mUnpackTimer(worker) {}

StreamLine::~StreamLine() {
    drop();
}

void StreamLine::connect(const XmppConnectionTcpClient::Target& target) {
    drop();
    XmppConnectionTcpClient::Handler& self = *this;
    mConnection = std::make_unique<XmppConnectionTcpClient>(mWorker, self);
    mConnection->connect(target);
}

void StreamLine::drop() {
    flush();
    if (mConnection) mConnection->finish();
    release();
}

void StreamLine::release() {
    mTls.reset();
    mZlib.reset();
    mUnpackTimer.cancel();
    mPacked.clear();
    mEndDue.reset();
    if (!mConnection) return;
    // What waits to be sent still goes out; and the connection may be what called us.
    constexpr int kGoodbyeMs = 3000;
    mConnection->retire();
    mWorker->postMS(
        resip::makeStaticReadCallback(
            [connection = std::shared_ptr<XmppConnectionTcpClient>(std::move(mConnection))] {}),
        kGoodbyeMs);
}

void StreamLine::close() {
    flush();
    // The server closes when it has handled everything. With the line half closed before, some can
    // no longer answer, as ejabberd, and forget all that they have yet to handle.
    release();
}

// ---- Out

void StreamLine::write(std::string_view text) {
    if (!mConnection) return;
    mUnsent += text;
    mConnection->sendSoon();
}

void StreamLine::flush() {
    if (mUnsent.empty()) return;
    mConnection->setPatience(mOwner.patience());
    std::string text = std::exchange(mUnsent, {});
    if (mZlib) text = mZlib->compress(text);
    if (!mTls) return send(text);
    if (mTls->isSecure()) mTls->write(text);
    flushTls();
}

void StreamLine::flushTls() {
    const std::string bytes = mTls->takeOutput();
    if (!bytes.empty()) send(bytes);
}

void StreamLine::send(std::string_view bytes) {
    mBytesOut += bytes.size();
    mConnection->send(bytes);
}

void StreamLine::encrypt(std::shared_ptr<resip::BaseSecurity> security, const std::string& host,
                         std::function<bool(resip::TlsConnectionInfo&)> onCertificate) {
    mTls = std::make_unique<TlsLayer>(std::move(security), host, std::move(onCertificate));
    flushTls();
}

void StreamLine::compress() {
    mZlib = std::make_unique<ZlibLayer>();
}

// ---- In

void StreamLine::onReceived(std::string_view bytes) {
    mBytesIn += bytes.size();
    if (!mTls) return takePlain(bytes);
    std::string plain;
    const bool wasSecure = mTls->isSecure();
    const TlsLayer::Result result = mTls->read(bytes, plain);
    flushTls();
    if (!wasSecure && mTls->isSecure()) mOwner.onLineSecure();
    if (!plain.empty()) takePlain(plain);
    if (result == TlsLayer::Result::Closed) endBehindAll(StreamEnd::Reason::IoError);
    if (result == TlsLayer::Result::Failed) mOwner.onLineEnded(StreamEnd::Reason::TlsFailed);
}

void StreamLine::takePlain(std::string_view plain) {
    if (!mZlib) {
        if (!mOwner.onLineText(plain)) mOwner.onLineUnreadable();
        return;
    }
    mPacked += plain;
    mPacked.size() > kMostPacked ? mOwner.onLineEnded(StreamEnd::Reason::IoError) : unpack();
}

/// All accounts of a phone share its worker, and so do its calls.
void StreamLine::unpack() {
    const std::string some = mPacked.substr(0, kMostUnpacked);
    mPacked.erase(0, some.size());
    const auto take = [this](std::string_view text) { return mOwner.onLineText(text); };
    if (!mZlib->decompress(some, take)) mOwner.onLineUnreadable();
    if (!mPacked.empty()) {
        mUnpackTimer.expires_from_now(0);
        mUnpackTimer.async_wait(this, 0, nullptr);
    } else if (mEndDue) {
        mOwner.onLineEnded(*mEndDue);
    }
}

void StreamLine::onDisconnected(StreamEnd::Reason reason) {
    // A server that means it says so before it closes.
    endBehindAll(reason == StreamEnd::Reason::Closed ? StreamEnd::Reason::IoError : reason);
}

/// What the server said before the line broke still counts.
void StreamLine::endBehindAll(StreamEnd::Reason reason) {
    mPacked.empty() ? mOwner.onLineEnded(reason) : void(mEndDue = reason);
}

}  // namespace Orvane::Xmpp
