#pragma once

#include <orvane/XmppMultiUserChatHandler.h>

namespace Orvane {

class Phone;

namespace XmppMultiUserChat {

/// Rooms in which many people talk.
///
///     rooms->setHandler(account, &handler);
///     // once the account is connected
///     const auto room = rooms->create(account, "kitchen@rooms.example.org");
///     rooms->join(room, RoomConfig{true, true}, "Alice", "", "", {});
///
/// onMultiUserChatReady says that one may talk. A new room without `isInstant` first wants its
/// configuration: answer onMultiUserChatConfigurationRequested with `setConfigurations`. All rooms
/// end with the connection, unless it is resumed.
///
/// `historyRequester` says how much the room tells of its past: "message:20", "char:1000",
/// "seconds:3600" or "since:1700000000" (seconds since 1970); "": what the room thinks fit. What is
/// in `historyToAdd` is told to the room, as said by others before; it is believed of owners and
/// admins.
///
/// Any thread may call. Calls return at once and are carried out in their order on the phone's own
/// thread; one with a handle that does not exist is reported to the phone's error handler.
class ORVANE_API XmppMultiUserChatManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppMultiUserChatManager* getInterface(Phone* phone);

    virtual int setHandler(XmppAccountHandle account, XmppMultiUserChatHandler* handler) = 0;

    // ---- What there is

    virtual int getRoomList(XmppAccountHandle account) = 0;
    /// Replaces all bookmarks of rooms.
    virtual int setRoomBookmarks(XmppAccountHandle account,
                                 const orv::vector<RoomBookmark>& bookmarks) = 0;
    virtual int getRoomBookmarks(XmppAccountHandle account) = 0;

    // ---- In and out

    /// The older form, for the older `join`.
    virtual XmppMultiUserChatHandle create(XmppAccountHandle account, bool instantRoom) = 0;
    /// A handle for a room, which need not exist yet. A name without "@" is one of the rooms of the
    /// account's own server.
    virtual XmppMultiUserChatHandle create(XmppAccountHandle account, const orv::string& room) = 0;
    /// Without it, a literal would be a `bool`.
    XmppMultiUserChatHandle create(XmppAccountHandle account, const char* room) {
        return create(account, orv::string(room));
    }
    virtual int destroyRoom(XmppMultiUserChatHandle muc, const orv::string& reason,
                            const orv::string& alternate, const orv::string& password) = 0;
    virtual int getRoomInfo(XmppMultiUserChatHandle muc) = 0;
    virtual int getRoomsInfo(const orv::vector<XmppMultiUserChatHandle>& handles) = 0;
    /// Follows an invitation: its handle is that of onMultiUserChatInvitationReceived.
    virtual int accept(XmppMultiUserChatHandle muc, const orv::string& nickname,
                       const orv::string& historyRequester,
                       const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) = 0;
    /// Call `leave` with the handle as well, before you accept another invitation to that room.
    virtual int decline(XmppMultiUserChatHandle muc, const orv::string& reason) = 0;
    /// A handle is good for one visit: to join with it once more leaves the room.
    virtual int join(XmppMultiUserChatHandle muc, const orv::string& room,
                     const orv::string& nickname, const orv::string& password,
                     const orv::string& historyRequester,
                     const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) = 0;
    virtual int join(XmppMultiUserChatHandle muc, RoomConfig config, const orv::string& nickname,
                     const orv::string& password, const orv::string& historyRequester,
                     const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) = 0;
    virtual int leave(XmppMultiUserChatHandle muc, const orv::string& reason) = 0;

    // ---- Talk. These return the message's handle. onSendMessageSuccess: the room has repeated it
    // to all who are in it. onSendMessageFailure: it has been refused, or the visit or the
    // connection has ended before that, or the room has kept silent for five minutes; it may come
    // after onLocalUserLeft. What is written to a room that has ended already has no outcome but an
    // error of the phone.

    virtual XmppMultiUserChatMessageHandle sendMessage(XmppMultiUserChatHandle muc,
                                                       const orv::string& plain,
                                                       const orv::string& html) = 0;
    /// `target` is the `stanzaId` of a message, here and in `sendMessageRetraction`.
    virtual XmppMultiUserChatMessageHandle sendReaction(
        XmppMultiUserChatHandle muc, const orv::string& target,
        const orv::vector<orv::string>& reactions) = 0;
    virtual XmppMultiUserChatMessageHandle sendMessageRetraction(XmppMultiUserChatHandle muc,
                                                                 const orv::string& target) = 0;

    virtual int setIsComposingMessage(XmppMultiUserChatHandle muc, int refreshInterval,
                                      int idleInterval) = 0;
    virtual int publishPresence(XmppMultiUserChatHandle muc, XmppRoster::PresenceType presence,
                                const orv::string& note) = 0;
    virtual int changeNickname(XmppMultiUserChatHandle muc, const orv::string& nickname) = 0;
    virtual int changeSubject(XmppMultiUserChatHandle muc, const orv::string& subject) = 0;
    virtual int invite(XmppMultiUserChatHandle muc, const orv::string& jid,
                       const orv::string& reason) = 0;

    // ---- Order

    virtual int kick(XmppMultiUserChatHandle muc, const orv::string& nickname,
                     const orv::string& reason) = 0;
    virtual int ban(XmppMultiUserChatHandle muc, const orv::string& nickname,
                    const orv::string& reason) = 0;
    virtual int changeAffiliation(XmppMultiUserChatHandle muc, const orv::string& nickname,
                                  const XmppMultiUserChatAffiliation& affiliation,
                                  const orv::string& reason) = 0;
    virtual int changeJidAffiliation(XmppMultiUserChatHandle muc, const orv::string& jid,
                                     const XmppMultiUserChatAffiliation& affiliation,
                                     const orv::string& reason) = 0;
    virtual int changeRole(XmppMultiUserChatHandle muc, const orv::string& nickname,
                           const XmppMultiUserChatRole& role, const orv::string& reason) = 0;
    virtual int requestConfigurations(XmppMultiUserChatHandle muc) = 0;
    virtual int setConfigurations(XmppMultiUserChatHandle muc,
                                  const XmppMultiUserChatConfigurations& configurations) = 0;
    virtual int setConfigurations(XmppMultiUserChatHandle muc,
                                  const XmppAccount::XmppDataForm& dataform) = 0;
    virtual int requestList(XmppMultiUserChatHandle muc, XmppMultiUserChatListType type) = 0;
    virtual int setList(XmppMultiUserChatHandle muc, XmppMultiUserChatListType type,
                        const orv::vector<XmppMultiUserChatConfigurationsListItem>& items) = 0;

    virtual int notifyMessageRead(XmppMultiUserChatHandle muc, const orv::string& messageId) = 0;
    /// Corrects the message whose `messageId` is `replaces`.
    virtual XmppMultiUserChatMessageHandle replaceMessage(XmppMultiUserChatHandle muc,
                                                          const orv::string& replaces,
                                                          const orv::string& plain,
                                                          const orv::string& html) = 0;

protected:
    virtual ~XmppMultiUserChatManager() = default;
};

/// What programs that know more of the library can do with rooms.
class ORVANE_API XmppMultiUserChatManagerInternal : public XmppMultiUserChatManager {
public:
    static XmppMultiUserChatManagerInternal* getInternalInterface(Phone* phone);

    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;
    /// Like `create`; internal observers hear the handle.
    virtual void createMultiUserChat(XmppAccountHandle account, const orv::string& room) = 0;
};

}  // namespace XmppMultiUserChat
}  // namespace Orvane
