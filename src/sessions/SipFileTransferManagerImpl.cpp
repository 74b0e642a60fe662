#include "SipFileTransferManagerImpl.h"

#include "base/LocalFile.h"
#include "sip/message/SdpReader.h"

namespace Orvane {
namespace SipFileTransfer {

bool SipFileTransferManagerImpl::createItem(SipFileTransferItemHandle item) {
    if (!mDum) return false;
    mItems[item].detail.handle = item;
    return true;
}

void SipFileTransferManagerImpl::onDumBeingDestroyed() {
    mItems.clear();
    SessionEngine::onDumBeingDestroyed();
}

SipFileTransferInfo* SipFileTransferManagerImpl::transferOf(SipFileTransferItemHandle item) const {
    for (const auto& [handle, transfer] : sessions()) {
        if (transfer->files.contains(item)) return transfer;
    }
    return nullptr;
}

void SipFileTransferManagerImpl::fireError(const SipFileTransferInfo& transfer,
                                           const std::string& text) {
    tell(transfer, "SipFileTransferHandler::onError", &SipFileTransferHandler::onError,
         ErrorEvent{text});
}

void SipFileTransferManagerImpl::configure(SipFileTransferInfo& transfer,
                                           const SipFileTransferItemDetail& item) {
    // What has been offered or answered stays as it is.
    if (transfer.state() != State::Created && transfer.state() != State::Offered) return;
    auto& mine = transfer.files;
    const bool isNew = !mine.contains(item.handle);
    auto& all = isNew ? mItems : mine;
    const auto entry = all.find(item.handle);
    if (entry == all.end()) return;
    SipFileTransferItemDetail& detail = entry->second.detail;
    if (!item.localFileName.empty()) detail.localFileName = item.localFileName;
    if (!item.localFilePath.empty()) detail.localFilePath = item.localFilePath;
    if (detail.isIncoming) {
        detail.acceptedState = item.acceptedState;
        return;
    }
    const auto path = localPath(detail.localFilePath.view(), detail.localFileName.view());
    const bool isFile = isRegularFile(path);
    LOG_AT(Debug, LogSubsystem::SIP_FILETRANSFER,
           "IsRegularFile: fileName=" << detail.localFileName << " filePath="
                                      << detail.localFilePath << " result=" << isFile);
    if (!isFile) return;
    if (detail.remoteFileName.empty()) {
        detail.remoteFileName =
            item.remoteFileName.empty() ? detail.localFileName : item.remoteFileName;
    }
    detail.fileSizeBytes = fileSize(path);
    if (isNew) mine.insert(mItems.extract(entry));
}

void SipFileTransferManagerImpl::start(SipFileTransferInfo& transfer) {
    if (transfer.state() != State::Created) {
        return fireError(transfer, "The file transfer has been started already");
    }
    if (transfer.peer.uri().host().empty()) {
        return fireError(transfer, "Cannot start file transfer. No participants have been added");
    }
    if (transfer.files.empty()) {
        return fireError(transfer, "Cannot start file transfer. No files have been added");
    }
    if (transfer.files.size() > resip::SdpReader::kMostMessageMedia) {
        return fireError(transfer,
                         "Cannot start file transfer. More than 1000 files have been added");
    }
    if (!mModule->mayUse(transfer, Permission_ReadFiles)) return;
    letGo(transfer);
    transfer.start();
}

}  // namespace SipFileTransfer
}  // namespace Orvane
