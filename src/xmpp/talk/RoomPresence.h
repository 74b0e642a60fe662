#pragma once

#include <orvane/XmppMultiUserChatHandler.h>

#include <set>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppMultiUserChat {

inline constexpr const char* kMuc = "http://jabber.org/protocol/muc";
inline constexpr const char* kMucUser = "http://jabber.org/protocol/muc#user";

/// What a room tells of one who is in it (XEP-0045, 7.2 and 15.6).
struct RoomPresence {
    enum Status {
        Self = 110,
        Logged = 170,  ///< everybody can read what is said
        RoomCreated = 201,
        Banned = 301,
        NicknameChanged = 303,
        Kicked = 307,
        Removed = 321,  ///< since his affiliation has changed
    };

    static RoomPresence read(const Xmpp::Element& presence);
    bool has(Status code) const { return codes.contains(code); }

    XmppMultiUserChatParticipant occupant;  ///< with his new nickname, if he changes it
    std::set<int> codes;
    std::string reason;
    std::string actor;  ///< the full address of whoever did it to him
};

// As they stand in stanzas; null for a value without a name.
const char* nameOf(XmppMultiUserChatAffiliation affiliation);
const char* nameOf(XmppMultiUserChatRole role);
XmppMultiUserChatAffiliation affiliationOf(const Xmpp::Element& item);
XmppMultiUserChatRole roleOf(const Xmpp::Element& item);

}  // namespace Orvane::XmppMultiUserChat
