// People see who is available, busy or gone.
//
//     contacts
//         two phones in this process, no server: alice watches bob
//     contacts --user alice --domain example.org [--password P] [--proxy HOST:PORT]
//              [--transport udp|tcp|tls] [--port N] [--watch "bob carol"]
//         registers, watches these people and tells of waiting voice mail; then type "available",
//         "busy in a meeting", "away" or "gone" to show them your own state
//
// The password can also come from the environment, as SIP_PASSWORD.

#include <orvane/NetworkChangeManager.h>
#include <orvane/Phone.h>
#include <orvane/SipAccountManager.h>
#include <orvane/SipMessageWaitingIndicationManager.h>
#include <orvane/SipPresenceManager.h>

#include <iostream>
#include <sstream>
#include <string>
#include <utility>

#include "CommandLine.h"

using namespace Orvane;
using namespace Orvane::SipAccount;
using namespace Orvane::SipEvent;
using namespace Orvane::SipPresence;
using namespace Orvane::SipMessageWaitingIndication;

namespace {

// Covers the statuses that have words of their own; the rest, among them CannedStatus_Other with
// which mSeen starts, come out as "somewhere".
std::string wordsFor(CannedStatus status) {
    switch (status) {
        case CannedStatus_Available:
            return "available";
        case CannedStatus_Busy:
            return "busy";
        case CannedStatus_Away:
            return "away";
        case CannedStatus_OnThePhone:
            return "on the phone";
        case CannedStatus_DND:
            return "not to be disturbed";
        case CannedStatus_AppearOffline:
            return "gone";
        default:
            return "somewhere";
    }
}

/// Somebody with a phone, one account and friends.
class Person final : public PhoneHandler,
                     public SipAccountHandler,
                     public SipPresenceSubscriptionHandler,
                     public SipPresencePublicationHandler,
                     public SipMessageWaitingIndicationHandler {
public:
    Person(const std::string& name, const SipAccountSettings& settings) : mName(name) {
        mPhone->initialize(this, true);
        mAccounts = SipAccountManager::getInterface(mPhone);
        mPresence = SipPresenceManager::getInterface(mPhone);
        mWaiting = SipMessageWaitingIndicationManager::getInterface(mPhone);
        mAccount = mAccounts->create(settings);
        // Presence takes two handlers, one for subscriptions and one for what this account
        // publishes. All are set before enable, so that the first events already find this object.
        mAccounts->setHandler(mAccount, this);
        mPresence->setHandler(mAccount, this);
        mPresence->setPublicationHandler(mAccount, this);
        mWaiting->setHandler(mAccount, this);
        mAccounts->enable(mAccount);
        if (NetworkChangeManager::getInterface(mPhone)->networkTransport() == TransportNone) {
            fail("this machine has no network");
        }
    }
    ~Person() { Phone::release(mPhone); }

    void process(int ms) { mPhone->process(ms); }
    bool isReady() const { return mIsReady; }
    const std::string& problem() const { return mProblem; }  ///< "" when there is none
    std::string takeProblem() { return std::exchange(mProblem, {}); }
    CannedStatus seen() const { return mSeen; }
    bool isWatched() const { return mWatcher != 0; }

    // Makes one subscription for each friend and does not keep its handle. The answers arrive in
    // onIncomingPresenceStatus, where the event itself tells whom they are about.
    void watch(const std::string& friendOfMine) {
        const auto contact = mPresence->createSubscription(mAccount);
        mPresence->applySubscriptionSettings(contact, {});
        mPresence->addParticipant(contact, friendOfMine);
        mPresence->start(contact);
    }
    void askForVoiceMail() {
        const auto messages = mWaiting->createSubscription(mAccount);
        mWaiting->applySubscriptionSettings(messages, {});
        mWaiting->start(messages);
    }
    /// To whom watches directly, or else to the server.
    void show(CannedStatus status, const std::string& note) {
        // A watcher's own subscription carries the state straight to it, and nothing is published
        // then. showFriends depends on this path, as it has no server to publish to.
        if (isWatched()) {
            mPresence->notify(mWatcher, status, {note});
            return;
        }
        // Created on the first call and used again for later states. Both publication handlers set
        // it back to 0, after which the next call creates a new one.
        if (!mPublication) mPublication = mPresence->createPublication(mAccount, {});
        mPresence->publish(mPublication, status, {note});
    }
    /// What the server would go on telling for an hour.
    void leave() {
        // endPublish only asks. The loop below keeps the phone going until onPublicationRemove or
        // onPublicationFailure clears the handle, or a problem is recorded. If nothing was
        // published, the handle is 0 and neither line does anything.
        if (mPublication) mPresence->endPublish(mPublication);
        while (mPublication && mProblem.empty()) process(50);
    }

private:
    void say(const std::string& what) const { std::cout << mName << ": " << what << std::endl; }

    int onAccountStatusChanged(SipAccountHandle,
                               const SipAccountStatusChangedEvent& event) override {
        using Status = SipAccountStatusChangedEvent;
        mIsReady = event.accountStatus == Status::Status_Registered;
        if (mIsReady) say("is reachable");
        // Waiting to register counts as a problem too, so the loop in live ends on it and does not
        // run to its limit.
        if (event.accountStatus == Status::Status_Failure ||
            event.accountStatus == Status::Status_WaitingToRegister) {
            fail("cannot register: " + std::string(event.signalingResponseText));
        }
        return 0;
    }
    int onNewSubscription(SipEventSubscriptionHandle subscription,
                          const NewPresenceSubscriptionEvent& event) override {
        if (event.subscriptionType != SipSubscriptionType_Incoming) return 0;
        say("is watched by " + std::string(event.remoteAddress));
        mWatcher = subscription;
        return mPresence->accept(subscription, CannedStatus_Available);
    }
    int onIncomingPresenceStatus(SipEventSubscriptionHandle,
                                 const IncomingPresenceStatusEvent& event) override {
        // Stores the status for seen() and turns it into words in one go. Busy with the note "in a
        // meeting" gives: busy, "in a meeting".
        std::string words = wordsFor(mSeen = event.cannedStatus);
        for (const auto& person : event.presence.persons) {
            for (const Note& note : person.notes) {
                if (!note.text.empty()) words += ", \"" + std::string(note.text) + "\"";
            }
        }
        say("sees that " + std::string(event.presence.entity) + " is " + words);
        return 0;
    }
    int onPublicationRemove(SipEventPublicationHandle,
                            const PresencePublicationRemoveEvent&) override {
        mPublication = 0;
        return 0;
    }
    int onPublicationFailure(SipEventPublicationHandle,
                             const PresencePublicationFailureEvent&) override {
        // Dropping the handle lets a later show start a new publication instead of using the
        // failed one again, and leaves nothing for leave to wait for.
        mPublication = 0;
        return fail("the server does not take the state");
    }
    int onIncomingMWIStatus(SipEventSubscriptionHandle,
                            const IncomingMWIStatusEvent& event) override {
        // Each item adds its count of new messages: two items with 2 and 0 give "has messages
        // waiting, 2 new, 0 new".
        std::string words = event.hasMessages ? "has messages waiting" : "has no messages waiting";
        for (const MessageWaitingItem& item : event.messages) {
            words += ", " + std::to_string(item.newMessageCount) + " new";
        }
        say(words);
        return 0;
    }
    int onError(SipAccountHandle, const SipAccount::ErrorEvent& event) override {
        return fail(event.errorText.view());
    }
    int onError(SipEventSubscriptionHandle, const SipPresence::ErrorEvent& event) override {
        return fail(event.errorText.view());
    }
    int onError(const orv::string&, const PhoneErrorEvent& event) override {
        return fail(event.errorText.view());
    }
    // Puts the name in front because showFriends prints the problems of both one after the other.
    // A new problem replaces the last, and the 0 lets handlers return the call directly.
    int fail(std::string_view text) {
        mProblem = mName + ": " + std::string(text);
        return 0;
    }

    const std::string mName;
    Phone* const mPhone = Phone::create();
    SipAccountManager* mAccounts;
    SipPresenceManager* mPresence;
    SipMessageWaitingIndicationManager* mWaiting;
    SipAccountHandle mAccount;
    bool mIsReady = false;
    CannedStatus mSeen = CannedStatus_Other;
    SipEventSubscriptionHandle mWatcher = 0;
    SipEventPublicationHandle mPublication = 0;
    std::string mProblem;
};

/// Two people on this machine, without any server.
int showFriends() {
    const int alicePort = freePort(), bobPort = freePort();
    Person alice("alice", localAccount("alice", alicePort));
    Person bob("bob", localAccount("bob", bobPort));

    // The limit of 5 covers all steps together, counted from here.
    const auto start = std::chrono::steady_clock::now();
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
    // Compares with the latest status only, so each wait has to finish before bob shows the next
    // state.
    const auto seen = [&](CannedStatus status) {
        return until([&] { return alice.seen() == status; });
    };
    // The comma runs an action and then yields the result of the wait, and && skips everything
    // after a wait that failed. Once alice has seen "available", bob has accepted her, so his show
    // calls reach her directly.
    const bool saw = until([&] { return alice.isReady() && bob.isReady(); }) &&
                     (alice.watch("sip:bob@127.0.0.1:" + std::to_string(bobPort)),
                      seen(CannedStatus_Available)) &&
                     (bob.show(CannedStatus_Busy, "in a meeting"), seen(CannedStatus_Busy)) &&
                     (bob.show(CannedStatus_AppearOffline, ""), seen(CannedStatus_AppearOffline));
    if (saw) return 0;
    std::cerr << "alice does not see bob. " << alice.problem() << bob.problem() << "\n";
    return 1;
}

int live(const Options& options, const SipAccountSettings& settings) {
    const std::map<std::string, CannedStatus> states{{"available", CannedStatus_Available},
                                                     {"busy", CannedStatus_Busy},
                                                     {"away", CannedStatus_Away},
                                                     {"gone", CannedStatus_AppearOffline}};
    // at does not add a missing key but throws, so "user" must be there; main calls live only
    // after readOptions has succeeded.
    Person person(options.at("user"), settings);
    const auto start = std::chrono::steady_clock::now();
    while (!person.isReady() && person.problem().empty() && !isLater(start, 40) && !interrupted) {
        person.process(50);
    }
    if (!person.isReady()) {
        std::cerr << (person.problem().empty() ? "no answer from the server" : person.problem())
                  << "\n";
        return 1;
    }
    person.askForVoiceMail();
    // Splits the option at white space: "bob carol" starts two subscriptions, and without the
    // option the loop does not run.
    std::istringstream friends(options.count("watch") ? options.at("watch") : "");
    for (std::string name; friends >> name;) person.watch(name);

    std::string line;
    while (!interrupted && readLine(line)) {
        // "busy in a meeting" splits at the first space into "busy" and the note "in a meeting".
        // With no space, find returns npos and substr takes the whole line; the size check below
        // then gives an empty note instead of calling substr past the end.
        const std::string word = line.substr(0, line.find(' '));
        const auto state = states.find(word);
        if (state != states.end()) {
            person.show(state->second,
                        line.size() > word.size() ? line.substr(word.size() + 1) : "");
        }
        person.process(50);
        const std::string problem = person.takeProblem();
        if (!problem.empty()) std::cerr << problem << std::endl;
    }
    // Reached after an interrupt as well as at the end of input. It has to run before person is
    // destroyed, as it still needs the phone.
    person.leave();
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) return showFriends();
    Options options;
    SipAccountSettings settings;
    if (!readOptions(argc, argv, {"watch"}, options, settings)) {
        std::cerr << "usage: contacts [--user U --domain D [--password P] [--proxy HOST:PORT] "
                     "[--transport udp|tcp|tls] [--port N] [--watch \"NAME NAME\"]]\n";
        return 2;
    }
    endOnInterrupt();
    return live(options, settings);
}
