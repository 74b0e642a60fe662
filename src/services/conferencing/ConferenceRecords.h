#pragma once

#include <orvane/DovrinConferenceHandler.h>

#include <optional>

#include "ReadMessage.h"

/// What the conferencing service sends: the names of the fields are the keys.
namespace Orvane::DOVRIN::Conference {

RECORD(ParticipantStatus) {
    FIELD(participantNumber, kRequired);
    FIELDS(userId, xmppUserId, xmppUsername, sipUsername, participantType, displayName,
           emailAddress, callSessionID, sipAddress, recordingURI, isRecording, startTime, endTime,
           callStatus, isMuted, isModerator, hasVideoFloor, capabilities);
}

RECORD(ConferenceDetails) {
    FIELD(id, kRequired);
    FIELDS(created, title, description, participantPin, lobbySipAddress, bridgeNumber, sipAddress,
           moderatorPin, moderatorSipAddress, socketModerator, nomoderatorOverrun, recordNames,
           supportAudio, supportVideo, supportScreensharing, supportMessaging, screenshareUrl,
           xmppChatRoomJid, entryTone, exitTone, active);
    visit("active", &Record::activeState);
    FIELDS(participants, presenterNumber, started, updated, ended, hosted, hostInConference,
           participantLocked, muteLocked, audioActive, videoActive, isRecording, layout,
           videoLayouts, socketParticipantNumber, joinMuted, videoResolution);
}

RECORD(ConferenceHistoryParticipant) {
    [visit = AllWith{visit, kRequired}] {
        FIELDS(participantNumber, participantType, capabilities, sipAddress, displayName, xmppJid,
               callStartTime, callEndTime, moderator, owner, recorded, presenter);
    }();
}
RECORD(ConferenceHistoryRecord) {
    [visit = AllWith{visit, kRequired}] {
        FIELDS(historyID, conferenceStart, conferenceEnd, webParticipantCount,
               dialInParticipantCount, desktopCount, mobileCount, tabletCount, totalParticipants,
               kickedParticipants, screenshareUsage, recordingUrl);
    }();
    FIELD(participants, kOfItsKind);
}

// ---- Answers, which become events

/// Whom a message concerns. A reply names its request as well.
struct Notification {
    ConferenceHandle conferenceID = -1;
};
RECORD(Notification) {
    FIELD(conferenceID, kRequired);
}
struct Reply {
    std::int64_t requestID = -1;
    ConferenceHandle conferenceID = -1;
};
RECORD(Reply) {
    FIELD(requestID, kRequired);
    FIELD(conferenceID, kRequired);
}
struct LooseReply {
    ConferenceHandle conferenceID = 0;
};
RECORD(LooseReply) {
    FIELDS(conferenceID);
}

RECORD(ConferenceConnectionInfoEvent) {
    visit("conferenceID", &Record::conferenceId, kRequired);
    FIELDS(group, lobby, bridge, pinRequired);
}

struct SubscribeResponse : SubscribeEvent {
    std::int64_t requestID = -1;
    orv::string errorCode;
};
RECORD(SubscribeResponse) {
    FIELD(requestID, kRequired);
    visit("conferenceID", &Record::conferenceId);
    FIELDS(errorCode, directSipAddress, directSipUsername, directSipPassword, directSipWsServer,
           directSipProxy);
}

struct ListConferencesResponse {
    orv::vector<ConferenceDetails> conferences;
};
RECORD(ListConferencesResponse) {
    FIELDS(conferences);
}

/// CONFERENCE_UPDATED and GET_CONFERENCE_DETAIL_RESPONSE.
struct ConferenceUpdate {
    ConferenceDetails conferenceDetail;
};
RECORD(ConferenceUpdate) {
    FIELD(conferenceDetail, kRequired);
}

struct ParticipantUpdate {
    ConferenceHandle conferenceID = -1;
    ParticipantStatus participantStatus;
};
RECORD(ParticipantUpdate) {
    FIELD(conferenceID, kRequired);
    FIELD(participantStatus, kRequired);
}

RECORD(ConferenceInviteEvent) {
    FIELDS(htmlInvite, textInvite, joinUrl);
}
RECORD(XMPPAccountInfoEvent) {
    FIELDS(xmppDomain, xmppProxy, xmppConnectPort, xmppChatRoomJid, xmppUsername, xmppPassword,
           displayName);
}
RECORD(VoiceActivityEvent) {
    FIELD(participantNumber, kRequired);
    FIELDS(talking, floor, energy);
}
RECORD(ConferenceConfiguration) {
    FIELDS(participantPin, moderatorPin, defaultVideoLayout, isModerated, nomoderatorOverrun,
           dropboxAccessToken, sendSummaryEmail, recordAudioOnly, autoRecord, joinMuted);
}
RECORD(ConferenceHistoryEvent) {
    FIELD(records, kOfItsKind);
}

}  // namespace Orvane::DOVRIN::Conference
