/*
 * Lists the fields of public structures by name through RECORD, FIELDS and FIELD, so that code
 * which works on described records need not know the single type. Each description stands in the
 * namespace of the type it belongs to. PlaySoundResult is defined here too, while the other types
 * come from the public headers included above their descriptions. A record can be described in one
 * list or in several pieces, and one field, a password, carries a mark of its own.
 */
#pragma once

#include <orvane/AudioEventManager.h>
#include <orvane/EventQueueRegistration.h>
#include <orvane/MediaManager.h>
#include <orvane/NetworkChangeEventManager.h>
#include <orvane/PeerConnectionEventManager.h>
#include <orvane/PeerConnectionHandler.h>
#include <orvane/RecordingEventManager.h>
#include <orvane/SipMessageWaitingIndicationEventManager.h>
#include <orvane/SipPresenceEventManager.h>

#include "base/Record.h"

// Public records that no module describes for its own use.
namespace Orvane {

RECORD(EventQueueRegistration) {
    FIELDS(queueId, lastEventId);
}

// Begins with eventId, triggerEvent and snapshotTimestamp, as the other five snapshots below do,
// so the common part has one form.
RECORD(NetworkChangeSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, networkTransport, interfacesUp,
           interfacesDown);
}

namespace Media {

/// What the completion queue gets as JSON when a sound has been played.
struct PlaySoundResult {
    // Starts at 0, so a result that nobody has filled in holds a defined value.
    unsigned int soundClip = 0;
};
RECORD(PlaySoundResult) {
    // Names the member above; whoever renames one must rename the other.
    FIELD(soundClip);
}
RECORD(MediaStackSettings) {
    FIELDS(audioLayer, streamType, audioSource, audioOutputDisabled, numAudioEncoderThreads);
}
RECORD(AudioSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, streamId, streamActive, inputDeviceLevel,
           outputDeviceLevel, hasSystemAudioServiceError, systemAudioServiceErrorLevel);
}

}  // namespace Media

namespace Recording {

RECORD(RecorderSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, handle, stoppedEvent, filenamesEvent);
}

}  // namespace Recording

namespace SipPresence {

RECORD(SipPresenceSubscriptionSettings) {
    FIELDS(expiresSeconds, retryWithTheseResponseCodesOnly, minTimeBeforeResubscribeInSeconds,
           maxTimeBeforeResubscribeInSeconds);
}
RECORD(SipPresencePublicationSettings) {
    FIELD(expiresSeconds);
}
RECORD(StatusUpdateParameters) {
    FIELD(note);
}
RECORD(SipPresenceSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, subscriptionHandle, account, subscriptionState,
           subscriptionType, remoteAddress, remoteDisplayName, hasPresenceStatus, cannedStatus,
           endReason, retryTime, statusCode, hasError, errorText, hasXml, xml);
}

}  // namespace SipPresence

namespace SipMessageWaitingIndication {

RECORD(SipMWISubscriptionSettings) {
    FIELD(expiresSeconds);
}
RECORD(MessageWaitingItem) {
    FIELDS(type, newMessageCount, oldMessageCount, newUrgentMessageCount, oldUrgentMessageCount);
}
RECORD(MWISubscriptionSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, subscriptionHandle, account, subscriptionState,
           hasMessages, messages, endReason, hasError, errorText);
}

}  // namespace SipMessageWaitingIndication

namespace PeerConnection {

RECORD(MediaEncryptionOptions) {
    // mediaCryptoSuite and mediaCryptoSuites are two members whose names differ in one letter.
    // Neither is a slip for the other, and both belong in the list.
    FIELDS(mediaEncryptionMode, secureMediaRequired, mediaCryptoSuite, mediaCryptoSuites);
}
RECORD(MediaCodec) {
    FIELDS(codecPayloadName, codecFrequency);
}
RECORD(PeerConnectionMediaInfo) {
    FIELDS(mediaType, mediaDirection, mediaEncryptionOptions, mediaStream, mediaStreamId, codecs,
           label);
}
RECORD(PeerConnectionSettings) {
    FIELDS(sessionName, certAor, natTraversalMode, secureMediaMode, secureMediaRequired,
           natTraversalServerHostname, natTraversalServerUsername);
    // Stands alone because kSecret goes with a single FIELD, while the FIELDS above and below take
    // bare names. Moved into one of those lists, the password would lose its mark and be described
    // like the host name and the user name.
    FIELD(natTraversalServerPassword, kSecret);
    FIELDS(natTraversalServerPort, natTraversalServerType, localInterface, forcedHostCandidate,
           useUnixDomainSockets, mixId, mixContribution, startPaused, videoCaptureDeviceId,
           adaptVideoCodecOnRemotePacketLoss, isScreenshare, videoMaxBitrateKbps,
           videoTargetBitrateKbps, videoStartBitrateKbps, videoMinBitrateKbps, rtcpEnabled, rtcpMux,
           useRandomPortsInIceCandidates, mediaDscp);
}
RECORD(SessionDescription) {
    FIELDS(sdpString, sdpLen, sdpType);
}
RECORD(SetLocalSessionDescriptionResult) {
    FIELD(mediaInfo);
}
RECORD(SetRemoteSessionDescriptionResult) {
    FIELD(mediaInfo);
}
RECORD(PeerConnectionSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, handle, signalingState, localDescription,
           remoteDescription, resultSdp, resultMediaInfo, settings, hasError, errorText,
           playSoundHandle);
}

}  // namespace PeerConnection
}  // namespace Orvane
