#include <map>
#include <mutex>

#include "SipFileTransferManagerImpl.h"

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
        const auto found = mStates.find(transfer);
        if (found == mStates.end()) return kFailed;
        state = found->second;
        return 0;
    }
    void Release() override { delete this; }

private:
    int onNewFileTransfer(const SipFileTransferHandle& transfer,
                          const NewFileTransferEvent& event) override {
        const std::lock_guard lock(mMutex);
        copyFields(event, mStates[transfer] = {});
        return 0;
    }
    int onFileTransferConfigured(const SipFileTransferHandle& transfer,
                                 const FileTransferConfiguredEvent& event) override {
        return update(transfer, [&](auto& state) { copyFields(event, state); });
    }
    int onFileTransferEnded(const SipFileTransferHandle& transfer,
                            const FileTransferEndedEvent& event) override {
        return update(transfer, [&](auto& state) { copyFields(event, state); });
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
        const auto found = mStates.find(transfer);
        if (found != mStates.end()) change(found->second);
        return 0;
    }

    SipFileTransferManagerInterface* const mTransfers;
    std::mutex mMutex;
    std::map<SipFileTransferHandle, SipFileTransferState> mStates;  ///< under mMutex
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
