#pragma once

#include <orvane/ConferenceBridgeManager.h>

#include "base/Record.h"

namespace Orvane::ConferenceBridge {

RECORD(MixerSettings) {
    FIELDS(perChannelAecMode, perChannelNsMode);
}

RECORD(ConferenceSettings) {
    FIELDS(participantJoinSound, participantLeaveSound, mixMode, persistent, isPublic,
           adaptVideoCodecOnRemotePacketLoss, label, tags, conferenceToken, mixerSettings,
           mediaDscp);
}

RECORD(WebParticipantIdentity) {
    FIELDS(address, displayName, owner, tags);
}

RECORD(ParticipantPermissions) {
    FIELDS(canCreateConference);
}

RECORD(NatTraversalServerInfo) {
    FIELDS(natTraversalServerHostname, natTraversalServerUsername);
    FIELD(natTraversalServerPassword, kSecret);
    FIELDS(natTraversalServerPort, natTraversalServerType, natTraversalServerType2,
           serverPublicIpAddress);
}

RECORD(BitrateConfig) {
    FIELDS(videoMaxBitrateKbps, videoTargetBitrateKbps, videoStartBitrateKbps, videoMinBitrateKbps);
}

RECORD(ConferenceInfo) {
    FIELDS(label, owner, tags, conferenceToken, conference, description, creatorDisplayName,
           associatedConferences, streamId, transcriptionEnabled, numParticipants,
           natTraversalServerInfo, bitrateConfig, mediaEncryptionMode);
}

RECORD(ConferenceDetailsResult) {
    FIELDS(conference, conferenceToken, conferenceInfo, conferenceJoinUrl, persistent);
}

RECORD(ParticipantMediaInfo) {
    FIELDS(mediaType, mediaState);
}

RECORD(WebParticipantDetails) {
    FIELDS(peerConnection);
}

RECORD(SipParticipantDetails) {
    FIELDS(conversation);
}

RECORD(ParticipantInfo) {
    FIELDS(participant, participantType, address, displayName, tags, media, hasFloor,
           webParticipantDetails, sipParticipantDetails, permissions, joinTimestampMsecs);
}

RECORD(ParticipantListState) {
    FIELDS(isPartialUpdate, isLastChunk);
    visit("participantsArray", &Record::participants);
    visit("addedParticipantsArray", &Record::addedParticipants);
    visit("updatedParticipantsArray", &Record::updatedParticipants);
    visit("removedParticipantsArray", &Record::removedParticipants);
}

RECORD(WebParticipantCreatedEvent) {
    FIELDS(success, conference, participant, hasFloor);
}

}  // namespace Orvane::ConferenceBridge
