#pragma once

#include <orvane/XmppAccountHandler.h>

namespace Orvane {
namespace XmppFileTransfer {

using XmppAccount::XmppAccountHandle;
using XmppFileTransferHandle = unsigned int;
using XmppFileTransferItemHandle = unsigned int;

enum FileTransferState : int {
    FileTransferState_LocalOriginated = 1000,
    FileTransferState_RemoteOriginated = 1010,
    FileTransferState_Ended = 1060,
};

enum FileTransferEndReason : int { FileTransferEndReason_Unknown = 1100 };

enum FileTransferType : int {
    FileTransferType_Incoming = 1200,
    FileTransferType_Outgoing = 1210,
};

enum FileTransferItemEndReason : int {
    FileTransferItemEndReason_Complete = 1300,
    FileTransferItemEndReason_Cancelled = 1330,
    FileTransferItemEndReason_RemoteCancelled = 1340,
    FileTransferItemEndReason_BadFile = 1350,
    FileTransferItemEndReason_BadConnection = 1360,
    FileTransferItemEndReason_FileTooLarge = 1370,
    FileTransferItemEndReason_None = 1399,
};

enum FileTransferItemStatus : int {
    FileTransferItemStatus_Pending = 1400,
    FileTransferItemStatus_Accepted = 1410,
    FileTransferItemStatus_Cancelled = 1420,
};

/// Ways for a file; a sum where several will do.
enum FileTransferStreamType : int {
    FileTransferStreamType_None = 0,
    FileTransferStreamType_Socks5 = 1,  ///< directly, or through a proxy of a server
    FileTransferStreamType_InBand = 2,  ///< among the messages
    FileTransferStreamType_OutOfBand = 4,
    FileTransferStreamType_HttpUpload = 8,  ///< to a server, from where the peer fetches it
    FileTransferStreamType_All = 255,
};

struct XmppFileTransferItemDetail {
    XmppFileTransferItemHandle handle = 0;
    orv::string localfilePath;  ///< the folder
    /// In that folder. For an offered file the last part of the name that the peer gives: there may
    /// be a file of that name, and a complete transfer takes its place. Where the peer sends
    /// several of one name, the later ones are called "photo (2).jpg" and so on.
    orv::string localfileName;
    orv::string remotefileName;
    orv::string transferType;
    std::uint64_t fileSizeBytes = 0;
    bool isIncoming = false;
    int acceptedState = FileTransferItemStatus_Pending;
    unsigned short percentComplete = 0;
    int streamTypes = FileTransferStreamType_All;
};

struct NewFileTransferEvent {
    int fileTransferState = FileTransferState_LocalOriginated;
    int fileTransferType = FileTransferType_Outgoing;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    XmppAccountHandle account = 0;
    orv::vector<XmppFileTransferItemDetail> fileItems;
};

struct FileTransferEndedEvent {
    int fileTransferState = FileTransferState_Ended;
    int fileTransferEndReason = FileTransferEndReason_Unknown;
    int endCode = 0;
    orv::string reserved1;
    orv::string reserved2;
};

struct FileTransferItemProgressEvent {
    XmppFileTransferItemHandle item = 0;
    unsigned short percent = 0;
};

struct FileTransferItemEndedEvent {
    XmppFileTransferItemHandle item = 0;
    FileTransferItemEndReason endReason = FileTransferItemEndReason_None;
    FileTransferStreamType streamType = FileTransferStreamType_None;
    orv::string endReasonText;  ///< of an upload: where the file can be fetched
};

struct ErrorEvent {
    orv::string errorText;
};

/// Whether files can be uploaded to the server.
struct ServiceAvailabilityEvent {
    bool serviceAvailable = false;
    orv::string service;
    std::int64_t maxFileSize = 0;  ///< 0: not told
};

class ORVANE_API XmppFileTransferHandler {
public:
    virtual void onServiceAvailability(XmppAccountHandle, const ServiceAvailabilityEvent&) {}
    /// Somebody offers files, or ours have been offered. When none of ours could be, `fileItems` is
    /// empty, and onFileTransferEnded has come before.
    virtual int onNewFileTransfer(const XmppFileTransferHandle&, const NewFileTransferEvent&) {
        return 0;
    }
    virtual int onFileTransferEnded(const XmppFileTransferHandle&, const FileTransferEndedEvent&) {
        return 0;
    }
    virtual int onFileTransferItemProgress(const XmppFileTransferHandle&,
                                           const FileTransferItemProgressEvent&) {
        return 0;
    }
    virtual int onFileTransferItemEnded(const XmppFileTransferHandle&,
                                        const FileTransferItemEndedEvent&) {
        return 0;
    }
    /// Something went wrong on the way, and another way may still work: onFileTransferItemEnded
    /// tells how a file has ended.
    virtual int onError(const XmppFileTransferHandle&, const ErrorEvent&) { return 0; }
    virtual ~XmppFileTransferHandler() = default;
};

}  // namespace XmppFileTransfer
}  // namespace Orvane
