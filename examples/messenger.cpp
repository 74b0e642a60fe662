// People write to each other.
//
//     messenger
//         two phones in this process, no server: watch them talk
//     messenger --user alice --domain example.org [--password P] [--proxy HOST:PORT]
//               [--transport udp|tcp|tls] [--port N]
//         registers; then type "bob hello" to write to bob
//     messenger ... --to sip:bob@example.org --text hello
//         writes one message and ends
//
// The password can also come from the environment, as SIP_PASSWORD.

#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipInstantMessageManager.h>

#include <iostream>
#include <string>
#include <utility>

#include "CommandLine.h"

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipInstantMessage;

namespace {

/// Somebody with a phone and one account.
class Person final : public PhoneHandler,
                     public SipAccountHandler,
                     public SipInstantMessageHandler {
public:
    // Both handlers are in place before enable(), so no event of the registration can come before
    // there is someone to take it. A machine without a network is noted in mProblem at once, which
    // ends the caller's first wait instead of letting it run to its limit.
    Person(const std::string& name, const SipAccountSettings& settings) : mName(name) {
        mPhone->initialize(this, true);
        mAccounts = SipAccountManager::getInterface(mPhone);
        mMessages = SipInstantMessageManager::getInterface(mPhone);
        mAccount = mAccounts->create(settings);
        mAccounts->setHandler(mAccount, this);
        mMessages->setHandler(mAccount, this);
        mAccounts->enable(mAccount);
        if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
            mProblem = "this machine has no network";
        }
    }
    // The phone was created by this object, so it is released here. The manager pointers were got
    // from the phone and are not released.
    ~Person() { Phone::release(mPhone); }

    // The handlers below run in here, on the caller's thread, so the counters and mProblem need no
    // lock. A loop that waits for one of them to change has to keep calling this.
    void process(int ms) { mPhone->process(ms); }
    bool isReady() const { return mIsReady; }
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    // Hands the problem out and empties mProblem, so that chat() prints each one once. problem()
    // leaves it in place for the loops that stop at it.
    std::string takeProblem() { return std::exchange(mProblem, {}); }
    int delivered() const { return mDelivered; }
    int received() const { return mReceived; }
    bool isWaiting() const { return mUnderway > 0; }  ///< for what becomes of a message

    // This is a notice and not a message, so mUnderway does not count it.
    void type(const std::string& to) {
        mMessages->setIsComposingMessage(mAccount, to, SipInstantMessageManager::MimeType_TextPlain,
                                         nullptr, 60, 10);
    }
    void write(const std::string& to, const std::string& text) {
        mMessages->sendMessage(mAccount, to, text.data(), static_cast<unsigned>(text.size()),
                               SipInstantMessageManager::MimeType_TextPlain, "");
        // Each message adds one here, and its success, failure or error takes one off again. With
        // two on their way and one refused, the count is 1 and isWaiting() still holds.
        ++mUnderway;
    }

private:
    void say(const std::string& what) const { std::cout << mName << ": " << what << std::endl; }

    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        using Status = SipAccountStatusChangedEvent;
        // Empty when the event has no status code. A 403 gives " (403 Forbidden)", with the space
        // in front, ready to follow the sentence below.
        const std::string answer = event.signalingStatusCode
                                       ? " (" + std::to_string(event.signalingStatusCode) + " " +
                                             std::string(event.signalingResponseText) + ")"
                                       : "";
        switch (event.accountStatus) {
            case Status::Status_Registered:
                // Set once and not taken back: a registration that is lost later shows in mProblem
                // and not in isReady().
                mIsReady = true;
                say("is reachable");
                break;
            case Status::Status_Unregistered:
                // Codes below 300, and 0 for none, are an ordinary end of the registration. From
                // 300 up it was refused, and that is told like a failure.
                if (event.signalingStatusCode < 300) break;
                [[fallthrough]];
            case Status::Status_Failure:
            // A phone that means to try again counts as a problem too. The loops that wait for the
            // registration give up at the first failed attempt, while chat() prints it and goes
            // on.
            case Status::Status_WaitingToRegister:
                mProblem = mName + " cannot register" + answer;
                break;
            default:
                break;
        }
        return 0;
    }
    int onIncomingInstantMessage(SipAccountHandle,
                                 const SipIncomingInstantMessageEvent& event) override {
        mMessages->acceptIncoming(event.messageHandle);
        ++mReceived;
        say("reads \"" + std::string(event.content) + "\" from " + std::string(event.from.address));
        return 0;
    }
    int onOutgoingInstantMessageSuccess(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        ++mDelivered;
        --mUnderway;
        // 202 is SIP's "Accepted": the message has been taken, but need not have reached the other
        // yet. It still adds to mDelivered and ends the wait for an outcome, just as a 200 does.
        const bool isStored = event.signalingStatusCode == 202;
        say(isStored ? "the server keeps the message until the other is there"
                     : "message delivered");
        return 0;
    }
    int onOutgoingInstantMessageFailure(SipAccountHandle,
                                        const SipOutgoingInstantMessageEvent& event) override {
        --mUnderway;
        return fail("message refused: " + std::to_string(event.signalingStatusCode) + " " +
                    std::string(event.signalingResponseText));
    }
    int onIsComposingMessage(SipAccountHandle, const IsComposingMessageEvent& event) override {
        say("sees that " + std::string(event.from.address) +
            (event.state == IsComposingState_Active ? " is typing" : " has stopped typing"));
        return 0;
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        return fail(event.errorText);
    }
    int onError(SipAccountHandle, const SipInstantMessage::ErrorEvent& event) override {
        --mUnderway;  // a message that cannot be sent has no other outcome
        return fail(event.errorText);
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(event.errorText);
    }
    // Keeps the latest problem only, since a new one replaces the old. The 0 lets a callback
    // report and return in one statement.
    int fail(const orv::string& text) {
        mProblem = std::string(text);
        return 0;
    }

    const std::string mName;
    // This initializer runs before the constructor's body, which relies on the phone being there.
    Phone* const mPhone = Phone::create();
    SipAccountManager* mAccounts;
    SipInstantMessageManager* mMessages;
    SipAccountHandle mAccount;
    bool mIsReady = false;
    int mUnderway = 0;
    int mDelivered = 0;
    int mReceived = 0;
    std::string mProblem;
};

/// Two people on this machine, without any server.
int showConversation() {
    const int alicePort = freePort(), bobPort = freePort();
    const std::string toAlice = "sip:alice@127.0.0.1:" + std::to_string(alicePort);
    const std::string toBob = "sip:bob@127.0.0.1:" + std::to_string(bobPort);
    Person alice("alice", localAccount("alice", alicePort));
    Person bob("bob", localAccount("bob", bobPort));

    const auto start = std::chrono::steady_clock::now();
    // Drives both phones in turn, since each has to answer what the other sends. All waits count
    // from the same start, so the limit of 5 covers the whole conversation and not each step.
    const auto until = [&](const auto& done) {
        while (!done()) {
            if (isLater(start, 5) || !alice.problem().empty() || !bob.problem().empty()) {
                return false;
            }
            alice.process(10);
            bob.process(10);
        }
        return true;
    };
    // The chain stops at the first step that fails. Inside the brackets the comma operator runs
    // type() and write() and then gives the result of until(), which looks at both ends of a
    // message: delivered for the writer, received for the reader.
    const bool talked = until([&] { return alice.isReady() && bob.isReady(); }) &&
                        (alice.type(toBob), alice.write(toBob, "Hello Bob!"),
                         until([&] { return alice.delivered() == 1 && bob.received() == 1; })) &&
                        (bob.type(toAlice), bob.write(toAlice, "Alice! How are you?"),
                         until([&] { return bob.delivered() == 1 && alice.received() == 1; }));
    if (talked) return 0;
    std::cerr << "they did not get through to each other. " << alice.problem() << bob.problem()
              << "\n";
    return 1;
}

/// What is typed goes out; what comes in and what goes wrong is printed.
void chat(Person& person) {
    std::string line;
    // When readLine() returns false, the loop still goes on while a message has no outcome, so the
    // result of the last one is printed too.
    while (!interrupted && (readLine(line) || person.isWaiting())) {
        // The first space parts the address from the text: "bob how are you" sends "how are you"
        // to bob. A line without a space sends nothing.
        if (const auto space = line.find(' '); space != line.npos) {
            person.write(line.substr(0, space), line.substr(space + 1));
        }
        person.process(50);
        // Taking the problem out lets the chat go on after a refused message, and write() finds
        // none left over when it decides on the exit code.
        const std::string problem = person.takeProblem();
        if (!problem.empty()) std::cerr << problem << std::endl;
    }
}

int write(const Options& options, const SipAccountSettings& settings) {
    Person person(options.at("user"), settings);
    const auto start = std::chrono::steady_clock::now();
    // A problem or Ctrl-C also ends a wait, so the code after it has to ask again how things
    // stand.
    const auto wait = [&](const auto& done) {
        while (!done() && person.problem().empty() && !interrupted) person.process(50);
    };
    // The limit of 40 is for registering alone. The wait for the outcome of a message has no limit
    // of its own.
    wait([&] { return person.isReady() || isLater(start, 40); });
    if (person.isReady() && options.count("to")) {
        person.write(options.at("to"), options.at("text"));
        wait([&] { return !person.isWaiting(); });
    } else if (person.isReady()) {
        chat(person);
    }
    // When the limit has passed in silence, there is no problem text and isReady() is false, which
    // leads to "no answer from the server". Ctrl-C in that same state counts as a normal end.
    if (person.problem().empty() && (person.isReady() || interrupted)) return 0;
    std::cerr << (person.problem().empty() ? "no answer from the server" : person.problem())
              << "\n";
    return 1;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) return showConversation();
    Options options;
    SipAccountSettings settings;
    // --to and --text go together: with only one of them the counts are 1 and 0, and the usage is
    // printed.
    if (!readOptions(argc, argv, {"to", "text"}, options, settings) ||
        options.count("to") != options.count("text")) {
        std::cerr << "usage: messenger [--user U --domain D [--password P] [--proxy HOST:PORT] "
                     "[--transport udp|tcp|tls] [--port N] [--to URI --text TEXT]]\n";
        return 2;
    }
    endOnInterrupt();
    return write(options, settings);
}
