#pragma once

#include <deque>

#include "FileOffer.h"
#include "XmppFilePassage.h"

namespace Orvane::XmppFileTransfer {

/// Answers the offer of a file, and stores it when it comes.
class XmppFileReceiver final : public XmppFilePassage, private resip::DeadlineTimerHandler {
public:
    /// `request` is what brought the offer.
    XmppFileReceiver(XmppFileTransferManagerImpl& engine, Place place, Xmpp::Element request,
                     FileOffer offer);

    bool isAnswered() const { return mState != State::Offered; }
    bool isUnderWay() const { return mState > State::Accepted; }
    /// Both do nothing once it has been answered. `streamTypes` are the ways that will do.
    void accept(const std::filesystem::path& path, int streamTypes);
    void reject(const std::string& reason);

    // ---- Requests of the peer

    void takeHosts(const Xmpp::Element& request);
    void takeOpen(const Xmpp::Element& request);
    void takeBlock(const Xmpp::Element& request);
    void takeClose(const Xmpp::Element& request);

private:
    enum class State {
        Offered,
        Accepted,
        Connecting,   ///< to one of the hosts
        FallingBack,  ///< no host could be reached; the peer may send in band
        Receiving,
    };

    void connect();
    void reply(Xmpp::Element answer);
    void arm(std::chrono::seconds time);
    void takeLeave(FileTransferItemEndReason reason) override;
    bool isUpToPeer() const override { return !isUnderWay(); }
    // FileStream::Handler
    void onConnected(const std::string& jid) override;
    void onBlock(const std::string&) override {}
    void onBlockStored() override;
    void onProgress(int percent) override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override;

    const FileOffer mOffer;
    State mState = State::Offered;
    std::deque<Xmpp::Element> mUnanswered;  ///< requests of the peer, the first one first
    int mTypes = 0;                         ///< ways that we have agreed to
    std::size_t mBlockSize = 0;             ///< 0: not in band
    std::uint16_t mBlocks = 0;              ///< begins anew after 65535
    bool mIsClosed = false;                 ///< no more blocks will come
    resip::DeadlineTimer mTimer;
};

}  // namespace Orvane::XmppFileTransfer
