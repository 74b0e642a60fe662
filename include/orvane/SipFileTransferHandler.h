#pragma once

#include <orvane/Export.h>
#include <orvane/SipAccountHandler.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {
namespace SipFileTransfer {

using SipAccount::SipAccountHandle;

using SipFileTransferHandle = unsigned int;
using SipFileTransferItemHandle = unsigned int;

enum FileTransferState : unsigned int {
    FileTransferState_LocalOriginated = 1000,   ///< ours has been answered
    FileTransferState_RemoteOriginated = 1010,  ///< the peer offers one
    FileTransferState_Connected = 1040,         ///< it is known which files there are
    FileTransferState_Ended = 1060,
};

enum FileTransferEndReason : unsigned int {
    FileTransferEndReason_Unknown = 1100,
    FileTransferEndReason_UserTerminatedLocally = 1110,
    FileTransferEndReason_UserTerminatedRemotely = 1120,
    FileTransferEndReason_ServerError = 1130,
    FileTransferEndReason_ServerRejected = 1140,
};

enum FileTransferType : unsigned int {
    FileTransferType_Incoming = 1200,
    FileTransferType_Outgoing = 1210,
};

enum FileTransferItemEndReason : unsigned int {
    FileTransferItemEndReason_Complete = 1300,     ///< the other side has every byte, or we have
    FileTransferItemEndReason_Interrupted = 1310,  ///< declined, cancelled, not stored, or lost
};

enum FileTransferItemState : unsigned int {
    FileTransferItemState_Pending = 1400,
    FileTransferItemState_Accepted = 1410,
    FileTransferItemState_Rejected = 1420,  ///< or cancelled
};

/// One file of a transfer.
struct SipFileTransferItemDetail {
    SipFileTransferItemHandle handle = 0;
    orv::string localFilePath;  ///< the folder; "." for an offered file
    /// In that folder. For an offered file the last part of the name that the peer gives: there may
    /// be a file of that name, and a complete transfer takes its place. Where the peer sends
    /// several of one name, the later ones are called "plan (2).pdf" and so on.
    orv::string localFileName;
    orv::string remoteFileName;       ///< what the peers call it: any text
    std::uint64_t fileSizeBytes = 0;  ///< 0 also when the peer does not tell
    bool isIncoming = false;
    FileTransferItemState acceptedState = FileTransferItemState_Pending;
    std::uint16_t percent = 0;
};

struct NewFileTransferEvent {
    FileTransferState fileTransferState = FileTransferState_RemoteOriginated;
    FileTransferType fileTransferType = FileTransferType_Incoming;
    orv::string remoteAddress;      ///< "sip:bob@example.org"
    orv::string remoteDisplayName;  ///< always empty
    SipAccountHandle account = 0;
};

struct FileTransferConfiguredEvent {
    FileTransferState fileTransferState = FileTransferState_Connected;
    FileTransferType fileTransferType = FileTransferType_Incoming;
    /// Those that the peer offers, or those of ours that are under way now.
    orv::vector<SipFileTransferItemDetail> fileItems;
};

struct FileTransferEndedEvent {
    FileTransferState fileTransferState = FileTransferState_Ended;
    FileTransferEndReason endReason = FileTransferEndReason_Unknown;
    int sipResponseCode = 0;         ///< of the answer that ended it
    orv::string signallingEndEvent;  ///< always empty
    /// Why no answer came from there ("Request Timeout"), or what is wrong with the message that
    /// ended it. Mostly empty.
    orv::string signallingEndReason;
};

struct FileTransferItemProgressEvent {
    SipFileTransferItemHandle fileTransferItem = 0;
    std::uint16_t percent = 0;  ///< 1 to 100
};

struct FileTransferItemEndedEvent {
    SipFileTransferItemHandle fileTransferItem = 0;
    FileTransferItemEndReason endReason = FileTransferItemEndReason_Interrupted;
};

struct ErrorEvent {
    orv::string errorText;
};

/// Hears of the file transfers of one account. Called from `process`.
class ORVANE_API SipFileTransferHandler {
public:
    virtual int onNewFileTransfer(const SipFileTransferHandle&, const NewFileTransferEvent&) {
        return 0;
    }
    /// After onNewFileTransfer. For an incoming transfer: choose what to take, then accept it.
    virtual int onFileTransferConfigured(const SipFileTransferHandle&,
                                         const FileTransferConfiguredEvent&) {
        return 0;
    }
    /// The last word on a transfer, once, after the ends of its files.
    virtual int onFileTransferEnded(const SipFileTransferHandle&, const FileTransferEndedEvent&) {
        return 0;
    }
    virtual int onFileTransferItemProgress(const SipFileTransferHandle&,
                                           const FileTransferItemProgressEvent&) {
        return 0;
    }
    /// Once for each file.
    virtual int onFileTransferItemEnded(const SipFileTransferHandle&,
                                        const FileTransferItemEndedEvent&) {
        return 0;
    }
    /// Also why a file is interrupted that cannot be read or stored here, before its end.
    virtual int onError(const SipFileTransferHandle&, const ErrorEvent&) { return 0; }
    virtual ~SipFileTransferHandler() = default;
};

}  // namespace SipFileTransfer
}  // namespace Orvane
