#pragma once

#include <list>
#include <memory>
#include <optional>

#include "ConferenceConnectorInterface.h"
#include "services/proxies/ConferenceBridgeJsonProxyInterface.h"

namespace Orvane::ConferenceConnector {

constexpr unsigned int kNone = 0xFFFFFFFF;

/// What is known of a conference.
struct ConferenceState {
    unsigned int bridgeConference;     ///< its number at the bridge
    CloudConferenceHandle conference;  ///< its number for the application
    orv::string conferenceId;
    orv::string token = {};  ///< names it for longer than the number; "": not known
    ConferenceType type = ConferenceType_VideoMix1;
    bool isOwner = false;
    bool isBeingCreated = false;  ///< the service has not confirmed it yet

    // The user's part in it.
    unsigned int webParticipant = kNone;  ///< all his sessions share it
    bool hasFloor = false;
    bool canCreateConference = false;

    ConferenceBridge::ConferenceInfo info;

    /// A list of participants that comes in pieces.
    struct Gathering {
        orv::vector<CloudConferenceParticipantInfo> participants;
        bool canCreateConference = false;
    };
    Gathering gathering{};
};

/// The conferences of one connector and the user's sessions in them, over the bridge of a phone in
/// the cloud. Lives on the worker.
class CloudConferences final : public ConferenceBridge::ConferenceBridgeHandler,
                               public ConferenceBridge::ConferenceListHandler,
                               public ConferenceBridge::ParticipantListHandler,
                               public ConferenceBridge::PeerConnectionAnswerHandler,
                               public ConferenceBridge::CreateWebParticipantHandler,
                               public ConferenceBridge::ConferenceBridgeSyncHandler {
public:
    CloudConferences(ConferenceConnectorInterface& module, ConferenceConnectorHandle connector);
    ~CloudConferences();
    /// Leaves all conferences.
    void end();

    /// The user is logged in on that phone. Sessions that were there before begin anew. Nothing
    /// happens when he is already.
    void connect(Phone& service);
    /// He is not any more. What was asked gets no answer.
    void disconnect();

    void createNewConference(const CloudConferenceSettings& settings);
    void destroyConference(CloudConferenceHandle conference);
    void queryConferenceList();
    void queryParticipantList(CloudConferenceHandle conference);

    void createSession(CloudConferenceHandle conference, CloudConferenceSessionHandle session,
                       const CloudConferenceSessionSettings& settings);
    ConferenceSession* findSession(CloudConferenceSessionHandle session) const;
    void endSession(CloudConferenceSessionHandle session);

    // ---- For sessions

    PhoneInterface& phone() const { return mModule.phone(); }
    template <typename Member, typename Event>
    void fire(const char* name, Member member, const Event& event) {
        mModule.fire(name, member, mConnector, event);
    }
    /// Null, and the phone's error handler hears it, while nobody is logged in.
    ConferenceBridge::ConferenceBridgeManager* bridge();
    /// Makes the user one of the participants, unless he is.
    void join(ConferenceState& conference, const CloudConferenceSessionSettings& settings);
    /// The answer comes to the session of that participant which waits for one. False while nobody
    /// is logged in: `restart` will follow.
    bool sendOffer(ConferenceState& conference, const PeerConnection::SessionDescription& offer);
    enum class Device { Camera, Screen };
    /// Another session that sends its pictures.
    ConferenceSession* otherUser(Device device, const ConferenceSession& besides) const;

private:
    using Sessions = std::map<CloudConferenceSessionHandle, std::unique_ptr<ConferenceSession>>;

    ConferenceState* findAtBridge(unsigned int bridgeConference);
    ConferenceState* find(CloudConferenceHandle conference);
    ConferenceState& add(unsigned int bridgeConference, const orv::string& conferenceId);
    std::vector<ConferenceSession*> sessionsOf(const ConferenceState& conference) const;
    void update(ConferenceState& conference,
                const ConferenceBridge::ConferenceDetailsResult& details);
    void followNumbers(const orv::vector<ConferenceBridge::ConferenceDetailsResult>& listed);
    void remove(ConferenceState& conference);
    void comeBack(ConferenceSession& session);
    void askForList();
    void reportNoService();
    /// Behind his last session. Without the service, he is one of the participants until `connect`.
    void leave(ConferenceState& conference);

    // From the bridge
    int onConferenceDetails(unsigned int conference,
                            const ConferenceBridge::ConferenceDetailsResult& details) override;
    int onParticipantListState(unsigned int conference,
                               const ConferenceBridge::ParticipantListState& state) override;
    int onConferenceEnded(unsigned int conference,
                          const ConferenceBridge::ConferenceEndedEvent& event) override;
    int onConferenceList(
        const orv::vector<ConferenceBridge::ConferenceDetailsResult>& conferences) override;
    int onPeerConnectionAnswer(unsigned int conference,
                               const ConferenceBridge::PeerConnectionAnswerEvent& answer) override;
    int onWebParticipantCreated(unsigned int conference,
                                const ConferenceBridge::WebParticipantCreatedEvent& event) override;

    ConferenceConnectorInterface& mModule;
    const ConferenceConnectorHandle mConnector;
    ConferenceBridge::ConferenceBridgeJsonProxyInterface* mBridge = nullptr;
    std::list<ConferenceState> mConferences;
    Sessions mSessions;
    bool mIsListWanted = false;  ///< by the application, even if nothing has changed
    bool mHasComeBack = false;   ///< and the numbers may be others
};

}  // namespace Orvane::ConferenceConnector
