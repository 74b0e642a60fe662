/*
 * Gives the conferencing tests one client whose callbacks turn into a line of text. A test logs in
 * with settingsFor and logIn, acts on the managers directly, then calls hears, which runs process
 * while the callbacks append to heard through note and failed. hears cuts off what it matched, so
 * a test asks for events in the order in which they come. heard has no lock, so the handlers must
 * run on the test's own thread.
 */
#pragma once

#include <orvane/DovrinAccountManager.h>
#include <orvane/DovrinConferenceManager.h>
#include <orvane/Phone.h>

#include <sstream>

#include "base/Clock.h"
#include "services/ChangeNetwork.h"
#include "services/MockService.h"

namespace Orvane::DOVRIN {

// The reply that lets a LOGIN succeed. Tests give it to the mock as text or parse it first, so it
// must stay one valid JSON object.
constexpr const char* kAccepted = R"({"cmd":"STATUS_RESPONSE","command":"LOGIN","errorCode":"OK"})";

/// An application with one account, which writes down what it hears.
class Application : public Account::DovrinAccountHandler,
                    public Conference::DovrinConferenceHandler {
public:
    // phone already exists here, as its member initialiser runs before this body. The handlers are
    // set before a test can enable the account, so that even the first event is written down.
    Application() {
        phone->initialize(static_cast<PhoneHandler*>(nullptr), false);
        accounts = Account::DovrinAccountManager::getInterface(phone);
        conferences = Conference::DovrinConferenceManager::getInterface(phone);
        account = accounts->create();
        // From here on the account has its handler, so the account manager refuses another one
        // until this one is taken off with null.
        accounts->setHandler(account, this);
        conferences->setHandler(account, this);
    }
    // A test that releases the phone itself must leave null in phone, or the same phone would be
    // released twice.
    ~Application() override { Phone::release(phone); }

    // Touches no account, so a test can alter the settings before logIn. A retry after one second
    // leaves room for a redial within the ten seconds that hears waits.
    static Account::DovrinAccountSettings settingsFor(const MockService& service) {
        Account::DovrinAccountSettings settings;
        settings.wsSettings.webSocketURL = service.url();
        settings.wsSettings.initialRetryIntervalSeconds = 1;
        settings.group = "example.org";
        settings.userName = "alice";
        settings.password = "secret";
        return settings;
    }
    // Settings come first: enabling an account that has none yields the error Invalid Account
    // State. The outcome is not checked here; hears tells it.
    void logIn(const Account::DovrinAccountSettings& settings) {
        accounts->configureDefaultAccountSettings(account, settings);
        accounts->enable(account);
    }

    /// Runs the handlers until one of them has heard `text`, and forgets all up to there.
    testing::AssertionResult hears(const std::string& text) {
        // The limit of 10,000 ms is checked between calls of process, so one slow call can overrun
        // it.
        const auto end = resip::Clock::monoMs() + 10'000;
        // Text that is already in heard is found before process runs at all.
        while (heard.find(text) == std::string::npos) {
            if (resip::Clock::monoMs() > end) {
                // A wait that fails erases nothing, so the message shows all that is still
                // unmatched and a later call can find it.
                return testing::AssertionFailure() << "no \"" << text << "\", only: " << heard;
            }
            accounts->process(10);
        }
        // Any event before the match goes too. If heard is "Connecting 0 | error X | ", then
        // hears("Connecting 0") leaves " | error X | ", while asking for "error X" first would
        // drop Connecting as well.
        heard.erase(0, heard.find(text) + text.size());
        return testing::AssertionSuccess();
    }

    Phone* phone = Phone::create();
    Account::DovrinAccountManager* accounts;
    Conference::DovrinConferenceManager* conferences;
    Account::DovrinAccountHandle account;
    // Each event is its words with a space after each, then a bar and a space. "Failed 0 |
    // Connecting 0 | " is two events, and a test that matches across the bar proves that nothing
    // came between them.
    std::string heard;

protected:
    // Writes one event and returns 0, which the callbacks hand back. note("error", "X") adds
    // "error X | ", and an empty word still leaves its space. Derived classes can use it for
    // events of their own.
    template <typename... Words>
    int note(const Words&... words) {
        std::ostringstream line;
        ((line << words << ' '), ...);
        heard += line.str() + "| ";
        return 0;
    }

private:
    using AccountHandle = Account::DovrinAccountHandle;
    using ConferenceHandle = Conference::ConferenceHandle;
    using Failure = Conference::ConferenceFailureEvent;
    using PersonFailure = Conference::ParticipantFailureEvent;

    // The text goes before the code, so a test can match up to the text and leave the code out.
    int failed(const char* what, int handle, const Failure& event) {
        return note(what, handle, event.errorText, event.errorCode);
    }
    // Chosen by the event's type when a failure concerns one participant, whose number then ends
    // the line.
    int failed(const char* what, int handle, const PersonFailure& event) {
        return note(what, handle, event.errorText, event.errorCode, event.participantNumber);
    }
    // Yields 0 so that the check can be added to the result of note in one return statement. It
    // writes nothing to heard, so it does not matter which side of the sum is evaluated first.
    int ofAccount(AccountHandle handle) {
        EXPECT_EQ(handle, account);
        return 0;
    }

    // The handle is left unchecked here and in onError, since one object may be the handler of
    // several accounts.
    int onAccountStateChanged(AccountHandle,
                              const Account::DovrinAccountStateChangedEvent& event) override {
        // newState is the index, so the names must keep the order of its values: 0 reads
        // Disconnected and 3 reads Failed.
        constexpr const char* kNames[] = {"Disconnected", "Connecting", "Connected", "Failed",
                                          "Suspended"};
        return note(kNames[event.newState], event.reason);
    }
    int onError(AccountHandle, const Account::ErrorEvent& event) override {
        return note("error", event.errorText);
    }

    int onConferenceConnectionInfo(
        AccountHandle handle, const Conference::ConferenceConnectionInfoEvent& event) override {
        return ofAccount(handle) + note("connection", event.conferenceId, event.group, event.lobby,
                                        event.bridge, event.pinRequired);
    }
    // The 0 stands where other failures have their conference handle, so the words keep their
    // places.
    int onConferenceConnectionInfoFailure(AccountHandle handle, const Failure& event) override {
        return ofAccount(handle) + failed("no-connection", 0, event);
    }
    // hears looks for a substring, so "subscribed" also matches "unsubscribed" and
    // "not-subscribed"; a test needs the words around it to tell them apart.
    int onSubscribe(AccountHandle handle, const Conference::SubscribeEvent& event) override {
        return ofAccount(handle) + note("subscribed", event.conferenceId, event.directSipAddress,
                                        event.directSipPassword, event.directSipConnect);
    }
    int onSubscribeFailure(AccountHandle handle, const Failure& event) override {
        return ofAccount(handle) + failed("not-subscribed", 0, event);
    }
    int onUnsubscribe(AccountHandle handle, const Conference::UnsubscribeEvent&) override {
        return ofAccount(handle) + note("unsubscribed");
    }
    int onUnsubscribeFailure(AccountHandle handle, const Failure& event) override {
        return ofAccount(handle) + failed("not-unsubscribed", 0, event);
    }
    int onConferenceListUpdated(AccountHandle handle,
                                const Conference::ConferenceListUpdatedEvent& event) override {
        ofAccount(handle);
        std::ostringstream list;
        // All changes of one event go into one line, each as id:changeType behind a space. An
        // empty event gives "conferences | ".
        for (const auto& change : event.conferences) {
            list << ' ' << change.conference.id << ':' << change.changeType;
        }
        // The change type is not looked at: the last entry is kept, and an empty event leaves the
        // former value.
        for (const auto& change : event.conferences) conference = change.conference;
        return note("conferences" + list.str());
    }
    int onQueryConferenceListFailure(AccountHandle handle, const Failure& event) override {
        return ofAccount(handle) + failed("no-list", 0, event);
    }
    int onParticipantListUpdated(ConferenceHandle handle,
                                 const Conference::ParticipantListUpdatedEvent& event) override {
        // Only the first entry is noted; further ones in the same event do not show up in heard.
        const auto& change = event.participants[0];
        return note("participant", handle, change.participant.participantNumber, change.changeType,
                    change.participant.callStatus, change.participant.participantType);
    }
    int onSetConferenceModeFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("no-mode", handle, event);
    }
    int onSetConferenceMode(ConferenceHandle handle,
                            const Conference::ConferenceModeEvent& event) override {
        std::ostringstream changes;
        // Writes a field only if it is marked as changed, and fails the test if an unchanged one
        // is true. On handle 5, a lock changed to true and a muteAll changed to false give "mode 5
        // lock=1 muteAll=0 | ".
        const auto tell = [&](const char* name, bool changed, bool value) {
            if (changed) changes << ' ' << name << '=' << value;
            EXPECT_TRUE(changed || !value) << name;
        };
        tell("lock", event.participantLockChanged, event.participantLock);
        tell("muteLock", event.muteLockChanged, event.muteLock);
        tell("hosted", event.hostedChanged, event.hosted);
        tell("muteAll", event.muteAllChanged, event.muteAll);
        tell("tone", event.entryExitToneChanged, event.entryExitTone);
        tell("recording", event.recordingChanged, event.recording);
        tell("audioOnly", event.audioOnlyRecordingChanged, event.audioOnlyRecording);
        // Handle and changes are joined into one word, because changes begins with a space and
        // note would add another after the handle.
        return note("mode", std::to_string(handle) + changes.str());
    }
    int onKickParticipantFailure(ConferenceHandle handle, const PersonFailure& event) override {
        return failed("not-kicked", handle, event);
    }
    int onMuteParticipantFailure(ConferenceHandle handle, const PersonFailure& event) override {
        return failed("not-muted", handle, event);
    }
    int onSetIsRecordingFailure(ConferenceHandle handle, const PersonFailure& event) override {
        return failed("not-recording", handle, event);
    }
    int onXMPPAccountInfo(ConferenceHandle handle,
                          const Conference::XMPPAccountInfoEvent& event) override {
        return note("chat", handle, event.xmppDomain, event.xmppConnectPort, event.xmppPassword);
    }
    int onXMPPAccountInfoFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("no-chat", handle, event);
    }
    int onQueryConferenceInvite(ConferenceHandle handle,
                                const Conference::ConferenceInviteEvent& event) override {
        return note("invite", handle, event.htmlInvite, event.textInvite, event.joinUrl);
    }
    int onQueryConferenceInviteFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("no-invite", handle, event);
    }
    int onScreenSharePresenter(ConferenceHandle handle,
                               const Conference::ScreenSharePresenterEvent& event) override {
        return note("presenter", handle, event.presenterNumber);
    }
    int onScreenShareConfig(ConferenceHandle handle,
                            const Conference::ScreenShareConfigEvent& event) override {
        std::ostringstream info;
        for (const auto& one : event.screenshareConnectionInfo) {
            info << ' ' << one.name << '=' << one.value;
        }
        // The URL becomes a std::string so that the pairs can be appended; they bring their own
        // leading spaces.
        return note("screen", handle, event.presenterNumber, event.screenshareActive,
                    std::string(event.screenshareUrl) + info.str());
    }
    int onScreenShareCommandFailure(ConferenceHandle handle, const PersonFailure& event) override {
        return failed("no-screen", handle, event);
    }
    // Unlike its neighbours this gets an account handle, so it checks the account and passes 0 as
    // the conference.
    int onMixerOptionsCommandFailure(AccountHandle handle, const Failure& event) override {
        return ofAccount(handle) + failed("no-mixer", 0, event);
    }
    int onVoiceActivity(ConferenceHandle handle,
                        const Conference::VoiceActivityEvent& event) override {
        return note("voice", handle, event.participantNumber, event.talking, event.floor,
                    event.energy);
    }
    int onQueryConferenceConfig(ConferenceHandle handle,
                                const Conference::ConferenceConfigEvent& event) override {
        return note("config", handle, event.moderatorPin, event.defaultVideoLayout,
                    event.sendSummaryEmail, event.joinMuted);
    }
    int onQueryConferenceConfigFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("no-config", handle, event);
    }
    int onSetConferenceConfig(ConferenceHandle handle,
                              const Conference::SetConferenceConfigEvent&) override {
        return note("config-set", handle);
    }
    int onSetConferenceConfigFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("config-not-set", handle, event);
    }
    int onQueryConferenceHistory(ConferenceHandle handle,
                                 const Conference::ConferenceHistoryEvent& event) override {
        std::ostringstream list;
        for (const auto& record : event.records) {
            // Only the number of participants is written: record 12 with three of them on handle 5
            // reads "history 5 12:3 | ".
            list << ' ' << record.historyID << ':' << record.participants.size();
        }
        return note("history", std::to_string(handle) + list.str());
    }
    int onQueryConferenceHistoryFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("no-history", handle, event);
    }
    int onDeleteConferenceHistory(ConferenceHandle handle,
                                  const Conference::DeleteConferenceHistoryEvent&) override {
        return note("history-deleted", handle);
    }
    // The "not" stands inside the word, so a search for "history-deleted" does not match this
    // failure.
    int onDeleteConferenceHistoryFailure(ConferenceHandle handle, const Failure& event) override {
        return failed("history-not-deleted", handle, event);
    }

public:
    Conference::ConferenceDetails conference;  ///< the last one heard of
};

}  // namespace Orvane::DOVRIN
