#pragma once

#include <orvane/SipFileTransferHandler.h>

namespace Orvane {

class Phone;

namespace SipFileTransfer {

/// Files between two people over SIP accounts, of any size. Up to 1000 go in one transfer; over UDP
/// fewer than 200, since their names have to fit into one packet.
///
///     files->setHandler(account, &handler);  // before the account is enabled
///     SipFileTransferItemDetail plan;
///     plan.handle = files->createFileTransferItem(account);
///     plan.localFilePath = "documents";
///     plan.localFileName = "plan.pdf";
///     const SipFileTransferHandle transfer = files->createFileTransfer(account);
///     files->addParticipant(transfer, "sip:bob@example.org");
///     files->configureFileTransferItems(transfer, {plan});
///     files->start(transfer);  // onFileTransferItemProgress, onFileTransferItemEnded
///
/// Whoever gets files hears of them in onFileTransferConfigured. He sets `acceptedState` of those
/// that he wants, and where they go, with `configureFileTransferItems`, and calls `accept`.
///
/// Every call returns at once; what goes wrong comes as an event. A transfer that does not exist,
/// or has ended, is passed over in silence. Any thread.
class ORVANE_API SipFileTransferManager {
public:
    /// Null for a null phone and for one that ends.
    static SipFileTransferManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, SipFileTransferHandler* handler) = 0;

    virtual SipFileTransferItemHandle createFileTransferItem(SipAccountHandle account) = 0;
    virtual SipFileTransferHandle createFileTransfer(SipAccountHandle account) = 0;
    /// A SIP URI, or what the phone's AddressTransformer makes one of: "bob". A second call takes
    /// the place of the first.
    virtual int addParticipant(SipFileTransferHandle transfer, const orv::string& address) = 0;
    /// Waits for the permission to read the files, if the phone needs one.
    virtual int start(SipFileTransferHandle transfer) = 0;
    /// Also for a transfer that was never started, or not accepted.
    virtual int end(SipFileTransferHandle transfer) = 0;

    /// Tells the caller that somebody is being asked.
    virtual int provisionalAccept(SipFileTransferHandle transfer) = 0;
    /// Adds our files to a transfer, or says what is to become of the peer's. An empty name or path
    /// leaves what there was. `onError` names what is no file and stays out.
    virtual int configureFileTransferItems(SipFileTransferHandle transfer,
                                           const orv::vector<SipFileTransferItemDetail>& items) = 0;
    /// Takes the files whose state is `FileTransferItemState_Accepted` and declines the others.
    /// Waits for the permission to write files, if the phone needs one.
    virtual int accept(SipFileTransferHandle transfer) = 0;
    /// With a SIP status from 300 to 699.
    virtual int reject(SipFileTransferHandle transfer, unsigned int rejectReasonCode) = 0;

    /// Ends one file, on either side; the others go on.
    virtual int cancelItem(SipFileTransferHandle transfer, SipFileTransferItemHandle item) = 0;

protected:
    virtual ~SipFileTransferManager() = default;
};

}  // namespace SipFileTransfer
}  // namespace Orvane
