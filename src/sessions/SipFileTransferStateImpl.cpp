#include <mutex>

#include "SipFileTransferManagerImpl.h"
#include "base/History.h"

namespace Orvane {
namespace SipFileTransfer {
namespace {

/// Follows the transfers on the worker, and answers on any thread.
class SipFileTransferStateImpl final : public SipFileTransferStateManager,
                                       public PhoneModule,
                                       public EventSyncHandler<SipFileTransferHandler> {
public:
    SipFileTransferStateImpl(PhoneInterface*, SipFileTransferManagerInterface* transfers)
        : mTransfers(transfers) {
        mTransfers->addSdkObserver(this);
    }
    ~SipFileTransferStateImpl() override { mTransfers->removeSdkObserver(this); }

    int getState(SipFileTransferHandle transfer, SipFileTransferState& state) override {
        const std::lock_guard lock(mMutex);
        const SipFileTransferState* const found = mHistory.find(transfer);
        if (!found) return kFailed;
        state = *found;
        return 0;
    }
    void Release() override { delete this; }

private:
    int onNewFileTransfer(const SipFileTransferHandle& transfer,
                          const NewFileTransferEvent& event) override {
        const std::lock_guard lock(mMutex);
        copyFields(event, mHistory.begin(transfer));
        return 0;
    }
    int onFileTransferConfigured(const SipFileTransferHandle& transfer,
                                 const FileTransferConfiguredEvent& event) override {
        return update(transfer, [&](auto& state) { copyFields(event, state); });
    }
    int onFileTransferEnded(const SipFileTransferHandle& transfer,
                            const FileTransferEndedEvent& event) override {
        return update(transfer, [&](auto& state) {
            copyFields(event, state);
            mHistory.end(transfer);
        });
    }
    int onFileTransferItemProgress(const SipFileTransferHandle& transfer,
                                   const FileTransferItemProgressEvent& event) override {
        return update(transfer, [&](auto& state) {
            for (SipFileTransferItemDetail& file : state.fileItems) {
                if (file.handle == event.fileTransferItem) file.percent = event.percent;
            }
        });
    }

    template <typename Change>
    int update(SipFileTransferHandle transfer, Change change) {
        const std::lock_guard lock(mMutex);
        if (SipFileTransferState* const state = mHistory.find(transfer)) change(*state);
        return 0;
    }

    SipFileTransferManagerInterface* const mTransfers;
    std::mutex mMutex;
    History<SipFileTransferState> mHistory;  ///< under mMutex
};

}  // namespace

SipFileTransferStateManager* SipFileTransferStateManager::getInterface(
    SipFileTransferManager* manager) {
    auto* const transfers = dynamic_cast<SipFileTransferManagerInterface*>(manager);
    if (!transfers) return nullptr;
    return PhoneInterface::getOrCreateModule<SipFileTransferStateImpl>(
        transfers->phone(), "SipFileTransferStateManager", transfers);
}

}  // namespace SipFileTransfer
}  // namespace Orvane
