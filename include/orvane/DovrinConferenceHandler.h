#pragma once

#include <orvane/DovrinAccountHandler.h>
#include <orvane/DovrinConference.h>
#include <orvane/Export.h>

namespace Orvane::DOVRIN::Conference {

using Account::DovrinAccountHandle;

enum ChangeType : int {
    ChangeType_Added = 0,
    ChangeType_Updated = 1,
    ChangeType_QueryResult = 2,  ///< asked for
};

struct ConferenceFailureEvent {
    orv::string errorText;
    int errorCode = 0;  ///< an ErrorCode; 0: not sent, since the account was not Connected
};

struct ParticipantFailureEvent {
    orv::string errorText;
    int errorCode = 0;  ///< as above
    int participantNumber = -1;
};

struct ConferenceConnectionInfoEvent {
    ConferenceHandle conferenceId = -1;
    orv::string group;
    orv::string lobby;
    orv::string bridge;
    bool pinRequired = false;
};

/// Where to call for the sound and the pictures of the conference, and as whom.
struct SubscribeEvent {
    ConferenceHandle conferenceId = -1;
    orv::string directSipAddress;
    orv::string directSipUsername;
    orv::string directSipPassword;
    orv::string directSipWsServer;
    orv::string directSipProxy;
    orv::string directSipConnect;  ///< a JSON object
};

struct UnsubscribeEvent {};

struct ConferenceListChange {
    ChangeType changeType = ChangeType_Added;
    ConferenceDetails conference;
};
struct ConferenceListUpdatedEvent {
    orv::vector<ConferenceListChange> conferences;
};

struct ParticipantListChange {
    ChangeType changeType = ChangeType_Added;
    ParticipantStatus participant;
};
/// Who has left stays among the participants, with a `callStatus` of Ended or Kicked. The first
/// news of somebody is ChangeType_Added, though ConferenceDetails may have named him before.
struct ParticipantListUpdatedEvent {
    orv::vector<ParticipantListChange> participants;
};

/// Only what has changed counts.
struct ConferenceModeEvent {
    bool participantLockChanged = false;
    bool muteLockChanged = false;
    bool hostedChanged = false;
    bool muteAllChanged = false;
    bool entryExitToneChanged = false;
    bool recordingChanged = false;
    bool audioOnlyRecordingChanged = false;

    bool participantLock = false;
    bool muteLock = false;
    bool hosted = false;
    bool muteAll = false;
    bool entryExitTone = false;
    bool recording = false;
    bool audioOnlyRecording = false;
};

/// The chat account that the service lends out for a conference.
struct XMPPAccountInfoEvent {
    orv::string xmppDomain;
    orv::string xmppProxy;
    int xmppConnectPort = 0;
    orv::string xmppChatRoomJid;
    orv::string xmppUsername;
    orv::string xmppPassword;
    orv::string displayName;
};

struct ConferenceInviteEvent {
    orv::string htmlInvite;
    orv::string textInvite;
    orv::string joinUrl;  ///< for DovrinAccountManager::decodeJoinUrl
};

struct ScreenSharePresenterEvent {
    int presenterNumber = 0;
};

struct ScreenShareConfigEvent {
    int presenterNumber = 0;
    bool screenshareActive = false;
    orv::string screenshareUrl;
    orv::vector<ScreenShareParameter> screenshareConnectionInfo;
};

struct VoiceActivityEvent {
    int participantNumber = -1;
    bool talking = false;
    bool floor = false;
    int energy = 0;
};

struct ConferenceConfigEvent : ConferenceConfiguration {};

struct SetConferenceConfigEvent {};

struct ConferenceHistoryEvent {
    orv::vector<ConferenceHistoryRecord> records;
};

struct DeleteConferenceHistoryEvent {};

/// Hears of the conferences of one account, from DovrinAccountManager::process. What its operations
/// return is ignored. The conference is -1 where the service does not name it.
class ORVANE_API DovrinConferenceHandler {
public:
    virtual int onConferenceConnectionInfo(DovrinAccountHandle /*account*/,
                                           const ConferenceConnectionInfoEvent&) {
        return 0;
    }
    virtual int onConferenceConnectionInfoFailure(DovrinAccountHandle /*account*/,
                                                  const ConferenceFailureEvent&) {
        return 0;
    }

    // ---- Joining

    virtual int onSubscribe(DovrinAccountHandle /*account*/, const SubscribeEvent&) { return 0; }
    virtual int onSubscribeFailure(DovrinAccountHandle /*account*/, const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onUnsubscribe(DovrinAccountHandle /*account*/, const UnsubscribeEvent&) {
        return 0;
    }
    virtual int onUnsubscribeFailure(DovrinAccountHandle /*account*/,
                                     const ConferenceFailureEvent&) {
        return 0;
    }

    // ---- Which conferences there are, and who is there

    virtual int onConferenceListUpdated(DovrinAccountHandle /*account*/,
                                        const ConferenceListUpdatedEvent&) {
        return 0;
    }
    virtual int onQueryConferenceListFailure(DovrinAccountHandle /*account*/,
                                             const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onParticipantListUpdated(ConferenceHandle /*conference*/,
                                         const ParticipantListUpdatedEvent&) {
        return 0;
    }

    // ---- Moderating

    virtual int onSetConferenceModeFailure(ConferenceHandle /*conference*/,
                                           const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onSetConferenceMode(ConferenceHandle /*conference*/, const ConferenceModeEvent&) {
        return 0;
    }
    virtual int onKickParticipantFailure(ConferenceHandle /*conference*/,
                                         const ParticipantFailureEvent&) {
        return 0;
    }
    virtual int onMuteParticipantFailure(ConferenceHandle /*conference*/,
                                         const ParticipantFailureEvent&) {
        return 0;
    }
    virtual int onSetIsRecordingFailure(ConferenceHandle /*conference*/,
                                        const ParticipantFailureEvent&) {
        return 0;
    }

    // ---- Chat, invitations

    virtual int onXMPPAccountInfo(ConferenceHandle /*conference*/, const XMPPAccountInfoEvent&) {
        return 0;
    }
    virtual int onXMPPAccountInfoFailure(ConferenceHandle /*conference*/,
                                         const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onQueryConferenceInvite(ConferenceHandle /*conference*/,
                                        const ConferenceInviteEvent&) {
        return 0;
    }
    virtual int onQueryConferenceInviteFailure(ConferenceHandle /*conference*/,
                                               const ConferenceFailureEvent&) {
        return 0;
    }

    // ---- Shared screens, pictures, who speaks

    virtual int onScreenSharePresenter(ConferenceHandle /*conference*/,
                                       const ScreenSharePresenterEvent&) {
        return 0;
    }
    virtual int onScreenShareConfig(ConferenceHandle /*conference*/,
                                    const ScreenShareConfigEvent&) {
        return 0;
    }
    virtual int onScreenShareCommandFailure(ConferenceHandle /*conference*/,
                                            const ParticipantFailureEvent&) {
        return 0;
    }
    virtual int onMixerOptionsCommandFailure(DovrinAccountHandle /*account*/,
                                             const ConferenceFailureEvent&) {
        return 0;
    }
    /// Many times a second in a large conference. `process` returns when no event waits any more:
    /// do not hold it up here.
    virtual int onVoiceActivity(ConferenceHandle /*conference*/, const VoiceActivityEvent&) {
        return 0;
    }

    // ---- What the service keeps

    virtual int onQueryConferenceConfig(ConferenceHandle /*conference*/,
                                        const ConferenceConfigEvent&) {
        return 0;
    }
    virtual int onQueryConferenceConfigFailure(ConferenceHandle /*conference*/,
                                               const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onSetConferenceConfig(ConferenceHandle /*conference*/,
                                      const SetConferenceConfigEvent&) {
        return 0;
    }
    virtual int onSetConferenceConfigFailure(ConferenceHandle /*conference*/,
                                             const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onQueryConferenceHistory(ConferenceHandle /*conference*/,
                                         const ConferenceHistoryEvent&) {
        return 0;
    }
    virtual int onQueryConferenceHistoryFailure(ConferenceHandle /*conference*/,
                                                const ConferenceFailureEvent&) {
        return 0;
    }
    virtual int onDeleteConferenceHistory(ConferenceHandle /*conference*/,
                                          const DeleteConferenceHistoryEvent&) {
        return 0;
    }
    virtual int onDeleteConferenceHistoryFailure(ConferenceHandle /*conference*/,
                                                 const ConferenceFailureEvent&) {
        return 0;
    }
    virtual ~DovrinConferenceHandler() = default;
};

}  // namespace Orvane::DOVRIN::Conference
