// XmppMultiUserChatManagerImpl: order in rooms, invitations, what rooms there are.

#include <algorithm>
#include <cstdlib>

#include "MessageContent.h"
#include "XmppMultiUserChatManagerImpl.h"
#include "XmppMultiUserChatManagerInterface.h"
#include "xmpp/account/DataForm.h"
#include "xmpp/account/Roster.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Xmpp::Element;

// Queries about roles, affiliations and their lists use this namespace. Configuration forms and
// the end of a room use the next one.
constexpr const char* kAdmin = "http://jabber.org/protocol/muc#admin";
constexpr const char* kOwner = "http://jabber.org/protocol/muc#owner";

/// Strangers may invite as often as they like; so many are kept.
constexpr std::size_t kMaxInvitations = 1000;
constexpr std::size_t kLongestPassword = 1000;  ///< and none with a longer one
constexpr const char* kDirectInvitation = "jabber:x:conference";

constexpr int kLogged = 0x4;  ///< told to who enters, and not with the others
// The bits are handed to the application in the ready event, and `readFeatures` tests the same
// literal values, so a bit changed here must change there too. The value 0x4 is missing since
// `kLogged` has it, which comes from our own presence and not from this answer.
constexpr std::pair<const char*, int> kFeatures[] = {
    {"muc_passwordprotected", 0x2}, {"muc_hidden", 0x10},        {"muc_membersonly", 0x20},
    {"muc_moderated", 0x40},        {"muc_nonanonymous", 0x80},  {"muc_open", 0x100},
    {"muc_persistent", 0x200},      {"muc_public", 0x400},       {"muc_semianonymous", 0x800},
    {"muc_temporary", 0x1000},      {"muc_unmoderated", 0x2000}, {"muc_unsecured", 0x4000},
    {"muc_fullyanonymous", 0x8000}};

// Adds up the bits of the features a room names. One that tells "muc_hidden" and "muc_membersonly"
// gives 0x10 | 0x20 = 0x30. Names that are not in the table count for nothing.
int featuresOf(const Xmpp::DiscoInfo& info) {
    int features = 0;
    for (const auto& [name, bit] : kFeatures) {
        if (info.has(name)) features |= bit;
    }
    return features;
}

// Overwrites these fields wholly, so a feature that a room no longer names becomes false. Fields
// that come from forms, such as the description, are not touched.
void readFeatures(int features, XmppMultiUserChatRoomState& state) {
    const auto has = [&](int bit) { return (features & bit) != 0; };
    state.isPublic = has(0x400);
    state.isPasswordProtected = has(0x2);
    state.isOpen = has(0x100);
    state.isModerated = has(0x40);
    state.isPersistent = has(0x200);
    state.isRecorded = has(kLogged);
    // The first bit that is set wins: 0 for non-anonymous, 1 for semi-anonymous, 2 for fully
    // anonymous. A room that tells none of them counts as 0 as well.
    state.anonymousMode = has(0x80) ? 0 : has(0x800) ? 1 : has(0x8000) ? 2 : 0;
}

// Takes one field of a room's form into the state. Fields with other names are skipped, so what is
// known already stays as it is.
void readField(const XmppAccount::XmppDataFormField& field, XmppMultiUserChatRoomState& state) {
    const std::string name(field.name.view());
    // Only the first value counts, except for the owners below, who are taken all. A field without
    // values reads as empty text.
    const orv::string value = field.values.empty() ? orv::string() : field.values[0];
    // Text that does not start with a number gives 0, and so does an empty value.
    const auto number = [&] { return std::atoi(value.c_str()); };
    if (name == "muc#roominfo_description" || name == "muc#roomconfig_roomdesc") {
        state.description = value;
    } else if (name == "muc#roominfo_subject") {
        state.subject = value;
    } else if (name == "muc#roominfo_occupants") {
        state.numOfParticipants = number();
    } else if (name == "x-muc#roominfo_creationdate" || name == "muc#roominfo_creationdate") {
        state.creation = value;
    } else if (name == "muc#roomconfig_roomowners") {
        state.owners = field.values;
    } else if (name == "muc#maxhistoryfetch" && !value.empty()) {
        // An empty value does not get here, so it leaves the limit known before and does not turn
        // it into 0.
        state.maxHistoryFetch = number();
    }
}

// What an `<item>` must say to ask for one list: outcasts, for example, are asked for with
// affiliation="outcast".
struct List {
    const char* attribute;  ///< "role" or "affiliation"
    const char* value;
};
/// By XmppMultiUserChatListType.
constexpr List kLists[] = {{"role", "participant"},   {"affiliation", "outcast"},
                           {"affiliation", "member"}, {"role", "moderator"},
                           {"affiliation", "owner"},  {"affiliation", "admin"}};

// Turns a null name into empty text, so that the attribute setters get a real string.
const char* textOf(const char* name) {
    return name ? name : "";
}

/// Of a call to `operation`.
template <typename What>
void trace(const char* operation, const What& what, const std::string& reason = "") {
    // With the reason "spam" the line ends in " for spam"; with an empty one it ends after `what`.
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: " << operation << ": " << what
                                        << (reason.empty() ? "" : " for ") << reason);
}

}  // namespace

// ---- Requests to a room

void XmppMultiUserChatManagerImpl::ask(const Info& info, const char* type, Element payload,
                                       OnAnswer onAnswer, const Xmpp::Jid& occupant) {
    // The request goes to the room itself unless an occupant is given. `checkVisit` gives our own
    // address in the room, to learn whether the room still knows us.
    Element iq("iq");
    iq.set("type", type).set("to", (occupant ? occupant : info.room).text());
    iq.add(std::move(payload));
    // The answer may come after the room has been left or the engine has ended. The callback
    // therefore keeps a weak pointer and the handle, not `info`, and drops the answer if either is
    // gone. An empty `onAnswer` is allowed, for requests whose outcome does not matter.
    mAccount.stream()->ask(std::move(iq), [weak = weak_from_this(), handle = info.handle,
                                           onAnswer = std::move(onAnswer)](const auto& answer) {
        const auto self = weak.lock();
        Info* const asked = self ? self->find(handle) : nullptr;
        if (asked && onAnswer) onAnswer(*self, *asked, answer);
    });
}

void XmppMultiUserChatManagerImpl::askOwner(const Info& info, const char* type, Element payload,
                                            OnAnswer onAnswer) {
    ask(info, type, Element("query", kOwner).add(std::move(payload)), std::move(onAnswer));
}

void XmppMultiUserChatManagerImpl::takeResult(Info& info, const Element& answer) {
    // An answer without an error condition is a success. The change may have altered what the room
    // is, so the room is asked about itself again, and `takeInfo` reports the difference. That
    // round is also what makes a newly configured room ready.
    const bool isDone = errorCondition(answer).empty();
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCConfigResult: " << isDone);
    if (isDone) return askInfo(info);
    // The application hears the same general error for each refused change. The condition itself
    // is not passed on.
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatError",
         &XmppMultiUserChatHandler::onMultiUserChatError,
         MultiUserChatErrorEvent{XmppMultiUserChatError_Other, "Operation failed"});
}

// ---- What a room is

void XmppMultiUserChatManagerImpl::getRoomInfo(Info& info) {
    trace("getRoomInfo", info.handle);
    // A name is enough here. The room need not be ready, or even entered, so an application can
    // look at a room before it joins.
    if (!info.isNamed()) {
        return fireError(info.handle,
                         "XmppMultiUserChatManager::getRoomInfo with an invalid handle: " +
                             std::to_string(info.handle));
    }
    // Makes `takeInfo` report the state even if nothing in it has changed. The flag stays set
    // until an answer without an error arrives.
    info.isInfoWanted = true;
    askInfo(info);
}

void XmppMultiUserChatManagerImpl::askInfo(const Info& info) {
    // Besides `getRoomInfo`, our own presence, the first other occupant and each successful change
    // lead here, so `takeInfo` has to cope with repeated answers.
    ask(info, "get", Element("query", Xmpp::kDiscoInfo), &XmppMultiUserChatManagerImpl::takeInfo);
}

void XmppMultiUserChatManagerImpl::takeInfo(Info& info, const Element& answer) {
    if (const std::string condition = errorCondition(answer); !condition.empty()) {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCInfoError: " << condition);
        // To the application both conditions mean that there is no such room. The others are
        // reported as `XmppMultiUserChatError_Other`, with the text the server gave.
        const bool isAbsent = condition == "item-not-found" || condition == "service-unavailable";
        fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatError",
             &XmppMultiUserChatHandler::onMultiUserChatError,
             MultiUserChatErrorEvent{
                 isAbsent ? XmppMultiUserChatError_ItemNotFound : XmppMultiUserChatError_Other,
                 answer.child("error").defaultChild("text").text()});
        // It has let us in, and takes what we say, whatever it is.
        info.state.isReady |= info.isInside() && !info.isConfiguring;
        // A room that we are in and that is not being configured becomes ready here in spite of
        // the error. For one still outside or joining this does nothing.
        return checkReady(info);
    }
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCInfo: " << info.room);
    const Xmpp::DiscoInfo told = Xmpp::DiscoInfo::read(answer);
    // Works on a copy, so that fields the answer does not mention keep their values and the result
    // can still be compared with the state before.
    XmppMultiUserChatRoomState state = info.state;
    // The bits are built anew from each answer. Public logging is told with our entry and not
    // here, so its bit has to be added from `isLogged` each time, or it would be lost.
    info.features = featuresOf(told) | (info.isLogged ? kLogged : 0);
    readFeatures(info.features, state);
    // The first identity carries the room's name. Without identities the name known before stays.
    if (!told.identities.empty()) state.name = told.identities[0].name;
    for (const Element& form : told.forms) {
        for (const auto& field : XmppAccount::readDataForm(form).fields) readField(field, state);
    }
    // Reports the state if the application has asked for it or if something differs. This must
    // come before `info.state` is overwritten below, or nothing would ever differ.
    if (info.isInfoWanted || !isSame(state, info.state)) {
        info.isInfoWanted = false;
        fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatRoomStateChanged",
             &XmppMultiUserChatHandler::onMultiUserChatRoomStateChanged,
             MultiUserChatRoomStateChangedEvent{state});
    } else {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "room state hasn't been changed: " << info.handle);
    }
    info.state = state;
    // Set after the copy, which still carries the earlier value of this flag.
    info.state.isReady = true;
    // A room that describes itself is past its configuration. `checkReady` then moves it on, but
    // only from Inside: an answer to a question asked from outside changes no stage.
    info.isConfiguring = false;
    checkReady(info);
}

// ---- Who may do what

void XmppMultiUserChatManagerImpl::changeItem(const Info& info, Element item,
                                              const std::string& reason) {
    // An empty reason adds no element.
    if (!reason.empty()) item.add(Element("reason").setText(reason));
    // `takeResult` gets the answer: a success asks the room about itself again, a refusal becomes
    // an error event.
    ask(info, "set", Element("query", kAdmin).add(std::move(item)),
        &XmppMultiUserChatManagerImpl::takeResult);
}

void XmppMultiUserChatManagerImpl::changeRole(Info& info, const char* operation,
                                              const std::string& nickname,
                                              XmppMultiUserChatRole role,
                                              const std::string& reason) {
    trace(operation, nickname, reason);
    // `admits` has already fired the error when it returns false, so the callers just return.
    if (!admits(info, operation)) return;
    // A role lasts for one visit and belongs to the occupant, so the nickname names him
    // (XEP-0045).
    changeItem(info, Element("item").set("nick", nickname).set("role", textOf(nameOf(role))),
               reason);
}

void XmppMultiUserChatManagerImpl::changeAffiliation(Info& info, const char* operation,
                                                     const std::string& nickname,
                                                     XmppMultiUserChatAffiliation affiliation,
                                                     const std::string& reason) {
    trace(operation, nickname, reason);
    if (!admits(info, operation)) return;
    // XEP-0045, 9.1: affiliations belong to addresses; by nickname some servers do not find them.
    const auto occupant = info.others.find(nickname);
    // Empty if the nickname is not among the others, or if the room has not told the address, as
    // semi-anonymous rooms do not to ordinary participants.
    const std::string address =
        occupant == info.others.end() ? "" : std::string(occupant->second.jid.view());
    Element item("item");
    // Exactly one of the two attributes is set: "jid" if the address is known, else "nick" as a
    // fallback.
    item.set(address.empty() ? "nick" : "jid", address.empty() ? nickname : address);
    changeItem(info, item.set("affiliation", textOf(nameOf(affiliation))), reason);
}

void XmppMultiUserChatManagerImpl::changeJidAffiliation(Info& info, const std::string& address,
                                                        XmppMultiUserChatAffiliation affiliation,
                                                        const std::string& reason) {
    trace("changeJidAffiliation", address, reason);
    if (!admits(info, "changeAffiliation")) return;
    // The address goes out as given, and it need not belong to anybody in the room. If the room
    // refuses it, `takeResult` reports that.
    changeItem(info,
               Element("item").set("jid", address).set("affiliation", textOf(nameOf(affiliation))),
               reason);
}

void XmppMultiUserChatManagerImpl::requestList(Info& info, XmppMultiUserChatListType type) {
    trace("requestList", type);
    // A room that is not ready gets an error event, but a type beyond the table is dropped
    // silently. The check also guards the index below.
    if (!admits(info, "requestList") || type >= std::size(kLists)) return;
    const List& list = kLists[type];
    // The list type is captured and copied into the event, which tells the application the list
    // its answer belongs to. Type 1, for example, asks for affiliation="outcast".
    ask(info, "get", Element("query", kAdmin).add(Element("item").set(list.attribute, list.value)),
        [type](XmppMultiUserChatManagerImpl& self, Info& asked, const Element& answer) {
            // With an error condition present, `takeResult` takes its failing branch and fires the
            // error event.
            if (!errorCondition(answer).empty()) return self.takeResult(asked, answer);
            LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCConfigList: " << type);
            MultiUserChatListRequestedEvent event;
            event.type = type;
            for (const Element& item : answer.child("query", kAdmin).children()) {
                event.items.push_back({item.attribute("jid"), item.attribute("nick"),
                                       affiliationOf(item), roleOf(item),
                                       item.defaultChild("reason").text()});
            }
            self.fire(asked.handle, "XmppMultiUserChatHandler::onMultiUserChatListRequested",
                      &XmppMultiUserChatHandler::onMultiUserChatListRequested, event);
        });
}

void XmppMultiUserChatManagerImpl::setList(
    Info& info, XmppMultiUserChatListType type,
    const std::vector<XmppMultiUserChatConfigurationsListItem>& items) {
    trace("setList", type);
    // As in `requestList`, a type beyond the table ends here without an event.
    if (!admits(info, "setList") || type >= std::size(kLists)) return;
    // The table gives only the attribute to set. Its value is taken from each entry, so an entry
    // can also move somebody out of the list it was read from.
    const bool isOfRoles = std::string_view(kLists[type].attribute) == "role";
    for (const auto& entry : items) {  // one by one: prosody takes but the first of a request
        // With both a role and an affiliation a room refuses it, and so with a device's address.
        Element item("item");
        // Drops the resource, since a room refuses the address of a single device here.
        item.set("jid", Xmpp::Jid(entry.jid.view()).bare().text());
        item.set("nick", std::string(entry.nick.view()));
        item.set(kLists[type].attribute,
                 textOf(isOfRoles ? nameOf(entry.role) : nameOf(entry.affiliation)));
        // Whoever writes back what he has read does not mean the reasons, which all in the room
        // see.
        changeItem(info, std::move(item), "");
    }
}

// ---- Ourselves

void XmppMultiUserChatManagerImpl::changeNickname(Info& info, const std::string& nickname) {
    trace("changeNickname", nickname);
    if (!admits(info, "changeNickname")) return;
    // The nickname becomes the resource of the room's address. If nothing is left of it there, it
    // cannot be used as a name.
    const Xmpp::Jid self = info.room.with(nickname);
    if (self.resource().empty()) {
        return fireError(
            info.handle,
            "XmppMultiUserChatManager::changeNickname with an invalid nickname: " + nickname);
    }
    const auto& me = info.me;  // gone for a moment, if the name before this is new as well
    const bool isGone = me.presence == XmppRoster::PresenceType_Unavailable;
    // A new name is asked for by sending presence to the new address, so status and note are
    // repeated to keep them. `info.nickname` is not touched here: it changes in `takeOwnPresence`,
    // once the room has agreed.
    Element presence = XmppAccount::presenceOf(
        isGone ? XmppRoster::PresenceType_Available : me.presence, std::string(me.message.view()));
    mAccount.stream()->send(std::move(presence.set("to", self.text())));
}

void XmppMultiUserChatManagerImpl::changeSubject(Info& info, const std::string& subject) {
    trace("changeSubject", subject);
    if (!admits(info, "changeSubject")) return;
    // An empty subject is sent as an empty element, which removes the present one (XEP-0045).
    mAccount.stream()->send(messageTo(info).add(Element("subject").setText(subject)));
}

void XmppMultiUserChatManagerImpl::publishPresence(Info& info, XmppRoster::PresenceType type,
                                                   const std::string& note) {
    trace("publishPresence", type);
    if (!admits(info, "publishPresence")) return;
    Element presence = XmppAccount::presenceOf(type, note);
    // Sent to our own address in the room, so that only this room hears it. An unavailable type
    // means leaving: when the room confirms it, `takeOwnPresence` ends the handle.
    mAccount.stream()->send(std::move(presence.set("to", info.self().text())));
}

// ---- Configuration

void XmppMultiUserChatManagerImpl::requestConfigurations(Info& info) {
    trace("requestConfigurations", info.handle);
    // Asks only for a name and not for a ready room, since a new room becomes ready only after it
    // has been configured.
    if (isNamed(info, "requestConfigurations")) askConfiguration(info);
}

void XmppMultiUserChatManagerImpl::askConfiguration(const Info& info) {
    // An owner query with nothing in it asks for the configuration form.
    ask(info, "get", Element("query", kOwner), &XmppMultiUserChatManagerImpl::takeConfiguration);
}

void XmppMultiUserChatManagerImpl::takeConfiguration(Info& info, const Element& answer) {
    if (!errorCondition(answer).empty()) return takeResult(info, answer);
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT, "XMPP: handleMUCConfigForm: " << info.room);
    MultiUserChatConfigurationRequestedEvent event;
    event.dataform =
        XmppAccount::readDataForm(answer.child("query", kOwner).child("x", XmppAccount::kDataForm));
    const auto& form = event.dataform;
    // The same form is told twice, whole in `dataform` and by its parts here, so both have to be
    // filled.
    event.configurations = {form.type, form.instructions, form.title, form.fields};
    fire(info.handle, "XmppMultiUserChatHandler::onMultiUserChatConfigurationRequested",
         &XmppMultiUserChatHandler::onMultiUserChatConfigurationRequested, event);
}

void XmppMultiUserChatManagerImpl::setConfigurations(Info& info,
                                                     const XmppAccount::XmppDataForm& form) {
    trace("setConfigurations", info.handle);
    if (!isNamed(info, "setConfigurations")) return;
    // On success `takeResult` asks the room about itself. That answer clears `isConfiguring` and
    // lets a new room become ready.
    askOwner(info, "set", XmppAccount::submitDataForm(form),
             &XmppMultiUserChatManagerImpl::takeResult);
}

void XmppMultiUserChatManagerImpl::destroyRoom(Info& info, const std::string& reason,
                                               const std::string& alternate,
                                               const std::string& password) {
    trace("destroyRoom", info.handle);
    if (!info.isNamed()) {
        return fireError(info.handle,
                         "XmppMultiUserChatManager::destroyRoom with an invalid handle: " +
                             std::to_string(info.handle));
    }
    // A name without '@' gets the domain of the conference service. While no service is known such
    // a name gives an empty address, and the check below rejects it.
    const Xmpp::Jid next = alternate.empty() ? Xmpp::Jid() : addressOf(alternate);
    if (!alternate.empty() && !next) {
        return fireError(
            info.handle,
            "XmppMultiUserChatManager::destroyRoom with invalid room name: " + alternate);
    }
    Element destroy("destroy");
    destroy.set("jid", next.text());
    if (!reason.empty()) destroy.add(Element("reason").setText(reason));
    if (!password.empty()) destroy.add(Element("password").setText(password));
    // The handle does not end here. A destroyed room sends its occupants an unavailable presence
    // (XEP-0045), and ours makes `takeOwnPresence` leave.
    askOwner(info, "set", std::move(destroy), &XmppMultiUserChatManagerImpl::takeResult);
}

// ---- Invitations

void XmppMultiUserChatManagerImpl::invite(Info& info, const std::string& address,
                                          const std::string& reason) {
    trace("invite", address);
    if (!admits(info, "invite")) return;
    const Xmpp::Jid invitee(address);
    if (!invitee) {
        return fireError(info.handle,
                         "XmppMultiUserChatManager::invite with invalid jid: " + address);
    }
    // Goes by way of the room, which hands it on to the invitee.
    sendInvitation(info.room, "invite", invitee, reason);
}

void XmppMultiUserChatManagerImpl::sendInvitation(const Xmpp::Jid& room, const char* name,
                                                  const Xmpp::Jid& to, const std::string& reason) {
    // Serves invitations and refusals alike: `name` is "invite" or "decline", and `to` is the
    // person meant, while the message itself is addressed to the room.
    Element content(name);
    content.set("to", to.text());
    if (!reason.empty()) content.add(Element("reason").setText(reason));
    Element message("message");
    message.set("to", room.text()).add(Element("x", kMucUser).add(std::move(content)));
    mAccount.stream()->send(std::move(message));
}

/// Whoever has invited most gives way with his oldest one: strangers keep no friends from inviting.
void XmppMultiUserChatManagerImpl::makeRoomForInvitation() {
    // Grouped by bare address, so that somebody with many devices counts as one.
    std::map<Xmpp::Jid, std::vector<XmppMultiUserChatHandle>> pending;  // by who invites
    std::size_t count = 0;
    for (const auto& [room, info] : mRooms) {
        if (!info->invitation) continue;
        pending[info->invitation->from.bare()].push_back(room);
        ++count;
    }
    // Called before the new invitation is added: with 999 waiting nothing happens, and with 1000
    // one goes, so that there are 1000 again afterwards.
    if (count < kMaxInvitations) return;
    // `pending` cannot be empty here, since the count has reached the limit. Among equals the
    // first address in order is chosen.
    const auto most = std::max_element(
        pending.begin(), pending.end(),
        [](const auto& a, const auto& b) { return a.second.size() < b.second.size(); });
    // The application learns of it through `onLocalUserLeft`, with this text as the reason.
    leave(most->second.front(), "too many invitations wait for an answer");
}

// Returns true if the message was an invitation and is dealt with, false if it is something else
// that others may want.
bool XmppMultiUserChatManagerImpl::takeInvitation(const Element& message) {
    const std::string& type = message.attribute("type");
    if (type == "error" || type == "groupchat") return false;
    const Xmpp::Jid sender(message.attribute("from"));
    const Element& x = message.child("x", kMucUser);
    const Element& invite = x.child("invite");
    // Rooms hand invitations on, and some people send them past the room (XEP-0249).
    const bool isFromRoom = invite && sender.resource().empty();
    const Element& direct = message.child("x", kDirectInvitation);
    // A room's own invitation comes from its bare address. A direct one names the room in "jid".
    const Xmpp::Jid room = isFromRoom ? sender : Xmpp::Jid(direct.attribute("jid")).bare();
    // Ordinary messages end here too: with neither kind of invitation in them the address is
    // empty.
    if (room.local().empty()) return false;
    const Xmpp::Jid from = isFromRoom ? Xmpp::Jid(invite.attribute("from")) : sender;
    const std::string& password =
        isFromRoom ? x.child("password").text() : direct.attribute("password");
    // Counts as dealt with, but gets neither a handle nor an event.
    if (password.size() > kLongestPassword) return true;

    Info* info = find(room);
    if (!info) {
        // Must come before `add`: it may end another room, and the new one must not be counted
        // yet.
        makeRoomForInvitation();
        Info& invited = add(mModule.newRoomHandle());
        invited.room = room;
        invited.invitation = {from, password};
        // Observers in the library hear of the handle before the invitation below uses it. The
        // application gets `onNewRoomHandle` only when it accepts.
        tellCreated(invited, room.text());
        info = &invited;
    } else if (isFromRoom && info->invitation) {
        // Only the room itself may replace a waiting invitation. A direct one that comes later
        // leaves the sender and password as they are.
        info->invitation = {from, password};  // the room knows its password best
    } else {
        LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
               "the current user is already in room: " << room);
    }
    // Fired for a known room as well, with the handle it already has.
    MultiUserChatInvitationReceivedEvent event;
    event.room = room.local();
    event.roomjid = room.text();
    event.jid = from.text();
    event.reason = isFromRoom ? invite.defaultChild("reason").text() : direct.attribute("reason");
    event.password = password;
    // An invitation that waited on a server carries a delay stamp.
    Xmpp::stampEvent(
        event, Xmpp::parseXmppDateTime(message.child("delay", Xmpp::kDelay).attribute("stamp")));
    fire(info->handle, "XmppMultiUserChatHandler::onMultiUserChatInvitationReceived",
         &XmppMultiUserChatHandler::onMultiUserChatInvitationReceived, event);
    return true;
}

void XmppMultiUserChatManagerImpl::accept(Info& info, Entry entry) {
    trace("accept", info.handle);
    if (!info.invitation) {
        return fireError(info.handle,
                         "XmppMultiUserChatManager::accept with a non-invited handle: " +
                             std::to_string(info.handle));
    }
    // Copied since `enter` may end the handle, and `info` with it.
    const XmppMultiUserChatHandle handle = info.handle;
    // The invitation's password replaces whatever the caller has put into the entry.
    entry.password = info.invitation->password;
    // False means an unusable nickname. The invitation is kept then, so that accepting can be
    // tried again.
    if (!enter(info, "accept", entry)) return;
    // `enter` also returns true after it has refused and ended the handle, so the room has to be
    // looked up anew.
    if (Info* const entered = find(handle)) {
        entered->invitation.reset();
        tellAddress(*entered);
    }
}

void XmppMultiUserChatManagerImpl::decline(Info& info, const std::string& reason) {
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManager: decline: " << info.handle << " reason " << reason);
    if (info.invitation) {
        sendInvitation(info.room, "decline", info.invitation->from, reason);
        // The handle stays, and so does the name of the room. A second `decline` therefore ends in
        // the error below, with the word "joined".
        return info.invitation.reset();
    }
    fireError(info.handle, "XmppMultiUserChatManager::decline with a " +
                               std::string(info.isNamed() ? "joined" : "non-invited") +
                               " handle: " + std::to_string(info.handle));
}

// ---- What rooms there are

void XmppMultiUserChatManagerImpl::getRoomList() {
    whenDiscovered([this] {
        // No single room is concerned, so a missing service is reported under handle 0. The stream
        // is checked because the connection may be gone by the time discovery is over.
        if (!isServed(0, "getRoomList") || !mAccount.stream()) return;
        Element iq("iq");
        iq.set("type", "get").set("to", mService.text()).add(Element("query", Xmpp::kDiscoItems));
        mAccount.stream()->ask(std::move(iq), [weak = weak_from_this()](const Element& answer) {
            const auto self = weak.lock();
            // A refused request is dropped without an event.
            if (!self || !errorCondition(answer).empty()) return;
            RoomListRetrievedEvent event;
            for (const Element& item : answer.child("query", Xmpp::kDiscoItems).children()) {
                event.rooms.push_back(
                    {item.attribute("jid"), item.attribute("name"), item.attribute("node")});
            }
            // Events that concern no single room are fired under the account's handle.
            self->fire(self->mAccount.handle(), "XmppMultiUserChatHandler::onRoomListRetrieved",
                       &XmppMultiUserChatHandler::onRoomListRetrieved, event);
        });
    });
}

void XmppMultiUserChatManagerImpl::getRoomBookmarks() {
    whenDiscovered([this] {
        // There are no bookmarks before the first connection or after `endAll`, and then the call
        // does nothing.
        if (mBookmarks) mBookmarks->get();
    });
}

void XmppMultiUserChatManagerImpl::setRoomBookmarks(const std::vector<RoomBookmark>& bookmarks) {
    // The list is captured by copy, since the work may run after the caller's vector is gone.
    whenDiscovered([=, this] {
        if (mBookmarks) mBookmarks->set(bookmarks);
    });
}

void XmppMultiUserChatManagerImpl::onBookmarks(const RoomBookmarksReceivedEvent& event) {
    fire(mAccount.handle(), "XmppMultiUserChatHandler::onRoomBookmarksReceived",
         &XmppMultiUserChatHandler::onRoomBookmarksReceived, event);
}

}  // namespace Orvane::XmppMultiUserChat
