#pragma once

#include <orvane/DovrinConference.h>

#include <optional>

#include "ReadMessage.h"
#include "base/json/WriteMember.h"

/// What goes to the conferencing service, in this order: the names of the fields are the keys. An
/// optional field that holds nothing is left out.
namespace Orvane::DOVRIN {

using Conference::AllWith;

inline constexpr int kConferencingApiVersion = 1006;

struct LoginCommand {
    static constexpr int kApiVersion = kConferencingApiVersion;
    orv::string group;
    orv::string username;
    orv::string password;
    orv::string displayName;
    orv::string xmppUsername;
};
RECORD(LoginCommand) {
    FIELDS(group, username, password);
    FIELD(displayName, kOptional);
    FIELD(xmppUsername, kOptional);
}

namespace Conference {

RECORD(SubscriptionInfo) {
    FIELDS(bridge, conferenceCode);
    FIELD(pin, kSecret);
    FIELDS(applicationID, sipAor, participantType, capabilities, locale);
}

struct SubscribeCommand {
    static constexpr int kApiVersion = kConferencingApiVersion;
    int capabilities = 0;
    orv::string locale;
    const char* participantType = "";
    orv::string group;
    orv::string conferenceCode;
    orv::string bridge;
    orv::string pin;
    orv::string appId;
    orv::string displayName;
    orv::string xmppUsername;
    orv::string sipAor;
    orv::string callId;
};
RECORD(SubscribeCommand) {
    FIELD(capabilities);
    FIELD(locale, kOptional);
    FIELD(participantType);
    [visit = AllWith{visit, kOptional}] {
        FIELDS(group, conferenceCode, bridge, pin, appId, displayName, xmppUsername, sipAor,
               callId);
    }();
}

struct UnsubscribeCommand {
    orv::string group;
    orv::string bridge;
};
RECORD(UnsubscribeCommand) {
    FIELDS(group, bridge);
}

struct ListConferencesCommand {
    bool includeSubscriptions = true;
};
RECORD(ListConferencesCommand) {
    FIELDS(includeSubscriptions);
}

struct GetConferenceConnectionCommand {
    orv::string conferenceCode;
};
RECORD(GetConferenceConnectionCommand) {
    FIELDS(conferenceCode);
}

/// All that need no more than that.
struct ConferenceCommand {
    ConferenceHandle conferenceID;
};
RECORD(ConferenceCommand) {
    FIELDS(conferenceID);
}

struct ParticipantCommand {
    ConferenceHandle conferenceID;
    int participantNumber;
};
RECORD(ParticipantCommand) {
    FIELDS(conferenceID, participantNumber);
}

struct GetXMPPConnectionCommand {
    ConferenceHandle conferenceID;
    bool needGuestAccount;
};
RECORD(GetXMPPConnectionCommand) {
    FIELDS(conferenceID, needGuestAccount);
}

/// SET_CONFERENCE_MODE, in both directions: only what changes.
struct ConferenceMode {
    ConferenceHandle conferenceID = -1;
    std::optional<bool> participantLock{};
    std::optional<bool> muteLock{};
    std::optional<bool> hosted{};
    std::optional<bool> muteAll{};
    std::optional<bool> unmuteAll{};
    std::optional<bool> entryTone{};
    std::optional<bool> exitTone{};
    std::optional<bool> recording{};
    std::optional<bool> audioOnlyRecording{};
    std::optional<bool> joinMuted{};
};
RECORD(ConferenceMode) {
    FIELD(conferenceID, kRequired);
    [visit = AllWith{visit, kOptional}] {
        FIELDS(participantLock, muteLock, hosted, muteAll, unmuteAll, entryTone, exitTone,
               recording, audioOnlyRecording, joinMuted);
    }();
}

/// SCREENSHARE_UPDATE_MSG, in both directions.
struct ScreenShareInfo {
    ConferenceHandle conferenceID = -1;
    int presenterNumber = 0;
    bool setPresenter = false;
    bool screenshareActive = false;
    orv::string screenshareUrl{};
    orv::vector<ScreenShareParameter> screenshareConnectionInfo{};
};
RECORD(ScreenShareInfo) {
    FIELD(conferenceID, kRequired);
    FIELDS(presenterNumber, setPresenter, screenshareActive);
    FIELD(screenshareUrl, kOptional);
    FIELD(screenshareConnectionInfo, kOptional);
}

struct MixerOptions {
    ConferenceHandle conferenceID;
    std::optional<int> videoFloorParticipant{};
    std::optional<const char*> videoLayout{};
    std::optional<const char*> videoResolution{};
};
RECORD(MixerOptions) {
    FIELD(conferenceID);
    [visit = AllWith{visit, kOptional}] {
        FIELDS(videoFloorParticipant, videoLayout, videoResolution);
    }();
}

struct SetConferenceConfigurationCommand {
    ConferenceHandle conferenceID;
    std::optional<orv::string> participantPin{};
    std::optional<orv::string> moderatorPin{};
    std::optional<const char*> defaultVideoLayout{};
    std::optional<bool> isModerated{};
    std::optional<int> nomoderatorOverrun{};
    std::optional<orv::string> dropboxAccessToken{};
    std::optional<bool> sendSummaryEmail{};
    std::optional<bool> recordAudioOnly{};
    std::optional<bool> autoRecord{};
    std::optional<bool> joinMuted{};
};
RECORD(SetConferenceConfigurationCommand) {
    FIELD(conferenceID);
    [visit = AllWith{visit, kOptional}] {
        FIELDS(participantPin, moderatorPin, defaultVideoLayout, isModerated, nomoderatorOverrun,
               dropboxAccessToken, sendSummaryEmail, recordAudioOnly, autoRecord, joinMuted);
    }();
}

/// What it leaves out the service takes for 0, 5, false and all.
struct GetConferenceHistoryCommand {
    ConferenceHandle conferenceID;
    int offset = 0;
    std::optional<int> count{};
    bool includeParticipants = false;
    std::optional<std::int64_t> historyID{};
};
RECORD(GetConferenceHistoryCommand) {
    FIELD(conferenceID);
    [visit = AllWith{visit, kOptional}] {
        FIELDS(offset, count, includeParticipants, historyID);
    }();
}

struct DeleteConferenceHistoryCommand {
    ConferenceHandle conferenceID;
    orv::vector<std::int64_t> historyIDs;
};
RECORD(DeleteConferenceHistoryCommand) {
    FIELD(conferenceID);
    FIELD(historyIDs, kOptional);
}

}  // namespace Conference
}  // namespace Orvane::DOVRIN

/// An object of texts.
template <>
inline void Orvane::Json::Write(CommandWriter& writer,
                                const orv::vector<DOVRIN::Conference::ScreenShareParameter>& list) {
    writer.StartObject();
    for (const auto& parameter : list) WriteMember(writer, parameter.name.c_str(), parameter.value);
    writer.EndObject();
}
