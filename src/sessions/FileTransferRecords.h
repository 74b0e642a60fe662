#pragma once

#include <orvane/SipFileTransferStateManager.h>

#include "base/RecordLog.h"

// What the records of file transfers consist of.
namespace Orvane {
namespace SipFileTransfer {

RECORD(SipFileTransferItemDetail) {
    FIELDS(handle, localFilePath, localFileName, remoteFileName, fileSizeBytes, isIncoming,
           acceptedState, percent);
}
RECORD(NewFileTransferEvent) {
    FIELDS(fileTransferState, fileTransferType, remoteAddress, remoteDisplayName, account);
}
RECORD(FileTransferConfiguredEvent) {
    FIELDS(fileTransferState, fileTransferType, fileItems);
}
RECORD(FileTransferEndedEvent) {
    FIELDS(fileTransferState, endReason, sipResponseCode, signallingEndEvent, signallingEndReason);
}
RECORD(FileTransferItemProgressEvent) {
    FIELDS(fileTransferItem, percent);
}
RECORD(FileTransferItemEndedEvent) {
    FIELDS(fileTransferItem, endReason);
}
RECORD(ErrorEvent) {
    FIELDS(errorText);
}
RECORD(SipFileTransferState) {
    FIELDS(account, fileTransferState, fileTransferType, remoteAddress, remoteDisplayName,
           endReason, fileItems);
}

/// How the log shows them.
template <DescribedRecord Record>
std::ostream& operator<<(std::ostream& out, const Record& record) {
    const char* separator = "";
    forEachField(record, [&](const char* name, const auto& field, unsigned) {
        out << std::exchange(separator, ", ") << name << ": ";
        writeForLog(out, field);
    });
    return out;
}

}  // namespace SipFileTransfer
}  // namespace Orvane
