#pragma once

#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

/// Conferences as the conferencing service describes them. Times are as the service sends them; a
/// participant or conference number of -1 stands for none.
namespace Orvane::DOVRIN::Conference {

/// The `id` of a conference.
using ConferenceHandle = int;

enum ParticipantType : int {
    ParticipantType_Unknown = 0,
    ParticipantType_DialIn = 1,
    ParticipantType_Web = 2,
    ParticipantType_VelkDesktop = 3,
    ParticipantType_VelkMobile = 4,
    ParticipantType_VelkTablet = 5,
};

enum CallStatus : int {
    CallStatus_InConference = 0,
    CallStatus_Ended = 1,
    CallStatus_LockedOut = 2,
    CallStatus_Kicked = 3,
    CallStatus_Unknown = 4,
};

enum VideoLayout : int {
    VideoLayout_Grid = 0,
    VideoLayout_Focus = 1,
    VideoLayout_Ribbon = 2,
    VideoLayout_Townhall = 3,
};

enum VideoResolutionType : int {
    VideoResolution_640x400 = 0,
    VideoResolution_640x480 = 1,
    VideoResolution_800x600 = 2,
    VideoResolution_1024x576 = 3,
    VideoResolution_1024x768 = 4,
    VideoResolution_1280x720 = 5,
    VideoResolution_1280x960 = 6,
    VideoResolution_1440x1080 = 7,
    VideoResolution_1600x900 = 8,
    VideoResolution_1600x1200 = 9,
    VideoResolution_1920x1080 = 10,
    VideoResolution_1920x1440 = 11,
    VideoResolution_848x480 = 12,
    VideoResolution_854x480 = 13,
};

/// Why the service refused something.
enum ErrorCode : int {
    ErrorCode_UnknownCommand = 1,
    ErrorCode_Unauthenticated = 2,
    ErrorCode_LoginFailed = 3,
    ErrorCode_LockedOut = 4,
    ErrorCode_ServerUnexpectedError = 5,
    ErrorCode_ServerConfigurationError = 6,
    ErrorCode_ServerDatabasePersistError = 7,
    ErrorCode_InvalidRequest = 8,
    ErrorCode_ModeratorOnly = 9,
    ErrorCode_ConferenceNotFound = 10,
    ErrorCode_ConferenceNotActive = 11,
    ErrorCode_NoBridgesAvailable = 12,
    ErrorCode_ParticipantNotFound = 13,
    ErrorCode_PinRequired = 14,
    ErrorCode_ConferenceLocked = 15,
    ErrorCode_TooManyParticipants = 16,
    ErrorCode_Unknown = 17,
};

/// Somebody in a conference that is going on, or who was.
struct ParticipantStatus {
    int participantNumber = -1;
    std::int64_t userId = -1;
    std::int64_t xmppUserId = -1;
    orv::string xmppUsername;
    orv::string sipUsername;
    ParticipantType participantType = ParticipantType_Unknown;
    orv::string displayName;
    orv::string emailAddress;
    orv::string callSessionID;
    orv::string sipAddress;
    orv::string recordingURI;
    bool isRecording = false;
    std::int64_t startTime = 0;
    std::int64_t endTime = 0;
    CallStatus callStatus = CallStatus_Unknown;
    bool isMuted = false;
    bool isModerator = false;
    bool hasVideoFloor = false;
    std::uint32_t capabilities = 0;  ///< a set of bits
};

struct ConferenceDetails {
    ConferenceHandle id = -1;
    std::int64_t created = 0;
    orv::string title;
    orv::string description;
    orv::string participantPin;
    orv::string lobbySipAddress;
    orv::string bridgeNumber;
    orv::string sipAddress;
    orv::string moderatorPin;
    orv::string moderatorSipAddress;
    bool socketModerator = false;  ///< this connection moderates
    int nomoderatorOverrun = 0;
    bool recordNames = false;
    bool supportAudio = false;
    bool supportVideo = false;
    bool supportScreensharing = false;
    bool supportMessaging = false;
    orv::string screenshareUrl;
    orv::string xmppChatRoomJid;
    bool entryTone = true;
    bool exitTone = true;
    bool active = false;
    orv::vector<ParticipantStatus> participants;  ///< when this was sent; later ones are events
    int presenterNumber = -1;
    std::int64_t started = 0;
    std::int64_t updated = 0;
    std::int64_t ended = 0;
    bool hosted = false;
    bool hostInConference = false;
    bool participantLocked = false;
    bool muteLocked = false;
    bool activeState = true;  ///< as `active`, but true where the service does not say
    bool audioActive = true;
    bool videoActive = false;
    bool isRecording = false;
    VideoLayout layout = VideoLayout_Focus;
    orv::vector<VideoLayout> videoLayouts;  ///< to choose from
    int socketParticipantNumber = -1;       ///< the participant of this connection
    bool joinMuted = false;
    VideoResolutionType videoResolution = VideoResolution_1280x720;
};

struct ConferenceHistoryParticipant {
    int participantNumber = 0;
    ParticipantType participantType = ParticipantType_Unknown;
    std::int64_t capabilities = 0;
    orv::string sipAddress;
    orv::string displayName;
    orv::string xmppJid;
    std::int64_t callStartTime = 0;
    std::int64_t callEndTime = 0;
    bool moderator = false;
    bool owner = false;
    bool recorded = false;
    bool presenter = false;
};

/// A conference that is over.
struct ConferenceHistoryRecord {
    std::int64_t historyID = 0;
    std::int64_t conferenceStart = 0;
    std::int64_t conferenceEnd = 0;
    std::int64_t webParticipantCount = 0;
    std::int64_t dialInParticipantCount = 0;
    std::int64_t desktopCount = 0;
    std::int64_t mobileCount = 0;
    std::int64_t tabletCount = 0;
    std::int64_t totalParticipants = 0;
    std::int64_t kickedParticipants = 0;
    std::int64_t screenshareUsage = 0;
    orv::string recordingUrl;
    orv::vector<ConferenceHistoryParticipant> participants;
};

/// What the service keeps for a conference between its sessions.
struct ConferenceConfiguration {
    orv::string participantPin;
    orv::string moderatorPin;
    VideoLayout defaultVideoLayout = VideoLayout_Focus;
    bool isModerated = false;
    int nomoderatorOverrun = 0;
    orv::string dropboxAccessToken;
    bool sendSummaryEmail = true;
    bool recordAudioOnly = false;
    bool autoRecord = false;
    bool joinMuted = false;
};

/// Which fields of a ConferenceConfiguration are meant; all others stay as the service has them.
struct ConferenceConfigurationSet {
    bool participantPinSet = false;
    bool moderatorPinSet = false;
    bool defaultVideoLayoutSet = false;
    bool isModeratedSet = false;
    bool nomoderatorOverrunSet = false;
    bool dropboxAccessTokenSet = false;
    bool sendSummaryEmailSet = false;
    bool recordAudioOnlySet = false;
    bool autoRecordSet = false;
    bool joinMutedSet = false;
};

/// Which conference to join, and as whom. The service looks at `bridge` only without a
/// `conferenceCode`.
struct SubscriptionInfo {
    orv::string bridge;
    orv::string conferenceCode;
    orv::string pin;
    orv::string applicationID;
    orv::string sipAor;
    ParticipantType participantType = ParticipantType_VelkDesktop;
    int capabilities = 15;
    orv::string locale;
};

/// Whatever those who watch a shared screen have to know, by name.
struct ScreenShareParameter {
    orv::string name;
    orv::string value;
};

}  // namespace Orvane::DOVRIN::Conference
