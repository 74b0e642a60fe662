// People chat, see each other type and read, and send files.
//
//     chat
//         two phones in this process, no server: watch them
//     chat --user alice --domain example.org [--password P] [--proxy HOST:PORT]
//          [--transport udp|tcp|tls] [--port N] [--to bob] [--folder DIR]
//         registers and chats with bob, or with whoever begins a chat. What you type goes to him;
//         "< plan.pdf" sends a file. His files go to the folder; without one they are declined.
//
// The password can also come from the environment, as SIP_PASSWORD.

#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipChatManager.h>
#include <orvane/SipFileTransferManager.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <utility>

#include "CommandLine.h"

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipChat;
using namespace Orvane::SipFileTransfer;

namespace {

/// Somebody with a phone, one account, and one chat at a time.
class Person final : public PhoneHandler,
                     public SipAccountHandler,
                     public SipChatHandler,
                     public SipFileTransferHandler {
public:
    /// Files that others send go to the folder.
    Person(const std::string& name, const SipAccountSettings& settings, const std::string& folder)
        : mName(name), mFolder(folder) {
        mPhone->initialize(this, true);
        mAccounts = SipAccountManager::getInterface(mPhone);
        mChats = SipChatManager::getInterface(mPhone);
        mFiles = SipFileTransferManager::getInterface(mPhone);
        mAccount = mAccounts->create(settings);
        // All three handlers are set before enable, so that the first account event already finds
        // this object.
        mAccounts->setHandler(mAccount, this);
        mChats->setHandler(mAccount, this);
        mFiles->setHandler(mAccount, this);
        mAccounts->enable(mAccount);
        if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
            mProblem = "this machine has no network";
        }
    }
    ~Person() { Phone::release(mPhone); }

    void process(int ms) { mPhone->process(ms); }
    bool isReady() const { return mIsReady; }
    bool isChatting() const { return mIsChatting; }
    int read() const { return mRead; }  ///< messages of ours that the other has read
    // Counts completed files in both directions, because onFileTransferItemEnded does not look at
    // the direction. After one file from alice to bob it is 1 on both sides.
    int filesSent() const { return mFilesSent; }
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    // Empties the problem as it hands it out, so that chat reports it once and carries on. The
    // waiting loops use problem() instead, which leaves it in place.
    std::string takeProblem() { return std::exchange(mProblem, {}); }

    // Only starts the invitation: isChatting turns true later, in onNewChat. The peer is kept
    // because send addresses files to it and onChatEnded names it in its message.
    void invite(const std::string& peer) {
        mPeer = peer;
        mChat = mChats->createChat(mAccount);
        mChats->addParticipant(mChat, peer);
        mChats->start(mChat);
    }
    void type() { mChats->setIsComposingMessage(mChat, CPM::MimeType_TextPlain, nullptr, 60, 10); }
    // Asks for a notice when the text is displayed. A Person at the other end answers in
    // onNewMessage, and that answer comes back to onMessageDisplayed, which raises mRead.
    void write(const std::string& text) {
        mChats->sendMessage(mChat, text, CPM::MimeType_TextPlain, nullptr,
                            {CPM::DispositionNotificationType_Display});
    }
    void leave() { mChats->end(mChat); }

    // A file travels in a transfer of its own, addressed to mPeer and not tied to mChat. mPeer
    // comes from invite or from the latest incoming message.
    void send(const std::filesystem::path& path) {
        SipFileTransferItemDetail file;
        file.handle = mFiles->createFileTransferItem(mAccount);
        // The folder and the name are passed separately: "plans/plan.pdf" becomes "plans" and
        // "plan.pdf", while a bare "plan.pdf" has no parent path and gets ".".
        file.localFilePath = path.has_parent_path() ? path.parent_path().string() : ".";
        file.localFileName = path.filename().string();
        const SipFileTransferHandle transfer = mFiles->createFileTransfer(mAccount);
        mFiles->addParticipant(transfer, mPeer);
        mFiles->configureFileTransferItems(transfer, {file});
        mFiles->start(transfer);
    }

private:
    int say(const std::string& what) const {
        std::cout << mName << ": " << what << std::endl;
        return 0;
    }
    // Keeps only the latest problem, in place of an earlier one. Nothing is printed here; whoever
    // drives the phone reads it through problem() or takeProblem().
    int fail(const orv::string& text) {
        mProblem = std::string(text);
        return 0;
    }

    // ---- The account

    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        using Status = SipAccountStatusChangedEvent;
        mIsReady = event.accountStatus == Status::Status_Registered;
        if (mIsReady) return say("is reachable");
        // Codes below 300 are steps on the way and are passed over, unless the status itself is a
        // failure. A 403 is recorded as "no account: 403 " and the response text.
        if (event.signalingStatusCode < 300 && event.accountStatus != Status::Status_Failure) {
            return 0;
        }
        return fail("no account: " + std::to_string(event.signalingStatusCode) + " " +
                    std::string(event.signalingResponseText));
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        return fail(event.errorText);
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(event.errorText);
    }

    // ---- The chat

    int onNewChat(SipChatHandle chat, const NewChatEvent& event) override {
        // An outgoing chat already has its handle in mChat from invite. An incoming one replaces
        // the handle, so what is written from then on goes to that chat.
        if (event.chatType == ChatType_Incoming) {
            mChat = chat;
            mChats->accept(chat);
        }
        mIsChatting = true;
        return say("is in the chat");
    }
    int onNewMessage(SipChatHandle chat, const NewMessageEvent& event) override {
        mPeer = std::string(event.from);
        say("reads \"" + std::string(event.content) + "\"");
        if (!event.dispositionNotifications.empty()) {
            mChats->notifyMessageDisplayed(chat, event.messageId,
                                           CPM::MessageDisplayStatus_Displayed);
        }
        return 0;
    }
    int onMessageDisplayed(SipChatHandle, const MessageDisplayedEvent&) override {
        ++mRead;
        return say("sees that it has been read");
    }
    int onIsComposingMessage(SipChatHandle, const IsComposingMessageEvent& event) override {
        return event.state == IsComposing::IsComposingState_Active
                   ? say("sees that somebody is typing")
                   : 0;
    }
    int onSendMessageFailure(SipChatHandle, const SendMessageFailureEvent&) override {
        return fail("a message did not arrive");
    }
    int onChatEnded(SipChatHandle, const ChatEndedEvent& event) override {
        mIsChatting = false;
        if (event.endReason == ChatEndReason_Failed) return fail("there is no chat with " + mPeer);
        return say("has left the chat");
    }
    int onError(SipChatHandle, const SipChat::ErrorEvent& event) override {
        return fail(event.errorText);
    }

    // ---- Files

    int onFileTransferConfigured(const SipFileTransferHandle& transfer,
                                 const FileTransferConfiguredEvent& event) override {
        // Our own transfers are passed over here; only an incoming one needs an answer.
        if (event.fileTransferType == FileTransferType_Outgoing) return 0;
        orv::vector<SipFileTransferItemDetail> files = event.fileItems;
        for (SipFileTransferItemDetail& file : files) {
            say("is offered " + std::string(file.localFileName) + ", " +
                std::to_string(file.fileSizeBytes) + " bytes");
            // Without a folder the item is not marked as accepted, but the loop still announces
            // the others.
            if (mFolder.empty()) continue;
            file.localFilePath = mFolder;
            file.acceptedState = FileTransferItemState_Accepted;
        }
        // The choice for each file has to be set before accept answers the offer.
        mFiles->configureFileTransferItems(transfer, files);
        return mFiles->accept(transfer);
    }
    int onFileTransferItemProgress(const SipFileTransferHandle&,
                                   const FileTransferItemProgressEvent& event) override {
        // Speaks at 0, 25, 50, 75 and 100, if those values are reported. A step from 24 to 26
        // prints nothing.
        return event.percent % 25 == 0 ? say(std::to_string(event.percent) + " % of the file") : 0;
    }
    int onFileTransferItemEnded(const SipFileTransferHandle&,
                                const FileTransferItemEndedEvent& event) override {
        if (event.endReason != FileTransferItemEndReason_Complete) {
            return fail("a file did not get through");
        }
        ++mFilesSent;
        return say("the file is complete");
    }
    int onError(const SipFileTransferHandle&, const SipFileTransfer::ErrorEvent& event) override {
        return fail(event.errorText);
    }

    const std::string mName, mFolder;
    Phone* const mPhone = Phone::create();
    SipAccountManager* mAccounts;
    SipChatManager* mChats;
    SipFileTransferManager* mFiles;
    SipAccountHandle mAccount;
    SipChatHandle mChat = 0;
    std::string mPeer;
    bool mIsReady = false;
    bool mIsChatting = false;
    int mRead = 0;
    int mFilesSent = 0;
    std::string mProblem;
};

/// Two people on this machine, without any server.
int showConversation() {
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("orvane-chat-" + std::to_string(::getpid()));
    std::filesystem::create_directories(folder / "bob");
    // The stream is a temporary, so the file is flushed and closed at the end of this statement,
    // before anybody sends it. A stream does not create folders, so the line above has to come
    // first.
    std::ofstream(folder / "plan.txt") << std::string(5'000'000, '.');

    const int bobPort = freePort();
    Person alice("alice", localAccount("alice", freePort()), "");
    Person bob("bob", localAccount("bob", bobPort), (folder / "bob").string());
    // One clock for the whole conversation: the steps share the limit of 10 and do not each get a
    // new one.
    const auto start = std::chrono::steady_clock::now();
    // Gives both phones turns of 10 until done holds. done is tested first, so a step that has
    // succeeded counts even when the time is up. A problem on either side ends the wait with
    // false.
    const auto until = [&](const auto& done) {
        while (!done()) {
            if (isLater(start, 10) || !alice.problem().empty() || !bob.problem().empty()) {
                return false;
            }
            alice.process(10);
            bob.process(10);
        }
        return true;
    };
    // Each step acts and then waits: the comma operator runs the action, drops its result and
    // yields that of until. The && stops at the first wait that fails, so alice does not write,
    // for example, unless both are in the chat.
    const bool talked =
        until([&] { return alice.isReady() && bob.isReady(); }) &&
        (alice.invite("sip:bob@127.0.0.1:" + std::to_string(bobPort)),
         until([&] { return alice.isChatting() && bob.isChatting(); })) &&
        (alice.type(), alice.write("Hello Bob! Here is the plan."),
         until([&] { return alice.read() == 1; })) &&
        (alice.send(folder / "plan.txt"),
         until([&] { return alice.filesSent() == 1 && bob.filesSent() == 1; })) &&
        (bob.type(), bob.write("Thank you!"), until([&] { return bob.read() == 1; })) &&
        (alice.leave(), until([&] { return !alice.isChatting() && !bob.isChatting(); }));
    std::filesystem::remove_all(folder);
    if (talked) return 0;
    std::cerr << "they did not get through to each other. " << alice.problem() << bob.problem()
              << "\n";
    return 1;
}

// options is not const, because operator[] adds an empty entry for a missing key. That gives an
// absent --folder the value "", which Person takes as no folder.
int chat(Options& options, const SipAccountSettings& settings) {
    Person person(options["user"], settings, options["folder"]);
    const auto start = std::chrono::steady_clock::now();
    while (!person.isReady() && person.problem().empty() && !interrupted && !isLater(start, 40)) {
        person.process(50);
    }
    if (!person.isReady()) {
        std::cerr << (person.problem().empty() ? "no answer from the server" : person.problem())
                  << "\n";
        return 1;
    }
    if (options.count("to")) person.invite(options["to"]);
    std::string line;
    while (!interrupted && readLine(line)) {
        // rfind from position 0 can match only at the start, so it tests the prefix: "< plan.pdf"
        // sends "plan.pdf". Without the space, "<plan.pdf" goes out as text.
        if (line.rfind("< ", 0) == 0) {
            person.send(line.substr(2));
        } else if (!line.empty()) {
            person.write(line);
        }
        person.process(50);
        const std::string problem = person.takeProblem();
        if (!problem.empty()) std::cerr << problem << std::endl;
    }
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) return showConversation();
    Options options;
    SipAccountSettings settings;
    if (!readOptions(argc, argv, {"to", "folder"}, options, settings)) {
        std::cerr << "usage: chat [--user U --domain D [--password P] [--proxy HOST:PORT] "
                     "[--transport udp|tcp|tls] [--port N] [--to WHOM] [--folder DIR]]\n";
        return 2;
    }
    endOnInterrupt();
    return chat(options, settings);
}
