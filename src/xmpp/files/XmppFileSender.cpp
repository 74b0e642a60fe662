/*
 * Offers a file to one resource and, once it agrees, brings the bytes there. offer() leads to
 * onAnswered(), then through the engine's queue to begin(), which opens the file before either way
 * uses it. By SOCKS5 the peer picks a host, and a proxy must be connected and activated before the
 * file starts; in band, each answer fetches the next block. Failed requests meet in fail(), apart
 * from the one that makes onHostChosen() change to in band.
 */
#include "XmppFileSender.h"

#include <algorithm>

#include "XmppFileTransferManagerImpl.h"

namespace Orvane::XmppFileTransfer {
namespace {

using Xmpp::Element;

// Base64 adds a third: 4096 bytes become 5464 characters.
constexpr const char* kBlockSize = "4096";
/// The peer may have larger files of others to take first.
constexpr std::chrono::hours kTurn{1};

}  // namespace

XmppFileSender::XmppFileSender(XmppFileTransferManagerImpl& engine, Place place, Xmpp::Jid peer,
                               FileOffer offer, std::filesystem::path path)
    : XmppFilePassage(engine, place, "sender", offer.sid, std::move(peer), offer.name),
      mOffer(std::move(offer)),
      mPath(std::move(path)) {}

void XmppFileSender::offer() {
    Xmpp::Stream* const stream = mEngine.stream();
    // A person has to decide. When we have given up by then, he must not wait for the file.
    const auto tooLate = [stream, close = request(inBand("close"))](const Element& answer) {
        if (errorCondition(answer).empty()) stream->ask(close, [](const Element&) {});
    };
    // Asked of the stream itself, so that the answer is seen even when this sender is gone;
    // `tooLate` therefore holds the stream and a finished request instead of `this`.
    stream->ask(
        request(mOffer.write()),
        [this, life = std::weak_ptr(mLife), tooLate](const Element& answer) {
            life.expired() ? tooLate(answer) : onAnswered(answer);
        },
        std::chrono::minutes(0));
}

void XmppFileSender::onAnswered(const Element& answer) {
    if (!errorCondition(answer).empty()) return fail(answer);
    // The first resource to agree gets the file; the senders to the others end.
    mEngine.dropOthers(*this);
    const int type = FileOffer::readAgreed(answer.child("si", kStreamInitiation));
    // A way that we did not offer is masked out: the result is 0, and begin() gives up.
    mEngine.outgoing().enter(id(), peer().text(), [=, this] { begin(type & mOffer.streamTypes); });
}

void XmppFileSender::begin(int streamType) {
    if (!streamType) return end(FileTransferItemEndReason_BadConnection);
    openFile(FileStream::Direction::Out, mPath, mOffer.size);
    streamType == FileTransferStreamType_Socks5 ? offerHosts() : openInBand();
}

void XmppFileSender::fail(const Element& answer) {
    const std::string condition = errorCondition(answer);
    const std::string& text = answer.child("error").defaultChild("text").text();
    LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER,
           "XMPP FT: handleFTRequestError(): " << answer.toXml());
    mEngine.fireError(place().transfer, text.empty() ? condition : text);
    // Our own receiver sends the first for a rejected offer and the second when it breaks off
    // later.
    const bool isRefused = condition == "forbidden" || condition == "service-unavailable";
    end(isRefused ? FileTransferItemEndReason_RemoteCancelled
                  : FileTransferItemEndReason_BadConnection);
}

// ---- SOCKS5

void XmppFileSender::offerHosts() {
    attempt(FileTransferStreamType_Socks5);
    // Before the request goes out, since the peer may connect as soon as he has the hosts.
    mFile->expect(destination(stream().address(), peer()));
    mHosts = mEngine.streamHosts();
    Element query("query", kBytestreams);
    query.set("sid", sid()).set("mode", "tcp");
    for (const StreamHost& host : mHosts) {
        Element offered("streamhost");
        offered.set("jid", host.jid).set("host", host.host).set("port", std::to_string(host.port));
        query.add(std::move(offered));
    }
    mAwaitsTurn = true;
    ask(
        request(std::move(query)), [this](const Element& answer) { onHostChosen(answer); }, kTurn);
}

void XmppFileSender::onHostChosen(const Element& answer) {
    mAwaitsTurn = false;
    const std::string condition = errorCondition(answer);
    const bool mayFallBack = mOffer.streamTypes & FileTransferStreamType_InBand;
    if (condition == "item-not-found" && mayFallBack) return openInBand();
    if (!condition.empty()) return fail(answer);
    const std::string& used =
        answer.child("query", kBytestreams).child("streamhost-used").attribute("jid");
    // Our own address means that the peer has come to us directly, so there is no proxy to
    // activate.
    if (Xmpp::Jid(used) == stream().address()) return mFile->start();
    std::vector<StreamHost> proxy;  // it may have several addresses
    std::copy_if(mHosts.begin(), mHosts.end(), std::back_inserter(proxy),
                 [&](const StreamHost& host) { return host.jid == used; });
    // The peer named a host that was not on offer.
    if (proxy.empty()) return end(FileTransferItemEndReason_BadConnection);
    mFile->connect(proxy, destination(stream().address(), peer()));
}

void XmppFileSender::onConnected(const std::string& jid) {
    if (!jid.empty()) return activate(Xmpp::Jid(jid));
    LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER, mSide << "stream failed to connect" << mName);
    mEngine.forgetProxy();
    end(FileTransferItemEndReason_BadConnection);
}

void XmppFileSender::activate(const Xmpp::Jid& proxy) {
    Element query("query", kBytestreams);
    query.set("sid", sid()).add(Element("activate").setText(peer().text()));
    Element iq("iq");
    // To the proxy and not to the peer: it relays nothing until the initiator has activated the
    // stream.
    iq.set("type", "set").set("to", proxy.text()).add(std::move(query));
    ask(std::move(iq), [this](const Element& answer) {
        errorCondition(answer).empty() ? mFile->start() : fail(answer);
    });
}

// ---- In band

Element XmppFileSender::inBand(const char* name) const {
    Element element(name, kInBand);
    element.set("sid", sid());
    return element;
}

void XmppFileSender::openInBand() {
    attempt(FileTransferStreamType_InBand);
    // Set before the answer comes, so that takeLeave() sends a close even if the opening fails.
    mIsInBand = true;
    Element open = inBand("open");
    open.set("block-size", kBlockSize).set("stanza", "iq");
    ask(request(std::move(open)), [this](const Element& answer) {
        errorCondition(answer).empty() ? mFile->readBlock() : fail(answer);
    });
}

void XmppFileSender::sendBlock(const std::string& bytes) {
    Element data = inBand("data");
    // Numbers run from 0 to 65535 and then from 0 again, as the receiver counts them. The next
    // block is read only after the answer to this one.
    data.set("seq", std::to_string(mBlocks++)).setText(resip::Data(bytes).toBase64().toString());
    ask(request(std::move(data)), [this](const Element& answer) {
        errorCondition(answer).empty() ? mFile->readBlock() : fail(answer);
    });
}

void XmppFileSender::takeLeave(FileTransferItemEndReason) {
    // Asked of the stream itself, and the answer is ignored, because this sender may be gone by
    // then.
    if (mIsInBand) stream().ask(request(inBand("close")), [](const Element&) {});
}

}  // namespace Orvane::XmppFileTransfer
