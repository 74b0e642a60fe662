#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>

#include "FileUploads.h"
#include "FilesThread.h"
#include "XmppFileReceiver.h"
#include "XmppFileSender.h"
#include "base/FreeNames.h"
#include "xmpp/account/XmppFeatureModule.h"

namespace Orvane::XmppFileTransfer {

class XmppFileTransferManagerInterface;

/// Files that go together to one address, or came from there.
struct FileTransfer {
    XmppFileTransferHandle handle = 0;
    Xmpp::Jid remote;
    std::vector<XmppFileTransferItemHandle> items;
    bool isStarting = false;  ///< somebody looks at its files
};

struct FileItem {
    XmppFileTransferItemDetail detail;
    std::filesystem::path localPath;
    bool isDone = false;
};

/// The file transfers of one account. Files that are offered in one go make up one transfer.
class XmppFileTransferManagerImpl final
    : public XmppAccount::XmppFeatureEngine<XmppFileTransferManagerInterface>,
      private XmppAccount::XmppDiscoObserver,
      private FileUploads::Handler,
      private resip::DeadlineTimerHandler {
public:
    using Place = XmppFilePassage::Place;

    XmppFileTransferManagerImpl(XmppAccount::XmppAccountImpl& account,
                                XmppFileTransferManagerInterface& module);
    ~XmppFileTransferManagerImpl();
    void follow();

    // ---- For the module

    /// Null when there is none.
    FileTransfer* find(XmppFileTransferHandle transfer);
    const FileItem* findItem(XmppFileTransferItemHandle item) const;
    void create(XmppFileTransferHandle transfer) { mTransfers[transfer].handle = transfer; }
    void createItem(XmppFileTransferItemHandle item) { mItems[item].detail.handle = item; }
    void configure(FileTransfer& transfer, const XmppFileTransferItemDetail& detail);
    void start(FileTransfer& transfer);
    void accept(const FileTransfer& transfer);
    void reject(const FileTransfer& transfer, const std::string& reason);
    void cancelItem(const FileTransfer& transfer, XmppFileTransferItemHandle item);
    void end(const FileTransfer& transfer);
    void fireError(XmppFileTransferHandle transfer, const std::string& text);
    void onSecondHandler(const std::string& text) { fireError(0, text); }

    // ---- For the files under way

    /// Null without a connection.
    Xmpp::Stream* stream() const { return mAccount.stream(); }
    resip::Reactor& worker() const;
    FilesThread& filesThread() const;
    /// Through whom we offer to send.
    std::vector<StreamHost> streamHosts() const;
    /// It cannot be reached from here, as from an office whose firewall closes its port. Peers that
    /// can would choose it again; without it the next file goes in band. Until the next connection.
    void forgetProxy() { mProxyHosts.clear(); }
    /// Each peer has a line of his own: a slow one holds up nobody else.
    Turnstile& outgoing() { return mOutgoing; }
    Turnstile& incoming() { return mIncoming; }
    bool isReceivingFrom(const Xmpp::Jid& peer) const;
    /// The file goes to this resource; what it was offered to besides is over.
    void dropOthers(const XmppFileSender& chosen);
    void onProgress(const Place& place, int percent) override;
    void onPassageEnded(const XmppFilePassage& passage, FileTransferItemEndReason reason);

private:
    // XmppAccountObserver
    void onWillConnect(XmppAccount::XmppAccountImpl& account) override;
    void onDidConnect(XmppAccount::XmppAccountImpl& account) override;
    void onWillDisconnect(XmppAccount::XmppAccountImpl&) override { cleanUp(); }
    void onDidDisconnect(XmppAccount::XmppAccountImpl&) override { cleanUp(); }
    // XmppDiscoObserver
    void onServiceDiscovered(const Xmpp::Jid& service, const Xmpp::DiscoInfo& info) override;
    void onServiceDiscoveryCompleted() override;
    // FileUploads::Handler
    void onUploadEnded(const Place& place, FileTransferItemEndReason reason,
                       const std::string& url) override {
        endItem(place, reason, FileTransferStreamType_HttpUpload, url);
    }
    enum Timer : unsigned short { Announcement, Pulse };
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short id, void* transfer) override;

    void cleanUp();
    void askProxy();
    void takePresence(const Xmpp::Element& presence);
    /// From now on the peers of files are asked whether they are there: of strangers nobody else
    /// tells us when they go. Each once for all his files, or hundreds would fill a slow line.
    void watchPeers();
    void askPeers();
    template <typename Do>
    void forPassages(const Xmpp::Jid& peer, Do what);
    std::vector<Xmpp::Jid> resourcesOf(const Xmpp::Jid& remote) const;

    /// How large the files are that are there.
    using Sizes = std::map<XmppFileTransferItemHandle, std::uint64_t>;
    void goOn(FileTransfer& transfer, const Sizes& sizes);
    bool prepare(const FileTransfer& transfer, FileItem& item, const Sizes& sizes);
    void upload(const FileTransfer& transfer, const FileItem& item);
    bool offer(const FileTransfer& transfer, const FileItem& item);
    /// As many as the server reads in some seconds. Behind hundreds of them messages would wait for
    /// minutes, and our acknowledgements so long that it hangs up.
    void sendOffers();
    void refuse(const Place& place, FileTransferItemEndReason reason, const std::string& text);
    void announce(const FileTransfer& transfer, FileTransferState state, FileTransferType type,
                  const std::vector<XmppFileTransferItemHandle>& items);

    bool takeOffer(const Xmpp::Element& iq);
    bool makeRoom();
    FileTransfer& transferFrom(const Xmpp::Jid& peer);
    void announceSoon(XmppFileTransferHandle transfer);
    /// Hands a request about a stream to the file that it is for.
    Xmpp::Stream::Taker forReceiver(std::string name, const char* ns,
                                    void (XmppFileReceiver::*take)(const Xmpp::Element&));

    template <typename Do>
    void forReceivers(const FileTransfer& transfer, Do what);
    void endItem(const Place& place, FileTransferItemEndReason reason, int streamTypes,
                 const std::string& text = {});
    void remember(XmppFileTransferHandle ended);
    void forget(XmppFileTransferHandle transfer);
    template <typename Member, typename Event>
    void tell(XmppFileTransferHandle transfer, const char* name, Member member,
              const Event& event) {
        fireAbout(transfer, name, member, event);
    }

    std::map<XmppFileTransferHandle, FileTransfer> mTransfers;
    std::map<XmppFileTransferItemHandle, FileItem> mItems;
    std::deque<XmppFileTransferHandle> mEnded;  ///< the oldest first
    FreeNamesBySender mNames;
    /// Transfers of others to which more files may come.
    std::map<XmppFileTransferHandle, resip::DeadlineTimer> mAnnouncements;

    // Under way, by their own numbers.
    std::map<unsigned int, std::shared_ptr<XmppFileSender>> mSenders;
    std::map<unsigned int, std::shared_ptr<XmppFileReceiver>> mReceivers;
    resip::DeadlineTimer mPulse;
    bool mHasPulse = false;
    std::set<Xmpp::Jid> mAsked;  ///< who have yet to answer
    std::deque<std::shared_ptr<XmppFileSender>> mToOffer;
    int mOffersUnread = 0;  ///< at most: by the server
    /// Streams that many peers close only after the last byte. To them an error is a lost file.
    std::deque<std::pair<Xmpp::Jid, std::string>> mCompleted;
    Turnstile mOutgoing, mIncoming;
    FileUploads mUploads;

    // Of one connection.
    std::vector<Xmpp::Subscription> mSubscriptions;
    std::shared_ptr<void> mListening;
    Xmpp::Jid mProxy;
    std::vector<StreamHost> mProxyHosts;
    Xmpp::Jid mUploadService;
    std::int64_t mMaxFileSize = 0;
    std::shared_ptr<int> mLife = std::make_shared<int>();
};

}  // namespace Orvane::XmppFileTransfer
