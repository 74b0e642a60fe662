#pragma once

#include <orvane/DovrinConferenceHandler.h>
#include <orvane/Result.h>

namespace Orvane {

class Phone;

namespace DOVRIN::Conference {

/// The conferences of a conferencing account, which must be Connected (DovrinAccountManager).
///
///     SubscriptionInfo info;
///     info.conferenceCode = "4711";
///     conferences->subscribe(account, info);  // onSubscribe says where to call
///     conferences->queryConferenceList(account);
///
/// The sound goes by a SIP call to the address of `onSubscribe`. Who comes, leaves and speaks, the
/// handler hears for every conference that a list or an update has named.
///
/// Any thread may call. Calls return at once, with 0. What is refused, or cannot be sent, comes
/// back as the failure event of its kind; a call for an account that does not exist does nothing.
class ORVANE_API DovrinConferenceManager {
public:
    /// Null for a null phone and for one that ends.
    static DovrinConferenceManager* getInterface(Phone* phone);

    /// An account has one handler; as long as it is there, another is ignored. Null removes it, on
    /// the thread that calls `DovrinAccountManager::process`: the events so far are delivered, and
    /// the handler is out of use when this returns; kFailed without such an account.
    virtual int setHandler(DovrinAccountHandle account, DovrinConferenceHandler* handler) = 0;

    // ---- Joining

    /// Where a conference is, by its code, and whether it wants a pin.
    virtual int getConferenceConnectionInfo(DovrinAccountHandle account,
                                            const orv::string& conferenceCode) = 0;
    virtual int subscribe(DovrinAccountHandle account, const orv::string& bridge,
                          const orv::string& pin, const orv::string& sipAor,
                          ParticipantType participantType, int capabilities) = 0;
    virtual int subscribe(DovrinAccountHandle account, const SubscriptionInfo& info) = 0;
    virtual int subscribeWithCode(DovrinAccountHandle account, const orv::string& conferenceCode,
                                  const orv::string& pin, const orv::string& sipAor,
                                  ParticipantType participantType, int capabilities) = 0;
    virtual int unsubscribe(DovrinAccountHandle account, const orv::string& bridge) = 0;

    // ---- Asking: `onConferenceListUpdated`, `onQueryConferenceInvite`

    virtual int queryConferenceList(DovrinAccountHandle account) = 0;
    virtual int queryConferenceDetails(DovrinAccountHandle account,
                                       ConferenceHandle conference) = 0;
    virtual int queryConferenceInvite(DovrinAccountHandle account, ConferenceHandle conference) = 0;

    // ---- Moderating: `onSetConferenceMode` tells everybody

    /// Nobody else can join.
    virtual int setParticipantLock(DovrinAccountHandle account, ConferenceHandle conference,
                                   bool lock) = 0;
    /// Whoever is muted cannot change that.
    virtual int setMuteLock(DovrinAccountHandle account, ConferenceHandle conference,
                            bool lock) = 0;
    virtual int setHosted(DovrinAccountHandle account, ConferenceHandle conference,
                          bool hosted) = 0;
    virtual int setMuteAll(DovrinAccountHandle account, ConferenceHandle conference, bool mute) = 0;
    virtual int setEntryExitTone(DovrinAccountHandle account, ConferenceHandle conference,
                                 bool enabled) = 0;
    virtual int setRecording(DovrinAccountHandle account, ConferenceHandle conference,
                             bool recording) = 0;
    virtual int setAudioOnlyRecording(DovrinAccountHandle account, ConferenceHandle conference,
                                      bool audioOnly) = 0;
    virtual int setJoinMuted(DovrinAccountHandle account, ConferenceHandle conference,
                             bool muted) = 0;

    virtual int kickParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                                int participantNumber) = 0;
    virtual int muteParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                                int participantNumber, bool mute) = 0;
    /// Tells the others that this participant records.
    virtual int setIsRecording(DovrinAccountHandle account, ConferenceHandle conference,
                               int participantNumber, bool isRecording) = 0;

    /// The conference's chat room, and an account for it if `needGuestAccount`.
    virtual int getXMPPAccountInfo(DovrinAccountHandle account, ConferenceHandle conference,
                                   bool needGuestAccount) = 0;

    // ---- Shared screens

    virtual int setScreenSharePresenter(DovrinAccountHandle account, ConferenceHandle conference,
                                        int presenterNumber) = 0;
    virtual int startScreenShare(DovrinAccountHandle account, ConferenceHandle conference,
                                 int presenterNumber, const orv::string& url,
                                 const orv::vector<ScreenShareParameter>& connectionInfo) = 0;
    virtual int stopScreenShare(DovrinAccountHandle account, ConferenceHandle conference,
                                int presenterNumber) = 0;
    /// -1, and nothing else.
    virtual int unsupportedOperation(DovrinAccountHandle account, ConferenceHandle conference,
                                     int value) = 0;

    // ---- What everybody sees

    virtual int setVideoFloorParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                                         int participantNumber) = 0;
    virtual int setVideoLayout(DovrinAccountHandle account, ConferenceHandle conference,
                               VideoLayout layout) = 0;
    virtual int setVideoResolution(DovrinAccountHandle account, ConferenceHandle conference,
                                   VideoResolutionType videoResolutionType) = 0;

    // ---- What the service keeps

    virtual int queryConferenceConfig(DovrinAccountHandle account, ConferenceHandle conference) = 0;
    /// Only the fields that `set` names.
    virtual int setConferenceConfig(DovrinAccountHandle account, ConferenceHandle conference,
                                    const ConferenceConfiguration& configuration,
                                    const ConferenceConfigurationSet& set) = 0;
    /// The latest `count` sessions after the first `offset`; a `historyID` of -1 stands for all.
    virtual int queryConferenceHistory(DovrinAccountHandle account, ConferenceHandle conference,
                                       int offset, int count, bool includeParticipants,
                                       std::int64_t historyID) = 0;
    virtual int deleteConferenceHistory(DovrinAccountHandle account, ConferenceHandle conference,
                                        const orv::vector<std::int64_t>& historyIDs) = 0;

protected:
    virtual ~DovrinConferenceManager() = default;
};

}  // namespace DOVRIN::Conference
}  // namespace Orvane
