/*
 * Declares the engine that keeps the chat rooms of one XMPP account and talks to the server about
 * them. The public methods are the application's requests; the private observer bases bring in
 * connection, discovery, bookmark, composing and timer events. Both sides meet in mRooms, which
 * owns one record per handle, and most methods are passed that record as an Info reference. A room
 * is created under a handle first and entered under the same handle afterwards. Since entering a
 * room or telling it something can erase its record, look it up again by handle before using a
 * reference after such a call.
 */
#pragma once

#include <orvane/XmppIMCommandManager.h>

#include <functional>

#include "AwaitedRepeats.h"
#include "RoomBookmarks.h"
#include "RoomPresence.h"
#include "XmppMultiUserChatHandlerInternal.h"
#include "XmppMultiUserChatInfo.h"
#include "xmpp/account/XmppFeatureModule.h"

namespace Orvane::XmppMultiUserChat {

// Only declared, because the interface's own header has to bring in this engine and including it
// here would close a circle. A reference and a template argument need no more than the name.
class XmppMultiUserChatManagerInterface;

/// The rooms of one account (XEP-0045). A room that ends while it is told something takes its
/// record along.
class XmppMultiUserChatManagerImpl final
    : public std::enable_shared_from_this<XmppMultiUserChatManagerImpl>,
      public XmppAccount::XmppFeatureEngine<XmppMultiUserChatManagerInterface>,
      private XmppAccount::XmppDiscoObserver,
      private RoomBookmarks::Handler,
      private IsComposing::IsComposingManager {
public:
    using Info = XmppMultiUserChatInfo;
    using History = std::vector<XmppMultiUserChatHistoryItem>;

    XmppMultiUserChatManagerImpl(XmppAccount::XmppAccountImpl& account,
                                 XmppMultiUserChatManagerInterface& module);
    ~XmppMultiUserChatManagerImpl();
    // A step apart from the constructor: while that runs, no shared_ptr owns the object yet, so
    // shared_from_this cannot be used there.
    void follow();

    /// Null when there is none.
    Info* find(XmppMultiUserChatHandle room) const;

    // ---- In and out

    void create(XmppMultiUserChatHandle handle, const std::string& room);
    /// For a room that `join` names.
    void create(XmppMultiUserChatHandle handle, bool isInstant);
    // What it takes to enter a room, the same for both joins and for accept. The interface fills
    // it with its own copies before posting the work, so nothing in it refers to the application's
    // strings.
    struct Entry {
        std::string nickname;
        std::string password;
        std::string historyRequester;  ///< "message:20": how much of the past to tell
        History historyToAdd;
    };
    // Takes the handle and not the record, as do the other join and leave. The interface has
    // already found the room under that handle in this engine, since that is how it picks the
    // engine to call.
    void join(XmppMultiUserChatHandle handle, const RoomConfig& config, const Entry& entry);
    void join(XmppMultiUserChatHandle handle, const std::string& room, const Entry& entry);
    // The entry comes by value, so it can be completed here without touching the caller's copy.
    // The interface's accept has no password to give and leaves that field empty.
    void accept(Info& info, Entry entry);
    void decline(Info& info, const std::string& reason);
    void leave(XmppMultiUserChatHandle handle, const std::string& reason);
    void invite(Info& info, const std::string& address, const std::string& reason);

    // ---- Messages

    void sendMessage(Info& info, XmppMultiUserChatMessageHandle message, const std::string& plain,
                     const std::string& html, const std::string& replaces = "");
    // Mind the order: `replaces` stands before the texts here but last in sendMessage. All of them
    // are strings, so a mix-up compiles and would send the id as text.
    void replaceMessage(Info& info, XmppMultiUserChatMessageHandle message,
                        const std::string& replaces, const std::string& plain,
                        const std::string& html);
    void sendReaction(Info& info, XmppMultiUserChatMessageHandle message, const std::string& target,
                      const std::vector<std::string>& reactions);
    void sendRetraction(Info& info, XmppMultiUserChatMessageHandle message,
                        const std::string& target);
    void sendIMCommand(Info& info, XmppMultiUserChatMessageHandle command, int type,
                       const std::string& payload);
    void notifyRead(Info& info, const std::string& id);
    void setComposing(Info& info, int refreshInterval, int idleInterval);

    // ---- Order in a room

    void changeRole(Info& info, const char* operation, const std::string& nickname,
                    XmppMultiUserChatRole role, const std::string& reason);
    // `operation` is the name of the public call. A ban arrives as "ban" with the affiliation
    // Outcast, while changeAffiliation passes its own name and the affiliation the application
    // chose. In changeRole, "kick" comes with the role None in the same way.
    void changeAffiliation(Info& info, const char* operation, const std::string& nickname,
                           XmppMultiUserChatAffiliation affiliation, const std::string& reason);
    // Goes by address where changeAffiliation goes by nickname, so it can also concern somebody
    // who is not in the room and has no nickname there.
    void changeJidAffiliation(Info& info, const std::string& address,
                              XmppMultiUserChatAffiliation affiliation, const std::string& reason);
    void changeNickname(Info& info, const std::string& nickname);
    void changeSubject(Info& info, const std::string& subject);
    void publishPresence(Info& info, XmppRoster::PresenceType type, const std::string& note);
    void requestConfigurations(Info& info);
    void setConfigurations(Info& info, const XmppAccount::XmppDataForm& form);
    void requestList(Info& info, XmppMultiUserChatListType type);
    void setList(Info& info, XmppMultiUserChatListType type,
                 const std::vector<XmppMultiUserChatConfigurationsListItem>& items);
    void destroyRoom(Info& info, const std::string& reason, const std::string& alternate,
                     const std::string& password);

    // ---- What there is

    void getRoomInfo(Info& info);
    // This and the two bookmark calls concern the account and no single room. The interface lets
    // them through only while the account has a stream.
    void getRoomList();
    void getRoomBookmarks();
    void setRoomBookmarks(const std::vector<RoomBookmark>& bookmarks);

private:
    // The ids that onTimer gets back, hence the same underlying type as its parameter. They must
    // stay distinct, as the id is what tells one timer from another.
    enum Timer : unsigned short {
        Inactivity = 10,
        Joining = 11,
        Checking = 12,
        Repeating = 13,
        Knocking = 14,
    };

    // XmppAccountObserver
    void onWillConnect(XmppAccount::XmppAccountImpl& account) override;
    void onSettingsChanged(XmppAccount::XmppAccountImpl& account) override;
    // Both steps of a disconnect call endAll, so it can run twice for a single disconnect and has
    // to cope with rooms that are already gone.
    void onWillDisconnect(XmppAccount::XmppAccountImpl&) override { endAll(); }
    void onDidDisconnect(XmppAccount::XmppAccountImpl&) override { endAll(); }
    // XmppDiscoObserver
    void onServiceDiscovered(const Xmpp::Jid& service, const Xmpp::DiscoInfo& info) override;
    void onServiceDiscoveryCompleted() override;
    // RoomBookmarks::Handler
    void onBookmarks(const RoomBookmarksReceivedEvent& event) override;
    // Bookmarks belong to no room, so the error goes out under handle 0. Room handles are counted
    // from 1, which keeps 0 free for this.
    void onBookmarkError(const std::string& text) override { fireError(0, text); }
    // IsComposingManager
    void sendIsComposingMessage(IsComposing::IsComposingInfo* info, int state, const resip::Mime&,
                                int, const std::tm&) override;
    void onIsComposingStateChanged(IsComposing::IsComposingInfo* info, int state,
                                   const resip::Mime&, const std::tm&) override;
    // The pointer comes back untyped, so a cast here has to match what was given when the timer
    // with this id was started.
    void onTimer(unsigned short id, void* info) override;

    void endAll();
    void tellService();
    /// Runs `work` once it is known which services the server has.
    void whenDiscovered(std::function<void()> work);
    /// Whether rooms are among them; else it is an error of `operation`. Rooms of other servers do
    /// not need that.
    bool isServed(XmppMultiUserChatHandle handle, const char* operation);

    // These say why not.
    void fireError(XmppMultiUserChatHandle room, const std::string& text);
    bool isNamed(const Info& info, const std::string& operation);
    bool admits(const Info& info, const std::string& operation, const std::string& more = "");

    // Rooms
    Info& add(XmppMultiUserChatHandle handle);
    // Stanzas from the server carry addresses and not handles, so they need this second way to a
    // record. The result can be changed although the method is const, since constness does not
    // reach through the pointers in mRooms.
    Info* find(const Xmpp::Jid& room) const;
    Xmpp::Jid addressOf(const std::string& room) const;
    void tellCreated(const Info& info, const std::string& room);
    void tellAddress(const Info& info);
    /// False when the nickname can be none. Afterwards the handle may have ended.
    bool enter(Info& info, const char* operation, const Entry& entry);
    void refuse(const Info& info, const std::string& where);
    void knock(Info& info);
    bool knocksAgain(Info& info, const Xmpp::Element& refusal);
    void awaitEntry(Info& info);
    void giveUpEntry(Info& info);
    void awaitCheck(Info& info);
    void checkVisit(Info& info);
    void configureNewRoom(Info& info);
    void giveUpNewRoom(Info& info);
    void checkReady(Info& info);
    bool takePresence(const Xmpp::Element& presence);
    void takeFarewell(const Xmpp::Jid& from, const RoomPresence& presence);
    void takeOwnPresence(Info& info, const RoomPresence& presence);
    void takeOccupant(Info& info, const std::string& nickname, const RoomPresence& presence);
    void takeError(Info& info, const Xmpp::Element& stanza);

    // Messages
    struct Origin;
    bool takeMessage(const Xmpp::Element& message);
    void takeSubject(Info& info, const Xmpp::Jid& from, const std::string& subject);
    void takeContent(Info& info, const Xmpp::Element& message, const Xmpp::Jid& from);
    void takeReceipts(const Info& info, const Xmpp::Element& message, const Xmpp::Jid& from,
                      const Origin& origin);
    void takeState(Info& info, const Xmpp::Element& message, const Xmpp::Jid& from);
    // Origin is only declared above. That is enough to name it as a result, but its definition
    // must come before this method's body and before calls to it.
    Origin originOf(const Info& info, const Xmpp::Element& message, const Xmpp::Jid& from) const;
    Xmpp::Element messageTo(const Info& info) const;
    void sendContent(Info& info, const char* operation, const SendMessageSuccessEvent& event,
                     const std::string& body, std::vector<Xmpp::Element> content);
    void fail(XmppMultiUserChatHandle room, XmppMultiUserChatMessageHandle message);
    void sendState(Info& info, const std::string& state);
    void addHistory(const Info& info);

    // Invitations
    void sendInvitation(const Xmpp::Jid& room, const char* name, const Xmpp::Jid& to,
                        const std::string& reason);
    void makeRoomForInvitation();
    /// False when the message is none.
    bool takeInvitation(const Xmpp::Element& message);

    // Requests
    using OnAnswer =
        std::function<void(XmppMultiUserChatManagerImpl&, Info&, const Xmpp::Element&)>;
    /// The room, or somebody in it.
    void ask(const Info& info, const char* type, Xmpp::Element payload, OnAnswer onAnswer,
             const Xmpp::Jid& occupant = {});
    // The callback is handed the engine and the record along with the answer. It should not
    // capture the record itself, since the room may end while the request is under way.
    void askOwner(const Info& info, const char* type, Xmpp::Element payload, OnAnswer onAnswer);
    void askInfo(const Info& info);
    void askConfiguration(const Info& info);
    void takeInfo(Info& info, const Xmpp::Element& answer);
    void takeConfiguration(Info& info, const Xmpp::Element& answer);
    void takeResult(Info& info, const Xmpp::Element& answer);
    void changeItem(const Info& info, Xmpp::Element item, const std::string& reason);

    template <typename Member, typename Event>
    void fire(unsigned int handle, const char* name, Member member, const Event& event) {
        fireAbout(handle, name, member, event);
    }

    void awaitRepeat(AwaitedRepeats::Message message, Xmpp::Element element);
    void startRepeatTimer();
    void checkRepeats();
    void tellOutcome(const AwaitedRepeats::Message& message, AwaitedRepeats::Outcome outcome,
                     const char* why);

    // Owns the records. Through the pointers a record keeps its address while other rooms come and
    // go, so an Info reference lasts until its own entry is erased.
    std::map<XmppMultiUserChatHandle, std::unique_ptr<Info>> mRooms;
    AwaitedRepeats mAwaited;
    resip::DeadlineTimer mRepeatTimer;
    std::vector<Xmpp::Subscription> mSubscriptions;
    std::shared_ptr<RoomBookmarks> mBookmarks;  ///< while there is a stream
    Xmpp::Jid mService;                         ///< where the server has its rooms

    // As the settings were when the account connected.
    bool mUsesReceipts = false;
    bool mUsesMarkers = false;
};

}  // namespace Orvane::XmppMultiUserChat
