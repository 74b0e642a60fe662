#include <orvane/Result.h>

#include <deque>
#include <mutex>

#include "XmppFileTransferManagerInterface.h"
#include "XmppFileTransferRecords.h"

namespace Orvane::XmppFileTransfer {
namespace {

constexpr std::size_t kMostEnded = 1000;

/// Follows the transfers on the worker, and answers on any thread.
class XmppFileTransferStateImpl final : public XmppFileTransferStateManager,
                                        public PhoneModule,
                                        public EventSyncHandler<XmppFileTransferHandler> {
public:
    XmppFileTransferStateImpl(PhoneInterface*, XmppFileTransferManagerInterface* transfers)
        : mTransfers(transfers) {
        mTransfers->events().addSdkObserver(this);
    }

    int getState(XmppFileTransferHandle transfer, XmppFileTransferState& state) override {
        const std::lock_guard lock(mMutex);
        const auto found = mStates.find(transfer);
        if (found == mStates.end()) return kFailed;
        state = found->second;
        return 0;
    }
    void Release() override {
        mTransfers->events().removeSdkObserver(this);
        delete this;
    }

private:
    int onNewFileTransfer(const XmppFileTransferHandle& transfer,
                          const NewFileTransferEvent& event) override {
        const std::lock_guard lock(mMutex);
        copyFields(event, mStates[transfer] = {});
        // None of its files could be offered: it had ended before it began.
        if (event.fileItems.empty()) end(transfer, {});
        return 0;
    }
    int onFileTransferEnded(const XmppFileTransferHandle& transfer,
                            const FileTransferEndedEvent& event) override {
        const std::lock_guard lock(mMutex);
        if (mStates.contains(transfer)) end(transfer, event);
        return 0;
    }
    int onFileTransferItemProgress(const XmppFileTransferHandle& transfer,
                                   const FileTransferItemProgressEvent& event) override {
        const std::lock_guard lock(mMutex);
        const auto found = mStates.find(transfer);
        if (found == mStates.end()) return 0;
        for (XmppFileTransferItemDetail& file : found->second.fileItems) {
            if (file.handle == event.item) file.percentComplete = event.percent;
        }
        return 0;
    }

    void end(XmppFileTransferHandle transfer, const FileTransferEndedEvent& event) {
        copyFields(event, mStates[transfer]);
        std::erase(mEnded, transfer);
        mEnded.push_back(transfer);
        if (mEnded.size() <= kMostEnded) return;
        mStates.erase(mEnded.front());
        mEnded.pop_front();
    }

    XmppFileTransferManagerInterface* const mTransfers;
    std::mutex mMutex;
    std::map<XmppFileTransferHandle, XmppFileTransferState> mStates;  ///< under mMutex
    std::deque<XmppFileTransferHandle> mEnded;                        ///< under mMutex
};

}  // namespace

XmppFileTransferStateManager* XmppFileTransferStateManager::getInterface(
    XmppFileTransferManager* manager) {
    auto* const transfers = dynamic_cast<XmppFileTransferManagerInterface*>(manager);
    if (!transfers) return nullptr;
    return PhoneInterface::getOrCreateModule<XmppFileTransferStateImpl>(
        transfers->phone(), "XmppFileTransferStateManager", transfers);
}

}  // namespace Orvane::XmppFileTransfer
