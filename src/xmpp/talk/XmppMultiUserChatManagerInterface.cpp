/*
 * Turns the application's calls into work for the engine of the right account. Each request copies
 * its arguments, posts a lambda and returns before its outcome is known; when the lambda runs,
 * withAccount finds the engine by account, or withRoom searches the engines for the one that has
 * the room. A call that finds neither ends as an error event and not as a return value. Handles
 * are drawn before posting, so create and the send calls can return them at once. A room must be
 * created before it is joined, because join looks for its handle among the existing rooms.
 */
#include "XmppMultiUserChatManagerInterface.h"

namespace Orvane::XmppMultiUserChat {
namespace {

using Engine = XmppMultiUserChatManagerImpl;
using Info = XmppMultiUserChatInfo;

// The view only refers to the characters inside `value`; the result has its own copy and may
// outlive it. Within the posted lambdas `value` is the lambda's own copy of the argument.
std::string text(const orv::string& value) {
    return std::string(value.view());
}

// Changes the container but not the elements: a vector of orv::string would still hold orv::string
// afterwards, which is why sendReaction converts its texts one by one.
template <typename T>
std::vector<T> copy(const orv::vector<T>& items) {
    return {items.begin(), items.end()};
}

}  // namespace

XmppMultiUserChatManager* XmppMultiUserChatManager::getInterface(Phone* phone) {
    return XmppMultiUserChatManagerInternal::getInternalInterface(phone);
}

// Both getInterface and this end at the same module and differ only in the base class through
// which the caller sees it.
XmppMultiUserChatManagerInternal* XmppMultiUserChatManagerInternal::getInternalInterface(
    Phone* phone) {
    return XmppMultiUserChatManagerInterface::from(phone);
}

// The cast yields null for a null manager and for one that is not this module, and null is then
// the answer in both cases.
XmppMultiUserChatStateManager* XmppMultiUserChatStateManager::getInterface(
    XmppMultiUserChatManager* manager) {
    auto* const module = dynamic_cast<XmppMultiUserChatManagerInterface*>(manager);
    return module ? &module->states() : nullptr;
}

// `accounts` is dereferenced for mCommands, so it must not be null.
XmppMultiUserChatManagerInterface::XmppMultiUserChatManagerInterface(
    PhoneInterface* phone, XmppAccount::XmppAccountInterface* accounts)
    : XmppFeatureModule(
          phone, accounts,
          {"XmppMultiUserChatManager", "XmppMultiUserChatManager", "multi user chat", "with"},
          LogSubsystem::XMPP_GROUPCHAT),
      mCommands(*accounts, LogSubsystem::XMPP_GROUPCHAT) {}

// One counter serves all accounts. withRoom relies on that: it searches every engine for the bare
// number, and two accounts using the same handle would make it stop at the wrong room. The first
// call gives 1, the next 2. The atomic keeps concurrent callers from drawing the same number.
XmppMultiUserChatHandle XmppMultiUserChatManagerInterface::newRoomHandle() {
    static std::atomic<XmppMultiUserChatHandle> next{1};
    return next++;
}

// Counts apart from the rooms, so room 1 and message 1 can exist together; a number alone does not
// tell which of the two it stands for.
XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::newMessageHandle() {
    static std::atomic<XmppMultiUserChatMessageHandle> next{1};
    return next++;
}

// The state object is registered as it is handed out. Asking again registers the same object
// again, so addSdkObserver has to put up with repeats.
XmppMultiUserChatStateImpl& XmppMultiUserChatManagerInterface::states() {
    addSdkObserver(&mStates);
    return mStates;
}

// ---- Finding the engine

/// Posts `work(engine)`.
template <typename Work>
int XmppMultiUserChatManagerInterface::withAccount(XmppAccountHandle account, const char* operation,
                                                   Work work) {
    // Copies `work` and the arguments, because the lambda may run after this method has returned.
    // The result is that of post alone; whether the account was found shows only in the error
    // event.
    return post([=, this] {
        const auto served = accounts().getImpl(account);
        const auto engine = engines().find(account);
        const std::string handle = std::to_string(account);
        // The order matters: `served` may be null and has to be tested before its stream is asked
        // for.
        if (served && served->stream() && engine != engines().end()) {
            // Shares ownership of the engine for as long as the work runs. Should the work lead to
            // the engine's removal from engines(), the object and this pointer both stay valid
            // until it returns.
            const auto kept = engine->second;
            // The work must return nothing. This line sets the lambda's return type, and the error
            // path below runs off the end without a value.
            return work(*kept);
        }
        // Names the first condition that failed, in the order they were tested. For an unknown
        // account 7, getRoomList gives "XmppMultiUserChatManager::getRoomList with invalid account
        // handle: 7"; a known account without a stream gives "before account is connected: 7"
        // instead. The last case remains when only the engine is missing.
        accounts().fireError(operation + (!served ? " with invalid account handle: " + handle
                                          : !served->stream()
                                              ? " before account is connected: " + handle
                                              : " before XmppMultiUserChatManager::setHandler"));
    });
}

/// Posts `work(engine, room)`. `operation` is what an error says was called.
template <typename Work>
int XmppMultiUserChatManagerInterface::withRoom(XmppMultiUserChatHandle muc, const char* operation,
                                                Work work) {
    // The room is looked up when the lambda runs and not when it is posted, so a create posted
    // earlier can have made it by then, and a leave posted earlier can have ended it.
    return post([=, this] {
        for (const auto& [account, engine] : engines()) {
            Info* const info = engine->find(muc);
            if (!info) continue;
            // A copy, since `engine` refers to the entry in the map and would dangle if the work
            // removed that entry. The return on the next line matters as well: the loop never goes
            // on over a map that the work may have changed.
            const auto kept = engine;
            return work(*kept, *info);
        }
        // There is no room to report on, so the error goes out through the accounts. `operation`
        // is the middle of the sentence: kick on an unknown handle 5 reads
        // "XmppMultiUserChatManager::kick called with invalid handle: 5". It is made a std::string
        // because two character arrays cannot be added.
        accounts().fireError("XmppMultiUserChatManager::" + std::string(operation) +
                             " with invalid handle: " + std::to_string(muc));
    });
}

/// Posts `work(engine, room, message)` for a new message.
template <typename Work>
XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::withMessage(
    XmppMultiUserChatHandle muc, const char* operation, Work work) {
    // Drawn before posting, so that the caller has the handle by the time events about the message
    // arrive. It is returned even when the room turns out not to exist; then the number is used up
    // and the error names only the room.
    const XmppMultiUserChatMessageHandle message = newMessageHandle();
    withRoom(muc, operation, [=](Engine& engine, Info& info) { work(engine, info, message); });
    return message;
}

// ---- What there is

int XmppMultiUserChatManagerInterface::getRoomList(XmppAccountHandle account) {
    return withAccount(account, "XmppMultiUserChatManager::getRoomList",
                       [](Engine& engine) { engine.getRoomList(); });
}

int XmppMultiUserChatManagerInterface::setRoomBookmarks(
    XmppAccountHandle account, const orv::vector<RoomBookmark>& bookmarks) {
    // The list is converted while the lambda is made, so the application's vector is needed only
    // until this call returns.
    return withAccount(
        account, "XmppMultiUserChatManager::setRoomBookmarks",
        [bookmarks = copy(bookmarks)](Engine& engine) { engine.setRoomBookmarks(bookmarks); });
}

int XmppMultiUserChatManagerInterface::getRoomBookmarks(XmppAccountHandle account) {
    return withAccount(account, "XmppMultiUserChatManager::getRoomBookmarks",
                       [](Engine& engine) { engine.getRoomBookmarks(); });
}

int XmppMultiUserChatManagerInterface::getRoomInfo(XmppMultiUserChatHandle muc) {
    return withRoom(muc, "getRoomInfo called",
                    [](Engine& engine, Info& info) { engine.getRoomInfo(info); });
}

int XmppMultiUserChatManagerInterface::getRoomsInfo(
    const orv::vector<XmppMultiUserChatHandle>& handles) {
    // Each handle is posted on its own. An unknown one gives its own error and does not hold up
    // the rest, and a handle listed twice is asked about twice. The result is 0 whatever happens,
    // also for an empty list.
    for (const XmppMultiUserChatHandle muc : handles) getRoomInfo(muc);
    return 0;
}

// ---- In and out

template <typename Room>
void XmppMultiUserChatManagerInterface::createRoom(XmppAccountHandle account,
                                                   XmppMultiUserChatHandle muc, const Room& room) {
    // The type of `room` picks the engine's create: std::string for a named room, bool for one
    // that join names later. Pass nothing else. A character array, for example, would turn into
    // bool, because C++ prefers that conversion to building a std::string. If the account is not
    // ready, no record comes about and a later join with this handle fails as invalid.
    withAccount(account, "Creating multi user chat session",
                [=](Engine& engine) { engine.create(muc, room); });
}

XmppMultiUserChatHandle XmppMultiUserChatManagerInterface::create(XmppAccountHandle account,
                                                                  bool instantRoom) {
    // Drawn here so that the log, the posted work and the caller all have the same number. The
    // caller gets it before the engine has made the room.
    const XmppMultiUserChatHandle muc = newRoomHandle();
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManagerInterface::DEPRECATE_createImpl(): "
               << this << " account: " << account << " instantRoom: " << instantRoom
               << " muc: " << muc);
    createRoom(account, muc, instantRoom);
    return muc;
}

XmppMultiUserChatHandle XmppMultiUserChatManagerInterface::create(XmppAccountHandle account,
                                                                  const orv::string& room) {
    const XmppMultiUserChatHandle muc = newRoomHandle();
    LOG_AT(Debug, LogSubsystem::XMPP_GROUPCHAT,
           "XmppMultiUserChatManagerInterface::createImpl(): "
               << this << " account: " << account << " room: " << room << " muc: " << muc);
    // Converted to std::string first, so that createRoom reaches the engine's overload for named
    // rooms.
    createRoom(account, muc, text(room));
    return muc;
}

// Same as create with a name, except that the handle is not given to the caller.
void XmppMultiUserChatManagerInterface::createMultiUserChat(XmppAccountHandle account,
                                                            const orv::string& room) {
    create(account, room);
}

int XmppMultiUserChatManagerInterface::join(
    XmppMultiUserChatHandle muc, const orv::string& room, const orv::string& nickname,
    const orv::string& password, const orv::string& historyRequester,
    const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) {
    // Filled by position: nickname, password, historyRequester, historyToAdd. The first three are
    // all strings, so the compiler would not notice if two of them changed places.
    const Engine::Entry entry{text(nickname), text(password), text(historyRequester),
                              copy(historyToAdd)};
    // withRoom serves here to pick the engine and to make sure that the handle exists. The record
    // it finds is left unused, as the engine's join goes by the handle.
    return withRoom(muc, "join called",
                    [=](Engine& engine, Info&) { engine.join(muc, text(room), entry); });
}

int XmppMultiUserChatManagerInterface::join(
    XmppMultiUserChatHandle muc, RoomConfig config, const orv::string& nickname,
    const orv::string& password, const orv::string& historyRequester,
    const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) {
    const Engine::Entry entry{text(nickname), text(password), text(historyRequester),
                              copy(historyToAdd)};
    // Differs from the join above only in what names the room: the RoomConfig selects the engine's
    // other overload. The lambda holds its own copy of the configuration.
    return withRoom(muc, "join called",
                    [=](Engine& engine, Info&) { engine.join(muc, config, entry); });
}

int XmppMultiUserChatManagerInterface::accept(
    XmppMultiUserChatHandle muc, const orv::string& nickname, const orv::string& historyRequester,
    const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) {
    // The empty braces are the password, which accept does not ask the application for. They must
    // stay, or the history request would slip into the password's place.
    const Engine::Entry entry{text(nickname), {}, text(historyRequester), copy(historyToAdd)};
    return withRoom(muc, "accept called",
                    [=](Engine& engine, Info& info) { engine.accept(info, entry); });
}

int XmppMultiUserChatManagerInterface::decline(XmppMultiUserChatHandle muc,
                                               const orv::string& reason) {
    return withRoom(muc, "decline called",
                    [=](Engine& engine, Info& info) { engine.decline(info, text(reason)); });
}

int XmppMultiUserChatManagerInterface::leave(XmppMultiUserChatHandle muc,
                                             const orv::string& reason) {
    // Passes the handle on, as the engine's leave does its own lookup; the record found here only
    // proves that the room exists.
    return withRoom(muc, "leave called",
                    [=](Engine& engine, Info&) { engine.leave(muc, text(reason)); });
}

int XmppMultiUserChatManagerInterface::destroyRoom(XmppMultiUserChatHandle muc,
                                                   const orv::string& reason,
                                                   const orv::string& alternate,
                                                   const orv::string& password) {
    return withRoom(muc, "destroy called", [=](Engine& engine, Info& info) {
        engine.destroyRoom(info, text(reason), text(alternate), text(password));
    });
}

int XmppMultiUserChatManagerInterface::invite(XmppMultiUserChatHandle muc, const orv::string& jid,
                                              const orv::string& reason) {
    return withRoom(muc, "invite called", [=](Engine& engine, Info& info) {
        engine.invite(info, text(jid), text(reason));
    });
}

// ---- Messages

XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::sendMessage(
    XmppMultiUserChatHandle muc, const orv::string& plain, const orv::string& html) {
    // `auto` stands for the message handle that withMessage drew, the same number that the
    // application gets back.
    return withMessage(muc, "sendMessage called", [=](Engine& engine, Info& info, auto message) {
        engine.sendMessage(info, message, text(plain), text(html));
    });
}

XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::replaceMessage(
    XmppMultiUserChatHandle muc, const orv::string& replaces, const orv::string& plain,
    const orv::string& html) {
    return withMessage(muc, "sendMessage called", [=](Engine& engine, Info& info, auto message) {
        engine.replaceMessage(info, message, text(replaces), text(plain), text(html));
    });
}

XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::sendReaction(
    XmppMultiUserChatHandle muc, const orv::string& target,
    const orv::vector<orv::string>& reactions) {
    std::vector<std::string> texts;
    // The engine wants std::string elements, and copy would keep the orv::string ones. An empty
    // list is passed on as an empty list.
    for (const orv::string& reaction : reactions) texts.push_back(text(reaction));
    return withMessage(muc, "sendReaction called", [=](Engine& engine, Info& info, auto message) {
        engine.sendReaction(info, message, text(target), texts);
    });
}

XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::sendMessageRetraction(
    XmppMultiUserChatHandle muc, const orv::string& target) {
    return withMessage(muc, "sendMessageRetraction called",
                       [=](Engine& engine, Info& info, auto message) {
                           engine.sendRetraction(info, message, text(target));
                       });
}

int XmppMultiUserChatManagerInterface::notifyMessageRead(XmppMultiUserChatHandle muc,
                                                         const orv::string& messageId) {
    return withRoom(muc, "notifyMessageRead",
                    [=](Engine& engine, Info& info) { engine.notifyRead(info, text(messageId)); });
}

int XmppMultiUserChatManagerInterface::setIsComposingMessage(XmppMultiUserChatHandle muc,
                                                             int refreshInterval,
                                                             int idleInterval) {
    return withRoom(muc, "setIsComposingMessage called", [=](Engine& engine, Info& info) {
        engine.setComposing(info, refreshInterval, idleInterval);
    });
}

// ---- Commands. XmppIMCommandManager is the application's way to them.

int XmppMultiUserChatManagerInterface::setHandler(
    XmppAccountHandle account, XmppIMCommand::XmppMultiUserChatIMCommandHandler* handler) {
    // The check is handed over as a callback that answers whether the account has an engine. If it
    // has none, the callback fires the error itself and then answers false.
    return mCommands.set(account, handler, [=, this] {
        if (engines().contains(account)) return true;
        accounts().fireError("XmppMultiUserChatManager::setHandler with invalid account handle: " +
                             std::to_string(account));
        return false;
    });
}

XmppMultiUserChatMessageHandle XmppMultiUserChatManagerInterface::sendIMCommand(
    XmppMultiUserChatHandle muc, int type, const orv::string& payload) {
    // A command draws its handle from the same counter as the messages, so a command and a message
    // do not share a number.
    return withMessage(muc, "sendIMCommand", [=](Engine& engine, Info& info, auto command) {
        engine.sendIMCommand(info, command, type, text(payload));
    });
}

// ---- Order

int XmppMultiUserChatManagerInterface::kick(XmppMultiUserChatHandle muc,
                                            const orv::string& nickname,
                                            const orv::string& reason) {
    // A kick is a change of role to None, which in XEP-0045 puts the occupant out of the room but
    // does not keep them from coming back. The operation's name goes along to tell it from a plain
    // changeRole.
    return withRoom(muc, "kick called", [=](Engine& engine, Info& info) {
        engine.changeRole(info, "kick", text(nickname), XmppMultiUserChatRole_None, text(reason));
    });
}

int XmppMultiUserChatManagerInterface::changeRole(XmppMultiUserChatHandle muc,
                                                  const orv::string& nickname,
                                                  const XmppMultiUserChatRole& role,
                                                  const orv::string& reason) {
    // Although `role` is a reference, the lambda captures its value, so the caller's variable may
    // change or vanish after this call.
    return withRoom(muc, "changeRole", [=](Engine& engine, Info& info) {
        engine.changeRole(info, "changeRole", text(nickname), role, text(reason));
    });
}

int XmppMultiUserChatManagerInterface::ban(XmppMultiUserChatHandle muc, const orv::string& nickname,
                                           const orv::string& reason) {
    // A ban changes the affiliation, not the role as a kick does. In XEP-0045 an affiliation lasts
    // beyond the visit, so an outcast stays shut out until it is changed again.
    return withRoom(muc, "ban called", [=](Engine& engine, Info& info) {
        engine.changeAffiliation(info, "ban", text(nickname), XmppMultiUserChatAffiliation_Outcast,
                                 text(reason));
    });
}

int XmppMultiUserChatManagerInterface::changeAffiliation(
    XmppMultiUserChatHandle muc, const orv::string& nickname,
    const XmppMultiUserChatAffiliation& affiliation, const orv::string& reason) {
    return withRoom(muc, "changeAffiliation called", [=](Engine& engine, Info& info) {
        engine.changeAffiliation(info, "changeAffiliation", text(nickname), affiliation,
                                 text(reason));
    });
}

int XmppMultiUserChatManagerInterface::changeJidAffiliation(
    XmppMultiUserChatHandle muc, const orv::string& jid,
    const XmppMultiUserChatAffiliation& affiliation, const orv::string& reason) {
    return withRoom(muc, "changeAffiliation called", [=](Engine& engine, Info& info) {
        engine.changeJidAffiliation(info, text(jid), affiliation, text(reason));
    });
}

int XmppMultiUserChatManagerInterface::publishPresence(XmppMultiUserChatHandle muc,
                                                       XmppRoster::PresenceType presence,
                                                       const orv::string& note) {
    return withRoom(muc, "publishPresence called", [=](Engine& engine, Info& info) {
        engine.publishPresence(info, presence, text(note));
    });
}

int XmppMultiUserChatManagerInterface::changeNickname(XmppMultiUserChatHandle muc,
                                                      const orv::string& nickname) {
    return withRoom(muc, "changeNickname called", [=](Engine& engine, Info& info) {
        engine.changeNickname(info, text(nickname));
    });
}

int XmppMultiUserChatManagerInterface::changeSubject(XmppMultiUserChatHandle muc,
                                                     const orv::string& subject) {
    return withRoom(muc, "changeSubject called",
                    [=](Engine& engine, Info& info) { engine.changeSubject(info, text(subject)); });
}

int XmppMultiUserChatManagerInterface::requestConfigurations(XmppMultiUserChatHandle muc) {
    return withRoom(muc, "requestConfigurations",
                    [](Engine& engine, Info& info) { engine.requestConfigurations(info); });
}

int XmppMultiUserChatManagerInterface::setConfigurations(
    XmppMultiUserChatHandle muc, const XmppMultiUserChatConfigurations& configurations) {
    // Repacks the fields by position, in the order type, instructions, title, items, and leaves
    // the posting to the overload below. The form made here is a temporary; the lambda there
    // captures a copy, so it may end with this statement.
    return setConfigurations(
        muc, XmppAccount::XmppDataForm{configurations.type, configurations.instructions,
                                       configurations.title, configurations.items});
}

int XmppMultiUserChatManagerInterface::setConfigurations(
    XmppMultiUserChatHandle muc, const XmppAccount::XmppDataForm& dataform) {
    return withRoom(muc, "setConfiguration",
                    [=](Engine& engine, Info& info) { engine.setConfigurations(info, dataform); });
}

int XmppMultiUserChatManagerInterface::requestList(XmppMultiUserChatHandle muc,
                                                   XmppMultiUserChatListType type) {
    return withRoom(muc, "requestOwnerList",
                    [=](Engine& engine, Info& info) { engine.requestList(info, type); });
}

int XmppMultiUserChatManagerInterface::setList(
    XmppMultiUserChatHandle muc, XmppMultiUserChatListType type,
    const orv::vector<XmppMultiUserChatConfigurationsListItem>& items) {
    // On the right `items` is the parameter, inside the lambda it is the converted std::vector.
    // The capture thus replaces the one that [=] would make, and the orv::vector is not copied
    // along.
    return withRoom(muc, "setOwnerList", [=, items = copy(items)](Engine& engine, Info& info) {
        engine.setList(info, type, items);
    });
}

}  // namespace Orvane::XmppMultiUserChat
