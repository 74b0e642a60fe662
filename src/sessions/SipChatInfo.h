#pragma once

#include <orvane/SipChatHandler.h>

#include <atomic>
#include <map>
#include <memory>

#include "Invitation.h"
#include "base/RecentMap.h"
#include "chat/IsComposingManager.h"
#include "msrp/Session.h"

namespace Orvane {

namespace SipChat {

class SipChatManagerImpl;

/// One chat: its invitation, its connection, and who is typing.
class SipChatInfo final : public Sessions::Invitation,
                          public IsComposing::IsComposingInfo,
                          private Msrp::SessionHandler {
public:
    /// What a message of ours is, which decides what its outcome is called.
    struct Sent {
        enum class Kind { Delivery, Display, IsComposing, Text };
        Kind kind;
        std::string id;
        std::string reportedId;  ///< of a notification: the message that it is about
        int state = 0;           ///< of a typing notice
    };

    static constexpr int kUsage = 4;
    /// It says that it begins a chat, or it says nothing and offers one.
    static bool isOffered(const resip::SipMessage& invite);

    SipChatInfo(SipChatManagerImpl& engine, resip::DialogUsageManager& dum, SipChatHandle handle);
    ~SipChatInfo() override;

    void start();
    /// False when there is no connection, and will be none.
    bool send(Sent sent, std::string text);
    /// Lets a goodbye arrive that the user has just written. False when nothing is on its way.
    bool endOnceSent();
    /// Who wrote a message that names `from`: whoever is neither at the other end nor well-formed
    /// gives way to the peer.
    std::string senderOf(const std::string& from) const;

    /// DateTime of messages, by their ids, for notifications.
    RecentMap<std::string, std::string> receivedTimes{10'000};

private:
    // ---- Invitation
    bool follow(const resip::SdpContents& description) override;
    resip::SdpContents answerTo(const resip::SdpContents& offer) override;
    void connect(bool isActive) override;
    void onOffered() override;
    void onAnswered(bool isFirst) override;
    void onEnded(EndReason reason, bool isLost, const resip::SipMessage*) override;

    // ---- Msrp::SessionHandler
    std::unique_ptr<Msrp::Sink> onMessage(const std::string& id, const std::string& contentType,
                                          std::optional<std::uint64_t> total) override;
    void onReceived(const std::string& id, Msrp::Outcome outcome) override;
    void onSent(const std::string& id, Msrp::Outcome outcome) override;
    void onLost() override;

    void open();
    void close();
    resip::SdpMedium line() const;

    SipChatManagerImpl& mEngine;
    std::size_t mArrivingBytes = 0;  ///< outlives the session, whose sinks count here
    /// Bytes of messages that the application has not heard of yet.
    const std::shared_ptr<std::atomic<std::size_t>> mUntoldBytes =
        std::make_shared<std::atomic<std::size_t>>(0);
    std::unique_ptr<Msrp::Session> mSession;
    std::vector<Msrp::Uri> mRemotePath;
    bool mIsActive = false;  ///< we make the connection
    bool mHasMoved = false;  ///< the peer, to another path
    bool mEndsOnceSent = false;
    std::map<std::string, Sent> mSent;             ///< without outcome yet, by MSRP id
    std::map<std::string, std::string> mArriving;  ///< by MSRP id
};

}  // namespace SipChat
}  // namespace Orvane
