#pragma once

#include "SessionEngine.h"
#include "SipFileTransferInfo.h"
#include "SipFileTransferManagerInterface.h"
#include "base/FreeNames.h"

namespace Orvane {
namespace SipFileTransfer {

/// The file transfers of one account.
class SipFileTransferManagerImpl final
    : public Sessions::SessionEngine<SipFileTransferManagerInterface, SipFileTransferManagerImpl,
                                     SipFileTransferInfo> {
public:
    SipFileTransferManagerImpl(SipFileTransferManagerInterface* module,
                               SipAccount::Account& account)
        : SessionEngine(module, account) {}

    /// False while the account is disabled.
    bool createItem(SipFileTransferItemHandle item);
    void configure(SipFileTransferInfo& transfer, const SipFileTransferItemDetail& item);
    /// One of our files is there and goes with the transfer, unless it has no size.
    void addFile(SipFileTransferInfo& transfer, SipFileTransferItemHandle item,
                 std::optional<std::uint64_t> size);
    /// Once it is known which files there are.
    void start(SipFileTransferInfo& transfer);

    /// The transfer that has the file; null when it has ended.
    SipFileTransferInfo* transferOf(SipFileTransferItemHandle item) const;

    // ---- For the transfers

    template <typename Member, typename Event>
    void tell(const SipFileTransferInfo& transfer, const char* name, Member member,
              const Event& event) {
        fireAbout(transfer.handle, name, member, event);
    }
    void fireError(const SipFileTransferInfo& transfer, const std::string& text);
    FreeNamesBySender& names() { return mNames; }

private:
    ~SipFileTransferManagerImpl() override = default;
    void onDumBeingDestroyed() override;
    /// What has been offered or answered stays as it is.
    static bool canChange(const SipFileTransferInfo& transfer) {
        return transfer.state() == State::Created || transfer.state() == State::Offered;
    }

    std::map<SipFileTransferItemHandle, SipFileTransferItemInfo> mItems;  ///< of no transfer yet
    FreeNamesBySender mNames;
};

}  // namespace SipFileTransfer
}  // namespace Orvane
