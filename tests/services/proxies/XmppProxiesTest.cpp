/*
 * Holds what five proxies say to a mock server, and what they hear from it, against text files.
 * Each test calls the operations with made-up arguments, sets an app as handler, lets the server
 * send events, runs them until the expected number has come and then compares the whole text with
 * its file. The text grows in the order of calls and events, and the count runs on from the start
 * of a test, so neither can be rearranged freely. All the tests run their events through the
 * account proxy. What does not suit a file, such as a new handle or an encoded password, is
 * checked directly.
 */
#include <orvane/XmppAccountManagerJsonProxy.h>

#include "Transcript.h"
#include "services/proxies/XmppChatJsonRecords.h"
#include "services/proxies/XmppMultiUserChatJsonRecords.h"
#include "services/proxies/XmppRosterJsonRecords.h"
#include "services/proxies/XmppVCardJsonRecords.h"

namespace Orvane {
namespace {

using JsonApi::Transcript;
using JsonApi::with;

// The account under which app is set as handler, except in the test of the cards, where it is 1.
// Chats, rooms and rosters are created for this account, so that events which name only their
// handles still reach app.
constexpr unsigned kAccount = 7;

// Sends one event with its record under "args" and its handle beside that. The semicolon is part
// of the macro, because a list sets its entries one after another with nothing between them. Each
// test defines its own TELL upon this, since the handle differs from test to test.
#define TELL_OF(handle, name, Event) transcript.tell<Event>(#name, "args", handle);

// Six events, which with the hand-written onAccountState make the 7 that the test awaits. Who adds
// an entry must raise that number and add a line to XmppAccount.txt at the same place, for the
// events are sent in the order of the list.
#define ACCOUNT_EVENTS(EVENT)                                    \
    EVENT(onAccountStatusChanged, XmppAccountStatusChangedEvent) \
    EVENT(onError, ErrorEvent)                                   \
    EVENT(onEntityTime, EntityTimeEvent)                         \
    EVENT(onEntityFeature, EntityFeatureEvent)                   \
    EVENT(onStreamManagementState, StreamManagementStateEvent)   \
    EVENT(onPrivateStorageData, PrivateStorageDataEvent)

// The calls come first, while no handler is set, and the events after them. The state of the
// accounts is sent last and by hand, because it gives back the very settings that create has sent
// just before.
TEST(XmppAccountJsonProxy, SaysAndHears) {
    using namespace XmppAccount;
    using Proxy = XmppAccountManagerJsonProxy;
    // The constructor connects the phone to the mock server. The name goes into the moduleId of
    // the events that tell sends, so with a wrong one nothing would be heard and await would run
    // for its full ten seconds before it fails.
    Transcript transcript("XmppAccountManagerJsonProxy");
    auto* const accounts = Proxy::getInterface(transcript.remote.phone);
    // One object hears both the events of an account and those about the proxy's state. It is
    // declared after transcript and therefore destroyed before the phone in there, which is why
    // the handlers are taken back with nullptr at the end.
    struct App : XmppAccountHandler, XmppAccountJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        // Each entry becomes an override that passes its event to the transcript under its own
        // name. The compiler refuses an entry whose name or event type the handler does not have.
        ACCOUNT_EVENTS(HEARS)
        int onAccountState(int, const JsonProxyAccountStateEvent& event) override {
            return transcript.hear("onAccountState", event);
        }
        Transcript& transcript;
    } app(transcript);

    // The made-up values start at 1 again for each call, so an operation whose first argument is a
    // handle sends 1 for it, and a call that is added or removed changes no line but its own.
    transcript.call(accounts, &Proxy::configureDefaultAccountSettings);
    transcript.call(accounts, &Proxy::applySettings);
    transcript.call(accounts, &Proxy::publishPresence);
    transcript.call(accounts, &Proxy::publishCannedPresence);
    transcript.call(accounts, &Proxy::enable);
    transcript.call(accounts, &Proxy::disable);
    transcript.call(accounts, &Proxy::destroy);
    transcript.call(accounts, &Proxy::setNetworkRestriction);
    transcript.call(accounts, &Proxy::blockIncomingPresence);
    transcript.call(accounts, &Proxy::setInactive);
    transcript.call(accounts, &Proxy::setHibernationState);
    transcript.call(accounts, &Proxy::getEntityTime);
    transcript.call(accounts, &Proxy::enableNotification);
    transcript.call(accounts, &Proxy::disableNotification);
    transcript.call(accounts, &Proxy::getPrivateStorageData);
    transcript.call(accounts, &Proxy::setPrivateStorageData);
    transcript.call(accounts, &Proxy::requestStateAllAccounts);

    accounts->setHandler(kAccount, &app);
    // Setting a handler says release false, and taking it back, as at the end of this test, says
    // true.
    EXPECT_EQ(transcript.server.next("setHandler")["functionObject"]["release"], false);
    accounts->setStateHandler(&app);
// The extra parentheses keep the comma inside the braces from splitting the first argument of
// TELL_OF.
#define TELL(name, Event) TELL_OF((MockService::Json{{"account", kAccount}}), name, Event)
    ACCOUNT_EVENTS(TELL)
#undef TELL
    // The form in which the password crosses ends here.
    XmppAccountSettings settings;
    settings.username = "alice";
    settings.password = "secret";
    const unsigned account = accounts->create(settings);
    // create goes out under another name than its own. The message already holds the handle that
    // create has returned, so the handle is made on this side and not by the server.
    const auto created = transcript.server.next("createWithSettings")["functionObject"];
    EXPECT_EQ(created["account"], account);
    // The password does not cross as it was set, but in an encoded form. The server sends the same
    // settings back below, so what create writes is also what the proxy has to read.
    EXPECT_EQ(created["settings"]["password"], "WVe6iHyfPX1fGkItK63SME==");
    // TELL would make up the settings, while this event must carry those from create. The state is
    // a list, here with the single account 5.
    transcript.server.send(
        {{"moduleId", "XmppAccountManagerJsonProxy"},
         {"functionObject",
          {{"functionName", "onAccountState"},
           {"args", {{"accountState", {{{"account", 5}, {"settings", created["settings"]}}}}}}}}});
    // Six events from the list and one state. The text may be compared only after this, since an
    // event is written when process runs it and not when the server sends it.
    transcript.await(accounts, 7);
    transcript.expect("XmppAccount.txt");

    accounts->setHandler(kAccount, nullptr);
    EXPECT_EQ(transcript.server.next("setHandler")["functionObject"]["release"], true);
    accounts->setStateHandler(nullptr);
    orv::vector<XmppAccountSettings> provisioned;
    // The provisioning text is handed in directly, so the server has no part in this. The list has
    // one entry, and its settings lie a level deeper, under xmppAccountSettings.
    accounts->decodeProvisioningResponse(
        R"({"xmppAccount": [{"xmppAccountSettings": {"username": "bob"}}]})", provisioned);
    // This has to be an ASSERT, because with an empty list the next line would read an element
    // that is not there.
    ASSERT_EQ(provisioned.size(), 1u);
    EXPECT_EQ(provisioned[0].username.view(), "bob");
}

// onChatEnded has to stay last. Once a chat has ended, an event like onIsComposingMessage is held
// back, so an entry behind it could go unheard and the count in await would not be reached.
#define CHAT_EVENTS(EVENT)                                   \
    EVENT(onNewMessage, NewMessageEvent)                     \
    EVENT(onNewOutboundMessage, NewMessageEvent)             \
    EVENT(onNewReaction, NewReactionEvent)                   \
    EVENT(onIsComposingMessage, IsComposingMessageEvent)     \
    EVENT(onSendMessageSuccess, SendMessageSuccessEvent)     \
    EVENT(onSendMessageFailure, SendMessageFailureEvent)     \
    EVENT(onMessageDelivered, MessageDeliveredEvent)         \
    EVENT(onMessageDeliveryError, MessageDeliveryErrorEvent) \
    EVENT(onMessageDisplayed, MessageDisplayedEvent)         \
    EVENT(onChatEnded, ChatEndedEvent)

// Deals with two chats. One is created on this side, and its events go through TELL with nothing
// but the chat as handle. The other, number 9, is begun by the peer, so its events are sent by
// hand and name the account to which it belongs.
TEST(XmppChatJsonProxy, SaysAndHears) {
    using namespace XmppChat;
    using Proxy = XmppChatManagerJsonProxy;
    Transcript transcript("XmppChatManagerJsonProxy");
    // The account proxy serves two ends here: await runs the events of the chats through its
    // process, and the addresses of synced messages are built from the settings given to it.
    auto* const accounts =
        XmppAccount::XmppAccountManagerJsonProxy::getInterface(transcript.remote.phone);
    auto* const chats = Proxy::getInterface(transcript.remote.phone);
    struct App : XmppChatHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        CHAT_EVENTS(HEARS)
        HEARS(onNewChat, NewChatEvent)
        HEARS(onValidateChatHandleResult, ValidateChatHandleEvent)
        Transcript& transcript;
    } app(transcript);
    using Chat = XmppChatHandle;
    using Message = XmppChatMessageHandle;

    transcript.call(chats, &Proxy::addParticipant);
    transcript.call(chats, &Proxy::start);
    transcript.call(chats, &Proxy::end);
    transcript.call(chats, &Proxy::accept);
    transcript.call(chats, &Proxy::reject);
    transcript.call(chats, &Proxy::validateChatHandle);
    // Two forms exist of each of these operations, so the parameter types have to pick one. The
    // form with a status as well returns a new handle and is therefore written with make further
    // down.
    transcript.call(chats, with<Chat, Message>(&Proxy::notifyMessageDelivered));
    transcript.call(chats, with<Chat, Message>(&Proxy::notifyMessageDisplayed));
    transcript.call(chats, &Proxy::setIsComposingMessage);
    // make puts "new" where the message holds the returned handle, so the text does not depend on
    // the number that the proxy gives out.
    transcript.make({"createChat"}, chats, &Proxy::createChat);
    // One call sends two messages. make takes them by name, createMessage before sendMessage, and
    // looks for the new handle in both.
    transcript.make({"createMessage", "sendMessage"}, chats, &Proxy::sendMessage);
    transcript.make({"replaceMessage"}, chats, &Proxy::replaceMessage);
    transcript.make({"sendReaction"}, chats, &Proxy::sendReaction);
    transcript.make({"sendMessageRetraction"}, chats, &Proxy::sendMessageRetraction);
    transcript.make({"notifyMessageDelivered"}, chats,
                    with<Chat, Message, MessageDeliveryStatus>(&Proxy::notifyMessageDelivered));
    transcript.make({"notifyMessageDisplayed"}, chats,
                    with<Chat, Message, MessageDisplayStatus>(&Proxy::notifyMessageDisplayed));

    chats->setHandler(kAccount, &app);
    transcript.server.next("setHandler");
    // A chat of our own is known at once.
    const Chat chat = chats->createChat(kAccount);
    // The server has sent no answer, yet it is told the handle: the proxy makes it and ties it to
    // kAccount. That tie is how the events below, which have only the chat beside their record,
    // find app.
    EXPECT_EQ(transcript.server.next("createChat")["functionObject"]["chat"], chat);
    const MockService::Json about{{"chat", chat}};
#define TELL(name, Event) TELL_OF(about, name, Event)
    CHAT_EVENTS(TELL)
    // Of a chat that has ended, what becomes of its messages is heard, and nothing else.
    TELL(onIsComposingMessage, IsComposingMessageEvent)
    TELL(onSendMessageFailure, SendMessageFailureEvent)
#undef TELL
    // One that the peer began belongs to the account that the event names.
    const auto send = [&](const char* name, MockService::Json args) {
        transcript.server.send(
            {{"moduleId", "XmppChatManagerJsonProxy"},
             {"functionObject", {{"functionName", name}, {"chat", 9}, {"args", std::move(args)}}}});
    };
    send("onNewChat", {{"account", kAccount}, {"remote", "bob@example.test"}});
    send("onValidateChatHandleResult", {{"account", kAccount}, {"chatHandleValid", true}});
    // Ten events come from the list, one is the failure after the end of the chat, and two are
    // about chat 9, which makes 13. The composing event after the end must not be among them, or
    // the text would differ from the file.
    transcript.await(accounts, 13);
    transcript.expect("XmppChat.txt");

    // Sync items name the user of the other phone's account as the sender, not his peer.
    XmppAccount::XmppAccountSettings settings;
    settings.username = "alice";
    settings.domain = "example.test";
    // The settings have to be known before the addresses are asked for below, as the sender is put
    // together from username and domain.
    accounts->configureDefaultAccountSettings(kAccount, settings);
    // Message 3 in chat 9 was sent by the user himself on another phone. Its sender is therefore
    // his own address, and its receiver is the remote that onNewChat named. The file has been
    // compared already, so this fourteenth event stands in no file.
    send("onNewOutboundMessage", {{"account", kAccount}, {"message", 3}});
    transcript.await(accounts, 14);
    EXPECT_EQ(chats->getRemoteSyncFromAddress(9, 3).view(), "alice@example.test");
    EXPECT_EQ(chats->getRemoteSyncToAddress(9, 3).view(), "bob@example.test");
    // The scheme in front of the address must not hinder the search for the account.
    EXPECT_EQ(accounts->getAccountHandleFromRemoteSyncAddress("xmpp:alice@example.test"), kAccount);
    chats->setHandler(kAccount, nullptr);
}

// Nineteen events that belong to a room. The three in the list below belong to an account instead,
// and they are kept apart because the message names the one as handle and the other as account, so
// each list needs its own TELL.
#define ROOM_EVENTS(EVENT)                                                                 \
    EVENT(onParticipantAdded, ParticipantAddedEvent)                                       \
    EVENT(onParticipantRemoved, ParticipantRemovedEvent)                                   \
    EVENT(onParticipantUpdated, ParticipantUpdatedEvent)                                   \
    EVENT(onParticipantSelfUpdated, ParticipantSelfUpdatedEvent)                           \
    EVENT(onMultiUserChatReady, MultiUserChatReadyEvent)                                   \
    EVENT(onMultiUserChatSubjectChanged, MultiUserChatSubjectChangedEvent)                 \
    EVENT(onMultiUserChatNewMessage, MultiUserChatNewMessageEvent)                         \
    EVENT(onMultiUserChatNewReaction, MultiUserChatNewReactionEvent)                       \
    EVENT(onSendMessageSuccess, SendMessageSuccessEvent)                                   \
    EVENT(onSendMessageFailure, SendMessageFailureEvent)                                   \
    EVENT(onParticipantChatStateReceived, ParticipantChatStateEvent)                       \
    EVENT(onMultiUserChatInvitationReceived, MultiUserChatInvitationReceivedEvent)         \
    EVENT(onMultiUserChatInvitationDeclined, MultiUserChatInvitationDeclinedEvent)         \
    EVENT(onMultiUserChatError, MultiUserChatErrorEvent)                                   \
    EVENT(onLocalUserLeft, LocalUserLeftEvent)                                             \
    EVENT(onMultiUserChatConfigurationRequested, MultiUserChatConfigurationRequestedEvent) \
    EVENT(onMultiUserChatRoomStateChanged, MultiUserChatRoomStateChangedEvent)             \
    EVENT(onMultiUserChatListRequested, MultiUserChatListRequestedEvent)                   \
    EVENT(onNewRoomHandle, NewRoomEvent)
#define ROOMS_EVENTS(EVENT)                                \
    EVENT(onServiceAvailability, ServiceAvailabilityEvent) \
    EVENT(onRoomListRetrieved, RoomListRetrievedEvent)     \
    EVENT(onRoomBookmarksReceived, RoomBookmarksReceivedEvent)
// The functions of the room handlers return nothing, so the int of HEARS would not override them.
// What hear returns is dropped here.
#define HEARS_QUIETLY(name, Event)                     \
    void name(unsigned, const Event& event) override { \
        transcript.hear(#name, event);                 \
    }

TEST(XmppMultiUserChatJsonProxy, SaysAndHears) {
    using namespace XmppMultiUserChat;
    using Proxy = XmppMultiUserChatManagerJsonProxy;
    Transcript transcript("XmppMultiUserChatManagerJsonProxy");
    auto* const accounts =
        XmppAccount::XmppAccountManagerJsonProxy::getInterface(transcript.remote.phone);
    auto* const rooms = Proxy::getInterface(transcript.remote.phone);
    struct App : XmppMultiUserChatHandler, XmppMultiUserChatJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        ROOM_EVENTS(HEARS_QUIETLY)
        ROOMS_EVENTS(HEARS_QUIETLY)
        int onMultiUserChatState(const JsonProxyMultiUserChatStateEvent& event) override {
            return transcript.hear("onMultiUserChatState", event);
        }
        Transcript& transcript;
    } app(transcript);
    using Muc = XmppMultiUserChatHandle;
    using Text = const orv::string&;
    using History = const orv::vector<XmppMultiUserChatHistoryItem>&;

    transcript.call(rooms, &Proxy::getRoomList);
    transcript.call(rooms, &Proxy::setRoomBookmarks);
    transcript.call(rooms, &Proxy::getRoomBookmarks);
    transcript.call(rooms, &Proxy::destroyRoom);
    transcript.call(rooms, &Proxy::getRoomInfo);
    transcript.call(rooms, &Proxy::getRoomsInfo);
    transcript.call(rooms, &Proxy::accept);
    transcript.call(rooms, &Proxy::decline);
    // The forms of join differ in their second parameter, which is a text here and a RoomConfig in
    // the next call. with matches types exactly, so Text and History must include their const and
    // their reference.
    transcript.call(rooms, with<Muc, Text, Text, Text, Text, History>(&Proxy::join));
    transcript.call(rooms, with<Muc, RoomConfig, Text, Text, Text, History>(&Proxy::join));
    transcript.call(rooms, &Proxy::leave);
    transcript.call(rooms, &Proxy::setIsComposingMessage);
    transcript.call(rooms, &Proxy::publishPresence);
    transcript.call(rooms, &Proxy::changeNickname);
    transcript.call(rooms, &Proxy::changeSubject);
    transcript.call(rooms, &Proxy::invite);
    transcript.call(rooms, &Proxy::kick);
    transcript.call(rooms, &Proxy::ban);
    transcript.call(rooms, &Proxy::changeAffiliation);
    transcript.call(rooms, &Proxy::changeJidAffiliation);
    transcript.call(rooms, &Proxy::changeRole);
    transcript.call(rooms, &Proxy::requestConfigurations);
    transcript.call(rooms,
                    with<Muc, const XmppMultiUserChatConfigurations&>(&Proxy::setConfigurations));
    transcript.call(rooms, with<Muc, const XmppAccount::XmppDataForm&>(&Proxy::setConfigurations));
    transcript.call(rooms, &Proxy::requestList);
    transcript.call(rooms, &Proxy::setList);
    transcript.call(rooms, &Proxy::requestMultiUserChatState);
    transcript.call(rooms, &Proxy::requestMultiUserChatStateForAccount);
    transcript.call(rooms, &Proxy::requestAllMultiUserChatState);
    // The form of create that takes an account and a text goes out as create2, and the server is
    // asked for it by that name.
    transcript.make({"create2"}, rooms, with<unsigned, Text>(&Proxy::create));
    transcript.make({"sendMessage"}, rooms, &Proxy::sendMessage);
    transcript.make({"replaceMessage"}, rooms, &Proxy::replaceMessage);
    transcript.make({"sendReaction"}, rooms, &Proxy::sendReaction);
    transcript.make({"sendMessageRetraction"}, rooms, &Proxy::sendMessageRetraction);

    rooms->setHandler(kAccount, &app);
    transcript.server.next("setHandler");
    rooms->setStateHandler(&app);
    const Muc room = rooms->create(kAccount, "kitchen");
    EXPECT_EQ(transcript.server.next("create2")["functionObject"]["muc"], room);
// The same room that create2 calls muc is called handle in the events. Both names are fixed by the
// messages and cannot be brought into line on one side alone.
#define TELL(name, Event) TELL_OF((MockService::Json{{"handle", room}}), name, Event)
    ROOM_EVENTS(TELL)
#undef TELL
#define TELL(name, Event) TELL_OF((MockService::Json{{"account", kAccount}}), name, Event)
    ROOMS_EVENTS(TELL)
#undef TELL
    transcript.tell<JsonProxyMultiUserChatStateEvent>("onMultiUserChatState", "args");
    // Nineteen events of the room, three of the account and one state make 23.
    transcript.await(accounts, 23);
    transcript.expect("XmppMultiUserChat.txt");
    rooms->setHandler(kAccount, nullptr);
    rooms->setStateHandler(nullptr);
}

// onSelfPresence has the same type of event as onRosterPresence, so in the text only the name
// tells them apart.
#define ROSTER_EVENTS(EVENT)                                             \
    EVENT(onRosterUpdate, XmppRosterUpdateEvent)                         \
    EVENT(onSubscriptionRequest, XmppRosterSubscriptionRequestEvent)     \
    EVENT(onUnsubscriptionRequest, XmppRosterUnsubscriptionRequestEvent) \
    EVENT(onRosterPresence, XmppRosterPresenceEvent)                     \
    EVENT(onSelfPresence, XmppRosterPresenceEvent)

// Besides the usual calls and events, this checks getRosterState, which waits for the server and
// hands the items to its caller, while the items of another roster go to the handler.
TEST(XmppRosterJsonProxy, SaysAndHears) {
    using namespace XmppRoster;
    using Proxy = XmppRosterManagerJsonProxy;
    Transcript transcript("XmppRosterManagerJsonProxy");
    auto* const accounts =
        XmppAccount::XmppAccountManagerJsonProxy::getInterface(transcript.remote.phone);
    auto* const contacts = Proxy::getInterface(transcript.remote.phone);
    // Stands for a roster that nobody here has asked about. The test rests on createRoster giving
    // out a different number.
    constexpr XmppRosterHandle kOther = 99;
    struct App : XmppRosterHandler, XmppRosterJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        ROSTER_EVENTS(HEARS)
        int onRosterState(const JsonProxyRosterStateEvent& event) override {
            return transcript.hear("onRosterState", event);
        }
        int onRosterItems(const JsonProxyRosterItemsEvent& event) override {
            // Items of other rosters than kOther pass unheard, so they neither add to the count
            // nor appear in the text.
            return event.roster == kOther ? transcript.hear("onRosterItems", event) : 0;
        }
        Transcript& transcript;
    } app(transcript);

    transcript.call(contacts, &Proxy::acceptSubscriptionRequest);
    transcript.call(contacts, &Proxy::rejectSubscriptionRequest);
    transcript.call(contacts, &Proxy::cancelAcceptedSubscription);
    transcript.call(contacts, &Proxy::addRosterItem);
    transcript.call(contacts, &Proxy::updateRosterItem);
    transcript.call(contacts, &Proxy::removeRosterItem);
    transcript.call(contacts, &Proxy::subscribePresence);
    transcript.call(contacts, &Proxy::unsubscribePresence);
    transcript.call(contacts, &Proxy::requestRosterState);
    transcript.call(contacts, &Proxy::requestRosterStateForAccount);
    transcript.call(contacts, &Proxy::requestAllRosterState);

    contacts->setHandler(kAccount, &app);
    transcript.server.next("setHandler");
    contacts->setStateHandler(&app);
    const XmppRosterHandle roster = contacts->createRoster(kAccount);
    EXPECT_EQ(transcript.server.next("create")["functionObject"]["roster"], roster);
#define TELL(name, Event) TELL_OF((MockService::Json{{"roster", roster}}), name, Event)
    ROSTER_EVENTS(TELL)
#undef TELL
    transcript.tell<JsonProxyRosterStateEvent>("onRosterState", "args");
    transcript.await(accounts, 6);

    // Another roster's items, late as they may be, are not those that were asked for.
    const auto itemsOf = [](unsigned of, const char* address) {
        return MockService::Json{
            {"moduleId", "XmppRosterManagerJsonProxy"},
            {"functionObject",
             {{"functionName", "onRosterItems"},
              {"args", {{"roster", of}, {"rosterItems", {{{"address", address}}}}}}}}};
    };
    // The answer has to be laid ready beforehand, because this thread is held inside
    // getRosterState and could send nothing. The other roster's items come first on purpose: if
    // the proxy took whatever came first, the caller would get carol instead of bob.
    transcript.server.answer("getRosterState", {itemsOf(kOther, "carol"), itemsOf(roster, "bob")});
    orv::vector<RosterItem> items;
    EXPECT_EQ(contacts->getRosterState(roster, items), 0);
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(items[0].address.view(), "bob");
    // The seventh event is the items of roster 99, which still reach the handler although they
    // arrived while a caller was waiting for others.
    transcript.await(accounts, 7);
    transcript.expect("XmppRoster.txt");
    contacts->setHandler(kAccount, nullptr);
    contacts->setStateHandler(nullptr);
}

#define CARD_EVENTS(EVENT)                                   \
    EVENT(onVCardFetched, VCardFetchedEvent)                 \
    EVENT(onVCardOperationResult, VCardOperationResultEvent) \
    EVENT(onError, ErrorEvent)

TEST(XmppVCardJsonProxy, SaysAndHears) {
    using namespace XmppVCard;
    using Proxy = XmppVCardManagerJsonProxy;
    Transcript transcript("XmppVCardManagerJsonProxy");
    auto* const accounts =
        XmppAccount::XmppAccountManagerJsonProxy::getInterface(transcript.remote.phone);
    auto* const cards = Proxy::getInterface(transcript.remote.phone);
    struct App : XmppVCardHandler, XmppVCardJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        CARD_EVENTS(HEARS)
        int onVCardState(const JsonProxyVCardStateEvent& event) override {
            return transcript.hear("onVCardState", event);
        }
        Transcript& transcript;
    } app(transcript);

    // Here the handle comes from the server, unlike those of chats, rooms and rosters, so the
    // answer must stand ready before create is called. The 5 comes back as its result, and the
    // message that asked for it is written to the text as usual.
    transcript.answer("create", {{"functionName", "onCreateResult"}, {"handle", 5}});
    EXPECT_EQ(transcript.call(cards, &Proxy::create), 5u);
    transcript.call(cards, &Proxy::fetchVCard);
    transcript.call(cards, &Proxy::storeVCard);
    transcript.call(cards, &Proxy::cancelVCardOperations);
    transcript.call(cards, &Proxy::requestVCardState);
    transcript.call(cards, &Proxy::requestVCardStateForAccount);
    transcript.call(cards, &Proxy::requestAllVCardState);

    // The made-up account of each event.
    cards->setHandler(1, &app);
    transcript.server.next("setHandler");
    cards->setStateHandler(&app);
// Nothing stands beside the record, for the account is read from the record itself. Its numbers
// start at 1 for each event, so the account matches the handler set for 1 as long as nothing else
// is numbered before it.
#define TELL(name, Event) TELL_OF({}, name, Event)
    CARD_EVENTS(TELL)
#undef TELL
    transcript.tell<JsonProxyVCardStateEvent>("onVCardState", "args");
    transcript.await(accounts, 4);
    transcript.expect("XmppVCard.txt");
    cards->setHandler(1, nullptr);
    cards->setStateHandler(nullptr);

    XmppVCardPhoto photo;
    // Bytes from 128 on cross as negative numbers: 128 - 256 gives -128 and 255 - 256 gives -1,
    // while 0 and 127 stay as they are. Reading has to undo this, which the comparison at the end
    // shows.
    photo.binval = {0, 127, 128, 255};
    std::string text;
    Json::CommandWriter writer(text);
    Json::Write(writer, photo);
    EXPECT_EQ(text, R"({"extval":"","binval":[0,127,-128,-1],"type":"","hash":""})");
    rapidjson::Document document;
    document.Parse(text.c_str());
    XmppVCardPhoto read;
    Json::Read(document, read);
    EXPECT_EQ(std::vector(read.binval.begin(), read.binval.end()),
              std::vector(photo.binval.begin(), photo.binval.end()));
}

}  // namespace
}  // namespace Orvane
