#pragma once

#include <orvane/CloudConnectorManager.h>
#include <orvane/PeerConnectionSettings.h>
#include <orvane/VideoSurfaceType.h>

#include <cstdint>

namespace Orvane {
namespace ConferenceConnector {

using CloudConnector::CloudAuthInfo;
using CloudConnector::ServiceConnectionStatus;
using PeerConnection::MediaDirection;
using PeerConnection::PeerConnectionHandle;

// Never used twice in one process.
using ConferenceConnectorHandle = unsigned int;
using CloudConferenceSessionHandle = unsigned int;
// As the service has them.
using CloudConferenceHandle = unsigned int;
using CloudConferenceParticipantHandle = unsigned int;

// ---- What applications say

enum AuthType : int {
    AuthType_HashedPassword = 0,  ///< its SHA-256 digest goes out
    AuthType_Password = 1,
};

/// Who logs in where. With an address that begins with "http:" password and token go out in clear.
struct ConferenceConnectorSettings {
    orv::string username;
    orv::string password;
    orv::string regionCode;  ///< "eu"
    orv::string authServerUrl;
    /// The log-in is sealed for the owner of this public key: PEM text, or its Base64 alone.
    orv::string authServerApiKey;
    AuthType authType = AuthType_HashedPassword;
    orv::string orchestrationServerUrl;  ///< tells which server holds the conferences
    /// Tells the same to those who have been there before; "": not asked. It gets the token by
    /// which the user is logged in: never take a link that somebody has sent.
    orv::string joinUrl;
    /// Whoever is on the way can then read and change everything.
    bool ignoreCertVerification = false;
    int authenticationTimeoutSeconds = 5;  ///< 0: no limit
    int orchestrationTimeoutSeconds = 15;
};

enum ConferenceType : int {
    ConferenceType_ScreenShare = 0,
    // With cameras, mixed in two ways.
    ConferenceType_VideoMix1 = 1,
    ConferenceType_VideoMix2 = 2,
};

struct CloudConferenceSettings {
    orv::string conferenceId;  ///< or a link to the conference; "": one is made
    orv::string conferenceDescription;
    ConferenceType conferenceType = ConferenceType_ScreenShare;
    CloudConferenceHandle parentConference = 0;
    bool persistent = false;  ///< stays when the last has left
    orv::vector<int> conferenceTags;
};

enum SessionRole : int {
    SessionRole_Presenter = 0,
    SessionRole_Viewer = 1,  ///< only sees the shared screen
};

/// How the user takes part in a conference.
struct CloudConferenceSessionSettings {
    SessionRole role = SessionRole_Presenter;
    orv::string address;
    orv::string displayName;
    orv::vector<int> tags;
    bool addToFloor = false;
    int mediaDscp = 46;
};

struct CloudConferenceSessionMediaSettings {
    MediaDirection audioDirection = PeerConnection::MediaDirection_None;
    MediaDirection videoDirection = PeerConnection::MediaDirection_None;
    void* remoteVideoRenderSurface = nullptr;  ///< where the others are seen
    Media::VideoSurfaceType remoteVideoRenderSurfaceType = Media::VideoSurfaceType_Detect;
    unsigned int screenCaptureMaxFrameRate = 30;
};

struct ConferenceSessionPermissions {
    bool canCreateConference = false;
};

// ---- What applications hear

struct CloudConferenceInfo {
    CloudConferenceHandle conference = 0;
    ConferenceType conferenceType = ConferenceType_VideoMix1;
    orv::string displayName;
    orv::string joinUrl;
    orv::string description;
    orv::string conferenceId;
    orv::vector<int> tags;
    bool persistent = false;
};

struct CloudConferenceParticipantInfo {
    CloudConferenceParticipantHandle participant = 0;
    orv::string address;
    orv::string displayName;
    bool hasFloor = false;
    orv::vector<int> tags;
    PeerConnectionHandle peerConnection = 0;
    std::uint64_t joinTimestampMsecs = 0;
};

enum SessionMediaType : int {
    SessionMediaType_Audio = 0,
    SessionMediaType_Video = 1,
    SessionMediaType_ScreenShare = 2,
};

struct CloudConferenceSessionMediaInfo {
    MediaDirection mediaDirection = PeerConnection::MediaDirection_None;
    SessionMediaType mediaType = SessionMediaType_Audio;
    int mediaStreamId = -1;  ///< of the sound; -1: none
};

struct ServiceConnectionStatusEvent {
    orv::string serverUri;
    /// ServiceConnectionStatus_Destroyed: `joinUrl` did not answer in time.
    ServiceConnectionStatus connectionStatus = CloudConnector::ServiceConnectionStatus_Disconnected;
    orv::string statusDesc;  ///< the reason of a failure, for the log
    CloudAuthInfo authInfo;
};

struct ConferenceCreatedEvent {
    CloudConferenceHandle conference = 0;
    orv::string label;
};

struct ConferenceEndedEvent {
    CloudConferenceHandle conference = 0;
    orv::string label;
};

struct ConferenceListUpdatedEvent {
    orv::vector<CloudConferenceInfo> conferenceList;
};

struct ConferenceParticipantListUpdatedEvent {
    CloudConferenceHandle conference = 0;
    orv::vector<CloudConferenceParticipantInfo> participantList;
    orv::vector<CloudConferenceParticipantInfo> addedParticipants;
    orv::vector<CloudConferenceParticipantInfo> updatedParticipants;
    orv::vector<CloudConferenceParticipantInfo> removedParticipants;
};

enum SessionStatus : int {
    SessionStatus_NotConnected = 0,  ///< it has ended
    SessionStatus_Connecting = 1,
    SessionStatus_Connected = 2,
    SessionStatus_ConnectionFailed = 3,  ///< `startSession` tries again
    SessionStatus_Reconnecting = 4,      ///< by itself, now that the service is back
};

struct ConferenceSessionStatusChangedEvent {
    CloudConferenceHandle conference = 0xFFFFFFFF;
    CloudConferenceSessionHandle session = 0xFFFFFFFF;
    SessionStatus sessionStatus = SessionStatus_NotConnected;
    CloudConferenceSessionMediaInfo audio;
    CloudConferenceSessionMediaInfo video;
    CloudConferenceSessionMediaInfo screenshare;
    bool canCreateConference = false;  ///< what the service allows the user
    PeerConnectionHandle peerConnection = 0xFFFFFFFF;
    bool hasFloor = false;
};

enum SessionMediaStatus : int {
    SessionMediaStatus_None = 0,
    SessionMediaStatus_OfferSent = 1,
    SessionMediaStatus_AnswerReceived = 2,
};

struct ConferenceSessionMediaStatusChangedEvent {
    CloudConferenceHandle conference = 0xFFFFFFFF;
    CloudConferenceSessionHandle session = 0xFFFFFFFF;
    PeerConnectionHandle peerConnection = 0xFFFFFFFF;
    SessionMediaStatus mediaStatus = SessionMediaStatus_None;
};

struct ConferenceConnectorMediaStatisticsEvent {};

/// Hears of one connector. What its operations return is ignored.
class ORVANE_API ConferenceConnectorHandler {
public:
    virtual int onServiceConnectionStatusChanged(ConferenceConnectorHandle,
                                                 const ServiceConnectionStatusEvent&) {
        return 0;
    }
    virtual int onConferenceCreated(ConferenceConnectorHandle, const ConferenceCreatedEvent&) {
        return 0;
    }
    virtual int onConferenceEnded(ConferenceConnectorHandle, const ConferenceEndedEvent&) {
        return 0;
    }
    virtual int onConferenceListUpdated(ConferenceConnectorHandle,
                                        const ConferenceListUpdatedEvent&) {
        return 0;
    }
    virtual int onConferenceParticipantListUpdated(ConferenceConnectorHandle,
                                                   const ConferenceParticipantListUpdatedEvent&) {
        return 0;
    }
    virtual int onConferenceSessionStatusChanged(ConferenceConnectorHandle,
                                                 const ConferenceSessionStatusChangedEvent&) {
        return 0;
    }
    virtual int onConferenceSessionMediaStatusChanged(
        ConferenceConnectorHandle, const ConferenceSessionMediaStatusChangedEvent&) {
        return 0;
    }
    /// Reserved; not called yet.
    virtual int onConferenceConnectorMediaStatistics(
        ConferenceConnectorHandle, const ConferenceConnectorMediaStatisticsEvent&) {
        return 0;
    }
    virtual ~ConferenceConnectorHandler() = default;
};

}  // namespace ConferenceConnector
}  // namespace Orvane
