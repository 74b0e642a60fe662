#include "DovrinConferenceManagerInterface.h"

#include "ConferenceCommands.h"
#include "base/RecordLog.h"

namespace Orvane::DOVRIN::Conference {

using Account::DovrinAccountManagerImpl;

DovrinConferenceManager* DovrinConferenceManager::getInterface(Phone* phone) {
    auto* const accounts = dynamic_cast<Account::DovrinAccountManagerInterface*>(
        Account::DovrinAccountManager::getInterface(phone));
    if (!accounts) return nullptr;
    return PhoneInterface::getOrCreateModule<DovrinConferenceManagerInterface>(
        phone, "DovrinConferenceManager", accounts);
}

/// The numbers in the fields say whom the command concerns.
template <typename Fields>
int DovrinConferenceManagerInterface::send(DovrinAccountHandle account, const char* command,
                                           const Fields& fields) {
    DovrinConferenceManagerImpl::Subject subject;
    if constexpr (requires { fields.conferenceID; }) subject.conference = fields.conferenceID;
    if constexpr (requires { fields.participantNumber; }) {
        subject.participant = fields.participantNumber;
    }
    if constexpr (requires { fields.presenterNumber; }) {
        subject.participant = fields.presenterNumber;
    }
    return mAccounts.postTo(account, [=](DovrinAccountManagerImpl& impl) {
        WebSocket::RecordCommand message(command, fields);
        impl.conferences().send(message, subject);
    });
}

int DovrinConferenceManagerInterface::setHandler(DovrinAccountHandle account,
                                                 DovrinConferenceHandler* handler) {
    if (!handler) {
        return mAccounts.removeHandler<DovrinConferenceHandler>(
            account,
            [](DovrinAccountManagerImpl& impl) { return impl.conferences().takeHandler(); });
    }
    return mAccounts.postTo(
        account, [=](DovrinAccountManagerImpl& impl) { impl.conferences().setHandler(handler); });
}

// ---- Joining

int DovrinConferenceManagerInterface::getConferenceConnectionInfo(
    DovrinAccountHandle account, const orv::string& conferenceCode) {
    return send(account, "GET_CONFERENCE_CONNECTION_CMD",
                GetConferenceConnectionCommand{conferenceCode});
}

int DovrinConferenceManagerInterface::subscribe(DovrinAccountHandle account,
                                                const orv::string& bridge, const orv::string& pin,
                                                const orv::string& sipAor,
                                                ParticipantType participantType, int capabilities) {
    return subscribe(account, {bridge, "", pin, "", sipAor, participantType, capabilities, ""});
}

int DovrinConferenceManagerInterface::subscribeWithCode(
    DovrinAccountHandle account, const orv::string& conferenceCode, const orv::string& pin,
    const orv::string& sipAor, ParticipantType participantType, int capabilities) {
    return subscribe(account,
                     {"", conferenceCode, pin, "", sipAor, participantType, capabilities, ""});
}

int DovrinConferenceManagerInterface::subscribe(DovrinAccountHandle account,
                                                const SubscriptionInfo& info) {
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "DovrinConferenceManagerInterface::subscribe, hAccount=" << account << " subinfo="
                                                                    << InLines(info));
    return mAccounts.postTo(
        account, [=](DovrinAccountManagerImpl& impl) { impl.conferences().subscribe(info); });
}

int DovrinConferenceManagerInterface::unsubscribe(DovrinAccountHandle account,
                                                  const orv::string& bridge) {
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "DovrinConferenceManagerInterface::unsubscribe, hAccount=" << account
                                                                      << " bridge=" << bridge);
    return mAccounts.postTo(
        account, [=](DovrinAccountManagerImpl& impl) { impl.conferences().unsubscribe(bridge); });
}

// ---- Asking

int DovrinConferenceManagerInterface::queryConferenceList(DovrinAccountHandle account) {
    return send(account, "LIST_CONFERENCES", ListConferencesCommand());
}

int DovrinConferenceManagerInterface::queryConferenceDetails(DovrinAccountHandle account,
                                                             ConferenceHandle conference) {
    return send(account, "GET_CONFERENCE_DETAIL", ConferenceCommand{conference});
}

int DovrinConferenceManagerInterface::queryConferenceInvite(DovrinAccountHandle account,
                                                            ConferenceHandle conference) {
    return send(account, "GET_CONFERENCE_INVITE", ConferenceCommand{conference});
}

// ---- Moderating

int DovrinConferenceManagerInterface::setParticipantLock(DovrinAccountHandle account,
                                                         ConferenceHandle conference, bool lock) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .participantLock = lock});
}

int DovrinConferenceManagerInterface::setMuteLock(DovrinAccountHandle account,
                                                  ConferenceHandle conference, bool lock) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .muteLock = lock});
}

int DovrinConferenceManagerInterface::setHosted(DovrinAccountHandle account,
                                                ConferenceHandle conference, bool hosted) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .hosted = hosted});
}

int DovrinConferenceManagerInterface::setMuteAll(DovrinAccountHandle account,
                                                 ConferenceHandle conference, bool mute) {
    ConferenceMode mode{.conferenceID = conference};
    (mute ? mode.muteAll : mode.unmuteAll) = true;
    return send(account, "SET_CONFERENCE_MODE", mode);
}

int DovrinConferenceManagerInterface::setEntryExitTone(DovrinAccountHandle account,
                                                       ConferenceHandle conference, bool enabled) {
    return send(
        account, "SET_CONFERENCE_MODE",
        ConferenceMode{.conferenceID = conference, .entryTone = enabled, .exitTone = enabled});
}

int DovrinConferenceManagerInterface::setRecording(DovrinAccountHandle account,
                                                   ConferenceHandle conference, bool recording) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .recording = recording});
}

int DovrinConferenceManagerInterface::setAudioOnlyRecording(DovrinAccountHandle account,
                                                            ConferenceHandle conference,
                                                            bool audioOnly) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .audioOnlyRecording = audioOnly});
}

int DovrinConferenceManagerInterface::setJoinMuted(DovrinAccountHandle account,
                                                   ConferenceHandle conference, bool muted) {
    return send(account, "SET_CONFERENCE_MODE",
                ConferenceMode{.conferenceID = conference, .joinMuted = muted});
}

int DovrinConferenceManagerInterface::kickParticipant(DovrinAccountHandle account,
                                                      ConferenceHandle conference,
                                                      int participantNumber) {
    return send(account, "KICK_PARTICIPANT", ParticipantCommand{conference, participantNumber});
}

int DovrinConferenceManagerInterface::muteParticipant(DovrinAccountHandle account,
                                                      ConferenceHandle conference,
                                                      int participantNumber, bool mute) {
    return send(account, mute ? "MUTE_PARTICIPANT" : "UNMUTE_PARTICIPANT",
                ParticipantCommand{conference, participantNumber});
}

int DovrinConferenceManagerInterface::setIsRecording(DovrinAccountHandle account,
                                                     ConferenceHandle conference,
                                                     int participantNumber, bool isRecording) {
    return send(account, isRecording ? "PARTICIPANT_IS_RECORDING" : "PARTICIPANT_NOT_RECORDING",
                ParticipantCommand{conference, participantNumber});
}

int DovrinConferenceManagerInterface::getXMPPAccountInfo(DovrinAccountHandle account,
                                                         ConferenceHandle conference,
                                                         bool needGuestAccount) {
    return send(account, "GET_XMPP_CONNECTION",
                GetXMPPConnectionCommand{conference, needGuestAccount});
}

// ---- Shared screens

int DovrinConferenceManagerInterface::setScreenSharePresenter(DovrinAccountHandle account,
                                                              ConferenceHandle conference,
                                                              int presenterNumber) {
    return send(
        account, "SCREENSHARE_UPDATE_MSG",
        ScreenShareInfo{
            .conferenceID = conference, .presenterNumber = presenterNumber, .setPresenter = true});
}

int DovrinConferenceManagerInterface::startScreenShare(
    DovrinAccountHandle account, ConferenceHandle conference, int presenterNumber,
    const orv::string& url, const orv::vector<ScreenShareParameter>& connectionInfo) {
    return send(account, "SCREENSHARE_UPDATE_MSG",
                ScreenShareInfo{.conferenceID = conference,
                                .presenterNumber = presenterNumber,
                                .screenshareActive = true,
                                .screenshareUrl = url,
                                .screenshareConnectionInfo = connectionInfo});
}

int DovrinConferenceManagerInterface::stopScreenShare(DovrinAccountHandle account,
                                                      ConferenceHandle conference,
                                                      int presenterNumber) {
    return send(account, "SCREENSHARE_UPDATE_MSG",
                ScreenShareInfo{.conferenceID = conference, .presenterNumber = presenterNumber});
}

// ---- What everybody sees

int DovrinConferenceManagerInterface::setVideoFloorParticipant(DovrinAccountHandle account,
                                                               ConferenceHandle conference,
                                                               int participantNumber) {
    return send(
        account, "SET_MIXER_OPTIONS",
        MixerOptions{.conferenceID = conference, .videoFloorParticipant = participantNumber});
}

int DovrinConferenceManagerInterface::setVideoLayout(DovrinAccountHandle account,
                                                     ConferenceHandle conference,
                                                     VideoLayout layout) {
    return send(account, "SET_MIXER_OPTIONS",
                MixerOptions{.conferenceID = conference, .videoLayout = toWord(layout)});
}

int DovrinConferenceManagerInterface::setVideoResolution(DovrinAccountHandle account,
                                                         ConferenceHandle conference,
                                                         VideoResolutionType videoResolutionType) {
    LOG_AT(
        Debug, LogSubsystem::DOVRIN,
        "Orvane::DOVRIN::Conference::DovrinConferenceManagerInterface::setVideoResolution hAccount="
            << account << ", hConference=" << conference
            << ", videoResolutionType=" << videoResolutionType);
    return send(
        account, "SET_MIXER_OPTIONS",
        MixerOptions{.conferenceID = conference, .videoResolution = toWord(videoResolutionType)});
}

// ---- What the service keeps

int DovrinConferenceManagerInterface::queryConferenceConfig(DovrinAccountHandle account,
                                                            ConferenceHandle conference) {
    return send(account, "GET_CONFERENCE_CONFIGURATION_CMD", ConferenceCommand{conference});
}

int DovrinConferenceManagerInterface::setConferenceConfig(
    DovrinAccountHandle account, ConferenceHandle conference,
    const ConferenceConfiguration& configuration, const ConferenceConfigurationSet& set) {
    const auto chosen = [](bool isSet, const auto& value) {
        return isSet ? std::optional(value) : std::nullopt;
    };
    return send(account, "SET_CONFERENCE_CONFIGURATION_CMD",
                SetConferenceConfigurationCommand{
                    conference, chosen(set.participantPinSet, configuration.participantPin),
                    chosen(set.moderatorPinSet, configuration.moderatorPin),
                    chosen(set.defaultVideoLayoutSet, toWord(configuration.defaultVideoLayout)),
                    chosen(set.isModeratedSet, configuration.isModerated),
                    chosen(set.nomoderatorOverrunSet, configuration.nomoderatorOverrun),
                    chosen(set.dropboxAccessTokenSet, configuration.dropboxAccessToken),
                    chosen(set.sendSummaryEmailSet, configuration.sendSummaryEmail),
                    chosen(set.recordAudioOnlySet, configuration.recordAudioOnly),
                    chosen(set.autoRecordSet, configuration.autoRecord),
                    chosen(set.joinMutedSet, configuration.joinMuted)});
}

int DovrinConferenceManagerInterface::queryConferenceHistory(DovrinAccountHandle account,
                                                             ConferenceHandle conference,
                                                             int offset, int count,
                                                             bool includeParticipants,
                                                             std::int64_t historyID) {
    GetConferenceHistoryCommand command{conference, offset, {}, includeParticipants, {}};
    if (count != 5) command.count = count;
    if (historyID != -1) command.historyID = historyID;
    return send(account, "GET_CONFERENCE_HISTORY_CMD", command);
}

int DovrinConferenceManagerInterface::deleteConferenceHistory(
    DovrinAccountHandle account, ConferenceHandle conference,
    const orv::vector<std::int64_t>& historyIDs) {
    return send(account, "DELETE_CONFERENCE_HISTORY_CMD",
                DeleteConferenceHistoryCommand{conference, historyIDs});
}

}  // namespace Orvane::DOVRIN::Conference
