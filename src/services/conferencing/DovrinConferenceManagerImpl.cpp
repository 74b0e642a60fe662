#include "DovrinConferenceManagerImpl.h"

#include <variant>

#include "ConferenceCommands.h"
#include "ConferenceRecords.h"
#include "DovrinAccountManagerInterface.h"

namespace Orvane::DOVRIN::Conference {
namespace {

using Handler = DovrinConferenceHandler;

template <typename Handle, typename Event>
using Callback = int (Handler::*)(Handle, const Event&);
template <typename Handle, typename Event>
Event eventOf(Callback<Handle, Event>);

/// Which callback tells that a command has failed.
struct Failure {
    std::string_view command;
    std::variant<Callback<DovrinAccountHandle, ConferenceFailureEvent>,
                 Callback<ConferenceHandle, ConferenceFailureEvent>,
                 Callback<ConferenceHandle, ParticipantFailureEvent>>
        callback;
};
constexpr Failure kFailures[] = {
    {"GET_CONFERENCE_CONNECTION_CMD", &Handler::onConferenceConnectionInfoFailure},
    {"SUBSCRIBE", &Handler::onSubscribeFailure},
    {"UNSUBSCRIBE", &Handler::onUnsubscribeFailure},
    {"LIST_CONFERENCES", &Handler::onQueryConferenceListFailure},
    {"GET_CONFERENCE_DETAIL", &Handler::onQueryConferenceListFailure},
    {"GET_CONFERENCE_INVITE", &Handler::onQueryConferenceInviteFailure},
    {"SET_CONFERENCE_MODE", &Handler::onSetConferenceModeFailure},
    {"KICK_PARTICIPANT", &Handler::onKickParticipantFailure},
    {"MUTE_PARTICIPANT", &Handler::onMuteParticipantFailure},
    {"UNMUTE_PARTICIPANT", &Handler::onMuteParticipantFailure},
    {"PARTICIPANT_IS_RECORDING", &Handler::onSetIsRecordingFailure},
    {"PARTICIPANT_NOT_RECORDING", &Handler::onSetIsRecordingFailure},
    {"GET_XMPP_CONNECTION", &Handler::onXMPPAccountInfoFailure},
    {"SCREENSHARE_UPDATE_MSG", &Handler::onScreenShareCommandFailure},
    {"SET_MIXER_OPTIONS", &Handler::onMixerOptionsCommandFailure},
    {"GET_CONFERENCE_CONFIGURATION_CMD", &Handler::onQueryConferenceConfigFailure},
    {"SET_CONFERENCE_CONFIGURATION_CMD", &Handler::onSetConferenceConfigFailure},
    {"GET_CONFERENCE_HISTORY_CMD", &Handler::onQueryConferenceHistoryFailure},
    {"DELETE_CONFERENCE_HISTORY_CMD", &Handler::onDeleteConferenceHistoryFailure},
};

int codeOf(std::string_view errorCode) {
    return fromWord<ErrorCode>(errorCode).value_or(ErrorCode_Unknown);
}

}  // namespace

// ---- Asking

bool DovrinConferenceManagerImpl::send(WebSocket::WebSocketCommand& command, Subject subject) {
    std::string error;
    if (mAccount.send(command, error)) return true;
    fireFailure(command.getCommandName(), subject, error, 0);
    return false;
}

void DovrinConferenceManagerImpl::subscribe(const SubscriptionInfo& info) {
    const Account::DovrinAccountSettings& settings = mAccount.settings();
    SubscribeCommand fields;
    copyFields(info, fields);
    fields.participantType = toWord(info.participantType);
    fields.appId = info.applicationID;
    if (!info.conferenceCode.empty()) fields.bridge = {};
    fields.group = settings.group;
    fields.displayName = settings.displayName;
    fields.xmppUsername = settings.xmppUserName;
    if (const orv::string device = mAccount.deviceUuid(); !device.empty()) {
        fields.callId = "urn:uuid:" + std::string(device);
    }
    WebSocket::RecordCommand command("SUBSCRIBE", std::move(fields));
    if (send(command, {})) mSubscription = Subscription{info, {}};
}

void DovrinConferenceManagerImpl::unsubscribe(const orv::string& bridge) {
    WebSocket::RecordCommand command("UNSUBSCRIBE",
                                     UnsubscribeCommand{mAccount.settings().group, bridge});
    if (!send(command, {}) || !mSubscription) return;
    const SubscriptionInfo& info = mSubscription->info;
    const auto known = mConferences.find(mSubscription->conference.value_or(-1));
    if (info.bridge == bridge || info.conferenceCode == bridge ||
        (known != mConferences.end() && known->second.bridgeNumber == bridge)) {
        mSubscription.reset();
    }
}

void DovrinConferenceManagerImpl::subscribeAgain() {
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           (mSubscription ? "Sending SUBSCRIBE after network change..."
                          : "No subscription info available, skipping SUBSCRIBE after network "
                            "change..."));
    if (mSubscription) subscribe(SubscriptionInfo(mSubscription->info));
}

// ---- Telling

template <typename Handle, typename Event>
void DovrinConferenceManagerImpl::fire(Callback<Handle, Event> callback, Handle handle,
                                       const Event& event) {
    mAccount.fire(mHandler, callback, handle, event);
}

void DovrinConferenceManagerImpl::fireFailure(std::string_view command, Subject subject,
                                              const orv::string& text, int code) {
    const auto failure = std::ranges::find(kFailures, command, &Failure::command);
    if (failure == std::end(kFailures)) return;
    if (auto* ofAccount = std::get_if<0>(&failure->callback)) {
        fire(*ofAccount, mAccount.handle(), {text, code});
    } else if (auto* ofConference = std::get_if<1>(&failure->callback)) {
        fire(*ofConference, subject.conference, {text, code});
    } else {
        fire(std::get<2>(failure->callback), subject.conference, {text, code, subject.participant});
    }
}

void DovrinConferenceManagerImpl::onMessage(const rapidjson::Value& message) {
    using Self = DovrinConferenceManagerImpl;
    struct Reader {
        std::string_view command;
        void (Self::*read)(const rapidjson::Value&);
    };
    static constexpr Reader kReaders[] = {
        {"STATUS_RESPONSE", &Self::onStatus},
        {"GET_CONFERENCE_CONNECTION_RESPONSE", &Self::onConnectionInfo},
        {"SUBSCRIBE_RESPONSE", &Self::onSubscribed},
        {"LIST_CONFERENCES_RESPONSE", &Self::onList},
        {"GET_CONFERENCE_DETAIL_RESPONSE", &Self::onConference<true>},
        {"CONFERENCE_UPDATED", &Self::onConference<false>},
        {"PARTICIPANT_UPDATED", &Self::onParticipant},
        {"SCREENSHARE_UPDATE_MSG", &Self::onScreenShare},
        {"SET_CONFERENCE_MODE", &Self::onMode},
        {"VOICE_ACTIVITY", &Self::onNews<Notification, &Handler::onVoiceActivity>},
        {"GET_CONFERENCE_INVITE_RESPONSE", &Self::onNews<Reply, &Handler::onQueryConferenceInvite>},
        {"GET_CONFERENCE_CONFIGURATION_RESPONSE",
         &Self::onNews<Reply, &Handler::onQueryConferenceConfig>},
        {"GET_CONFERENCE_HISTORY_RESPONSE",
         &Self::onNews<Reply, &Handler::onQueryConferenceHistory>},
        {"GET_XMPP_CONNECTION_RESPONSE", &Self::onNews<LooseReply, &Handler::onXMPPAccountInfo>},
    };
    const auto reader =
        std::ranges::find(kReaders, WebSocket::commandOf(message), &Reader::command);
    if (reader != std::end(kReaders)) (this->*reader->read)(message);
}

template <typename Head, auto callback>
void DovrinConferenceManagerImpl::onNews(const rapidjson::Value& message) {
    Head head;
    decltype(eventOf(callback)) event;
    if (readMessage(message, head) && readMessage(message, event)) {
        fire(callback, head.conferenceID, event);
    }
}

void DovrinConferenceManagerImpl::onStatus(const rapidjson::Value& message) {
    WebSocket::StatusResponse status;
    if (!status.parse(message)) return;
    const auto numberOf = [&](const char* name) {
        const auto member = status.intMembers.find(name);
        return member == status.intMembers.end() ? -1 : member->second;
    };
    const Subject subject{numberOf("conferenceID"), numberOf("participantNumber")};
    if (!status.isGood()) {
        fireFailure(status.command, subject, status.errorCode, codeOf(status.errorCode));
    } else if (status.command == "UNSUBSCRIBE") {
        fire(&Handler::onUnsubscribe, mAccount.handle(), {});
    } else if (status.command == "SET_CONFERENCE_CONFIGURATION_CMD") {
        fire(&Handler::onSetConferenceConfig, subject.conference, {});
    } else if (status.command == "DELETE_CONFERENCE_HISTORY_CMD") {
        fire(&Handler::onDeleteConferenceHistory, subject.conference, {});
    }
}

void DovrinConferenceManagerImpl::onConnectionInfo(const rapidjson::Value& message) {
    Reply head;
    ConferenceConnectionInfoEvent event;
    if (!readMessage(message, head) || !readMessage(message, event)) return;
    fire(&Handler::onConferenceConnectionInfo, mAccount.handle(), event);
}

void DovrinConferenceManagerImpl::onSubscribed(const rapidjson::Value& message) {
    SubscribeResponse response;
    if (!readMessage(message, response)) return;
    if (response.errorCode != "OK") {
        fireFailure("SUBSCRIBE", {}, response.errorCode, codeOf(response.errorCode.view()));
        return;
    }
    const rapidjson::Value* const connect = Json::findMember(message, "directSipConnect");
    if (connect && connect->IsObject()) {
        std::string text;
        Json::CommandWriter writer(text);
        connect->Accept(writer);
        response.directSipConnect = text;
    }
    if (!mSubscription) {
        LOG_AT(Warning, LogSubsystem::DOVRIN,
               "Subscribe response recevied but no last subscription info created!");
    } else {
        if (mSubscription->conference.value_or(0) != 0) {
            LOG_AT(Warning, LogSubsystem::DOVRIN,
                   "Last subscription already has a conference handle!");
        }
        mSubscription->conference = response.conferenceId;
    }
    fire<DovrinAccountHandle, SubscribeEvent>(&Handler::onSubscribe, mAccount.handle(), response);
}

void DovrinConferenceManagerImpl::onList(const rapidjson::Value& message) {
    ListConferencesResponse response;
    if (!readMessage(message, response)) return;
    mConferences.clear();
    ConferenceListUpdatedEvent event;
    for (ConferenceDetails& conference : response.conferences) {
        mConferences[conference.id].bridgeNumber = conference.bridgeNumber;
        event.conferences.push_back({ChangeType_QueryResult, std::move(conference)});
    }
    fire(&Handler::onConferenceListUpdated, mAccount.handle(), event);
}

template <bool wasAskedFor>
void DovrinConferenceManagerImpl::onConference(const rapidjson::Value& message) {
    ConferenceUpdate update;
    if (!readMessage(message, update)) return;
    ConferenceDetails& conference = update.conferenceDetail;
    const auto [known, isNew] = mConferences.try_emplace(conference.id);
    known->second.bridgeNumber = conference.bridgeNumber;
    const ChangeType change = wasAskedFor ? ChangeType_QueryResult
                              : isNew     ? ChangeType_Added
                                          : ChangeType_Updated;
    fire(&Handler::onConferenceListUpdated, mAccount.handle(), {{{change, std::move(conference)}}});
}

void DovrinConferenceManagerImpl::onParticipant(const rapidjson::Value& message) {
    ParticipantUpdate update;
    if (!readMessage(message, update)) return;
    ParticipantStatus& participant = update.participantStatus;
    if (participant.participantNumber == -1 || update.conferenceID == -1) return;
    const auto conference = mConferences.find(update.conferenceID);
    if (conference == mConferences.end()) {
        LOG_AT(Warning, LogSubsystem::DOVRIN,
               "Received update for participant: "
                   << participant.participantNumber << ", in conference: " << update.conferenceID
                   << ". But, we haven't seen conference " << update.conferenceID);
        return;
    }
    const bool isNew = conference->second.participants.insert(participant.participantNumber).second;
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "Firing DovrinConferenceHandler::onParticipantListUpdated for "
               << (isNew ? "added" : "updated") << " participant " << participant.displayName);
    fire(&Handler::onParticipantListUpdated, update.conferenceID,
         {{{isNew ? ChangeType_Added : ChangeType_Updated, std::move(participant)}}});
}

void DovrinConferenceManagerImpl::onScreenShare(const rapidjson::Value& message) {
    ScreenShareInfo info;
    if (!readMessage(message, info)) return;
    if (info.setPresenter) {
        fire(&Handler::onScreenSharePresenter, info.conferenceID, {info.presenterNumber});
        return;
    }
    fire(&Handler::onScreenShareConfig, info.conferenceID,
         {info.presenterNumber, info.screenshareActive, info.screenshareUrl,
          info.screenshareConnectionInfo});
}

void DovrinConferenceManagerImpl::onMode(const rapidjson::Value& message) {
    ConferenceMode mode;
    if (!readMessage(message, mode)) return;
    ConferenceModeEvent event;
    const auto take = [](const std::optional<bool>& from, bool& changed, bool& value) {
        if (!from) return;
        changed = true;
        value |= *from;
    };
    take(mode.participantLock, event.participantLockChanged, event.participantLock);
    take(mode.muteLock, event.muteLockChanged, event.muteLock);
    take(mode.hosted, event.hostedChanged, event.hosted);
    if (!mode.muteAll && mode.unmuteAll) mode.muteAll = !*mode.unmuteAll;
    take(mode.muteAll, event.muteAllChanged, event.muteAll);
    take(mode.entryTone, event.entryExitToneChanged, event.entryExitTone);
    take(mode.exitTone, event.entryExitToneChanged, event.entryExitTone);
    take(mode.recording, event.recordingChanged, event.recording);
    take(mode.audioOnlyRecording, event.audioOnlyRecordingChanged, event.audioOnlyRecording);
    fire(&Handler::onSetConferenceMode, mode.conferenceID, event);
}

}  // namespace Orvane::DOVRIN::Conference
