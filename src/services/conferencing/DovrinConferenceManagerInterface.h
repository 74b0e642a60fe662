#pragma once

#include <orvane/DovrinConferenceManager.h>

#include "DovrinAccountManagerInterface.h"

namespace Orvane::DOVRIN::Conference {

/// The module behind DovrinConferenceManager. It has no state: what it is asked for it has done by
/// the module of the accounts, which ends after it.
class DovrinConferenceManagerInterface final : public DovrinConferenceManager, public PhoneModule {
public:
    DovrinConferenceManagerInterface(PhoneInterface*,
                                     Account::DovrinAccountManagerInterface* accounts)
        : mAccounts(*accounts) {}

    void Release() override { delete this; }

    int setHandler(DovrinAccountHandle account, DovrinConferenceHandler* handler) override;
    int getConferenceConnectionInfo(DovrinAccountHandle account,
                                    const orv::string& conferenceCode) override;
    int subscribe(DovrinAccountHandle account, const orv::string& bridge, const orv::string& pin,
                  const orv::string& sipAor, ParticipantType participantType,
                  int capabilities) override;
    int subscribe(DovrinAccountHandle account, const SubscriptionInfo& info) override;
    int subscribeWithCode(DovrinAccountHandle account, const orv::string& conferenceCode,
                          const orv::string& pin, const orv::string& sipAor,
                          ParticipantType participantType, int capabilities) override;
    int unsubscribe(DovrinAccountHandle account, const orv::string& bridge) override;
    int queryConferenceList(DovrinAccountHandle account) override;
    int queryConferenceDetails(DovrinAccountHandle account, ConferenceHandle conference) override;
    int queryConferenceInvite(DovrinAccountHandle account, ConferenceHandle conference) override;
    int setParticipantLock(DovrinAccountHandle account, ConferenceHandle conference,
                           bool lock) override;
    int setMuteLock(DovrinAccountHandle account, ConferenceHandle conference, bool lock) override;
    int setHosted(DovrinAccountHandle account, ConferenceHandle conference, bool hosted) override;
    int setMuteAll(DovrinAccountHandle account, ConferenceHandle conference, bool mute) override;
    int setEntryExitTone(DovrinAccountHandle account, ConferenceHandle conference,
                         bool enabled) override;
    int setRecording(DovrinAccountHandle account, ConferenceHandle conference,
                     bool recording) override;
    int setAudioOnlyRecording(DovrinAccountHandle account, ConferenceHandle conference,
                              bool audioOnly) override;
    int setJoinMuted(DovrinAccountHandle account, ConferenceHandle conference, bool muted) override;
    int kickParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                        int participantNumber) override;
    int muteParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                        int participantNumber, bool mute) override;
    int setIsRecording(DovrinAccountHandle account, ConferenceHandle conference,
                       int participantNumber, bool isRecording) override;
    int getXMPPAccountInfo(DovrinAccountHandle account, ConferenceHandle conference,
                           bool needGuestAccount) override;
    int setScreenSharePresenter(DovrinAccountHandle account, ConferenceHandle conference,
                                int presenterNumber) override;
    int startScreenShare(DovrinAccountHandle account, ConferenceHandle conference,
                         int presenterNumber, const orv::string& url,
                         const orv::vector<ScreenShareParameter>& connectionInfo) override;
    int stopScreenShare(DovrinAccountHandle account, ConferenceHandle conference,
                        int presenterNumber) override;
    int unsupportedOperation(DovrinAccountHandle, ConferenceHandle, int) override { return -1; }
    int setVideoFloorParticipant(DovrinAccountHandle account, ConferenceHandle conference,
                                 int participantNumber) override;
    int setVideoLayout(DovrinAccountHandle account, ConferenceHandle conference,
                       VideoLayout layout) override;
    int setVideoResolution(DovrinAccountHandle account, ConferenceHandle conference,
                           VideoResolutionType videoResolutionType) override;
    int queryConferenceConfig(DovrinAccountHandle account, ConferenceHandle conference) override;
    int setConferenceConfig(DovrinAccountHandle account, ConferenceHandle conference,
                            const ConferenceConfiguration& configuration,
                            const ConferenceConfigurationSet& set) override;
    int queryConferenceHistory(DovrinAccountHandle account, ConferenceHandle conference, int offset,
                               int count, bool includeParticipants,
                               std::int64_t historyID) override;
    int deleteConferenceHistory(DovrinAccountHandle account, ConferenceHandle conference,
                                const orv::vector<std::int64_t>& historyIDs) override;

private:
    template <typename Fields>
    int send(DovrinAccountHandle account, const char* command, const Fields& fields);

    Account::DovrinAccountManagerInterface& mAccounts;
};

}  // namespace Orvane::DOVRIN::Conference
