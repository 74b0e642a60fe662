#include "CloudConferences.h"

#include "ConferenceSession.h"
#include "base/Random.h"

namespace Orvane::ConferenceConnector {

using namespace ConferenceBridge;

namespace {

// Tags by which the service tells the types apart.
constexpr int kScreenShareTag = 8192;
constexpr int kVideoMix2Tag = 4096;
constexpr int kVideoMix1Tag = 5376;

bool contains(const orv::vector<int>& tags, int tag) {
    return std::find(tags.begin(), tags.end(), tag) != tags.end();
}

ConferenceType typeOf(const ConferenceInfo& info) {
    return contains(info.tags, kScreenShareTag) ? ConferenceType_ScreenShare
           : contains(info.tags, kVideoMix2Tag) ? ConferenceType_VideoMix2
                                                : ConferenceType_VideoMix1;
}

/// Four capital letters, digits, "-" or "_".
orv::string randomConferenceId() {
    std::string id = resip::Random::cryptoBase64(4).toUpper().toString().substr(0, 4);
    std::replace(id.begin(), id.end(), '+', '-');
    std::replace(id.begin(), id.end(), '/', '_');
    return id;
}

/// Of a link: https://example.org/conf/TOKEN?…
orv::string tokenOf(const orv::string& conferenceId) {
    constexpr std::string_view kFolder = "/conf/";
    std::string_view text = conferenceId.view();
    if (text.find(kFolder) == text.npos) return conferenceId;
    text = text.substr(0, text.rfind('?'));
    const auto folder = text.find(kFolder);
    if (folder == text.npos) return conferenceId;
    text.remove_prefix(folder + kFolder.size());
    return resip::Data(text.substr(0, text.find('/'))).percentDecoded().toString();
}

const orv::string& tokenOf(const ConferenceDetailsResult& details) {
    return details.conferenceToken.empty() ? details.conferenceInfo.conferenceToken
                                           : details.conferenceToken;
}

ConferenceSettings settingsFor(const CloudConferenceSettings& wanted) {
    ConferenceSettings settings;
    settings.persistent = wanted.persistent;
    settings.label = wanted.conferenceDescription;
    settings.tags = wanted.conferenceTags;
    settings.conferenceToken = wanted.conferenceId;
    settings.mixMode = wanted.conferenceType == ConferenceType_VideoMix1 ? 1 : 2;
    settings.adaptVideoCodecOnRemotePacketLoss = false;
    switch (wanted.conferenceType) {
        case ConferenceType_ScreenShare:
            settings.tags.push_back(kScreenShareTag);
            break;
        case ConferenceType_VideoMix1:
            settings.tags.push_back(kVideoMix1Tag);
            settings.adaptVideoCodecOnRemotePacketLoss = true;
            break;
        case ConferenceType_VideoMix2:
            settings.tags.push_back(kVideoMix2Tag);
            settings.adaptVideoCodecOnRemotePacketLoss = true;
            break;
    }
    return settings;
}

void append(const orv::vector<ParticipantInfo>& from,
            orv::vector<CloudConferenceParticipantInfo>& to) {
    to.reserve(to.size() + from.size());
    for (const ParticipantInfo& one : from) {
        to.push_back({one.participant, one.address, one.displayName, one.hasFloor, one.tags,
                      one.webParticipantDetails.peerConnection, one.joinTimestampMsecs});
    }
}

}  // namespace

CloudConferences::CloudConferences(ConferenceConnectorInterface& module,
                                   ConferenceConnectorHandle connector)
    : mModule(module), mConnector(connector) {}

CloudConferences::~CloudConferences() {
    end();
}

void CloudConferences::end() {
    while (!mSessions.empty()) endSession(mSessions.begin()->first);
    disconnect();
    for (const ConferenceState& conference : std::exchange(mConferences, {})) {
        mModule.unregisterConference(conference.conference);
    }
}

// ---- The service

void CloudConferences::connect(Phone& service) {
    if (mBridge) return;
    mBridge = dynamic_cast<ConferenceBridgeJsonProxyInterface*>(
        ConferenceBridgeManagerJsonProxy::getInterface(&service));
    if (!mBridge) return;
    mBridge->addObserver(this);
    for (ConferenceState& conference : mConferences) {
        conference.gathering = {};
        leave(conference);
    }
    mHasComeBack = !mConferences.empty();
    if (mHasComeBack) askForList();  // answered before any sound is agreed on
    for (const auto& [handle, session] : mSessions) {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::handleCloudServerConnectionStatusChanged(): restarting "
               "session due to network change; handle: "
                   << mConnector << " session: " << handle);
        comeBack(*session);
    }
}

void CloudConferences::comeBack(ConferenceSession& session) {
    join(session.conference(), session.settings());
    session.restart();
}

void CloudConferences::disconnect() {
    if (!mBridge) return;
    mBridge->clearPendingQueries();
    mBridge->removeObserver(this);
    mBridge = nullptr;
}

ConferenceBridgeManager* CloudConferences::bridge() {
    if (!mBridge) reportNoService();
    return mBridge;
}

void CloudConferences::reportNoService() {
    mModule.phone().fireError("ConferenceConnectorManager",
                              "the conference service is not connected");
}

// ---- Conferences

ConferenceState* CloudConferences::findAtBridge(unsigned int bridgeConference) {
    const auto found =
        std::ranges::find(mConferences, bridgeConference, &ConferenceState::bridgeConference);
    return found == mConferences.end() ? nullptr : &*found;
}

ConferenceState* CloudConferences::find(CloudConferenceHandle conference) {
    const auto found = std::ranges::find(mConferences, conference, &ConferenceState::conference);
    return found == mConferences.end() ? nullptr : &*found;
}

ConferenceState& CloudConferences::add(unsigned int bridgeConference,
                                       const orv::string& conferenceId) {
    const auto conference = mModule.registerConference(bridgeConference, mConnector);
    mConferences.push_back({bridgeConference, conference, conferenceId});
    return mConferences.back();
}

void CloudConferences::createNewConference(const CloudConferenceSettings& settings) {
    auto* const bridge = this->bridge();
    if (!bridge) return;
    CloudConferenceSettings wanted = settings;
    wanted.conferenceId =
        settings.conferenceId.empty() ? randomConferenceId() : tokenOf(settings.conferenceId);
    unsigned int handle = bridge->createConference(settingsFor(wanted));
    if (handle == 0) return reportNoService();
    // The service may have told of it before, by a number of its own.
    const auto known =
        std::ranges::find(mConferences, wanted.conferenceId, &ConferenceState::conferenceId);
    if (known != mConferences.end() && known->bridgeConference != handle) {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::createNewConference(): conference handle mismatch for: "
                   << wanted.conferenceId << " updating handle from: " << handle
                   << " to: " << known->bridgeConference);
        handle = known->bridgeConference;
    }
    ConferenceState* conference = findAtBridge(handle);
    if (!conference) conference = &add(handle, wanted.conferenceId);
    conference->conferenceId = wanted.conferenceId;
    conference->type = wanted.conferenceType;
    conference->isOwner = !wanted.persistent;
    conference->isBeingCreated = true;
    bridge->setStreamingEnabled(handle, true);
    bridge->setRecordingEnabled(handle, false);
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::createNewConference(): conference created: {"
               << handle << ", id: " << wanted.conferenceId << "}");
}

void CloudConferences::destroyConference(CloudConferenceHandle conference) {
    const ConferenceState* const state = find(conference);
    if (auto* const bridge = state ? this->bridge() : nullptr) {
        bridge->destroyConference(state->bridgeConference);
    }
}

void CloudConferences::queryConferenceList() {
    if (!bridge()) return;
    mIsListWanted = true;
    askForList();
}

void CloudConferences::askForList() {
    if (mBridge) mBridge->queryConferenceList(this);
}

void CloudConferences::queryParticipantList(CloudConferenceHandle conference) {
    const ConferenceState* const state = find(conference);
    if (auto* const bridge = state ? this->bridge() : nullptr) {
        bridge->queryParticipantList(state->bridgeConference, this);
    }
}

void CloudConferences::update(ConferenceState& conference, const ConferenceDetailsResult& details) {
    const ConferenceInfo& info = details.conferenceInfo;
    conference.info = info;
    conference.token = tokenOf(details);
    const NatTraversalServerInfo& relay = info.natTraversalServerInfo;
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "pre-resolve NAT traversal server hostname: " << relay.natTraversalServerHostname);
    if (relay.natTraversalServerHostname.empty()) return;
    dynamic_cast<PeerConnection::PeerConnectionManagerInterface&>(
        *PeerConnection::PeerConnectionManager::getInterface(&phone()))
        .preResolveNatTraversalServer(relay.natTraversalServerHostname,
                                      relay.natTraversalServerPort);
}

int CloudConferences::onConferenceDetails(unsigned int bridgeConference,
                                          const ConferenceDetailsResult& details) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::onConferenceDetails(): incoming conference: {"
               << bridgeConference << ", label: " << details.conferenceInfo.label
               << ", token: " << details.conferenceToken << "}");
    // A conference that we create may come back by another number than ours.
    const auto renumbered = std::ranges::find_if(mConferences, [&](const ConferenceState& one) {
        return !one.conferenceId.empty() && one.conferenceId == details.conferenceToken &&
               one.bridgeConference != bridgeConference;
    });
    const bool isRenumbered = renumbered != mConferences.end();
    if (isRenumbered) {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::onConferenceDetails(): incoming conference: {"
                   << bridgeConference << "}, conf-state conference: {" << renumbered->conference
                   << "}, race-condition with conference-id: " << renumbered->conferenceId
                   << " waiting for created event: " << renumbered->isBeingCreated);
        renumbered->bridgeConference = bridgeConference;
    }
    ConferenceState* const conference =
        isRenumbered ? &*renumbered : findAtBridge(bridgeConference);
    if (conference && std::exchange(conference->isBeingCreated, false)) {
        update(*conference, details);
        fire("onConferenceCreated", &ConferenceConnectorHandler::onConferenceCreated,
             ConferenceCreatedEvent{conference->conference, conference->info.label});
    }
    if (!conference) {
        LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::onConferenceDetails(): conference: {"
                   << bridgeConference << ", id: " << details.conferenceToken
                   << "} not in conference state list, send conference query");
    }
    if (!conference || isRenumbered) askForList();
    return 0;
}

/// A bridge that has begun anew may know a conference by another number, and others by its former
/// one: they must not hear who talks here.
void CloudConferences::followNumbers(const orv::vector<ConferenceDetailsResult>& listed) {
    std::vector<ConferenceState*> ended;
    std::map<ConferenceState*, unsigned int> moved;
    for (ConferenceState& conference : mConferences) {
        const auto there = std::ranges::find(listed, conference.bridgeConference,
                                             &ConferenceDetailsResult::conference);
        const std::string_view itsToken = there == listed.end() ? "" : tokenOf(*there).view();
        if (conference.token.empty() || itsToken == conference.token.view()) continue;
        const auto now = std::ranges::find_if(
            listed, [&](const auto& one) { return tokenOf(one) == conference.token; });
        if (now != listed.end()) {
            moved[&conference] = now->conference;
        } else if (!itsToken.empty()) {
            ended.push_back(&conference);
        }
    }
    for (ConferenceState* const conference : ended) remove(*conference);
    for (const auto& [conference, number] : moved) {
        leave(*conference);
        conference->bridgeConference = number;
        for (ConferenceSession* const session : sessionsOf(*conference)) comeBack(*session);
    }
}

int CloudConferences::onConferenceList(const orv::vector<ConferenceDetailsResult>& conferences) {
    if (std::exchange(mHasComeBack, false)) followNumbers(conferences);
    std::set<unsigned int> known;
    for (const ConferenceState& conference : mConferences) {
        known.insert(conference.bridgeConference);
    }
    std::set<unsigned int> listed;
    ConferenceListUpdatedEvent event;
    for (const ConferenceDetailsResult& item : conferences) {
        const ConferenceInfo& info = item.conferenceInfo;
        listed.insert(item.conference);
        ConferenceState* conference = findAtBridge(item.conference);
        if (!conference) conference = &add(item.conference, item.conferenceToken);
        conference->type = typeOf(info);
        update(*conference, item);
        event.conferenceList.push_back({conference->conference, conference->type, info.label,
                                        item.conferenceJoinUrl, info.description,
                                        info.conferenceToken, info.tags, item.persistent});
    }
    if (std::exchange(mIsListWanted, false) || known != listed) {
        fire("onConferenceListUpdated", &ConferenceConnectorHandler::onConferenceListUpdated,
             event);
    }
    return 0;
}

int CloudConferences::onConferenceEnded(unsigned int bridgeConference,
                                        const ConferenceBridge::ConferenceEndedEvent&) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::onConferenceEnded(" << bridgeConference << ")");
    if (ConferenceState* const conference = findAtBridge(bridgeConference)) remove(*conference);
    askForList();
    return 0;
}

void CloudConferences::remove(ConferenceState& conference) {
    for (const auto session : sessionsOf(conference)) endSession(session->handle());
    fire("onConferenceEnded", &ConferenceConnectorHandler::onConferenceEnded,
         ConferenceEndedEvent{conference.conference, conference.info.label});
    mModule.unregisterConference(conference.conference);
    mConferences.remove_if([&](const ConferenceState& one) { return &one == &conference; });
}

// ---- Who is there

int CloudConferences::onParticipantListState(unsigned int bridgeConference,
                                             const ParticipantListState& state) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::onParticipantListState(" << bridgeConference << ")");
    ConferenceState* const conference = findAtBridge(bridgeConference);
    if (!conference) return 0;
    bool canCreateConference = false;
    for (const auto* list :
         {&state.participants, &state.addedParticipants, &state.updatedParticipants}) {
        for (const ParticipantInfo& one : *list) {
            if (one.participant != conference->webParticipant) continue;
            canCreateConference = one.permissions.canCreateConference;
        }
    }
    ConferenceParticipantListUpdatedEvent event;
    event.conference = conference->conference;
    if (state.isPartialUpdate) {
        ConferenceState::Gathering& gathering = conference->gathering;
        append(state.participants, gathering.participants);
        gathering.canCreateConference |= canCreateConference;
        if (!state.isLastChunk) return 0;
        event.participantList = std::move(gathering.participants);
        canCreateConference = gathering.canCreateConference;
        gathering = {};
    } else {
        append(state.participants, event.participantList);
        append(state.addedParticipants, event.addedParticipants);
        append(state.updatedParticipants, event.updatedParticipants);
        append(state.removedParticipants, event.removedParticipants);
    }
    conference->canCreateConference = canCreateConference;
    fire("onConferenceParticipantListUpdated",
         &ConferenceConnectorHandler::onConferenceParticipantListUpdated, event);
    for (const auto session : sessionsOf(*conference)) session->onPermissionsChanged();
    return 0;
}

// ---- Sessions

void CloudConferences::createSession(CloudConferenceHandle conference,
                                     CloudConferenceSessionHandle session,
                                     const CloudConferenceSessionSettings& settings) {
    ConferenceState* const state = find(conference);
    if (!state) return;
    mSessions[session] = std::make_unique<ConferenceSession>(*this, *state, session, settings);
    join(*state, settings);
}

ConferenceSession* CloudConferences::findSession(CloudConferenceSessionHandle session) const {
    const auto entry = mSessions.find(session);
    return entry == mSessions.end() ? nullptr : entry->second.get();
}

std::vector<ConferenceSession*> CloudConferences::sessionsOf(
    const ConferenceState& conference) const {
    std::vector<ConferenceSession*> sessions;
    for (const auto& [handle, session] : mSessions) {
        if (&session->conference() == &conference) sessions.push_back(session.get());
    }
    return sessions;
}

ConferenceSession* CloudConferences::otherUser(Device device,
                                               const ConferenceSession& besides) const {
    for (const auto& [handle, session] : mSessions) {
        if (session.get() != &besides && session->isUsing(device)) return session.get();
    }
    return nullptr;
}

void CloudConferences::endSession(CloudConferenceSessionHandle handle) {
    const auto entry = mSessions.find(handle);
    if (entry == mSessions.end()) return;
    ConferenceSession& session = *entry->second;
    session.hangUp();
    const auto ended = mSessions.extract(entry);
    mModule.unregisterSession(handle);
    if (sessionsOf(session.conference()).empty()) leave(session.conference());
    session.reportEnd();
}

void CloudConferences::join(ConferenceState& conference,
                            const CloudConferenceSessionSettings& settings) {
    if (conference.webParticipant != kNone) return;
    auto* const bridge = this->bridge();
    if (!bridge) return;
    const unsigned int participant = bridge->createWebParticipant(
        conference.bridgeConference,
        {settings.address, settings.displayName, conference.isOwner, settings.tags},
        settings.addToFloor, this);
    if (participant != 0) conference.webParticipant = participant;
}

void CloudConferences::leave(ConferenceState& conference) {
    if (!mBridge || conference.webParticipant == kNone) return;
    const unsigned int participant = std::exchange(conference.webParticipant, kNone);
    LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
           "calling destroyWebParticipant(" << participant << ")");
    mBridge->destroyWebParticipant(participant);
}

int CloudConferences::onWebParticipantCreated(unsigned int bridgeConference,
                                              const WebParticipantCreatedEvent& event) {
    ConferenceState* const conference = findAtBridge(bridgeConference);
    if (!conference) return 0;
    if (event.success) {
        conference->hasFloor = event.hasFloor;
        return 0;
    }
    conference->webParticipant = kNone;
    return onConferenceEnded(bridgeConference, {});
}

bool CloudConferences::sendOffer(ConferenceState& conference,
                                 const PeerConnection::SessionDescription& offer) {
    return conference.webParticipant != kNone && mBridge &&
           mBridge->sendPeerConnectionOffer(conference.webParticipant, offer, this) == 0;
}

int CloudConferences::onPeerConnectionAnswer(unsigned int bridgeConference,
                                             const PeerConnectionAnswerEvent& answer) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "XXX ConferenceConnectorImpl::onPeerConnectionAnswer(" << bridgeConference << ")");
    const ConferenceState* const conference = findAtBridge(bridgeConference);
    if (!conference || conference->webParticipant != answer.participant) return 0;
    for (const auto session : sessionsOf(*conference)) {
        if (!session->isAwaitingAnswer()) continue;
        session->onAnswer(answer.sdpAnswer);
        break;
    }
    return 0;
}

}  // namespace Orvane::ConferenceConnector
