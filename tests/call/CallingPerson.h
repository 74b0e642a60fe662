/*
 * Sets up a phone whose microphone and speaker are files, and turns the events of its calls into
 * one line of words that a test can wait for. The constructor starts the audio and makes the
 * object the handler of its account. From then on a callback that brings details stores its event,
 * and then `note` appends the word and runs the action that the test has put into `on`, inside the
 * callback itself. `hears` looks for a word in that line, while the stored events answer closer
 * questions.
 */
#pragma once

#include <orvane/AudioExt.h>
#include <orvane/MediaManager.h>
#include <orvane/SipConversationManagerInternal.h>

#include <map>

#include "TestPhone.h"
#include "media/devices/AudioInterface.h"
#include "media/engine/TestFolder.h"

namespace Orvane::SipConversation {

/// Somebody with a phone, who whistles and writes down what he hears of his calls: the sound into a
/// file, and the events in words.
class CallingPerson : public TestPhone, public SipConversationHandlerAdaptor {
public:
    explicit CallingPerson(const char* user, double hertz = 1000, int registrar = 0)
        : TestPhone(user, registrar) {
        // The base class is complete by now, so `phone` and `account` can be used. The tone is
        // what the device records and `heard.wav` is where it plays to; both names are set before
        // the stack starts with the file layer.
        auto* const media = Media::MediaManager::getInterface(phone);
        dynamic_cast<Media::AudioExt*>(Media::Audio::getInterface(media))
            ->setAudioDeviceFile(folder.tone(hertz).c_str(), (folder / "heard.wav").c_str());
        Media::MediaStackSettings settings;
        settings.audioLayer = Media::AudioLayers_File;
        media->initializeMediaStack(settings);
        calls = SipConversationManager::getInterface(phone);
        calls->setHandler(account, this);
    }

    /// His calls go through the server at this port, where he need not register. Before `enable`.
    void useServer(int port) {
        SipAccount::SipAccountSettings settings;
        settings.username = uri.substr(4, uri.find('@') - 4).c_str();
        settings.domain = "example.com";
        settings.useRegistrar = false;
        settings.outboundProxy = "127.0.0.1:" + std::to_string(port);
        settings.sipTransportType = SipAccount::SipAccountTransport_UDP;
        settings.sourceAddress = "127.0.0.1";
        accounts->configureDefaultAccountSettings(account, settings);
        accounts->applySettings(account);
    }

    SipConversationHandle call(const std::string& target) {
        const auto call = calls->createConversation(account);
        calls->addParticipant(call, target.c_str());
        calls->start(call);
        return call;
    }

    /// Waits until the word has been said, and `count` times.
    bool hears(const std::string& word, std::size_t count = 1, int ms = 5000) {
        // Words stay in `heard` until a test clears it, so one from an earlier call counts too: to
        // wait for a second `connected`, ask for 2.
        return until([&] { return this->count(word) >= count; }, ms);
    }
    std::size_t count(const std::string& word) const {
        std::size_t found = 0;
        // Finds parts of words as well: in `ended ended480` it counts `ended` twice, and `refer`
        // also matches `refer202`.
        for (auto at = heard.find(word); at != heard.npos; at = heard.find(word, at + 1)) ++found;
        return found;
    }
    void pass(int ms) {
        // The condition stays false, so `until` runs for the whole time.
        until([] { return false; }, ms);
    }
    std::vector<std::int16_t> sound() const {
        return webrtc::TestFolder::read(folder / "heard.wav");
    }

    const webrtc::TestFolder folder;
    SipConversationManager* calls;
    std::string heard;                 ///< a word for each event
    SipConversationHandle latest = 0;  ///< the call that began last
    // These hold the last event of their kind, whichever call it came from; the next one
    // overwrites it.
    NewConversationEvent offered;
    ConversationMediaChangedEvent media;
    ConversationStateChangedEvent state;
    ConversationEndedEvent ended;
    TransferRequestEvent transfer;
    ConversationStatisticsUpdatedEvent statistics;
    /// What to do at an event, by its word: `on["called"]`.
    std::map<std::string, std::function<void(SipConversationHandle)>> on;

private:
    int note(const std::string& word, SipConversationHandle call) {
        // The word goes in before the action runs, so words that the action itself causes come
        // after it. The action is looked up by the whole word: one for `ended` does not run at
        // `ended480`. Reading a missing `on[...]` adds an empty function, which throws when it is
        // called here.
        if (!heard.empty()) heard += ' ';
        heard += word;
        if (const auto action = on.find(word); action != on.end()) action->second(call);
        return 0;
    }

    int onNewConversation(SipConversationHandle call, const NewConversationEvent& event) override {
        // Set before `note`, so that an action can use `latest` and `offered` for this very call.
        latest = call;
        offered = event;
        return note(event.conversationType == ConversationType_Outgoing ? "calls" : "called", call);
    }
    int onConversationStateChanged(SipConversationHandle call,
                                   const ConversationStateChangedEvent& event) override {
        state = event;
        static const std::map<int, const char*> kWords{{ConversationState_RemoteRinging, "ringing"},
                                                       {ConversationState_LocalRinging, "rings"},
                                                       {ConversationState_Connected, "connected"},
                                                       {ConversationState_Early, "early"}};
        // A state that has no word here is noted as `state`, so it still shows in `heard`.
        const auto word = kWords.find(event.conversationState);
        return note(word == kWords.end() ? "state" : word->second, call);
    }
    int onConversationMediaChangeRequest(SipConversationHandle call,
                                         const ConversationMediaChangeRequestEvent&) override {
        return note("offer", call);
    }
    int onConversationMediaChanged(SipConversationHandle call,
                                   const ConversationMediaChangedEvent& event) override {
        media = event;
        // Our own hold goes first: when both sides hold, the word is `holds`.
        return note(event.localHold ? "holds" : event.remoteHold ? "held" : "media", call);
    }
    int onConversationEnded(SipConversationHandle call,
                            const ConversationEndedEvent& event) override {
        ended = event;
        // A code of 0 adds nothing, so the word is plain `ended`; 480 makes it `ended480`.
        return note("ended" + (event.sipResponseCode ? std::to_string(event.sipResponseCode) : ""),
                    call);
    }
    int onIncomingTransferRequest(SipConversationHandle call,
                                  const TransferRequestEvent& event) override {
        transfer = event;
        return note("refer", call);
    }
    int onIncomingRedirectRequest(SipConversationHandle call,
                                  const RedirectRequestEvent&) override {
        return note("redirected", call);
    }
    int onTransferProgress(SipConversationHandle call,
                           const TransferProgressEvent& event) override {
        return note("transfer" + std::to_string(event.sipResponseCode), call);
    }
    int onTransferResponse(SipConversationHandle call,
                           const TransferResponseEvent& event) override {
        return note("refer" + std::to_string(event.sipResponseCode), call);
    }
    int onIncomingBroadsoftTalkRequest(SipConversationHandle call,
                                       const BroadsoftTalkEvent&) override {
        return note("talk", call);
    }
    int onConversationStatisticsUpdated(SipConversationHandle call,
                                        const ConversationStatisticsUpdatedEvent& event) override {
        statistics = event;
        return note("statistics", call);
    }
    int onAudioDeviceLevelChange(SipConversationHandle call,
                                 const ConversationAudioDeviceLevelChangeEvent&) override {
        return note("level", call);
    }
    int onError(SipConversationHandle call, const ErrorEvent& event) override {
        return note("error(" + std::string(event.errorText) + ")", call);
    }
};

}  // namespace Orvane::SipConversation
