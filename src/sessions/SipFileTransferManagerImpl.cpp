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
    if (!canChange(transfer)) return;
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
    if (detail.remoteFileName.empty()) detail.remoteFileName = item.remoteFileName;
    ++transfer.sought;
    mModule->seek(transfer.handle, item.handle,
                  localPath(detail.localFilePath.view(), detail.localFileName.view()));
}

void SipFileTransferManagerImpl::addFile(SipFileTransferInfo& transfer,
                                         SipFileTransferItemHandle item,
                                         std::optional<std::uint64_t> size) {
    if (!canChange(transfer)) return;
    if (auto file = mItems.extract(item); !file.empty()) transfer.files.insert(std::move(file));
    if (const auto file = transfer.files.find(item); file != transfer.files.end()) {
        SipFileTransferItemDetail& detail = file->second.detail;
        LOG_AT(Debug, LogSubsystem::SIP_FILETRANSFER,
               "IsRegularFile: fileName=" << detail.localFileName << " filePath="
                                          << detail.localFilePath << " result=" << !!size);
        if (detail.remoteFileName.empty()) detail.remoteFileName = detail.localFileName;
        detail.fileSizeBytes = size.value_or(0);
        if (!size) {
            const auto path = localPath(detail.localFilePath.view(), detail.localFileName.view());
            fireError(transfer, "There is no file " + path.string());
            mItems.insert(transfer.files.extract(file));
        }
    }
    if (--transfer.sought == 0 && transfer.startsWhenFound) start(transfer);
}

void SipFileTransferManagerImpl::start(SipFileTransferInfo& transfer) {
    if (transfer.state() != State::Created) {
        return fireError(transfer, "The file transfer has been started already");
    }
    transfer.startsWhenFound = transfer.sought > 0;
    if (transfer.startsWhenFound) return;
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
