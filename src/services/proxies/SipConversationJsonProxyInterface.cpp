#include "RemoteCallMedia.h"
#include "SipAccountJsonProxyInterface.h"
#include "SipConversationJsonRecords.h"
#include "call/CallSettingsDocument.h"

namespace Orvane::SipConversation {
namespace {

/// SipConversationManager on another phone.
class SipConversationJsonProxyInterface final
    : public JsonApi::JsonProxy<SipConversationManagerJsonProxy, SipConversationHandler>,
      RemoteCallMedia::Owner {
public:
    SipConversationJsonProxyInterface(PhoneInterface* phone,
                                      SipAccount::SipAccountJsonProxyInterface* accounts)
        : JsonProxy(phone, "SipConversationJsonApi", {.handle = "conversation", .record = "args"},
                    accounts->callbackFifo()),
          mMedia(phone, *this) {
        answer("createConversationResult", "conversation", mCreated);
        EVENT(onNewConversation, [this](SipConversationHandle conversation, auto& event) {
            const auto known = mAccounts.try_emplace(conversation, event.account).first;
            const bool isOther = std::exchange(known->second, event.account) != event.account;
            // An outgoing one is announced again when it goes on with somebody else.
            if (isOther || event.conversationState != ConversationState_LocalOriginated) {
                mMedia.begin(conversation);
            }
        });
        EVENT(onConversationEnded,
              [this](SipConversationHandle conversation, auto&) { mMedia.end(conversation); });
        EVENT(onConversationMediaChanged, [this](SipConversationHandle conversation, auto& event) {
            mMedia.hold(conversation, event.localHold);
        });
        EVENT(onConversationMediaChangeRequest);
        EVENT(onConversationStateChanged);
        EVENT(onConversationStateChangeRequest);
        EVENT(onIncomingTransferRequest);
        EVENT(onIncomingRedirectRequest);
        EVENT(onIncomingTargetChangeRequest);
        EVENT(onIncomingHangupRequest);
        EVENT(onIncomingBroadsoftTalkRequest);
        EVENT(onIncomingBroadsoftHoldRequest);
        EVENT(onTransferProgress);
        EVENT(onConversationStatisticsUpdated);
        EVENT(onAudioDeviceLevelChange);
        EVENT(onError);
        on("onConversationState", [this](const rapidjson::Value& function) { onState(function); });
        on("onLocalSdpOffer", [this](const rapidjson::Value& function) {
            const auto event = recordOf<LocalSdpOfferEvent>(function, "args");
            mMedia.wantOffer(handleOf(function), event.localMediaInfo);
        });
        on("onLocalSdpAnswer", [this](const rapidjson::Value& function) {
            const auto event = recordOf<LocalSdpAnswerEvent>(function, "args");
            mMedia.wantAnswer(handleOf(function), event.localMediaInfo, event.sdpOffer);
        });
        on("onSdpOfferAnswer", [this](const rapidjson::Value& function) {
            const auto event = recordOf<SdpOfferAnswerEvent>(function, "args");
            mMedia.onRemoteDescription(handleOf(function), event.sdp);
        });
    }

    // ---- Accounts

    int setHandler(SipAccountHandle account, SipConversationHandler* handler) override {
        JsonProxy::setHandler(account, handler);
        return REQUEST(account);
    }
    int setDefaultSettings(SipAccountHandle account, const SipConversationSettings& settings,
                           NetworkTransport transport) override {
        keep(account, settings);
        return REQUEST(account, settings, transport);
    }
    int setDefaultSettings(SipAccountHandle account,
                           const SipConversationSettings& settings) override {
        keep(account, settings);
        return REQUEST(account, settings);
    }
    int setAnswerMode(SipAccountHandle account, const AnswerModeSettings& answerMode,
                      NetworkTransport transport) override {
        return REQUEST(account, answerMode, transport);
    }
    int setDtmfMode(SipAccountHandle account, unsigned int ordinal, DtmfMode dtmfMode) override {
        return REQUEST(account, ordinal, dtmfMode);
    }

    // ---- A call

    SipConversationHandle createConversation(SipAccountHandle account) override {
        const SipConversationHandle conversation = ASK(mCreated, account);
        // One that cannot begin is never announced: its account hears why all the same.
        if (conversation != mCreated.none()) {
            post([=, this] {
                mAccounts[conversation] = account;
                mMedia.begin(conversation);
            });
        }
        return conversation;
    }
    int setCallInitiatedFromPush(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int addParticipant(SipConversationHandle conversation,
                       const orv::string& participantAddress) override {
        return REQUEST(conversation, participantAddress);
    }
    int configureMedia(SipConversationHandle conversation,
                       const MediaInfo& mediaDescriptor) override {
        return REQUEST(conversation, mediaDescriptor);
    }
    int setMediaEnabled(SipConversationHandle conversation, MediaType mediaType,
                        bool enabled) override {
        return REQUEST(conversation, mediaType, enabled);
    }
    int setMediaEnabledByDirection(SipConversationHandle conversation, MediaType mediaType,
                                   bool enabled) override {
        return REQUEST(conversation, mediaType, enabled);
    }
    int setAnonymousMode(SipConversationHandle conversation, unsigned int anonymousMode) override {
        return REQUEST(conversation, anonymousMode);
    }
    int setBestEffortMediaEncryption(SipConversationHandle conversation, bool enabled) override {
        return REQUEST(conversation, enabled);
    }
    int setMediaCryptoSuites(SipConversationHandle conversation,
                             const orv::vector<MediaCryptoSuite>& mediaCryptoSuites) override {
        return REQUEST_AS(setMediaCryptoSuitesImpl, conversation, mediaCryptoSuites);
    }
    int setCryptoSuitesForMedia(SipConversationHandle conversation, MediaType mediaType,
                                const orv::vector<MediaCryptoSuite>& mediaCryptoSuites) override {
        return REQUEST_AS(configureMedia, conversation, mediaType, mediaCryptoSuites);
    }
    int setVideoNackSettings(SipConversationHandle conversation,
                             const NackSettings& nackSettings) override {
        return REQUEST(conversation, nackSettings);
    }
    int setCallGeolocationInfo(SipConversationHandle conversation,
                               const Geolocation& location) override {
        return REQUEST(conversation, location);
    }
    int start(SipConversationHandle conversation) override { return REQUEST(conversation); }
    int hold(SipConversationHandle conversation) override { return REQUEST(conversation); }
    int unhold(SipConversationHandle conversation) override { return REQUEST(conversation); }
    int sendMediaChangeRequest(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int end(SipConversationHandle conversation) override {
        post([=, this] { mMedia.leave(conversation); });
        return REQUEST(conversation);
    }
    int redirect(SipConversationHandle conversation, const orv::string& targetAddress,
                 const orv::string& reason) override {
        return REQUEST(conversation, targetAddress, reason);
    }
    int sendRingingResponse(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int reject(SipConversationHandle conversation, unsigned int) override {
        return REQUEST(conversation);
    }
    int accept(SipConversationHandle conversation) override { return REQUEST(conversation); }
    int joinRemoteConversation(SipConversationHandle conversation,
                               RemoteMediaMode remoteMediaMode) override {
        post([=, this] { mMedia.join(conversation); });
        return REQUEST(conversation, remoteMediaMode);
    }
    int setCallKitMode(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int setTelecomFrameworkMode(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int setIncomingVideoRenderTarget(SipConversationHandle conversation, void* target,
                                     Media::VideoSurfaceType type) override {
        const auto surface = reinterpret_cast<std::intptr_t>(target);
        return REQUEST(conversation, surface, type);
    }
    int setAudioDeviceCloseDelay(SipConversationHandle conversation,
                                 int audioDeviceCloseDelay) override {
        return REQUEST(conversation, audioDeviceCloseDelay);
    }
    int adornMessage(SipConversationHandle conversation, unsigned int adornmentMessageId,
                     const orv::vector<SipHeader>& customHeaders) override {
        return REQUEST(conversation, adornmentMessageId, customHeaders);
    }

    // ---- Transfers

    int acceptIncomingTransferRequest(SipConversationHandle transferTargetConversation) override {
        return REQUEST(transferTargetConversation);
    }
    int rejectIncomingTransferRequest(SipConversationHandle transferTargetConversation) override {
        return REQUEST(transferTargetConversation);
    }
    int transfer(SipConversationHandle transfereeConversation,
                 const orv::string& targetAddress) override {
        return REQUEST(transfereeConversation, targetAddress);
    }
    int transfer(SipConversationHandle transferTargetConversation,
                 SipConversationHandle transfereeConversation,
                 bool endTargetConversationOnSuccess) override {
        return REQUEST(transferTargetConversation, transfereeConversation,
                       endTargetConversationOnSuccess);
    }
    int transfer(SipConversationHandle transferTargetConversation,
                 SipConversationHandle transfereeConversation) override {
        return REQUEST(transferTargetConversation, transfereeConversation);
    }

    // ---- Sounds and figures

    int startDtmfTone(SipConversationHandle conversation, unsigned int toneId,
                      bool playLocally) override {
        return REQUEST(conversation, toneId, playLocally);
    }
    int stopDtmfTone() override { return REQUEST(); }
    int playSound(SipConversationHandle conversation, const orv::string& resourceUri,
                  bool repeat) override {
        return REQUEST(conversation, resourceUri, repeat);
    }
    int stopPlaySound(SipConversationHandle conversation) override { return REQUEST(conversation); }
    int startMonitoringAudioDeviceLevels(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int stopMonitoringAudioDeviceLevels(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int refreshConversationStatistics(SipConversationHandle conversation,
                                      bool includeNetworkStatistics, bool includeJitterStatistics,
                                      bool includeRemoteStatistics) override {
        return REQUEST(conversation, includeNetworkStatistics, includeJitterStatistics,
                       includeRemoteStatistics);
    }
    int refreshConversationStatistics(SipConversationHandle conversation) override {
        return REQUEST(conversation);
    }
    int setStateHandler(SipConversationJsonProxyStateHandler* handler) override {
        return replace(mStateHandler, handler);
    }
    int requestStateAllConversations() override { return REQUEST(); }

    // ---- Without the server

    int decodeProvisioningResponse(const orv::string& document,
                                   orv::vector<SipConversationSettings>& settings) override {
        return decodeCallSettings(document, settings);
    }
    int setAdornmentHandler(SipAccountHandle, SipConversationAdornmentHandler*) override {
        return NOT_OFFERED();
    }
    int playSoundStream(SipConversationHandle, PlaySoundStream*, bool) override {
        return NOT_OFFERED();
    }
    unsigned int getActiveCallCount() override { return NOT_OFFERED(0U); }
    int createMediaBridge() override { return NOT_OFFERED(-1); }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::SIP_CALL; }

    void onSession(Session session) override {
        JsonProxy::onSession(session);
        if (session == Session::Ended) mMedia.onLineLost();
    }
    /// Handlers belong to accounts. A call that nobody has announced counts as one of account 0.
    std::optional<unsigned> keyOf(SipConversationHandle conversation) override {
        const auto account = mAccounts.find(conversation);
        return account == mAccounts.end() ? 0 : account->second;
    }
    void onState(const rapidjson::Value& function) {
        const auto event = recordOf<JsonProxyConversationStateEvent>(function, "");
        std::set<SipConversationHandle> active;
        for (const SipConversationState& state : event.conversationStateArray) {
            mAccounts[state.conversation] = state.account;
            mMedia.hold(state.conversation, state.localHold);
            if (state.conversationState != ConversationState_Ended) {
                active.insert(state.conversation);
            }
        }
        mMedia.keepOnly(active);
        deliver(mStateHandler, &SipConversationJsonProxyStateHandler::onConversationState, 0,
                event);
    }
    void keep(SipAccountHandle account, const SipConversationSettings& settings) {
        post([=, this] { mSettings[account] = settings; });
    }

    void provideSdpOffer(SipConversationHandle conversation, const orv::string& sdpOffer) override {
        REQUEST(conversation, sdpOffer);
    }
    void provideSdpAnswer(SipConversationHandle conversation, const orv::string& sdpOffer,
                          const orv::string& sdpAnswer) override {
        REQUEST(conversation, sdpOffer, sdpAnswer);
    }
    const SipConversationSettings* settingsOf(SipConversationHandle conversation) override {
        const auto account = mAccounts.find(conversation);
        if (account == mAccounts.end()) return nullptr;
        const auto settings = mSettings.find(account->second);
        return settings == mSettings.end() ? nullptr : &settings->second;
    }

    JsonApi::Answers<SipConversationHandle> mCreated{0xFFFFFFFF};
    SipConversationJsonProxyStateHandler* mStateHandler = nullptr;
    std::map<SipConversationHandle, SipAccountHandle> mAccounts;
    std::map<SipAccountHandle, SipConversationSettings> mSettings;  ///< the latest of each
    RemoteCallMedia mMedia;
};

}  // namespace

SipConversationManagerJsonProxy* SipConversationManagerJsonProxy::getInterface(Phone* phone) {
    auto* const accounts = dynamic_cast<SipAccount::SipAccountJsonProxyInterface*>(
        SipAccount::SipAccountManagerJsonProxy::getInterface(phone));
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<SipConversationJsonProxyInterface>(
        phone, "SipConversationManagerJsonProxy", accounts);
}

}  // namespace Orvane::SipConversation
