#pragma once

#include <orvane/Result.h>
#include <orvane/SipFileTransferHandler.h>

namespace Orvane {
namespace SipFileTransfer {

class SipFileTransferManager;

/// What is known of a transfer.
struct SipFileTransferState {
    SipAccountHandle account = 0;
    FileTransferState fileTransferState{};
    FileTransferType fileTransferType = FileTransferType_Incoming;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    FileTransferEndReason endReason = FileTransferEndReason_Unknown;
    orv::vector<SipFileTransferItemDetail> fileItems;  ///< each with its progress
};

/// Remembers the state of every transfer that begins after the first `getInterface`, also when it
/// has ended.
class ORVANE_API SipFileTransferStateManager {
public:
    /// Null for a null manager and when its phone ends.
    static SipFileTransferStateManager* getInterface(SipFileTransferManager* manager);

    /// Of transfers that have ended, the latest 1,000 are known. kFailed, and `state` unchanged,
    /// for an unknown one. Any thread.
    virtual int getState(SipFileTransferHandle transfer, SipFileTransferState& state) = 0;

protected:
    virtual ~SipFileTransferStateManager() = default;
};

}  // namespace SipFileTransfer
}  // namespace Orvane
