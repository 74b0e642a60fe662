#pragma once

#include <orvane/SipFileTransferManager.h>

#include <atomic>
#include <map>
#include <memory>
#include <set>

#include "FileTransferRecords.h"
#include "feature/FeatureModule.h"
#include "msrp/FileMover.h"

namespace Orvane {
namespace SipFileTransfer {

class SipFileTransferInfo;
class SipFileTransferManagerImpl;

/// The module behind SipFileTransferManager. It has the thread on which the files of all accounts
/// move.
class SipFileTransferManagerInterface final
    : public FeatureModule<SipFileTransferManagerInterface, SipFileTransferHandler,
                           SipFileTransferManagerImpl>,
      public SipFileTransferManager,
      public PermissionUser,
      private Msrp::FileMover::Handler {
public:
    SipFileTransferManagerInterface(PhoneInterface* phone,
                                    SipAccount::SipAccountInterface* accounts);

    /// Those of all phones in this process have numbers of their own. Any thread.
    static SipFileTransferHandle nextHandle() { return sNextHandle++; }
    static SipFileTransferItemHandle nextItemHandle() { return sNextItemHandle++; }

    PhoneInterface* phone() const { return mPhone; }

    // ---- For the engines, on the worker.

    /// Its thread begins with the first transfer.
    Msrp::FileMover& mover();
    /// Looks at a file that is to go with a transfer: SipFileTransferManagerImpl::addFile.
    void seek(SipFileTransferHandle transfer, SipFileTransferItemHandle item,
              const std::filesystem::path& path);
    /// Whether the transfer may use its files now. If not, the user is asked, and it goes on by
    /// itself when he agrees.
    bool mayUse(const SipFileTransferInfo& transfer, Permission permission);

    // ---- SipFileTransferManager

    int setHandler(SipAccountHandle account, SipFileTransferHandler* handler) override {
        return setHandlerFor(account, handler);
    }
    SipFileTransferItemHandle createFileTransferItem(SipAccountHandle account) override;
    SipFileTransferHandle createFileTransfer(SipAccountHandle account) override;
    int addParticipant(SipFileTransferHandle transfer, const orv::string& address) override;
    int start(SipFileTransferHandle transfer) override;
    int end(SipFileTransferHandle transfer) override;
    int provisionalAccept(SipFileTransferHandle transfer) override;
    int configureFileTransferItems(SipFileTransferHandle transfer,
                                   const orv::vector<SipFileTransferItemDetail>& items) override;
    int accept(SipFileTransferHandle transfer) override;
    int reject(SipFileTransferHandle transfer, unsigned int rejectReasonCode) override;
    int cancelItem(SipFileTransferHandle transfer, SipFileTransferItemHandle item) override;

private:
    ~SipFileTransferManagerInterface() override = default;

    void onPermissionGranted(int requestCode, Permission permission) override;
    void onFileProgress(SipFileTransferItemHandle item, int percent) override;
    void onFileEnded(SipFileTransferItemHandle item, Msrp::FileMover::End end) override;

    /// Does `work` with the transfer and its engine; nothing when there is none.
    template <typename Work>
    void with(SipFileTransferHandle transfer, Work work);
    template <typename Work>
    int postTo(SipFileTransferHandle transfer, Work work);
    /// Makes something with the engine of an account that is enabled.
    template <typename Make>
    void create(SipAccountHandle account, const char* operation, unsigned int handle, Make make);

    static inline std::atomic<SipFileTransferHandle> sNextHandle{1};
    static inline std::atomic<SipFileTransferItemHandle> sNextItemHandle{1};

    PhoneInterface* const mPhone;
    std::unique_ptr<Msrp::FileMover> mMover;
    std::map<Permission, std::set<SipFileTransferHandle>> mWaiting;  ///< for the user
};

}  // namespace SipFileTransfer
}  // namespace Orvane
