/*
 * Gives tests a whole phone that is driven by hand and tells in words what happened to its calls.
 * New dialog sets and redirects reach the conversation manager through `Factory` and the redirect
 * handler; most callbacks of the manager end in `note`, which adds a word to `heard` and then runs
 * the action that the test has put into `on` for it. A test sets `wanted`, `on` and the profile
 * first, then calls or answers, and drives the stack until the log or `audio` shows what it
 * expects.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "SilentMedia.h"
#include "conversation/ConversationManager.h"
#include "conversation/UserAgent.h"
#include "sip/UserAgent.h"

namespace recon {

/// Writes down, in words, what the application hears of its calls.
class ConversationLog final : public ConversationManager {
public:
    using ConversationManager::ConversationManager;

    std::string heard;             ///< a word for each event, with the code of a response
    ParticipantHandle latest = 0;  ///< the participant that the last event was about
    ParticipantHandle asked = 0;   ///< a new one that waits for a decision
    CallMediaSettings offered;     ///< the latest, inside a call
    NegotiatedMedium audio;
    std::string invite;  ///< the last that went out
    /// What to do at an event, by its word: `on["incoming"]`.
    std::map<std::string, std::function<void()>> on;
    bool isFriendly = true;     ///< the peer is our server
    bool writesOffers = false;  ///< the application does
    bool writesAnswers = false;

    std::size_t count(const std::string& word) const {
        std::size_t found = 0;
        // The search is for a piece of text, not for a whole word: "new" is found twice in "new
        // redirected new-target", and "terminated" also in "terminated:LocalBye". Each search
        // starts one character after the last find, and an empty log gives 0.
        for (auto at = heard.find(word); at != heard.npos; at = heard.find(word, at + 1)) ++found;
        return found;
    }
    bool has(const std::string& word) const { return heard.find(word) != heard.npos; }

    void onIncomingParticipant(ParticipantHandle participant, const SipMessage&,
                               const IncomingCall& call) override {
        // Stored before `note`, whose action for this word may be `CallingPhone::answer`, and that
        // reads `asked`. The other events that wait for a decision keep the same order.
        asked = participant;
        note(call.codecMismatch ? "mismatch" : "incoming", participant);
    }
    void onIncomingTransferRequest(ParticipantHandle participant, ParticipantHandle,
                                   const SipMessage&, const IncomingCall&) override {
        asked = participant;
        note("replacing", participant);
    }
    void onIncomingJoinRequest(ParticipantHandle participant, ParticipantHandle, const SipMessage&,
                               const IncomingCall&) override {
        asked = participant;
        note("joining", participant);
    }
    void onReadyToSendInvite(ParticipantHandle, SipMessage& message) override {
        std::ostringstream text;
        message.encode(text);
        invite = text.str();
    }
    void onNewOutgoingSession(ParticipantHandle participant, const SipMessage&) override {
        note("new", participant);
    }
    void onRelatedConversation(ConversationHandle, ParticipantHandle participant,
                               ConversationHandle, ParticipantHandle) override {
        note("related", participant);
    }
    void onParticipantRedirected(ParticipantHandle participant, const SipMessage&) override {
        note("redirected", participant);
    }
    void onNewRedirectedSession(ParticipantHandle participant, ParticipantHandle,
                                const SipMessage&) override {
        note("new-target", participant);
    }
    void onParticipantAlerting(ParticipantHandle participant, const SipMessage& m) override {
        note("alerting", participant, &m);
    }
    void onParticipantEarlyMedia(ParticipantHandle participant, const SipMessage& m) override {
        note("early", participant, &m);
    }
    void onParticipantUACConnected(ParticipantHandle participant) override {
        note("beaten", participant);
    }
    void onParticipantConnected(ParticipantHandle participant, const SipMessage&) override {
        note("connected", participant);
    }
    void onParticipantTerminated(ParticipantHandle participant, unsigned code,
                                 TerminatedReason reason, const SipMessage*) override {
        // Indexed by the value of `TerminatedReason`, so the order here must follow that enum; a
        // reason added there needs its name here too, or the index runs past the end. Rejected
        // with code 486 gives "terminated:Rejected486", and code 0 adds nothing.
        static constexpr const char* kReasons[] = {"Error",        "Timeout",   "Replaced",
                                                   "LocalBye",     "RemoteBye", "LocalCancel",
                                                   "RemoteCancel", "Rejected",  "Referred"};
        note(std::string("terminated:") + kReasons[reason] + (code ? std::to_string(code) : ""),
             participant);
    }
    void onParticipantDestroyed(ParticipantHandle participant) override {
        note("destroyed", participant);
    }
    void onParticipantRedirectProgress(ParticipantHandle participant, const SipMessage&) override {
        note("moving", participant);
    }
    void onParticipantRedirectSuccess(ParticipantHandle participant, const SipMessage*) override {
        note("moved", participant);
    }
    void onParticipantRedirectFailure(ParticipantHandle participant, unsigned code,
                                      const resip::Data&, const SipMessage*) override {
        note("unmoved" + std::to_string(code), participant);
    }
    void onRequestOutgoingParticipant(ParticipantHandle participant, ParticipantHandle,
                                      const SipMessage&) override {
        asked = participant;
        note("refer", participant);
    }
    void onParticipantMediaStreamCreated(ParticipantHandle, std::shared_ptr<RtpStream>) override {}
    bool onLocalSdpOffer(ParticipantHandle, const CallMediaSettings&) override {
        return writesOffers;
    }
    bool onLocalSdpAnswer(ParticipantHandle, const resip::SdpContents&,
                          const CallMediaSettings&) override {
        return writesAnswers;
    }
    void onParticipantMediaChangeRequested(ParticipantHandle participant,
                                           const CallMediaSettings& settings, bool,
                                           const SipMessage&) override {
        // Kept first, so that an action for "offer" can look at the new terms. `asked` stays as it
        // was, which lets `answer` serve offers inside a call that came in.
        offered = settings;
        note("offer", participant);
    }
    void onParticipantMediaLost(ParticipantHandle participant) override {
        note("lost", participant);
    }
    void onParticipantHeldUnawares(ParticipantHandle participant) override {
        note("unaware", participant);
    }
    void onParticipantOutOfReach(ParticipantHandle participant, MediaType) override {
        note("unreachable", participant);
    }
    void onParticipantMediaChanged(ParticipantHandle, const NegotiatedMedium& medium,
                                   const NegotiatedMedium&, const SipMessage*) override {
        // Leaves no word in `heard`: tests poll `audio.local` to learn that new terms hold. The
        // second medium is not kept.
        audio = medium;
    }

private:
    // The order matters: the word is in the log before its action runs, so an action can count its
    // own event and finds 1 at the first. Words are parted by one space, which lets a test compare
    // the whole log with one string.
    void note(const std::string& word, ParticipantHandle participant,
              const SipMessage* message = nullptr) {
        latest = participant;
        if (!heard.empty()) heard += ' ';
        heard += word;
        // The code goes into the log but not into the key: 180 gives "alerting180", yet its action
        // is `on["alerting"]`. Where a callback puts the code into the word itself, as in
        // "unmoved603", the key needs it as well.
        if (message && message->isResponse()) {
            heard += std::to_string(message->header(resip::h_StatusLine).statusCode());
        }
        if (const auto action = on.find(word); action != on.end()) {
            // A copy, since the action may replace or erase its own entry in `on`, and would then
            // be destroyed while it still runs.
            const auto act = action->second;
            act();
        }
    }
};

/// A phone with an account: a whole user agent and its conversation manager. Its media are silent,
/// or the real ones over `stack`.
class CallingPhone final : public UserAgent, private resip::RedirectHandler {
public:
    explicit CallingPhone(std::shared_ptr<MediaStack> stack = nullptr) : stack(std::move(stack)) {
        std::unique_ptr<CallMediaFactory> silence;
        // `this->` is needed: the plain name is the parameter, which has been moved from and is
        // null by now. With a real stack `silence` stays null.
        if (!this->stack) {
            this->stack = media;
            silence = std::make_unique<SilentMediaFactory>(*sip.dum, network);
        }
        sip.profile->addSupportedMethod(resip::REFER);
        sip.profile->addSupportedMethod(resip::UPDATE);
        sip.profile->addSupportedMethod(resip::PRACK);
        // The manager gets this phone as its user agent, so the members that the getters below
        // return must be in place by now. The factory and the redirect handler follow later, since
        // they lead back to the manager.
        manager = std::make_unique<ConversationLog>(*this, std::move(silence));
        auto profile = std::make_shared<ConversationProfile>(sip.profile);
        profile->setDefaultFrom(sip.profile->getDefaultFrom());
        profile->localInterfaceOverride = "127.0.0.1";
        manager->addConversationProfile(profile);
        sip.dum->setAppDialogSetFactory(std::make_unique<Factory>(*manager));
        sip.dum->setRedirectHandler(this);
        device = manager->createLocalParticipant();
        beginConversation();
    }
    ~CallingPhone() override {
        // Stopped first, because `Factory` and the redirect handler still lead from the stack to
        // the manager, which is gone after the next line.
        sip.dum->forceShutdown(nullptr);
        manager.reset();
    }

    /// With the settings that the profile has now.
    void beginConversation() {
        // Only the handle is replaced: the earlier conversation is not destroyed here, while
        // `call` and `answer` use the new one from now on.
        conversation = manager->createConversation();
        manager->addParticipant(conversation, device);
    }
    /// Calls in the phone's conversation.
    ParticipantHandle call(const std::string& uri, const OutgoingCallOptions& options = {}) {
        const auto participant = ConversationManager::getNewParticipantHandle();
        manager->createRemoteParticipant(participant, conversation, resip::NameAddr(uri), wanted,
                                         options);
        return participant;
    }
    ParticipantHandle call(int port, const OutgoingCallOptions& options = {}) {
        return call("sip:bob@127.0.0.1:" + std::to_string(port), options);
    }
    /// Takes the call that has come in.
    void answer() {
        manager->addParticipant(conversation, manager->asked);
        manager->answerParticipant(manager->asked, wanted);
    }
    bool waitFor(const std::string& word, int ms = 5000) {
        // Looks through the whole log since it was last cleared, so a word from earlier ends the
        // wait at once. Only this phone's stack is driven; two phones that call each other need
        // `resip::drive` with both.
        return resip::drive(
            {&sip}, [&] { return manager->has(word); }, ms);
    }
    bool wait(const std::function<bool()>& done, int ms = 5000) {
        return resip::drive({&sip}, done, ms);
    }
    void pass(int ms) {
        // The condition is never met, so the full time passes, in which late or unwanted messages
        // can show up.
        resip::drive(
            {&sip}, [] { return false; }, ms);
    }
    int port() const { return sip.transport->port(); }
    bool isClean() const {
        return network.openPorts == 0 && media->mixer->devices == 1 &&
               media->mixer->streams.empty();
    }

    resip::DialogUsageManager* getDialogUsageManager() override { return sip.dum.get(); }
    PortRange getPortRange(MediaType) const override { return {}; }
    std::shared_ptr<MediaStack> getMediaStack() override { return stack; }
    std::shared_ptr<CodecFactory> getCodecFactory() override { return stack->getCodecFactory(); }
    bool isServersOwn(const resip::SipMessage&) const override { return manager->isFriendly; }

    CallMediaSettings wanted;  ///< of the calls that are made or taken
    resip::UserAgent sip;
    SilentNetwork network;
    const std::shared_ptr<SilentStack> media = std::make_shared<SilentStack>();
    std::shared_ptr<MediaStack> stack;
    std::unique_ptr<ConversationLog> manager;
    ConversationHandle conversation = 0;
    ParticipantHandle device = 0;

private:
    void onRedirectReceived(resip::AppDialogSetHandle call,
                            const resip::SipMessage& response) override {
        manager->onRedirectReceived(call, response);
    }
    bool onTryingNextTarget(resip::AppDialogSetHandle, resip::SipMessage&,
                            const resip::NameAddr&) override {
        // Lets the stack go on to each target that a redirect names, which is what sends the
        // second INVITE of a redirected call.
        return true;
    }

    class Factory final : public resip::AppDialogSetFactory {
    public:
        explicit Factory(ConversationManager& manager) : mManager(manager) {}
        std::unique_ptr<resip::AppDialogSet> createAppDialogSet(
            resip::DialogUsageManager&, const resip::SipMessage& request) override {
            return mManager.createAppDialogSet(request);
        }

    private:
        ConversationManager& mManager;
    };
};

}  // namespace recon
