#pragma once

#include <memory>
#include <optional>
#include <string>

#include "FileStream.h"
#include "xmpp/stream/Stream.h"

namespace Orvane::XmppFileTransfer {

class XmppFileTransferManagerImpl;

/// One file between us and one resource of a peer, from the offer to its end: what the two ends
/// have in common. It belongs to the account's engine, which lets go of it when it is over.
class XmppFilePassage : protected FileStream::Handler {
public:
    /// What the application knows it by.
    struct Place {
        XmppFileTransferHandle transfer = 0;
        XmppFileTransferItemHandle item = 0;
    };

    XmppFilePassage(const XmppFilePassage&) = delete;
    XmppFilePassage& operator=(const XmppFilePassage&) = delete;

    unsigned int id() const { return mId; }
    const Place& place() const { return mPlace; }
    const std::string& sid() const { return mSid; }
    const Xmpp::Jid& peer() const { return mPeer; }
    /// A sum of FileTransferStreamType.
    int triedTypes() const { return mTriedTypes; }
    bool isOver() const { return !mLife; }

    /// Tells the peer as far as he must know, and the engine. Only the first reason counts.
    void end(FileTransferItemEndReason reason);
    /// The peer has been asked whether he is there. This ends when he has gone, and when he has
    /// long been silent while only he could go on.
    void takeSign(const Xmpp::Element& answer);

protected:
    /// `side` and `fileName` are for the log: "sender".
    XmppFilePassage(XmppFileTransferManagerImpl& engine, Place place, const char* side,
                    std::string sid, Xmpp::Jid peer, const std::string& fileName);
    ~XmppFilePassage() = default;

    /// Nothing but the peer's next word ends this: no deadline runs.
    virtual bool isUpToPeer() const = 0;
    /// Remembers that this FileTransferStreamType is tried.
    void attempt(int type);
    /// Nothing more is to come: the last word to the peer.
    virtual void takeLeave(FileTransferItemEndReason reason) = 0;

    /// `onAnswer` hears unless this is over by then.
    void ask(Xmpp::Element iq, std::function<void(const Xmpp::Element& answer)> onAnswer,
             std::chrono::minutes patience = std::chrono::minutes(1));
    Xmpp::Stream& stream() const;
    /// A request to the peer.
    Xmpp::Element request(Xmpp::Element payload) const;
    /// What the two ends ask a stream host for.
    std::string destination(const Xmpp::Jid& sender, const Xmpp::Jid& receiver) const;
    void openFile(FileStream::Direction direction, const std::filesystem::path& path,
                  std::uint64_t size);

    // FileStream::Handler
    void onProgress(int percent) override;
    void onFileError(const std::string& text) override;
    void onEnded(FileTransferItemEndReason reason) override { end(reason); }

    XmppFileTransferManagerImpl& mEngine;
    const std::string mSide;  ///< how lines of the log begin
    const std::string mName;  ///< and how they end
    std::optional<FileStream> mFile;
    std::shared_ptr<int> mLife = std::make_shared<int>();  ///< null when it is over

private:
    void logEnd(FileTransferItemEndReason reason) const;

    int mTriedTypes = 0;
    const unsigned int mId;
    const Place mPlace;
    const std::string mSid;
    const Xmpp::Jid mPeer;
    int mSilences = 0;  ///< one after the other
};

}  // namespace Orvane::XmppFileTransfer
