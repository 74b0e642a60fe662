#pragma once

#include "FileOffer.h"
#include "XmppFilePassage.h"

namespace Orvane::XmppFileTransfer {

/// Offers a file to one resource, and sends it there: by SOCKS5, or in band where nothing else
/// works.
class XmppFileSender final : public XmppFilePassage {
public:
    XmppFileSender(XmppFileTransferManagerImpl& engine, Place place, Xmpp::Jid peer,
                   FileOffer offer, std::filesystem::path path);

    void offer();

private:
    void onAnswered(const Xmpp::Element& answer);
    void begin(int streamType);
    void offerHosts();
    void onHostChosen(const Xmpp::Element& answer);
    void activate(const Xmpp::Jid& proxy);
    void openInBand();
    void sendBlock(const std::string& bytes);
    void fail(const Xmpp::Element& answer);
    Xmpp::Element inBand(const char* name) const;

    void takeLeave(FileTransferItemEndReason reason) override;
    bool isUpToPeer() const override { return !mFile || mAwaitsTurn; }
    // FileStream::Handler
    void onConnected(const std::string& jid) override;
    void onBlock(const std::string& bytes) override { sendBlock(bytes); }
    void onBlockStored() override {}

    const FileOffer mOffer;
    const std::filesystem::path mPath;
    std::vector<StreamHost> mHosts;  ///< that we have offered
    std::uint16_t mBlocks = 0;       ///< begins anew after 65535
    bool mAwaitsTurn = false;        ///< the peer has agreed, and chooses a host once he has time
    bool mIsInBand = false;
};

}  // namespace Orvane::XmppFileTransfer
