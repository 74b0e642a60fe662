// People write to each other over XMPP, alone and in rooms, and send each other files.
//
//     xmpp --user alice --domain example.org [--password P] [--server HOST:PORT] [--folder DIR]
//         logs in and tells who is there. Then type
//             bob hello          to write to bob
//             /send bob a.jpg    to send him a file; what contacts send comes to the folder
//             /join kitchen      to enter a room of the server, which is made if need be
//             kitchen hello      to write to all who are in it
//             /history kitchen   to read what was said there before; with a folder that keeps it
//     xmpp --demo HOST:PORT
//         alice and bob of example.test, whose password is "secret", meet at this server: watch
//         them. `./dev demo` starts one for them
//
// The password can also come from the environment, as XMPP_PASSWORD.

#include <orvane/MessageStoreManager.h>
#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>
#include <orvane/XmppAccountManager.h>
#include <orvane/XmppChatManager.h>
#include <orvane/XmppFileTransferManager.h>
#include <orvane/XmppMultiUserChatManager.h>
#include <orvane/XmppRosterManager.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <string>

#include "CommandLine.h"

using namespace Orvane;
using namespace Orvane::XmppAccount;
using namespace Orvane::XmppChat;
using namespace Orvane::XmppFileTransfer;
using namespace Orvane::XmppMultiUserChat;
using namespace Orvane::XmppRoster;

namespace {

std::string nameOf(const orv::string& address) {
    const std::string text(address);
    return text.substr(0, text.find('@'));
}

// Searches by handle because that is what the events at the end of a chat or a room carry, while
// the maps are keyed by name. erase returns the entry after the removed one, so the loop goes on
// with a valid iterator.
void forget(std::map<std::string, unsigned int>& byName, unsigned int ended) {
    for (auto entry = byName.begin(); entry != byName.end();) {
        entry = entry->second == ended ? byName.erase(entry) : std::next(entry);
    }
}

/// Somebody with a phone and one account.
class Person final : public PhoneHandler,
                     public XmppAccountHandler,
                     public XmppRosterHandler,
                     public XmppChatHandler,
                     public XmppMultiUserChatHandler,
                     public XmppFileTransferHandler,
                     public MessageStore::MessageStoreHandler {
public:
    /// What rooms tell of their past is kept in the folder, if there is one, and so are files.
    explicit Person(XmppAccountSettings settings, const std::string& folder = "")
        : mName(settings.username),
          mDomain(settings.domain),
          mFolder(folder.empty() ? "." : folder) {
        // The phone already exists here: the initializer of mPhone runs before this body. The
        // managers are all taken from it, so this has to come first.
        mPhone->initialize(this, true);
        mAccounts = XmppAccountManager::getInterface(mPhone);
        mContacts = XmppRosterManager::getInterface(mPhone);
        mChats = XmppChatManager::getInterface(mPhone);
        mRooms = XmppMultiUserChatManager::getInterface(mPhone);
        mFiles = XmppFileTransferManager::getInterface(mPhone);
        mStore = MessageStore::MessageStoreManager::getInterface(mPhone);
        mStore->setHandler(this);
        if (!folder.empty()) {
            // Apart from the files that others send, or they could write history.
            std::filesystem::create_directories(folder + "/rooms");
            mStore->applySettings({0, folder + "/rooms", false});
        }
        settings.legacyChatXepSupport = false;  // the clients of today do not know it
        mAccount = mAccounts->create(settings);
        mAccounts->setHandler(mAccount, this);
        mContacts->setHandler(mAccount, this);
        mChats->setHandler(mAccount, this);
        mRooms->setHandler(mAccount, this);
        mFiles->setHandler(mAccount, this);
        mRoster = mContacts->createRoster(mAccount);
        // Enabled only after the handlers are set and the roster is made, so that no event of the
        // login comes before there is somebody to hear it.
        mAccounts->enable(mAccount);
        // Sets the problem flag at once, so that a caller who waits for the login gives up instead
        // of waiting for a connection.
        if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
            fail("this machine has no network");
        }
    }
    // The managers were taken from this phone and are not released one by one.
    ~Person() { Phone::release(mPhone); }

    // Both the phone and the message store need to be driven. The waiting time goes to the phone
    // alone, as the store is asked not to block. Callers have to repeat this, for the state below
    // changes in the handlers.
    void process(int ms) {
        mPhone->process(ms);
        mStore->process(MessageStore::MessageStoreManager::kBlockingModeNonBlocking);
    }
    bool isReady() const { return mIsReady; }
    bool sees(const std::string& name) const { return mOnline.count(name); }
    bool isIn(const std::string& room) const { return mRoomsByName.count(room); }
    // Compares with the latest text alone, whether it came from a chat or a room; the next message
    // that arrives replaces it.
    bool hasRead(const std::string& text) const { return mLastRead == text; }
    bool hasReceivedFile() const { return mHasReceivedFile; }
    bool isDelivered() const { return mIsDelivered; }
    bool hasProblem() const { return mHasProblem; }

    // Only asks. The other Person accepts in onSubscriptionRequest, and sees(name) turns true once
    // onRosterPresence reports a resource of that contact.
    void befriend(const std::string& name) {
        mContacts->subscribePresence(mRoster, addressOf(name), name, {}, "");
    }
    void type(const std::string& name) { mChats->setIsComposingMessage(chatWith(name), 60, 10); }
    /// To a person, or to a room that we are in.
    void write(const std::string& to, const std::string& text) {
        // A chat that is created now would never begin.
        if (!mIsReady) return void(fail("is not logged in, and cannot write"));
        // Cleared before sending, so that a later true speaks of this message and not of the one
        // before. Only onMessageDelivered sets it again, which belongs to chats; after a message
        // to a room it stays false.
        mIsDelivered = false;
        // A room that we are in goes before a person of the same name. Until onMultiUserChatReady
        // has come for "kitchen", the text would go to the address kitchen@ our domain instead.
        if (const auto room = mRoomsByName.find(to); room != mRoomsByName.end()) {
            mRooms->sendMessage(room->second, text, "");
        } else {
            mChats->sendMessage(chatWith(to), text, "", "");
        }
    }
    /// Puts another text in the place of the last one.
    void correct(const std::string& name, const std::string& text) {
        // Needs the id that onNewOutboundMessage stored, so the first text must have been sent and
        // process called since then.
        mChats->replaceMessage(chatWith(name), mLastSent, text, "", "");
    }
    // The item and the transfer are made apart and joined by configureFileTransferItems; receiver
    // and file have to be known before start. A path such as dir/recipe.txt is split into "dir"
    // and "recipe.txt".
    void send(const std::string& name, const std::filesystem::path& file) {
        XmppFileTransferItemDetail item;
        item.handle = mFiles->createFileTransferItem(mAccount);
        item.localfilePath = file.parent_path().string();
        item.localfileName = file.filename().string();
        const XmppFileTransferHandle transfer = mFiles->createFileTransfer(mAccount);
        mFiles->addParticipant(transfer, addressOf(name));
        mFiles->configureFileTransferItems(transfer, {item});
        mFiles->start(transfer);
    }
    // Returns before we are in the room; onMultiUserChatReady tells when that is so. Our own name
    // serves as the nickname, by which onMultiUserChatNewMessage later knows our own words.
    void join(const std::string& room) {
        const XmppMultiUserChatHandle handle = mRooms->create(mAccount, orv::string(room));
        mRooms->join(handle, RoomConfig{true, true}, mName, "", "message:10", {});
    }
    // Works only for a room whose history onCreate has announced. The messages are not returned
    // here but come to onQueryHistory.
    void showHistory(const std::string& room) {
        const auto history = mHistories.find(room);
        if (history == mHistories.end()) {
            say("knows nothing of the " + room);
        } else {
            mStore->queryCachedHistoryBackward(history->second, INT64_MAX, 20);
        }
    }

private:
    // Returns 0 so that a handler can speak and give its result in one statement.
    int say(const std::string& what) const {
        std::cout << mName << ": " << what << std::endl;
        return 0;
    }
    // Nothing clears the flag again. It ends the wait for the login and each wait of the demo, but
    // once chat reads lines it no longer looks at it, so a failed message does not end the
    // program.
    int fail(const orv::string& text) {
        mHasProblem = true;
        std::cerr << mName << ": " << text << std::endl;
        return 0;
    }
    std::string addressOf(const std::string& name) const {
        return name.find('@') == name.npos ? name + "@" + mDomain : name;
    }
    XmppChatHandle chatWith(const std::string& name) {
        // For an address not seen before, operator[] inserts a handle of 0, which here means that
        // there is no chat yet. The reference stays valid while the map grows, so assigning to it
        // below stores the new handle. A second call with the same address returns that chat
        // instead of opening another.
        XmppChatHandle& chat = mChatsByName[addressOf(name)];
        if (chat) return chat;
        chat = mChats->createChat(mAccount);
        mChats->addParticipant(chat, addressOf(name));
        mChats->start(chat);
        return chat;
    }

    // ---- The account

    int onAccountStatusChanged(XmppAccountHandle,
                               const XmppAccountStatusChangedEvent& event) override {
        using Status = XmppAccountStatusChangedEvent;
        // A resumed session is as good as a new one. Any other status makes us not ready, so write
        // refuses as soon as the connection is reported lost.
        mIsReady = event.accountStatus == Status::Status_Connected ||
                   event.accountStatus == Status::Status_Resumed;
        if (event.accountStatus == Status::Status_Failure) {
            return fail("cannot log in: " + std::string(event.errorText));
        }
        return mIsReady ? say("is logged in") : 0;
    }
    int onError(XmppAccountHandle, const XmppAccount::ErrorEvent& event) override {
        return fail(event.errorText);
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(event.errorText);
    }

    // ---- Contacts

    int onRosterUpdate(XmppRosterHandle, const XmppRosterUpdateEvent& event) override {
        for (const RosterItem& contact : event.added) {
            mContactNames.insert(nameOf(contact.address));
            say("knows " + std::string(contact.address));
        }
        return 0;
    }
    int onSubscriptionRequest(XmppRosterHandle,
                              const XmppRosterSubscriptionRequestEvent& event) override {
        mContacts->acceptSubscriptionRequest(mRoster, event.address);
        return say("is now a contact of " + nameOf(event.address));
    }
    int onRosterPresence(XmppRosterHandle, const XmppRosterPresenceEvent& event) override {
        const std::string name = nameOf(event.rosterItem.address);
        const bool isThere = !event.rosterItem.resources.empty();
        // Keeps mOnline up to date and learns the former state in one step: insert reports whether
        // the name was new, erase how many it removed. When bob's first device comes, isThere is
        // true and wasThere false, so it is told. With a second device both are true and nothing
        // is said. When the last one goes, resources is empty, erase gives 1, and his leaving is
        // told.
        const bool wasThere = isThere ? !mOnline.insert(name).second : mOnline.erase(name) > 0;
        if (isThere == wasThere) return 0;
        return say("sees that " + name + (isThere ? " is there" : " has gone"));
    }

    // ---- Chats

    int onNewChat(XmppChatHandle chat, const NewChatEvent& event) override {
        // Remembered under the other side's address, so that chatWith finds this chat for an
        // answer to the same address and does not create a second one.
        mChatsByName[std::string(event.remote)] = chat;
        return 0;
    }
    int onNewMessage(XmppChatHandle chat, const NewMessageEvent& event) override {
        mLastRead = std::string(event.messageContent);
        // A message that replaces another is a correction, hence "meant" in place of "writes".
        // Both kinds become the last text read, which is how the demo sees the corrected greeting
        // arrive.
        say(nameOf(event.from) + (event.replaces.empty() ? " writes \"" : " meant \"") + mLastRead +
            "\"");
        return mChats->notifyMessageRead(chat, event.threadId, event.messageId);
    }
    int onIsComposingMessage(XmppChatHandle, const IsComposingMessageEvent& event) override {
        return event.state == IsComposing::IsComposingState_Active
                   ? say("sees that somebody is typing")
                   : 0;
    }
    int onNewOutboundMessage(XmppChatHandle, const NewMessageEvent& event) override {
        const bool isReaction = event.messageContent.empty();  // or takes something back
        // A correction does not become the last message: after "Hello Bbo!" and its correction,
        // mLastSent still names the first one, and a further correction would replace that one
        // again.
        if (event.replaces.empty() && !isReaction) mLastSent = event.messageId;
        return 0;
    }
    int onMessageDelivered(XmppChatHandle, const XmppChat::MessageDeliveredEvent&) override {
        mIsDelivered = true;
        return say("message delivered");
    }
    int onMessageRead(XmppChatHandle, const XmppChat::MessageReadEvent&) override {
        return say("message read");
    }
    int onSendMessageFailure(XmppChatHandle, const XmppChat::SendMessageFailureEvent&) override {
        return fail("a message was lost with the connection: write it again");
    }
    int onMessageDeliveryError(XmppChatHandle, const MessageDeliveryErrorEvent& event) override {
        return fail("a message did not reach " + std::string(event.from));
    }
    int onChatEnded(XmppChatHandle, const ChatEndedEvent& event) override {
        // Without this, chatWith would go on returning the handle of the ended chat; now the next
        // text to that address opens a new one.
        forget(mChatsByName, event.chat);
        return 0;
    }
    int onError(XmppChatHandle, const XmppChat::ErrorEvent& event) override {
        return fail(event.errorText);
    }

    // ---- Files

    int onNewFileTransfer(const XmppFileTransferHandle& transfer,
                          const NewFileTransferEvent& event) override {
        // Transfers that we start are announced here as well, and they need no answer from us.
        if (event.fileTransferType == FileTransferType_Outgoing) return 0;
        const std::string name = nameOf(event.remoteAddress);
        if (!mContactNames.count(name)) return mFiles->reject(transfer, "I do not know you");
        // A copy, because the event is const. Each item gets its target folder and is marked as
        // accepted, and the manager is told of this before the transfer as a whole is accepted.
        auto items = event.fileItems;
        for (XmppFileTransferItemDetail& item : items) {
            say("gets " + std::string(item.localfileName) + " from " + name);
            item.localfilePath = mFolder;
            item.acceptedState = FileTransferItemStatus_Accepted;
        }
        mFiles->configureFileTransferItems(transfer, items);
        return mFiles->accept(transfer);
    }
    int onFileTransferItemEnded(const XmppFileTransferHandle&,
                                const FileTransferItemEndedEvent& event) override {
        // Overwritten by each item that ends, so with several files it tells how the latest one
        // went.
        mHasReceivedFile = event.endReason == FileTransferItemEndReason_Complete;
        return say(mHasReceivedFile ? "the file is there" : "the file did not get through");
    }
    int onError(const XmppFileTransferHandle&, const XmppFileTransfer::ErrorEvent& event) override {
        return fail(event.errorText);
    }

    // ---- Rooms

    void onMultiUserChatReady(XmppMultiUserChatHandle room,
                              const MultiUserChatReadyEvent& event) override {
        // From here on isIn is true and write takes this name for a room, until onLocalUserLeft
        // removes it.
        mRoomsByName[std::string(event.room)] = room;
        say("is in the " + std::string(event.room));
    }
    void onParticipantAdded(XmppMultiUserChatHandle, const ParticipantAddedEvent& event) override {
        say("meets " + std::string(event.nickname));
    }
    void onMultiUserChatNewMessage(XmppMultiUserChatHandle,
                                   const MultiUserChatNewMessageEvent& event) override {
        if (event.nickname == orv::string(mName)) return;  // the room repeats our own words
        mLastRead = std::string(event.plain);
        say(std::string(event.nickname) + " says to all: \"" + mLastRead + "\"");
    }
    void onSendMessageFailure(XmppMultiUserChatHandle,
                              const XmppMultiUserChat::SendMessageFailureEvent&) override {
        fail("a message to a room was lost with the connection: write it again");
    }
    void onMultiUserChatInvitationReceived(
        XmppMultiUserChatHandle, const MultiUserChatInvitationReceivedEvent& event) override {
        say("is invited; type \"/join " + std::string(event.roomjid) + "\" to come");
    }
    void onMultiUserChatError(XmppMultiUserChatHandle,
                              const MultiUserChatErrorEvent& event) override {
        fail("the room says: " + std::string(event.error));
    }
    void onLocalUserLeft(XmppMultiUserChatHandle room, const LocalUserLeftEvent&) override {
        say("has left a room");
        forget(mRoomsByName, room);
    }

    // ---- What was said before

    int onCreate(unsigned int, const MessageStore::KreateEvent& event) override {
        mHistories[nameOf(event.roomID)] = event.hMessageStore;
        return 0;
    }
    int onQueryHistory(unsigned int, const MessageStore::HistoryEvent& event) override {
        for (const MessageStore::MessageInfo& message : event.messages) {
            // A message taken back is still listed with its sender, but without its text.
            say(std::string(message.senderAlias) + " said " +
                (message.isDeleted ? "what he took back"
                                   : "\"" + std::string(message.plainText) + "\""));
        }
        return 0;
    }

    // mFolder is "." when no folder was given, so received files then go to the current directory.
    const std::string mName, mDomain, mFolder;
    Phone* const mPhone = Phone::create();
    // Set in the body of the constructor; they belong to mPhone and are of no use after its
    // release.
    XmppAccountManager* mAccounts;
    XmppRosterManager* mContacts;
    XmppChatManager* mChats;
    XmppMultiUserChatManager* mRooms;
    XmppFileTransferManager* mFiles;
    MessageStore::MessageStoreManager* mStore;
    XmppAccountHandle mAccount;
    XmppRosterHandle mRoster;
    std::map<std::string, XmppChatHandle> mChatsByName;  ///< by address
    std::map<std::string, XmppMultiUserChatHandle> mRoomsByName;
    std::map<std::string, unsigned int> mHistories;  ///< by the room's name
    // Both hold names without the domain, as nameOf cuts them. mOnline has those with at least one
    // resource.
    std::set<std::string> mContactNames, mOnline;
    orv::string mLastSent;
    std::string mLastRead;
    bool mIsReady = false;
    bool mIsDelivered = false;
    bool mHasReceivedFile = false;
    bool mHasProblem = false;
};

// Splits at the last colon: "localhost:5222" gives the host "localhost" and the port 5222, and
// "[::1]:5222" keeps the colons of its address. Without a colon the whole text is the host and the
// port stays as it was.
void setServer(XmppAccountSettings& settings, const std::string& server) {
    const auto colon = server.rfind(':');
    settings.proxy = server.substr(0, colon);
    if (colon != server.npos)
        settings.port = static_cast<unsigned>(std::stoi(server.substr(colon + 1)));
}

// Runs both people in one process and returns 0 only if each step of their talk was seen to
// arrive.
int showConversation(const std::string& server) {
    XmppAccountSettings settings;
    settings.domain = "example.test";
    settings.password = "secret";
    settings.connectRandomInterval = 0;
    setServer(settings, server);
    settings.username = "alice";
    Person alice(settings);
    // Person took its settings by value, so alice keeps her name when the same object is used
    // again for bob.
    settings.username = "bob";
    // The process id keeps demos that run at the same time out of each other's folder.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("orvane-" + std::to_string(::getpid()));
    // Creates the outer folder too, in which the next line writes. Bob receives in a folder of his
    // own, so his copy does not land on the file that alice sends.
    std::filesystem::create_directories(folder / "bob");
    std::ofstream(folder / "recipe.txt") << "Peel the potatoes.\n";
    Person bob(settings, folder / "bob");

    // Taken once, so the limit below holds for the whole conversation and not for each step anew.
    const auto start = std::chrono::steady_clock::now();
    // Tests first and then lets both sides work in turn, since neither gets on without its process
    // call. A problem on either side ends the wait at once.
    const auto until = [&](const auto& done) {
        while (!done()) {
            if (isLater(start, 20) || alice.hasProblem() || bob.hasProblem()) return false;
            alice.process(10);
            bob.process(10);
        }
        return true;
    };
    // In each step the comma operator first acts and then waits, and && stops at the first step
    // that fails. The order matters: the correction needs the greeting to have gone out, and bob
    // must be in the kitchen before he writes, or his words would go to a person of that name.
    const bool talked =
        until([&] { return alice.isReady() && bob.isReady(); }) &&
        (alice.befriend("bob"), until([&] { return alice.sees("bob"); })) &&
        (alice.type("bob"), alice.write("bob", "Hello Bbo!"),
         until([&] { return bob.hasRead("Hello Bbo!") && alice.isDelivered(); })) &&
        (alice.correct("bob", "Hello Bob!"), until([&] { return bob.hasRead("Hello Bob!"); })) &&
        (alice.join("kitchen"), until([&] { return alice.isIn("kitchen"); })) &&
        (bob.join("kitchen"), until([&] { return bob.isIn("kitchen"); })) &&
        (bob.write("kitchen", "Who cooks?"), until([&] { return alice.hasRead("Who cooks?"); })) &&
        (alice.send("bob", folder / "recipe.txt"), until([&] { return bob.hasReceivedFile(); }));
    std::filesystem::remove_all(folder);
    if (!talked) std::cerr << "they did not get through to each other\n";
    return talked ? 0 : 1;
}

// Waits for the login, then takes turns between reading a line and processing events. A failed or
// interrupted login gives 1; the end of the input or a later interrupt gives 0.
int chat(const XmppAccountSettings& settings, const std::string& folder) {
    Person person(settings, folder);
    while (!person.isReady() && !person.hasProblem() && !interrupted) person.process(50);
    if (!person.isReady()) return 1;
    std::string line;
    while (!interrupted && readLine(line)) {
        // Splits at the first space: "bob hello there" goes to "bob" as "hello there". A line
        // without a space matches no branch and only lets events be processed.
        const auto space = line.find(' ');
        const std::string first = line.substr(0, space);
        if (space != line.npos && first == "/join") {
            person.join(line.substr(space + 1));
        } else if (space != line.npos && first == "/history") {
            person.showHistory(line.substr(space + 1));
        } else if (const auto file = line.find(' ', space + 1);
                   first == "/send" && file != line.npos) {
            // In "/send bob a b.jpg" the spaces found are at 5 and 9, so the name is the 3
            // characters from 6 and the file is all the rest, "a b.jpg"; file names may hold
            // spaces.
            person.send(line.substr(space + 1, file - space - 1), line.substr(file + 1));
        } else if (space != line.npos) {
            person.write(first, line.substr(space + 1));
        }
        person.process(50);
    }
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    std::map<std::string, std::string> options;
    // Takes the arguments in pairs of option and value; the last pair wins if an option is
    // repeated. A single argument left over is skipped here.
    for (int i = 1; i + 1 < argc; i += 2) options[argv[i]] = argv[i + 1];
    if (argc == 3 && options.count("--demo")) return showConversation(options["--demo"]);
    // Whole pairs after the program's name make argc odd, so an even number means that an option
    // lacks its value, as in "xmpp --user alice --domain" with 4.
    if (argc % 2 == 0 || !options.count("--user") || !options.count("--domain")) {
        std::cerr << "usage: xmpp --user U --domain D [--password P] [--server HOST:PORT] "
                     "[--folder DIR]\n"
                     "       xmpp --demo HOST:PORT\n";
        return 2;
    }
    XmppAccountSettings settings;
    settings.username = options["--user"];
    settings.domain = options["--domain"];
    settings.ipVersion = IpVersion_Auto;  // many mobile networks have IPv6 alone
    settings.connectRandomInterval = 0;
    if (const char* password = std::getenv("XMPP_PASSWORD")) settings.password = password;
    // Comes after the environment, so a password on the command line wins.
    if (options.count("--password")) settings.password = options["--password"];
    if (options.count("--server")) setServer(settings, options["--server"]);
    endOnInterrupt();
    // Without --folder, operator[] yields an empty text, with which Person sets up no folder for
    // history.
    return chat(settings, options["--folder"]);
}
