#pragma once

#include <orvane/SipFileTransferHandler.h>

#include <map>
#include <optional>

#include "Invitation.h"
#include "msrp/FileMover.h"

namespace Orvane {
namespace SipFileTransfer {

class SipFileTransferManagerImpl;

/// One file of a transfer.
struct SipFileTransferItemInfo {
    enum class State {
        Offered,
        Declined,  ///< by whoever was asked; the application is still to hear of it
        Open,      ///< both sides want it
        Moving,    ///< ours, and on its way
        Over,      ///< the application knows; the session stays, to tell the peer
    };

    State state = State::Offered;
    bool isOpen() const { return state == State::Open || state == State::Moving; }
    SipFileTransferItemDetail detail;
    std::optional<std::uint64_t> size;  ///< when it is known

    std::string selector, transferId;  ///< what the descriptions call it
    std::size_t line = 0;              ///< of the latest description that has it
    Msrp::Uri localUri;                ///< once it has a session
    std::vector<Msrp::Uri> remotePath;
    bool isActive = false;  ///< we make the connection
    Msrp::Uri neighbour;    ///< to whom
};

/// One transfer: its invitation, with a line for each file. The module's FileMover moves them.
class SipFileTransferInfo final : public Sessions::Invitation {
public:
    using FileState = SipFileTransferItemInfo::State;

    static constexpr int kUsage = 1;
    static bool isOffered(const resip::SipMessage& invite);

    SipFileTransferInfo(SipFileTransferManagerImpl& engine, resip::DialogUsageManager& dum,
                        SipFileTransferHandle handle);
    ~SipFileTransferInfo() override;

    void start();
    /// Takes the files that the application has accepted; the others end.
    void take();
    void cancel(SipFileTransferItemInfo& file);
    /// Nothing of what was still on its way here when the file ended.
    void tellProgress(SipFileTransferItemHandle item, int percent);
    /// The last file of our own transfer ends the transfer.
    void endItem(SipFileTransferItemHandle item, const Msrp::FileMover::End& end);

    std::map<SipFileTransferItemHandle, SipFileTransferItemInfo> files;
    int sought = 0;  ///< files that somebody looks at, to add them
    bool startsWhenFound = false;

private:
    // ---- Invitation
    bool follow(const resip::SdpContents& description) override;
    resip::SdpContents answerTo(const resip::SdpContents& offer) override;
    void connect(bool isActive) override;
    void onReached() override;
    void onOffered() override;
    void onAnswered(bool isFirst) override;
    void onEnded(EndReason reason, bool isLost, const resip::SipMessage* message) override;

    void readOffer(const resip::SdpContents& offer);
    void readAnswer(const resip::SdpContents& answer);
    void readChange(const resip::SdpContents& offer);
    void open(SipFileTransferItemInfo& file);
    void send(SipFileTransferItemInfo& file);
    void sendNext();
    void endDeclined();
    void tellNew(FileTransferState state, FileTransferType type);
    void tellConfigured(FileTransferType type);

    SipFileTransferManagerImpl& mEngine;
    bool mIsIncoming = true;
};

}  // namespace SipFileTransfer
}  // namespace Orvane
