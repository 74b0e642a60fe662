#pragma once

#include <orvane/XmppFileTransferManager.h>

namespace Orvane {
namespace XmppFileTransfer {

struct XmppFileTransferState {
    XmppAccountHandle account = 0;
    int fileTransferState = 0;
    int fileTransferType = FileTransferType_Incoming;
    orv::string remoteAddress;
    orv::string remoteDisplayName;
    int fileTransferEndReason = FileTransferEndReason_Unknown;
    orv::vector<XmppFileTransferItemDetail> fileItems;
};

/// Remembers the transfers that began since it was first asked for. Any thread.
class ORVANE_API XmppFileTransferStateManager {
public:
    static XmppFileTransferStateManager* getInterface(XmppFileTransferManager* manager);

    /// kFailed, and `state` unchanged, for a transfer that is not known.
    virtual int getState(XmppFileTransferHandle transfer, XmppFileTransferState& state) = 0;

protected:
    virtual ~XmppFileTransferStateManager() = default;
};

}  // namespace XmppFileTransfer
}  // namespace Orvane
