#pragma once

#include <orvane/XmppFileTransferStateManager.h>

#include "base/RecordLog.h"

// What the records of file transfers over XMPP consist of.
namespace Orvane {
namespace XmppFileTransfer {

RECORD(XmppFileTransferItemDetail) {
    FIELDS(handle, localfilePath, localfileName, remotefileName, transferType, fileSizeBytes,
           isIncoming, acceptedState, percentComplete, streamTypes);
}
RECORD(NewFileTransferEvent) {
    FIELDS(fileTransferState, fileTransferType, remoteAddress, remoteDisplayName, account,
           fileItems);
}
RECORD(FileTransferEndedEvent) {
    FIELDS(fileTransferState, fileTransferEndReason, endCode);
}
RECORD(FileTransferItemProgressEvent) {
    FIELDS(item, percent);
}
RECORD(FileTransferItemEndedEvent) {
    FIELDS(item, endReason, streamType, endReasonText);
}
RECORD(ErrorEvent) {
    FIELDS(errorText);
}
RECORD(ServiceAvailabilityEvent) {
    FIELDS(serviceAvailable, service, maxFileSize);
}
RECORD(XmppFileTransferState) {
    FIELDS(account, fileTransferState, fileTransferType, remoteAddress, remoteDisplayName,
           fileTransferEndReason, fileItems);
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

}  // namespace XmppFileTransfer
}  // namespace Orvane
