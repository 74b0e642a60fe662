#pragma once

#include <orvane/SipChatHandler.h>

#include <map>
#include <memory>

#include "MsrpMedium.h"
#include "account/ZMInviteHandlerSelector.h"
#include "chat/IsComposingManager.h"
#include "msrp/Session.h"

namespace Orvane {

namespace Msrp {
class Stack;
}

namespace SipChat {

class SipChatManagerImpl;

/// One chat: its invitation, its connection, and who is typing. The engine owns it until the
/// invitation is made, then the dialog layer does.
class SipChatInfo final : public SipAccount::ZMInviteHandlerSelectorDialogSet,
                          public IsComposing::IsComposingInfo,
                          private Msrp::SessionHandler {
public:
    enum class State {
        Created,   ///< ours, not started
        Calling,   ///< the peer has our invitation
        Offered,   ///< his waits for the application's answer
        Accepted,  ///< and has it; his ACK is still to come
        Connected,
        Ended,  ///< the application knows
    };
    /// What a message of ours is, which decides what its outcome is called.
    struct Sent {
        enum class Kind { Delivery, Display, IsComposing, Text };
        Kind kind;
        std::string id;
        std::string reportedId;  ///< of a notification: the message that it is about
        int state = 0;           ///< of a typing notice
    };

    SipChatInfo(SipChatManagerImpl& engine, resip::DialogUsageManager& dum, SipChatHandle handle);
    ~SipChatInfo() override;

    /// Begins the session that the description names.
    void open(Msrp::Stack& stack, const std::string& localAddress);
    void close() { session.reset(); }
    /// False when there is no connection, and will be none.
    bool send(Sent sent, std::string text);
    /// Ends the connection; what was under way has failed.
    void fail();
    /// Who wrote a message that names `from`: whoever is neither at the other end nor well-formed
    /// gives way to the peer.
    std::string senderOf(const std::string& from) const;

    const SipChatHandle handle;
    State state = State::Created;
    resip::NameAddr peer;
    resip::InviteSessionHandle invitation;      ///< the place that answered first
    resip::ServerInviteSessionHandle toAnswer;  ///< the peer's
    resip::SdpContents offer;                   ///< in it
    std::unique_ptr<Msrp::Session> session;
    std::vector<Msrp::Uri> remotePath;
    bool isActive = true;  ///< we make the connection
    bool isLost = false;
    std::map<std::string, std::string> receivedTimes;  ///< DateTime of messages, for notifications

private:
    std::unique_ptr<Msrp::Sink> onMessage(const std::string& id, const std::string& contentType,
                                          std::optional<std::uint64_t> total) override;
    void onReceived(const std::string& id, Msrp::Outcome outcome) override;
    void onSent(const std::string& id, Msrp::Outcome outcome) override;
    void onLost() override;

    SipChatManagerImpl& mEngine;
    std::map<std::string, Sent> mSent;             ///< without outcome yet, by MSRP id
    std::map<std::string, std::string> mArriving;  ///< by MSRP id
};

}  // namespace SipChat
}  // namespace Orvane
