#pragma once

#include <orvane/XmppFileTransferManager.h>

#include <set>

#include "FilesThread.h"
#include "XmppFileTransferManagerImpl.h"

namespace Orvane::XmppFileTransfer {

/// What XmppFeatureModule wants of a manager; file transfers have no hook of their own.
class XmppFileTransferManagerBase : public XmppFileTransferManager {
public:
    virtual void setCallbackHook(void (*)(void*), void*) {}
};

/// The module behind XmppFileTransferManager.
class XmppFileTransferManagerInterface final
    : public XmppAccount::XmppFeatureModule<XmppFileTransferManagerInterface,
                                            XmppFileTransferManagerImpl, XmppFileTransferHandler,
                                            XmppFileTransferManagerBase>,
      public PermissionUser {
public:
    XmppFileTransferManagerInterface(PhoneInterface* phone,
                                     XmppAccount::XmppAccountInterface* accounts);

    /// Those of all phones in this process have numbers of their own. Any thread.
    static XmppFileTransferHandle nextHandle() { return sNextHandle++; }
    static XmppFileTransferItemHandle nextItemHandle() { return sNextItemHandle++; }

    static std::string noAccountText(XmppAccountHandle) {
        return "Invalid account handle for XmppFileTransferManager::setHandler";
    }

    /// It begins with the first account that connects. Worker only.
    FilesThread& filesThread();

    // ---- XmppFileTransferManager

    XmppFileTransferHandle createFileTransfer(XmppAccountHandle account) override;
    XmppFileTransferItemHandle createFileTransferItem(XmppAccountHandle account) override;
    int addParticipant(XmppFileTransferHandle transfer, const orv::string& targetAddress) override;
    int start(XmppFileTransferHandle transfer) override;
    int end(XmppFileTransferHandle transfer) override;
    int configureFileTransferItems(XmppFileTransferHandle transfer,
                                   const orv::vector<XmppFileTransferItemDetail>& items) override;
    int accept(XmppFileTransferHandle transfer) override;
    int reject(XmppFileTransferHandle transfer, const orv::string& reason) override;
    int cancelItem(XmppFileTransferHandle transfer, XmppFileTransferItemHandle item) override;

private:
    void onPermissionGranted(int requestCode, Permission permission) override;

    /// Posts `work(engine, transfer)`; `otherwise` runs when there is no such transfer.
    template <typename Work, typename Otherwise>
    int postTo(XmppFileTransferHandle transfer, Work work, Otherwise otherwise);
    template <typename Work>
    int postTo(XmppFileTransferHandle transfer, Work work) {
        return postTo(transfer, std::move(work), [] {});
    }
    template <typename Make>
    void create(XmppAccountHandle account, const std::string& operation, const std::string& handle,
                Make make);
    /// Whether the transfer may use its files now. If not, the user is asked, and it goes on by
    /// itself when he agrees.
    bool mayUse(const XmppFileTransferManagerImpl& engine, const FileTransfer& transfer,
                Permission permission);

    static inline std::atomic<XmppFileTransferHandle> sNextHandle{1};
    static inline std::atomic<XmppFileTransferItemHandle> sNextItemHandle{1};

    std::unique_ptr<FilesThread> mFilesThread;
    std::map<Permission, std::set<XmppFileTransferHandle>> mWaiting;  ///< for the user
};

}  // namespace Orvane::XmppFileTransfer
