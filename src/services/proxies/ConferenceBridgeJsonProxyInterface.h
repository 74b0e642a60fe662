#pragma once

#include <orvane/ConferenceBridgeManagerJsonProxy.h>

#include <deque>
#include <list>

#include "ConferenceBridgeJsonRecords.h"
#include "HandleSeries.h"
#include "services/remote/JsonProxy.h"

namespace Orvane::ConferenceBridge {

/// Marks handlers, and askers, that hear the bridge at once, on the worker.
using ConferenceBridgeSyncHandler = EventSyncHandlerBase;

/// The conference bridge of another phone. Other modules observe all conferences with `addObserver`
/// and `removeObserver`, on the worker.
class ConferenceBridgeJsonProxyInterface final
    : public JsonApi::JsonProxy<ConferenceBridgeManagerJsonProxy, ConferenceBridgeHandler> {
public:
    explicit ConferenceBridgeJsonProxyInterface(PhoneInterface* phone);

    /// Whoever has asked something hears no answer any more. Any thread. Askers that hear at once
    /// can then be deleted.
    void clearPendingQueries();

    // ---- ConferenceBridgeManager

    unsigned int createConference(const ConferenceSettings& conferenceSettings,
                                  ConferenceBridgeHandler* handler) override;
    unsigned int createConference(const ConferenceSettings& settings) override {
        return createConference(settings, nullptr);
    }
    int destroyConference(unsigned int conference) override { return REQUEST(conference); }
    int addHandler(ConferenceBridgeHandler* handler) override;
    int addSipEndpoint(unsigned int conference, unsigned int sipAccount) override {
        return REQUEST(conference, sipAccount);
    }
    int queryConferenceDetails(const orv::string& conferenceToken,
                               ConferenceDetailsHandler* handler) override;
    int queryConferenceDetails(unsigned int conference, ConferenceDetailsHandler* handler) override;
    int queryConferenceDetails(unsigned int conference) override { return REQUEST(conference); }
    int queryConferenceList(ConferenceListHandler* handler) override;
    int queryParticipantList(unsigned int conference, ParticipantListHandler* handler) override;
    unsigned int createWebParticipant(unsigned int conference,
                                      const WebParticipantIdentity& identityInfo, bool addToFloor,
                                      CreateWebParticipantHandler* handler) override;
    unsigned int createWebParticipant(unsigned int conference,
                                      CreateWebParticipantHandler* handler) override {
        return createWebParticipant(conference, {}, false, handler);
    }
    unsigned int createWebParticipant(unsigned int conference) override {
        return createWebParticipant(conference, {}, false, nullptr);
    }
    int setWebParticipantIdentity(unsigned int webParticipant,
                                  const WebParticipantIdentity& identity) override;
    int destroyWebParticipant(unsigned int webParticipant) override {
        return REQUEST(webParticipant);
    }
    int setParticipantPermissions(unsigned int participant,
                                  const ParticipantPermissions& permissions) override {
        return REQUEST(participant, permissions);
    }
    int sendPeerConnectionOffer(unsigned int webParticipant,
                                const PeerConnection::SessionDescription& offer,
                                PeerConnectionAnswerHandler* handler) override;
    int sendPeerConnectionAnswer(unsigned int webParticipant,
                                 const PeerConnection::SessionDescription& answer) override;
    int addAssociatedConference(unsigned int conference,
                                unsigned int associatedConference) override {
        return REQUEST(conference, associatedConference);
    }
    int requestFloor(unsigned int requestor) override { return REQUEST(requestor); }
    int addToFloor(unsigned int participant) override { return REQUEST(participant); }
    int removeFromFloor(unsigned int participant) override { return REQUEST(participant); }
    int setVideoLayout(unsigned int conference, VideoLayout layout) override {
        return REQUEST(conference, layout);
    }
    int setStreamingEnabled(unsigned int conference, bool enabled) override {
        return REQUEST(conference, enabled);
    }
    int setRecordingEnabled(unsigned int conference, bool enabled) override {
        return REQUEST(conference, enabled);
    }

private:
    const LogSubsystem& logSubsystem() const override { return LogSubsystem::SIP_CALL; }

    /// Whoever waits for an answer, by what it will name. Of several the first is served first.
    template <typename Key, typename Asker>
    using Askers = std::multimap<Key, Asker*>;
    struct Joining {
        unsigned int participant;
        unsigned int conference;
        CreateWebParticipantHandler* handler;
    };

    void onSession(Session session) override;
    void forgetAskers();
    void onDetails(const rapidjson::Value& function);
    void onList(const rapidjson::Value& function);
    void onParticipants(const rapidjson::Value& function);
    void onAnswer(const rapidjson::Value& function);
    void onCreated(const rapidjson::Value& function);

    JsonApi::HandleSeries mConferenceHandles, mParticipantHandles;

    Askers<std::string, ConferenceDetailsHandler> mDetails;  ///< by token, or by decimal handle
    std::deque<ConferenceListHandler*> mLists;
    Askers<unsigned int, ParticipantListHandler> mParticipantLists;  ///< by conference
    Askers<unsigned int, PeerConnectionAnswerHandler> mAnswers;      ///< by participant
    std::list<Joining> mJoining;
};

}  // namespace Orvane::ConferenceBridge
