#pragma once

#include <orvane/XmppFileTransferHandler.h>

namespace Orvane {

class Phone;

namespace XmppFileTransfer {

/// Files to people, and to the server.
///
///     files->setHandler(account, &handler);
///     // once the account is connected
///     XmppFileTransferItemDetail photo;
///     photo.handle = files->createFileTransferItem(account);
///     photo.localfilePath = "/home/alice";
///     photo.localfileName = photo.remotefileName = "photo.jpg";
///     const auto transfer = files->createFileTransfer(account);
///     files->addParticipant(transfer, "bob@example.org");
///     files->configureFileTransferItems(transfer, {photo});
///     files->start(transfer);
///
/// The person has to be online, and a contact whose presence we see. Of others name the device as
/// well: "bob@example.org/phone". Empty files cannot be sent.
///
/// To upload a file, in place of a person name the `service` that onServiceAvailability has told.
///
/// Any thread may call. Calls return at once and are carried out in their order on the phone's own
/// thread.
class ORVANE_API XmppFileTransferManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppFileTransferManager* getInterface(Phone* phone);

    virtual int setHandler(XmppAccountHandle account, XmppFileTransferHandler* handler) = 0;
    virtual XmppFileTransferHandle createFileTransfer(XmppAccountHandle account) = 0;
    virtual XmppFileTransferItemHandle createFileTransferItem(XmppAccountHandle account) = 0;
    virtual int addParticipant(XmppFileTransferHandle transfer,
                               const orv::string& targetAddress) = 0;
    virtual int start(XmppFileTransferHandle transfer) = 0;
    virtual int end(XmppFileTransferHandle transfer) = 0;
    /// What to send; of an offer, what to accept and where to put it.
    virtual int configureFileTransferItems(
        XmppFileTransferHandle transfer, const orv::vector<XmppFileTransferItemDetail>& items) = 0;
    virtual int accept(XmppFileTransferHandle transfer) = 0;
    virtual int reject(XmppFileTransferHandle transfer, const orv::string& reason) = 0;
    virtual int cancelItem(XmppFileTransferHandle transfer, XmppFileTransferItemHandle item) = 0;

protected:
    virtual ~XmppFileTransferManager() = default;
};

}  // namespace XmppFileTransfer
}  // namespace Orvane
