/*
 * Runs the file transfers of one account, and joins three things: transfers with their items,
 * known by handle; passages, which carry one file to or from one resource; and uploads to the
 * server. start() measures the files on another thread, and goOn() then uploads or offers them;
 * takeOffer() makes a receiver for what comes in and announces it a little later. An ending
 * passage arrives at onPassageEnded(), which reports the item once no other sender has it.
 * cleanUp() comes before each new connection and renews `mLife`, by which late callbacks see
 * whether they still count.
 */
#include "XmppFileTransferManagerImpl.h"

#include <algorithm>
#include <charconv>
#include <system_error>

#include "StreamHosts.h"
#include "XmppFileTransferManagerInterface.h"
#include "XmppFileTransferRecords.h"
#include "base/LocalFile.h"
#include "base/Random.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppFileTransfer {
namespace {

using Xmpp::Element;
using Xmpp::Jid;

/// Files that are offered within this time of one another belong together.
constexpr std::uint32_t kTogetherMs = 2000;
constexpr std::size_t kMostTogether = 100;
/// Anybody can offer something.
constexpr std::size_t kMostOffers = 1000;
// 64 KiB, since the receiver keeps the whole request until somebody accepts or rejects it.
constexpr std::size_t kLargestOffer = 64 << 10;  ///< in memory, where each waits for an answer
constexpr std::size_t kLongestText = 1000;       ///< its name and its kind, which are kept longer
// For ended transfers and, separately, for completed passages; the oldest goes when there are
// more.
constexpr std::size_t kMostEnded = 1000;
constexpr std::uint32_t kPulseMs = 30'000;

// Gives 0 when no form has the field or its value cannot be read. With several such fields the
// last readable one counts.
std::int64_t maxFileSize(const Xmpp::DiscoInfo& info) {
    std::int64_t size = 0;
    for (const Element& form : info.forms) {
        for (const Element& field : form.children()) {
            if (field.attribute("var") != "max-file-size") continue;
            std::string_view text = field.child("value").text();
            // from_chars() takes no plus sign, so "+1000" would otherwise not be read.
            if (text.starts_with('+')) text.remove_prefix(1);
            std::from_chars(text.data(), text.data() + text.size(), size);
        }
    }
    return size;
}

// Without a name the path is taken for the file itself: "docs" with "a.txt" gives "docs/a.txt",
// and so does "docs/a.txt" without a name.
std::filesystem::path pathOf(const XmppFileTransferItemDetail& detail) {
    const std::filesystem::path folder(detail.localfilePath.view());
    return detail.localfileName.empty() ? folder : folder / detail.localfileName.view();
}

void replaceIfSet(orv::string& old, const orv::string& value) {
    if (!value.empty()) old = value;
}

void logHost(const char* origin, const StreamHost& host) {
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           "Stream host (" << origin << ") - jid: " << host.jid << ", host: " << host.host
                           << ", port: " << host.port);
}

}  // namespace

XmppFileTransferManagerImpl::XmppFileTransferManagerImpl(XmppAccount::XmppAccountImpl& account,
                                                         XmppFileTransferManagerInterface& module)
    : XmppFeatureEngine(account, module),
      mPulse(&worker()),
      mUploads(account, module.phone(), *this) {}

XmppFileTransferManagerImpl::~XmppFileTransferManagerImpl() {
    mAccount.unregisterDiscoObserver(this);
    cleanUp();
}

void XmppFileTransferManagerImpl::follow() {
    XmppFeatureEngine::follow();
    mAccount.registerDiscoObserver(this);
}

resip::Reactor& XmppFileTransferManagerImpl::worker() const {
    return *mModule.phone()->getSdkReactor();
}

FilesThread& XmppFileTransferManagerImpl::filesThread() const {
    return mModule.filesThread();
}

// ---- The connection

void XmppFileTransferManagerImpl::onWillConnect(XmppAccount::XmppAccountImpl& account) {
    // Whatever belongs to the last connection has to go before the new subscriptions are made,
    // since cleanUp() clears `mSubscriptions`.
    cleanUp();
    for (const char* feature : {kBytestreams, kStreamInitiation, kFileProfile, kInBand}) {
        mSubscriptions.push_back(account.ownDiscoInfo().addFeature(feature));
    }
    Xmpp::Stream& stream = *account.stream();
    mSubscriptions.push_back(
        stream.serve("si", kStreamInitiation, [this](const Element& iq) { return takeOffer(iq); }));
    const auto serve = [&](const char* name, const char* ns,
                           void (XmppFileReceiver::*take)(const Element&)) {
        // forReceiver() finds the receiver by session and peer when the request comes, so these
        // are registered once per connection and not once per file.
        mSubscriptions.push_back(stream.serve(name, ns, forReceiver(name, ns, take)));
    };
    serve("query", kBytestreams, &XmppFileReceiver::takeHosts);
    serve("open", kInBand, &XmppFileReceiver::takeOpen);
    serve("data", kInBand, &XmppFileReceiver::takeBlock);
    serve("close", kInBand, &XmppFileReceiver::takeClose);
    mSubscriptions.push_back(
        stream.onPresence(Xmpp::Stream::Order::Everybody, [this](const Element& presence) {
            takePresence(presence);
            return false;  // others want to look, too
        }));
}

void XmppFileTransferManagerImpl::onDidConnect(XmppAccount::XmppAccountImpl& account) {
    // Without `mListening`, streamHosts() offers no address of our own, only proxies.
    if (!account.settings().enableLocalSocks5Proxy) return;
    try {
        mListening = filesThread().listen();
    } catch (const std::system_error& error) {
        // Without another thread the account is still there, for everything but files.
        LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER, "no thread for files: " << error.what());
    }
}

void XmppFileTransferManagerImpl::cleanUp() {
    // Relies on end() to lead to onPassageEnded(), which takes the entry out of the map; otherwise
    // the loop would not finish. The copied pointer keeps the receiver alive meanwhile.
    while (!mReceivers.empty()) {
        std::shared_ptr(mReceivers.begin()->second)->end(FileTransferItemEndReason_Cancelled);
    }
    while (!mSenders.empty()) {
        std::shared_ptr(mSenders.begin()->second)->end(FileTransferItemEndReason_Cancelled);
    }
    // Those that are starting wait for their file sizes and have no passage yet, so cancelItem()
    // reports their end itself. The loop walks a copy because an ending may make remember() forget
    // a transfer, and the flag is cleared through find() for the same reason.
    for (const auto& [handle, transfer] : std::map(mTransfers)) {
        if (!transfer.isStarting) continue;
        for (const auto item : transfer.items) cancelItem(transfer, item);
        if (FileTransfer* const stopped = find(handle)) stopped->isStarting = false;
    }
    mUploads.cancelAll();
    mToOffer.clear();
    mOffersUnread = 0;
    mPulse.cancel();
    mHasPulse = false;
    mAsked.clear();
    mSubscriptions.clear();
    mListening.reset();
    mProxy = mUploadService = {};
    mProxyHosts.clear();
    mMaxFileSize = 0;
    // The old object goes here, so weak pointers made from it expire: late answers and posted
    // callbacks see that and return.
    mLife = std::make_shared<int>();
}

void XmppFileTransferManagerImpl::takePresence(const Element& presence) {
    const Jid from(presence.attribute("from"));
    // Only a full address tells which resource has gone; others of the same contact go on.
    if (from.resource().empty() || presence.attribute("type") != "unavailable") return;
    forPassages(from, [](XmppFilePassage& passage) {
        passage.end(FileTransferItemEndReason_BadConnection);
    });
}

template <typename Do>
void XmppFileTransferManagerImpl::forPassages(const Jid& peer, Do what) {
    // By value: end() takes entries out of the map that is being walked, and the copy keeps the
    // passages alive until the walk is over.
    const auto forThose = [&](const auto passages) {
        for (const auto& [id, passage] : passages) {
            if (passage->peer() == peer) what(*passage);
        }
    };
    forThose(mReceivers);
    forThose(mSenders);
}

void XmppFileTransferManagerImpl::watchPeers() {
    // One pulse serves all peers. While it is running, a new peer just waits for it, at most 30
    // seconds.
    if (std::exchange(mHasPulse, true)) return;
    mPulse.expires_from_now(kPulseMs);
    mPulse.async_wait(this, Pulse, nullptr);
}

void XmppFileTransferManagerImpl::askPeers() {
    // Cleared first, or watchPeers() below would take the pulse for running and not start it
    // again.
    mHasPulse = false;
    std::set<Jid> peers;
    for (const auto& [id, sender] : mSenders) peers.insert(sender->peer());
    for (const auto& [id, receiver] : mReceivers) peers.insert(receiver->peer());
    // The pulse stops here when nobody is left; the next offer, ours or a peer's, starts it again.
    if (peers.empty() || !stream()) return;
    watchPeers();
    for (const Jid& peer : peers) {
        // A peer that still owes an answer is not asked again; the entry goes when he answers.
        if (!mAsked.insert(peer).second) continue;
        Element iq("iq");
        iq.set("type", "get").set("to", peer.text()).add(Element("query", Xmpp::kDiscoInfo));
        stream()->ask(std::move(iq),
                      [this, peer, life = std::weak_ptr(mLife)](const Element& answer) {
                          if (life.expired()) return;
                          mAsked.erase(peer);
                          forPassages(peer, [&](auto& passage) { passage.takeSign(answer); });
                      });
    }
}

// Whom to offer a file: a full address stands for itself, a bare one for each resource that is
// online. A contact with "phone" and "desk" online gives two. If the remote is our own account,
// this very resource is left out. Somebody who is not in the roster gives none, and offer()
// refuses.
std::vector<Jid> XmppFileTransferManagerImpl::resourcesOf(const Jid& remote) const {
    if (!remote.resource().empty()) return {remote};
    const Jid& self = stream()->address();
    const XmppAccount::Roster& roster = mAccount.roster();
    const auto* const contact = remote == self.bare() ? &roster.self() : roster.find(remote);
    if (!contact) return {};
    std::vector<Jid> resources;
    for (const auto& [resource, presence] : contact->online) {
        if (const Jid one = remote.with(resource); one != self) resources.push_back(one);
    }
    return resources;
}

// ---- What the server has

void XmppFileTransferManagerImpl::onServiceDiscovered(const Jid& service,
                                                      const Xmpp::DiscoInfo& info) {
    // A service may be both, so the two checks do not exclude each other. Of several proxies the
    // one reported last is kept.
    if (info.has(kBytestreams) && info.is("proxy", "bytestreams")) {
        mProxy = service;
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER, "Discovered proxy service " << service);
    }
    if (info.has(Xmpp::XMLNS_HTTP_UPLOAD) && info.is("store", "file")) {
        mUploadService = service.bare();
        mMaxFileSize = maxFileSize(info);
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "Discovered XEP-0363 HTTP File Upload service: service= "
                   << mUploadService << " max-file-size=" << mMaxFileSize);
    }
}

void XmppFileTransferManagerImpl::onServiceDiscoveryCompleted() {
    if (!mProxy) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER, "No proxy service has been discovered");
    } else if (mAccount.settings().enableRemoteStreamHostDiscovery) {
        askProxy();
    }
    // A handler that brought this engine into being is not registered before the next turn.
    worker().post(resip::makeStaticReadCallback([this, life = std::weak_ptr(mLife)] {
        if (life.expired()) return;
        fireAbout(
            mAccount.handle(), "XmppFileTransferHandler::onServiceAvailability",
            &XmppFileTransferHandler::onServiceAvailability,
            ServiceAvailabilityEvent{bool(mUploadService), mUploadService.text(), mMaxFileSize});
    }));
}

void XmppFileTransferManagerImpl::askProxy() {
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER, "Sending remote stream host query to " << mProxy);
    Element iq("iq");
    iq.set("type", "get").set("to", mProxy.text()).add(Element("query", kBytestreams));
    stream()->ask(std::move(iq), [this, life = std::weak_ptr(mLife)](const Element& answer) {
        if (life.expired()) return;
        // The list is replaced as a whole, so an answer without hosts leaves none from before.
        mProxyHosts.clear();
        for (const Element& host : answer.child("query", kBytestreams).children()) {
            StreamHost found{host.attribute("jid"), host.attribute("host"), 0};
            const std::string& port = host.attribute("port");
            std::from_chars(port.data(), port.data() + port.size(), found.port);
            logHost("disco", found);
            if (found.host == "127.0.0.1") {
                LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER,
                       "XMPP FT: IP of " << found.jid
                                         << " has been returned as 127.0.0.1. May need to set "
                                            "xmpp.proxy.externalip property on your XMPP server");
            }
            // A port that is missing or unreadable is still 0 and drops out here.
            const bool isUsable = !found.jid.empty() && !found.host.empty() && found.port > 0;
            if (isUsable) mProxyHosts.push_back(std::move(found));
        }
    });
}

// In the order in which the peer will read them: our own addresses, those from the settings, those
// of the discovered proxy. Our own receiver takes the first 20 at most, so what comes late may be
// passed over.
std::vector<StreamHost> XmppFileTransferManagerImpl::streamHosts() const {
    std::vector<StreamHost> hosts;
    if (mListening) hosts = localStreamHosts(stream()->address().text(), filesThread().port());
    for (const StreamHost& host : hosts) logHost("local", host);
    for (const orv::string& proxy : mAccount.settings().fileTransfileProxies) {
        hosts.push_back(readStreamHost(proxy.view()));
        logHost("setting", hosts.back());
    }
    hosts.insert(hosts.end(), mProxyHosts.begin(), mProxyHosts.end());
    return hosts;
}

// ---- Transfers

FileTransfer* XmppFileTransferManagerImpl::find(XmppFileTransferHandle transfer) {
    const auto found = mTransfers.find(transfer);
    return found == mTransfers.end() ? nullptr : &found->second;
}

const FileItem* XmppFileTransferManagerImpl::findItem(XmppFileTransferItemHandle item) const {
    const auto found = mItems.find(item);
    return found == mItems.end() ? nullptr : &found->second;
}

// Takes over what the application says about an item. For an incoming one only the ways, the local
// names, the type and the decision count: size and remote name stay as the peer gave them.
void XmppFileTransferManagerImpl::configure(FileTransfer& transfer,
                                            const XmppFileTransferItemDetail& detail) {
    const auto found = mItems.find(detail.handle);
    if (found == mItems.end()) return;
    FileItem& item = found->second;
    item.detail.streamTypes = detail.streamTypes;
    replaceIfSet(item.detail.localfileName, detail.localfileName);
    replaceIfSet(item.detail.localfilePath, detail.localfilePath);
    replaceIfSet(item.detail.transferType, detail.transferType);
    item.localPath = pathOf(detail);
    const bool isListed = std::find(transfer.items.begin(), transfer.items.end(), detail.handle) !=
                          transfer.items.end();
    if (item.detail.isIncoming) {
        if (isListed) item.detail.acceptedState = detail.acceptedState;
        return;
    }
    // The first call settles the name that the peer will see: the given one or else the local one.
    // Once it is set, later calls leave it.
    if (item.detail.remotefileName.empty()) {
        item.detail.remotefileName =
            detail.remotefileName.empty() ? detail.localfileName : detail.remotefileName;
    }
    item.detail.fileSizeBytes = detail.fileSizeBytes;
    // An item joins the transfer on its first configuration, so calling again does not list it
    // twice.
    if (!isListed) transfer.items.push_back(detail.handle);
}

void XmppFileTransferManagerImpl::start(FileTransfer& transfer) {
    if (!mAccount.isConnected()) {
        return fireError(transfer.handle, "XmppFileTransferManager is invalid for start()");
    }
    resip::Reactor* files;
    try {
        files = &filesThread().reactor();
    } catch (const std::system_error& error) {
        return fireError(transfer.handle, std::string("no thread for files: ") + error.what());
    }
    // A second start while the files are being measured does nothing. The flag is set only after
    // the thread is known to be there, since the error paths above do not clear it.
    if (std::exchange(transfer.isStarting, true)) return;
    // Copies for the other thread, which must not touch the maps of the worker.
    std::map<XmppFileTransferItemHandle, std::filesystem::path> paths;
    for (const auto handle : transfer.items) {
        if (const FileItem* const item = findItem(handle)) paths[handle] = item->localPath;
    }
    // A drive that hangs must not hold up the worker.
    files->post(resip::makeStaticReadCallback(
        [=, this, life = std::weak_ptr(mLife), worker = &worker(), handle = transfer.handle] {
            Sizes sizes;
            for (const auto& [item, path] : paths) {
                // What is missing or no regular file gets no size, and prepare() refuses it for
                // that.
                if (isRegularFile(path)) sizes[item] = fileSize(path);
            }
            worker->post(resip::makeStaticReadCallback([=, this] {
                // Checked back on the worker: in the meantime the connection may have been renewed
                // or the transfer forgotten.
                FileTransfer* const started = life.expired() ? nullptr : find(handle);
                if (started) goOn(*started, sizes);
            }));
        }));
}

void XmppFileTransferManagerImpl::goOn(FileTransfer& transfer, const Sizes& sizes) {
    // From here on an ending passage is reported by onPassageEnded(), so cancelItem() must not do
    // it as well.
    transfer.isStarting = false;
    const auto isThere = [this](const auto item) { return findItem(item) != nullptr; };
    if (std::none_of(transfer.items.begin(), transfer.items.end(), isThere)) return;  // cancelled
    const bool isUpload = mUploadService && transfer.remote == mUploadService;
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           "use XEP-0363 for file transfer: " << transfer.handle << " " << isUpload);
    std::vector<XmppFileTransferItemHandle> offered;
    // Over a copy, with each item looked up again, because one that is refused may set off endings
    // on the way.
    for (const auto handle : std::vector(transfer.items)) {
        const auto item = mItems.find(handle);
        if (item == mItems.end() || !prepare(transfer, item->second, sizes)) continue;
        if (isUpload) {
            upload(transfer, item->second);
            offered.push_back(handle);
        } else if (offer(transfer, item->second)) {
            offered.push_back(handle);
        }
    }
    announce(transfer, FileTransferState_LocalOriginated, FileTransferType_Outgoing, offered);
}

bool XmppFileTransferManagerImpl::prepare(const FileTransfer& transfer, FileItem& item,
                                          const Sizes& sizes) {
    // An item that is started again counts as open again, or endItem() could end the transfer too
    // early.
    item.isDone = false;
    const Place place{transfer.handle, item.detail.handle};
    const std::string path = item.localPath.string();
    const auto found = sizes.find(item.detail.handle);
    if (found == sizes.end()) {
        refuse(place, FileTransferItemEndReason_BadFile, "Cannot open file " + path + " to send");
        return false;
    }
    const std::uint64_t size = found->second;
    if (size == 0) {
        refuse(place, FileTransferItemEndReason_BadFile,
               "Sending file " + path + " with invalid size 0");
        return false;
    }
    // The disk decides: told 500 and finding 700, this warns and offers 700. A size of 0 in the
    // detail means that none was given.
    if (item.detail.fileSizeBytes && size != item.detail.fileSizeBytes) {
        LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER,
               "mismatched file size provided in XmppFileTransferItemDetail: transfer="
                   << transfer.handle << " item=" << item.detail.handle
                   << " fileSizeBytes=" << item.detail.fileSizeBytes << " actual size=" << size);
    }
    item.detail.fileSizeBytes = size;
    return true;
}

void XmppFileTransferManagerImpl::upload(const FileTransfer& transfer, const FileItem& item) {
    const XmppFileTransferItemDetail& detail = item.detail;
    mUploads.add({transfer.handle, detail.handle}, mUploadService,
                 {item.localPath, detail.fileSizeBytes, std::string(detail.localfileName.view())});
}

bool XmppFileTransferManagerImpl::offer(const FileTransfer& transfer, const FileItem& item) {
    const XmppFileTransferItemDetail& detail = item.detail;
    const Place place{transfer.handle, detail.handle};
    const auto resources = resourcesOf(transfer.remote);
    if (resources.empty()) {
        refuse(place, FileTransferItemEndReason_BadConnection,
               "No available resource from the target JID " + transfer.remote.bareText());
        return false;
    }
    // What only an address on the web would do for is not on offer: we serve none.
    constexpr int kOurs = FileTransferStreamType_Socks5 | FileTransferStreamType_InBand;
    const orv::string& name =
        detail.remotefileName.empty() ? detail.localfileName : detail.remotefileName;
    if (name.empty() || !(detail.streamTypes & kOurs)) {
        refuse(place, FileTransferItemEndReason_BadFile,
               "Cannot initiate SI request with file " + item.localPath.string());
        return false;
    }
    // One sender for each resource, for the same item but with a session id of its own, so that
    // answers can be told apart.
    std::vector<std::shared_ptr<XmppFileSender>> senders;
    for (const Jid& resource : resources) {
        const FileOffer offer{Xmpp::Stream::newId(), std::string(name.view()), detail.fileSizeBytes,
                              std::string(detail.transferType.view()), detail.streamTypes & kOurs};
        senders.push_back(
            std::make_shared<XmppFileSender>(*this, place, resource, offer, item.localPath));
        // The senders are entered before the first offer goes out, so that a refusal from one
        // still finds the others and does not end the item.
        mSenders[senders.back()->id()] = senders.back();
    }
    mToOffer.insert(mToOffer.end(), senders.begin(), senders.end());
    sendOffers();
    watchPeers();
    return true;
}

// Sends up to 20, then a ping, and goes on when that is answered. Of 50 offers, 20 go out at once,
// 20 more after the first answer and 10 after the second. The count then stays at 10, so offers of
// the next transfer fill up that batch.
void XmppFileTransferManagerImpl::sendOffers() {
    constexpr int kMostUnread = 20;
    while (stream() && !mToOffer.empty() && mOffersUnread < kMostUnread) {
        const std::shared_ptr<XmppFileSender> sender = std::move(mToOffer.front());
        mToOffer.pop_front();
        // Ended while it waited here; nothing is sent for it, so it does not count.
        if (sender->isOver()) continue;
        sender->offer();
        if (++mOffersUnread < kMostUnread) continue;
        // Servers read in turn: when this is answered, they have the offers.
        Element ping("iq");
        ping.set("type", "get").add(Element("ping", "urn:xmpp:ping"));
        // An error releases the next batch as well, since the content of the answer is not looked
        // at.
        stream()->ask(std::move(ping), [this, life = std::weak_ptr(mLife)](const Element&) {
            if (life.expired()) return;
            mOffersUnread = 0;
            sendOffers();
        });
    }
}

void XmppFileTransferManagerImpl::refuse(const Place& place, FileTransferItemEndReason reason,
                                         const std::string& text) {
    fireError(place.transfer, text);
    endItem(place, reason, FileTransferStreamType_None);
}

void XmppFileTransferManagerImpl::announce(const FileTransfer& transfer, FileTransferState state,
                                           FileTransferType type,
                                           const std::vector<XmppFileTransferItemHandle>& items) {
    NewFileTransferEvent event;
    event.fileTransferState = state;
    event.fileTransferType = type;
    event.remoteAddress = transfer.remote.text();
    event.remoteDisplayName = transfer.remote.bareText();
    event.account = mAccount.handle();
    for (const auto item : items) {
        if (const FileItem* const found = findItem(item)) event.fileItems.push_back(found->detail);
    }
    tell(transfer.handle, "XmppFileTransferHandler::onNewFileTransfer",
         &XmppFileTransferHandler::onNewFileTransfer, event);
}

// They end without a reason of their own, and since `chosen` is still in the map, onPassageEnded()
// reports nothing for the item.
void XmppFileTransferManagerImpl::dropOthers(const XmppFileSender& chosen) {
    for (const auto& [id, sender] : std::map(mSenders)) {
        if (id != chosen.id() && sender->place().item == chosen.place().item) {
            sender->end(FileTransferItemEndReason_None);
        }
    }
}

// ---- Offers of others

bool XmppFileTransferManagerImpl::takeOffer(const Element& iq) {
    FileOffer offer = FileOffer::read(iq.child("si", kStreamInitiation));
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
           "XMPP FT (receiver): handleFTRequest() [" << offer.sid << ", " << offer.name << "]");
    // Keeps what follows the last slash of either kind: "a/b\c.txt" gives "c.txt". Without a
    // slash, npos + 1 is 0 and the whole name stays.
    const std::string name = offer.name.substr(offer.name.find_last_of("/\\") + 1);
    const Jid from(iq.attribute("from"));
    const bool isName = !name.empty() && name != "." && name != ".." &&
                        name.size() + offer.transferType.size() <= kLongestText;
    // Requests are assigned by session and peer, so a second receiver with the same pair could not
    // be reached.
    const bool isKnown = std::any_of(mReceivers.begin(), mReceivers.end(), [&](const auto& entry) {
        return entry.second->sid() == offer.sid && entry.second->peer() == from;
    });
    const bool isGood =
        !offer.sid.empty() && isName && from && !isKnown && iq.size() <= kLargestOffer;
    // A bad offer must not push out another, so makeRoom() is asked only about good ones.
    if (!isGood || !makeRoom()) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER, "Refused what " << from << " offers");
        stream()->send(isGood ? errorTo(iq, "resource-constraint", "wait")
                              : errorTo(iq, "bad-request", "modify"));
        return true;
    }
    FileTransfer& transfer = transferFrom(from);
    const XmppFileTransferItemHandle handle = XmppFileTransferManagerInterface::nextItemHandle();
    FileItem& item = mItems[handle];
    XmppFileTransferItemDetail& detail = item.detail;
    detail.handle = handle;
    detail.isIncoming = true;
    detail.fileSizeBytes = offer.size;
    detail.remotefileName = name;
    // The name is taken for this contact, and endItem() gives it back unless the file arrives.
    detail.localfileName = mNames.take(from.bareText(), safeFileName(name));
    detail.localfilePath = ".";
    detail.streamTypes = offer.streamTypes;
    detail.transferType = offer.transferType;
    item.localPath = pathOf(detail);

    transfer.items.push_back(handle);
    announceSoon(transfer.handle);
    const auto receiver = std::make_shared<XmppFileReceiver>(*this, Place{transfer.handle, handle},
                                                             iq, std::move(offer));
    mReceivers[receiver->id()] = receiver;
    watchPeers();
    return true;
}

bool XmppFileTransferManagerImpl::isReceivingFrom(const Jid& peer) const {
    return std::any_of(mReceivers.begin(), mReceivers.end(), [&](const auto& entry) {
        return entry.second->isUnderWay() && entry.second->peer() == peer;
    });
}

/// At the cost of whoever offers the most. False when all offers are under way.
bool XmppFileTransferManagerImpl::makeRoom() {
    if (mReceivers.size() < kMostOffers) return true;
    std::map<Jid, std::vector<std::shared_ptr<XmppFileReceiver>>> offers;  // the oldest first
    for (const auto& [id, receiver] : mReceivers) {
        // By bare address, so that somebody with many resources counts as one.
        if (!receiver->isAnswered()) offers[receiver->peer().bare()].push_back(receiver);
    }
    const auto most = std::max_element(
        offers.begin(), offers.end(),
        [](const auto& a, const auto& b) { return a.second.size() < b.second.size(); });
    if (most == offers.end()) return false;
    // With 600 offers from one and 400 from another, the oldest of the 600 goes. Its peer gets
    // "forbidden", as nobody has answered it yet.
    most->second.front()->end(FileTransferItemEndReason_Cancelled);
    return true;
}

// A transfer is open to more files while its announcement is pending. After that, or with 100
// items in it, a new one begins.
FileTransfer& XmppFileTransferManagerImpl::transferFrom(const Jid& peer) {
    for (const auto& [transfer, timer] : mAnnouncements) {
        FileTransfer& open = mTransfers[transfer];
        if (open.remote == peer && open.items.size() < kMostTogether) return open;
    }
    const XmppFileTransferHandle handle = XmppFileTransferManagerInterface::nextHandle();
    create(handle);
    mTransfers[handle].remote = peer;
    return mTransfers[handle];
}

void XmppFileTransferManagerImpl::announceSoon(XmppFileTransferHandle transfer) {
    // Each file sets the same timer anew: offers at 0, 1 and 2.5 seconds are announced together at
    // 4.5.
    resip::DeadlineTimer& timer = mAnnouncements.try_emplace(transfer, &worker()).first->second;
    timer.expires_from_now(kTogetherMs);
    // The timer holds a bare pointer into the map, whose entries stay where they are; forget()
    // drops the timer before the transfer.
    timer.async_wait(this, Announcement, &mTransfers[transfer]);
}

void XmppFileTransferManagerImpl::onTimer(unsigned short id, void* data) {
    if (id == Pulse) return askPeers();
    const FileTransfer& transfer = *static_cast<FileTransfer*>(data);
    // Before the announcement, so that a later offer opens a new transfer and endItem() does not
    // announce this one again.
    mAnnouncements.erase(transfer.handle);
    announce(transfer, FileTransferState_RemoteOriginated, FileTransferType_Incoming,
             transfer.items);
}

// Builds the taker for one kind of request. It looks for a receiver first, then for a sender or a
// completed passage that a close may concern, and otherwise answers that there is no such session.
Xmpp::Stream::Taker XmppFileTransferManagerImpl::forReceiver(
    std::string name, const char* ns, void (XmppFileReceiver::*take)(const Element&)) {
    return [=, this](const Element& iq) {
        const std::string& sid = iq.child(name, ns).attribute("sid");
        const Jid from(iq.attribute("from"));
        const auto isThat = [&](const auto& entry) {
            return entry.second->sid() == sid && entry.second->peer() == from;
        };
        const auto receiver = std::find_if(mReceivers.begin(), mReceivers.end(), isThat);
        if (receiver != mReceivers.end()) {
            (*std::shared_ptr(receiver->second).*take)(iq);
            return true;
        }
        const auto sender = std::find_if(mSenders.begin(), mSenders.end(), isThat);
        if (name == "close" && sender != mSenders.end()) {
            stream()->send(answerTo(iq));
            std::shared_ptr(sender->second)->end(FileTransferItemEndReason_BadConnection);
            return true;
        }
        // Our side was complete and gone before the peer closed. The pair is erased, so a second
        // close gets the error.
        if (name == "close" && std::erase(mCompleted, std::pair(from, sid))) {
            stream()->send(answerTo(iq));
            return true;
        }
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "XMPP FT (receiver): close orphan stream [" << sid << "]");
        stream()->send(errorTo(iq, "item-not-found"));
        return true;
    };
}

template <typename Do>
void XmppFileTransferManagerImpl::forReceivers(const FileTransfer& transfer, Do what) {
    // A copy, because accept() and reject() may end receivers and so change the map.
    for (const auto& [id, receiver] : std::map(mReceivers)) {
        if (receiver->place().transfer == transfer.handle) what(*receiver);
    }
}

// Decides for each file of the transfer: what configure() has not marked as accepted is rejected.
// Receivers that have answered before ignore it.
void XmppFileTransferManagerImpl::accept(const FileTransfer& transfer) {
    if (!mAccount.isConnected()) {
        return fireError(transfer.handle, "XmppFileTransferManager is invalid for accept()");
    }
    forReceivers(transfer, [&](XmppFileReceiver& receiver) {
        const FileItem& item = mItems[receiver.place().item];
        if (item.detail.acceptedState == FileTransferItemStatus_Accepted) {
            receiver.accept(item.localPath, item.detail.streamTypes);
        } else {
            receiver.reject("");
        }
    });
}

void XmppFileTransferManagerImpl::reject(const FileTransfer& transfer, const std::string& reason) {
    if (!mAccount.isConnected()) {
        return fireError(transfer.handle, "XmppFileTransferManager is invalid for reject()");
    }
    forReceivers(transfer, [&](XmppFileReceiver& receiver) { receiver.reject(reason); });
}

// ---- The end

void XmppFileTransferManagerImpl::cancelItem(const FileTransfer& transfer,
                                             XmppFileTransferItemHandle item) {
    if (std::find(transfer.items.begin(), transfer.items.end(), item) == transfer.items.end()) {
        return;
    }
    const auto endThose = [&](const auto passages) {
        for (const auto& [id, passage] : passages) {
            if (passage->place().item == item) passage->end(FileTransferItemEndReason_Cancelled);
        }
    };
    endThose(mReceivers);
    endThose(mSenders);
    mUploads.cancel(item);
    // Still being measured, it has no passage that could report the end.
    if (transfer.isStarting) {
        endItem({transfer.handle, item}, FileTransferItemEndReason_Cancelled,
                FileTransferStreamType_None);
    }
    // Last, since the endings above still look the item up. Once gone, it counts as done.
    mItems.erase(item);
}

void XmppFileTransferManagerImpl::end(const FileTransfer& transfer) {
    const XmppFileTransferHandle handle = transfer.handle;
    for (const auto item : std::vector(transfer.items)) cancelItem(transfer, item);
    forget(handle);
}

void XmppFileTransferManagerImpl::onProgress(const Place& place, int percent) {
    tell(place.transfer, "XmppFileTransferHandler::onFileTransferItemProgress",
         &XmppFileTransferHandler::onFileTransferItemProgress,
         FileTransferItemProgressEvent{place.item, static_cast<unsigned short>(percent)});
}

void XmppFileTransferManagerImpl::onPassageEnded(const XmppFilePassage& passage,
                                                 FileTransferItemEndReason reason) {
    // Read before the entry leaves the map below. The entry moves into a posted callback, so the
    // passage is off the books at once but lives until the worker gets to that.
    const Place place = passage.place();
    const unsigned int id = passage.id();
    const int triedTypes = passage.triedTypes();
    if (reason == FileTransferItemEndReason_Complete) {
        mCompleted.emplace_back(passage.peer(), passage.sid());
        if (mCompleted.size() > kMostEnded) mCompleted.pop_front();
    }
    // It may be inside a call of its own.
    worker().post(resip::makeStaticReadCallback(
        [sender = mSenders.extract(id), receiver = mReceivers.extract(id)] {}));
    // Offered to three resources, an item goes on while two refuse; the last to end gives its
    // reason and the ways it tried.
    const bool isStillOffered =
        std::any_of(mSenders.begin(), mSenders.end(),
                    [&](const auto& entry) { return entry.second->place().item == place.item; });
    if (!isStillOffered) endItem(place, reason, triedTypes);
    // After the report, because leaving may let the next in line begin.
    mOutgoing.leave(id);
    mIncoming.leave(id);
}

void XmppFileTransferManagerImpl::endItem(const Place& place, FileTransferItemEndReason reason,
                                          int streamTypes, const std::string& text) {
    // An offer that is over before anybody has heard of it.
    if (mAnnouncements.contains(place.transfer)) onTimer(Announcement, &mTransfers[place.transfer]);
    tell(place.transfer, "XmppFileTransferHandler::onFileTransferItemEnded",
         &XmppFileTransferHandler::onFileTransferItemEnded,
         FileTransferItemEndedEvent{place.item, reason,
                                    static_cast<FileTransferStreamType>(streamTypes), text});
    const FileTransfer* const transfer = find(place.transfer);
    if (const auto found = mItems.find(place.item); found != mItems.end()) {
        FileItem& item = found->second;
        item.isDone = true;
        // A file that did not arrive frees its local name for another offer; a complete one keeps
        // it.
        if (transfer && item.detail.isIncoming && reason != FileTransferItemEndReason_Complete) {
            mNames.giveBack(transfer->remote.bareText(), std::string(item.detail.localfileName));
        }
    }
    const auto isDone = [this](const auto item) {
        const FileItem* const found = findItem(item);
        // A cancelled item has left the map and must not keep the transfer open.
        return !found || found->isDone;
    };
    if (!transfer || !std::all_of(transfer->items.begin(), transfer->items.end(), isDone)) return;
    tell(place.transfer, "XmppFileTransferHandler::onFileTransferEnded",
         &XmppFileTransferHandler::onFileTransferEnded, FileTransferEndedEvent());
    // Not forgotten at once, so an ended transfer can still be found until 1000 others have ended
    // after it.
    remember(place.transfer);
}

void XmppFileTransferManagerImpl::remember(XmppFileTransferHandle ended) {
    // One that ends again moves to the back and is not listed twice.
    std::erase(mEnded, ended);
    mEnded.push_back(ended);
    if (mEnded.size() > kMostEnded) forget(mEnded.front());
}

// Takes the handle by value, since remember() passes the front of the very list that is erased
// from here. The announcement goes before the transfer because its timer points there.
void XmppFileTransferManagerImpl::forget(XmppFileTransferHandle handle) {
    std::erase(mEnded, handle);
    mAnnouncements.erase(handle);
    const auto transfer = mTransfers.find(handle);
    if (transfer == mTransfers.end()) return;
    for (const auto item : transfer->second.items) mItems.erase(item);
    mTransfers.erase(transfer);
}

void XmppFileTransferManagerImpl::fireError(XmppFileTransferHandle transfer,
                                            const std::string& text) {
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           "File transfer " << transfer << " error: " << text);
    if (!mModule.hasHandler(mAccount.handle())) {
        return mAccount.fireError("XmppFileTransfer: " + text);
    }
    tell(transfer, "XmppFileTransferHandler::onError", &XmppFileTransferHandler::onError,
         ErrorEvent{text});
}

}  // namespace Orvane::XmppFileTransfer
