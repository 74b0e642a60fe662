/*
 * Declares the module that answers the calls of XmppMultiUserChatManager, and adds what other
 * modules and the account engines need. Calls of the public interface name an account or a room by
 * handle; the engines, XmppMultiUserChatManagerImpl, do the work and come back here for fresh
 * message handles and for the way to the IM command handlers. Events therefore have two routes:
 * those about rooms go to XmppMultiUserChatHandler, those about IM commands go through mCommands.
 * The remembered room states live here as well and are cleared when their account goes.
 */
#pragma once

#include <orvane/XmppMultiUserChatManager.h>

#include "XmppIMCommandHandlers.h"
#include "XmppMultiUserChatManagerImpl.h"
#include "XmppMultiUserChatStateImpl.h"

namespace Orvane::XmppMultiUserChat {

/// The module behind XmppMultiUserChatManager.
class XmppMultiUserChatManagerInterface final
    : public XmppAccount::XmppFeatureModule<XmppMultiUserChatManagerInterface,
                                            XmppMultiUserChatManagerImpl, XmppMultiUserChatHandler,
                                            XmppMultiUserChatManagerInternal> {
public:
    using Commands =
        XmppIMCommand::XmppIMCommandHandlers<XmppIMCommand::XmppMultiUserChatIMCommandHandler>;

    XmppMultiUserChatManagerInterface(PhoneInterface* phone,
                                      XmppAccount::XmppAccountInterface* accounts);
    /// The module itself.
    static XmppMultiUserChatManagerInterface* from(Phone* phone) {
        return get(phone, "XmppMultiUserChatManagerInterface");
    }

    // ---- For other modules. See EventHandler.

    void addSdkObserver(XmppMultiUserChatHandlerInternal* observer) {
        events().addSdkObserver(observer);
    }
    void removeSdkObserver(XmppMultiUserChatHandlerInternal* observer) {
        events().removeSdkObserver(observer);
    }
    // IM commands have a handler type of their own, so this stands beside the inherited
    // setHandler. Declaring the name here hides the inherited one, which is why a
    // using-declaration further down brings it back.
    int setHandler(XmppAccountHandle account,
                   XmppIMCommand::XmppMultiUserChatIMCommandHandler* handler);
    // The handle comes back at once, the outcome later: onMultiUserChatIMCommandSent with the same
    // handle on success, an error event with the handle in its text on failure. See tellOutcome.
    XmppMultiUserChatMessageHandle sendIMCommand(XmppMultiUserChatHandle muc, int type,
                                                 const orv::string& payload);
    /// Remembers rooms from now on.
    XmppMultiUserChatStateImpl& states();

    // ---- For the engines

    /// Unique in the process.
    static XmppMultiUserChatHandle newRoomHandle();
    // Not for sent messages alone: takeContent draws a handle here for each incoming message,
    // reaction and retraction it reports, so both directions share one supply of numbers.
    static XmppMultiUserChatMessageHandle newMessageHandle();
    // The engines fire through this when a command has come in (takeContent) or has gone out
    // (tellOutcome).
    Commands& commands() { return mCommands; }
    using XmppFeatureModule::post;
    // The base class knows nothing of mStates, so the account has to be forgotten there in a
    // second step.
    void onAccountGone(XmppAccountHandle account) {
        XmppFeatureModule::onAccountGone(account);
        mStates.forget(account);
    }

    // ---- XmppMultiUserChatManager

    using XmppFeatureModule::setHandler;
    int getRoomList(XmppAccountHandle account) override;
    int setRoomBookmarks(XmppAccountHandle account,
                         const orv::vector<RoomBookmark>& bookmarks) override;
    int getRoomBookmarks(XmppAccountHandle account) override;
    // The two forms differ in bool against string. Pass a real orv::string for a room name: a bare
    // literal turns into bool by a standard conversion, which wins over a conversion to a class,
    // and would choose this form.
    XmppMultiUserChatHandle create(XmppAccountHandle account, bool instantRoom) override;
    XmppMultiUserChatHandle create(XmppAccountHandle account, const orv::string& room) override;
    int destroyRoom(XmppMultiUserChatHandle muc, const orv::string& reason,
                    const orv::string& alternate, const orv::string& password) override;
    int getRoomInfo(XmppMultiUserChatHandle muc) override;
    int getRoomsInfo(const orv::vector<XmppMultiUserChatHandle>& handles) override;
    // The engine repeats history items in the room as one message each. An item with no valid
    // sender, or with neither plain text nor HTML, is left out; see addHistory.
    int accept(XmppMultiUserChatHandle muc, const orv::string& nickname,
               const orv::string& historyRequester,
               const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override;
    int decline(XmppMultiUserChatHandle muc, const orv::string& reason) override;
    int join(XmppMultiUserChatHandle muc, const orv::string& room, const orv::string& nickname,
             const orv::string& password, const orv::string& historyRequester,
             const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override;
    int join(XmppMultiUserChatHandle muc, RoomConfig config, const orv::string& nickname,
             const orv::string& password, const orv::string& historyRequester,
             const orv::vector<XmppMultiUserChatHistoryItem>& historyToAdd) override;
    int leave(XmppMultiUserChatHandle muc, const orv::string& reason) override;
    // With both texts empty nothing is sent, and onSendMessageFailure follows for the returned
    // handle.
    XmppMultiUserChatMessageHandle sendMessage(XmppMultiUserChatHandle muc,
                                               const orv::string& plain,
                                               const orv::string& html) override;
    // By XEP-0444 a new list takes the place of the sender's earlier one, so pass the complete
    // set. An empty target ends in onSendMessageFailure.
    XmppMultiUserChatMessageHandle sendReaction(XmppMultiUserChatHandle muc,
                                                const orv::string& target,
                                                const orv::vector<orv::string>& reactions) override;
    XmppMultiUserChatMessageHandle sendMessageRetraction(XmppMultiUserChatHandle muc,
                                                         const orv::string& target) override;
    // This feeds the typing state machine; the notices to the room follow from its changes of
    // state, in sendIsComposingMessage.
    int setIsComposingMessage(XmppMultiUserChatHandle muc, int refreshInterval,
                              int idleInterval) override;
    int publishPresence(XmppMultiUserChatHandle muc, XmppRoster::PresenceType presence,
                        const orv::string& note) override;
    int changeNickname(XmppMultiUserChatHandle muc, const orv::string& nickname) override;
    int changeSubject(XmppMultiUserChatHandle muc, const orv::string& subject) override;
    int invite(XmppMultiUserChatHandle muc, const orv::string& jid,
               const orv::string& reason) override;
    int kick(XmppMultiUserChatHandle muc, const orv::string& nickname,
             const orv::string& reason) override;
    int ban(XmppMultiUserChatHandle muc, const orv::string& nickname,
            const orv::string& reason) override;
    int changeAffiliation(XmppMultiUserChatHandle muc, const orv::string& nickname,
                          const XmppMultiUserChatAffiliation& affiliation,
                          const orv::string& reason) override;
    int changeJidAffiliation(XmppMultiUserChatHandle muc, const orv::string& jid,
                             const XmppMultiUserChatAffiliation& affiliation,
                             const orv::string& reason) override;
    int changeRole(XmppMultiUserChatHandle muc, const orv::string& nickname,
                   const XmppMultiUserChatRole& role, const orv::string& reason) override;
    int requestConfigurations(XmppMultiUserChatHandle muc) override;
    int setConfigurations(XmppMultiUserChatHandle muc,
                          const XmppMultiUserChatConfigurations& configurations) override;
    int setConfigurations(XmppMultiUserChatHandle muc,
                          const XmppAccount::XmppDataForm& dataform) override;
    int requestList(XmppMultiUserChatHandle muc, XmppMultiUserChatListType type) override;
    int setList(XmppMultiUserChatHandle muc, XmppMultiUserChatListType type,
                const orv::vector<XmppMultiUserChatConfigurationsListItem>& items) override;
    // Takes the messageId as the event gave it, also where takeContent has lengthened a short one;
    // notifyRead cuts it back.
    int notifyMessageRead(XmppMultiUserChatHandle muc, const orv::string& messageId) override;
    // An empty `replaces` leads to an error event and not to onSendMessageFailure, so no outcome
    // arrives for the handle in that case.
    XmppMultiUserChatMessageHandle replaceMessage(XmppMultiUserChatHandle muc,
                                                  const orv::string& replaces,
                                                  const orv::string& plain,
                                                  const orv::string& html) override;
    void createMultiUserChat(XmppAccountHandle account, const orv::string& room) override;

private:
    // These templates have no body here, so they can be used just where their definitions are
    // visible.
    template <typename Work>
    int withAccount(XmppAccountHandle account, const char* operation, Work work);
    template <typename Room>
    void createRoom(XmppAccountHandle account, XmppMultiUserChatHandle muc, const Room& room);
    template <typename Work>
    int withRoom(XmppMultiUserChatHandle muc, const char* operation, Work work);
    template <typename Work>
    XmppMultiUserChatMessageHandle withMessage(XmppMultiUserChatHandle muc, const char* operation,
                                               Work work);

    // Separate from the handlers behind events(): one account can have a handler for rooms and
    // another for commands.
    Commands mCommands;
    // Handed out by reference through states(), so nobody may hold on to it longer than the module
    // lives.
    XmppMultiUserChatStateImpl mStates;
};

}  // namespace Orvane::XmppMultiUserChat
