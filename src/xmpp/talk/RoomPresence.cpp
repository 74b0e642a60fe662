/*
 * Reads a room's presence stanza into status codes, reason, actor and the occupant himself.
 * Affiliations and roles are converted between their names in stanzas and their enum values by
 * position in two tables.
 */
#include "RoomPresence.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "xmpp/account/Roster.h"
#include "xmpp/stream/Jid.h"

namespace Orvane::XmppMultiUserChat {
namespace {

// The position is the enum value: owner is 3 and admin 4. Both tables must follow the order of
// their enums.
constexpr std::array kAffiliations{"none", "outcast", "member", "owner", "admin"};
constexpr std::array kRoles{"none", "visitor", "participant", "moderator"};

template <std::size_t Size>
std::size_t indexOf(const std::array<const char*, Size>& names, const std::string& name) {
    // No name counts as "none", at 0. An unknown one gives the table's size, such as 5 for an
    // affiliation, for which nameOf() returns null.
    if (name.empty()) return 0;
    return static_cast<std::size_t>(std::find(names.begin(), names.end(), name) - names.begin());
}

}  // namespace

const char* nameOf(XmppMultiUserChatAffiliation affiliation) {
    return affiliation < kAffiliations.size() ? kAffiliations[affiliation] : nullptr;
}

const char* nameOf(XmppMultiUserChatRole role) {
    return role < kRoles.size() ? kRoles[role] : nullptr;
}

XmppMultiUserChatAffiliation affiliationOf(const Xmpp::Element& item) {
    return static_cast<XmppMultiUserChatAffiliation>(
        indexOf(kAffiliations, item.attribute("affiliation")));
}

XmppMultiUserChatRole roleOf(const Xmpp::Element& item) {
    return static_cast<XmppMultiUserChatRole>(indexOf(kRoles, item.attribute("role")));
}

RoomPresence RoomPresence::read(const Xmpp::Element& presence) {
    const Xmpp::Element& x = presence.child("x", kMucUser);
    const Xmpp::Element& item = x.child("item");
    RoomPresence result;
    for (const Xmpp::Element& child : x.children()) {
        const std::string& code = child.attribute("code");
        int number = 0;
        // A code that is no number leaves `number` at 0, which is not stored.
        if (child.is("status")) std::from_chars(code.data(), code.data() + code.size(), number);
        if (number) result.codes.insert(number);
    }
    const Xmpp::Element& destroy = x.child("destroy");
    // The reason stands in the destroy element when the room goes, else in the item.
    result.reason = (destroy ? destroy : item).defaultChild("reason").text();
    result.actor = item.child("actor").attribute("jid");

    XmppMultiUserChatParticipant& occupant = result.occupant;
    // The sender's address still bears the old nickname. With code 303 the new one stands in the
    // item and takes its place, unless it is empty.
    occupant.nickname = Xmpp::Jid(presence.attribute("from")).resource();
    if (result.has(NicknameChanged) && !item.attribute("nick").empty()) {
        occupant.nickname = item.attribute("nick");
    }
    occupant.jid = Xmpp::Jid(item.attribute("jid")).bareText();
    occupant.presence = XmppAccount::presenceTypeOf(presence);
    occupant.message = presence.defaultChild("status").text();
    occupant.affiliation = affiliationOf(item);
    occupant.role = roleOf(item);
    occupant.isBanned = result.has(Banned);
    occupant.isKicked = result.has(Kicked);
    occupant.isRemoved = result.has(Removed);
    occupant.isRoomDestroyed = static_cast<bool>(destroy);
    return result;
}

}  // namespace Orvane::XmppMultiUserChat
