#pragma once

#include <map>
#include <memory>
#include <optional>

#include "XmppMultiUserChatRecords.h"
#include "chat/IsComposingManager.h"
#include "xmpp/stream/Element.h"
#include "xmpp/stream/Jid.h"

namespace Orvane::XmppMultiUserChat {

/// Somebody in a room who types, or has typed.
struct Typist final : IsComposing::IsComposingInfo {
    Typist(XmppMultiUserChatHandle room, Xmpp::Jid who) : room(room), who(std::move(who)) {}
    const XmppMultiUserChatHandle room;
    const Xmpp::Jid who;
};

/// One room, as one handle of an account names it.
struct XmppMultiUserChatInfo final : IsComposing::IsComposingInfo {
    XmppMultiUserChatInfo(XmppMultiUserChatHandle handle, resip::Reactor* reactor)
        : handle(handle), visitTimer(reactor), inactivityTimer(reactor) {}

    enum class Stage {
        Outside,
        Joining,  ///< the room has been asked
        Inside,   ///< it has let us in
        Ready,    ///< and told what it is
    };

    bool isNamed() const { return static_cast<bool>(room); }
    bool isInside() const { return stage >= Stage::Inside; }
    /// Our own address in it.
    Xmpp::Jid self() const { return room.with(nickname); }

    const XmppMultiUserChatHandle handle;
    Xmpp::Jid room;  ///< empty until the application says which
    Stage stage = Stage::Outside;
    std::string nickname;
    Xmpp::Element request{""};  ///< to be let in
    int triesLeft = 0;          ///< with it
    resip::DeadlineTimer visitTimer;
    RoomConfig config{false, true};

    struct Invitation {
        Xmpp::Jid from;
        std::string password;
    };
    std::optional<Invitation> invitation;

    XmppMultiUserChatParticipant me;
    std::map<std::string, XmppMultiUserChatParticipant> others;  ///< by nickname

    bool isNew = false;                ///< we have made it by joining
    bool isLogged = false;             ///< in public
    bool isConfiguring = false;        ///< it is new, and waits for its configuration
    bool isInfoWanted = false;         ///< the application has asked
    XmppMultiUserChatRoomState state;  ///< `isReady`: the room has told it, or could not
    int features = 0;
    bool isHistoryOver = false;
    std::vector<XmppMultiUserChatHistoryItem> historyToAdd;

    // Chat states (XEP-0085)
    std::map<std::string, std::unique_ptr<Typist>> typists;  ///< by nickname
    bool isActive = false;
    bool usesStates = true;
    std::string lastState;
    resip::DeadlineTimer inactivityTimer;
};

}  // namespace Orvane::XmppMultiUserChat
