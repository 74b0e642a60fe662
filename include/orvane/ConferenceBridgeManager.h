#pragma once

#include <orvane/AbsentManager.h>
#include <orvane/PeerConnectionSettings.h>

#include <cstdint>

namespace Orvane::ConferenceBridge {

// ---- What applications say

struct MixerSettings {
    int perChannelAecMode = 0;
    int perChannelNsMode = 0;
};

struct ConferenceSettings {
    orv::string participantJoinSound;
    orv::string participantLeaveSound;
    int mixMode = 1;
    bool persistent = true;  ///< stays when the last has left
    bool isPublic = false;
    bool adaptVideoCodecOnRemotePacketLoss = true;
    orv::string label;
    orv::vector<int> tags;
    orv::string conferenceToken;
    MixerSettings mixerSettings;
    int mediaDscp = 46;
};

struct WebParticipantIdentity {
    orv::string address;
    orv::string displayName;
    bool owner = false;
    orv::vector<int> tags;
};

struct ParticipantPermissions {
    bool canCreateConference = false;
};

/// How pictures are arranged: a number that the bridge knows.
using VideoLayout = int;

// ---- What the bridge says

struct NatTraversalServerInfo {
    orv::string natTraversalServerHostname;
    orv::string natTraversalServerUsername;
    orv::string natTraversalServerPassword;
    int natTraversalServerPort = 3478;
    int natTraversalServerType = 0;
    int natTraversalServerType2 = 1;
    orv::string serverPublicIpAddress;
};

struct BitrateConfig {
    int videoMaxBitrateKbps = 2000;
    int videoTargetBitrateKbps = 2000;
    int videoStartBitrateKbps = 2000;
    int videoMinBitrateKbps = 500;
};

struct ConferenceInfo {
    orv::string label;
    unsigned int owner = 0xFFFFFFFF;
    orv::vector<int> tags;
    orv::string conferenceToken;
    unsigned int conference = 0;
    orv::string description;
    orv::string creatorDisplayName;
    orv::vector<ConferenceInfo> associatedConferences;
    int streamId = -1;
    bool transcriptionEnabled = false;
    int numParticipants = 0;
    NatTraversalServerInfo natTraversalServerInfo;
    BitrateConfig bitrateConfig;
    int mediaEncryptionMode = 0;  ///< 0 none, 1 SDES, 2 DTLS
};

struct ConferenceDetailsResult {
    unsigned int conference = 0;
    orv::string conferenceToken;
    ConferenceInfo conferenceInfo;
    orv::string conferenceJoinUrl;
    bool persistent = false;
};

struct ParticipantMediaInfo {
    int mediaType = 0;
    int mediaState = 3;
};

struct WebParticipantDetails {
    unsigned int peerConnection = 0;
};

struct SipParticipantDetails {
    unsigned int conversation = 0;
};

struct ParticipantInfo {
    unsigned int participant = 0;
    int participantType = 0;
    orv::string address;
    orv::string displayName;
    orv::vector<int> tags;
    orv::vector<ParticipantMediaInfo> media;
    bool hasFloor = false;
    WebParticipantDetails webParticipantDetails;
    SipParticipantDetails sipParticipantDetails;
    ParticipantPermissions permissions;
    std::uint64_t joinTimestampMsecs = 0;
};

/// A long list comes in several events; the last of them says so. Whoever has asked hears the first
/// alone, and the conference's ConferenceBridgeHandler the others.
struct ParticipantListState {
    bool isPartialUpdate = false;  ///< the last three lists tell what has changed
    bool isLastChunk = false;
    orv::vector<ParticipantInfo> participants;
    orv::vector<ParticipantInfo> addedParticipants;
    orv::vector<ParticipantInfo> updatedParticipants;
    orv::vector<ParticipantInfo> removedParticipants;
};

struct ConferenceEndedEvent {};

struct PeerConnectionAnswerEvent {
    unsigned int participant = 0;
    PeerConnection::SessionDescription sdpAnswer;
};

struct WebParticipantCreatedEvent {
    bool success = false;
    unsigned int conference = 0;
    unsigned int participant = 0;
    bool hasFloor = false;
};

/// Hears what becomes of conferences, and the answers to queries without a handler of their own.
class ConferenceBridgeHandler {
public:
    virtual int onConferenceDetails(unsigned int conference, const ConferenceDetailsResult&) = 0;
    virtual int onParticipantListState(unsigned int conference, const ParticipantListState&) = 0;
    virtual int onConferenceEnded(unsigned int conference, const ConferenceEndedEvent&) = 0;

protected:
    virtual ~ConferenceBridgeHandler() = default;
};

// ---- Each of these hears the answer to one question. It must live until then, or until the
// connection ends. What was asked before a log-in gets no answer.

class ConferenceDetailsHandler {
public:
    virtual int onConferenceDetails(unsigned int conference, const ConferenceDetailsResult&) = 0;

protected:
    virtual ~ConferenceDetailsHandler() = default;
};

class ConferenceListHandler {
public:
    virtual int onConferenceList(const orv::vector<ConferenceDetailsResult>& conferences) = 0;

protected:
    virtual ~ConferenceListHandler() = default;
};

class ParticipantListHandler {
public:
    virtual int onParticipantListState(unsigned int conference, const ParticipantListState&) = 0;

protected:
    virtual ~ParticipantListHandler() = default;
};

class PeerConnectionAnswerHandler {
public:
    virtual int onPeerConnectionAnswer(unsigned int conference,
                                       const PeerConnectionAnswerEvent&) = 0;

protected:
    virtual ~PeerConnectionAnswerHandler() = default;
};

class CreateWebParticipantHandler {
public:
    virtual int onWebParticipantCreated(unsigned int conference,
                                        const WebParticipantCreatedEvent&) = 0;

protected:
    virtual ~CreateWebParticipantHandler() = default;
};

/// Conferences on a bridge. This library has no bridge of its own, and `getInterface` answers null:
/// see ConferenceBridgeManagerJsonProxy.
class ORVANE_API ConferenceBridgeManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kConferenceBridgeModuleDisabled = -1;

    static ConferenceBridgeManager* getInterface(Phone* phone);
    /// "confbridge"
    static const orv::string& getServiceId();

    virtual int process(int timeoutMs) = 0;
    virtual void interruptProcess() = 0;
    /// Calls `hook(context)` on the phone's own thread whenever an event waits for `process`.
    virtual void setCallbackHook(void (* /*hook*/)(void*), void* /*context*/) {}

    // ---- Conferences

    virtual unsigned int createConference(const ConferenceSettings& settings,
                                          ConferenceBridgeHandler* handler) = 0;
    virtual unsigned int createConference(const ConferenceSettings& settings) = 0;
    virtual int destroyConference(unsigned int conference) = 0;
    /// Replaces the conference's handler, which is out of use when this returns. Null removes it.
    virtual int setHandler(unsigned int conference, ConferenceBridgeHandler* handler) = 0;
    /// Hears every conference, until the phone ends.
    virtual int addHandler(ConferenceBridgeHandler* handler) = 0;
    virtual int addSipEndpoint(unsigned int conference, unsigned int sipAccount) = 0;
    /// By the link or the token of a conference.
    virtual int queryConferenceDetails(const orv::string& conference,
                                       ConferenceDetailsHandler* handler) = 0;
    virtual int queryConferenceDetails(unsigned int conference,
                                       ConferenceDetailsHandler* handler) = 0;
    virtual int queryConferenceDetails(unsigned int conference) = 0;
    virtual int queryConferenceList(ConferenceListHandler* handler) = 0;
    virtual int queryParticipantList(unsigned int conference, ParticipantListHandler* handler) = 0;

    // ---- People who join by a peer connection

    virtual unsigned int createWebParticipant(unsigned int conference,
                                              const WebParticipantIdentity& identity,
                                              bool addToFloor,
                                              CreateWebParticipantHandler* handler) = 0;
    virtual unsigned int createWebParticipant(unsigned int conference,
                                              CreateWebParticipantHandler* handler) = 0;
    virtual unsigned int createWebParticipant(unsigned int conference) = 0;
    /// All but the tags.
    virtual int setWebParticipantIdentity(unsigned int webParticipant,
                                          const WebParticipantIdentity& identity) = 0;
    virtual int destroyWebParticipant(unsigned int webParticipant) = 0;
    virtual int setParticipantPermissions(unsigned int participant,
                                          const ParticipantPermissions& permissions) = 0;
    virtual int sendPeerConnectionOffer(unsigned int webParticipant,
                                        const PeerConnection::SessionDescription& offer,
                                        PeerConnectionAnswerHandler* handler) = 0;
    virtual int sendPeerConnectionAnswer(unsigned int webParticipant,
                                         const PeerConnection::SessionDescription& answer) = 0;

    // ---- What happens in a conference

    virtual int addAssociatedConference(unsigned int conference,
                                        unsigned int associatedConference) = 0;
    virtual int requestFloor(unsigned int requestor) = 0;
    virtual int addToFloor(unsigned int participant) = 0;
    virtual int removeFromFloor(unsigned int participant) = 0;
    virtual int setVideoLayout(unsigned int conference, VideoLayout layout) = 0;
    virtual int setStreamingEnabled(unsigned int conference, bool enabled) = 0;
    virtual int setRecordingEnabled(unsigned int conference, bool enabled) = 0;

protected:
    virtual ~ConferenceBridgeManager() = default;
};

ORVANE_ABSENT_MANAGER(ConferenceRegistrar, Phone);

}  // namespace Orvane::ConferenceBridge
