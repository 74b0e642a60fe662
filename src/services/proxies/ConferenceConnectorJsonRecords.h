#pragma once

#include <orvane/ConferenceConnectorManager.h>

#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

namespace Orvane::Json {

/// Surfaces cross as numbers.
template <>
inline void Write(CommandWriter& writer, void* const& value) {
    writer.Uint64(reinterpret_cast<std::uintptr_t>(value));
}

}  // namespace Orvane::Json

namespace Orvane::CloudConnector {

RECORD(CloudAuthInfo) {
    FIELD(authToken, kSecret);
}

}  // namespace Orvane::CloudConnector

namespace Orvane::ConferenceConnector {

RECORD(ConferenceConnectorSettings) {
    FIELD(username);
    FIELD(password, kSecret);
    FIELDS(regionCode, authServerUrl);
    FIELD(authServerApiKey, kSecret);
    FIELDS(authType, orchestrationServerUrl, joinUrl, ignoreCertVerification,
           authenticationTimeoutSeconds, orchestrationTimeoutSeconds);
}

RECORD(CloudConferenceSettings) {
    FIELDS(conferenceId, conferenceDescription, conferenceType, parentConference, persistent,
           conferenceTags);
}

RECORD(CloudConferenceSessionSettings) {
    FIELDS(role, address, displayName, tags, addToFloor, mediaDscp);
}

RECORD(CloudConferenceSessionMediaSettings) {
    FIELDS(audioDirection, videoDirection, remoteVideoRenderSurface, remoteVideoRenderSurfaceType,
           screenCaptureMaxFrameRate);
}

RECORD(ConferenceSessionPermissions) {
    FIELDS(canCreateConference);
}

RECORD(CloudConferenceInfo) {
    FIELDS(conference, conferenceType, displayName, joinUrl, description, conferenceId, tags,
           persistent);
}

RECORD(CloudConferenceParticipantInfo) {
    FIELDS(participant, address, displayName, hasFloor, tags, peerConnection, joinTimestampMsecs);
}

RECORD(CloudConferenceSessionMediaInfo) {
    FIELDS(mediaDirection, mediaType, mediaStreamId);
}

RECORD(ServiceConnectionStatusEvent) {
    FIELDS(connectionStatus, serverUri, statusDesc);
    visit("", &Record::authInfo);
}

RECORD(ConferenceCreatedEvent) {
    FIELDS(conference);
}

RECORD(ConferenceEndedEvent) {
    FIELDS(conference);
}

RECORD(ConferenceListUpdatedEvent) {
    FIELDS(conferenceList);
}

RECORD(ConferenceParticipantListUpdatedEvent) {
    FIELDS(conference, participantList, addedParticipants, removedParticipants,
           updatedParticipants);
}

RECORD(ConferenceSessionStatusChangedEvent) {
    FIELDS(conference, session, sessionStatus, audio, video, screenshare);
}

RECORD(ConferenceSessionMediaStatusChangedEvent) {
    FIELDS(conference, session, mediaStatus);
}

}  // namespace Orvane::ConferenceConnector
