#include "ConferenceBridgeJsonProxyInterface.h"

namespace Orvane::ConferenceBridge {
namespace {

/// The token in a link, by which the answer will name the conference.
std::string tokenOf(const orv::string& linkOrToken) {
    constexpr std::string_view kParameter = "confToken=";
    const std::string_view text = linkOrToken.view();
    const std::size_t found = text.starts_with("http") ? text.find(kParameter) : text.npos;
    if (found == text.npos) return std::string(text);
    const std::string_view token = text.substr(found + kParameter.size());
    return std::string(token.substr(0, token.find('&')));
}

/// Whoever has waited longest for this, and waits no longer. Null: nobody.
template <typename Key, typename Asker>
Asker* take(std::multimap<Key, Asker*>& askers, const Key& key) {
    const auto entry = askers.lower_bound(key);
    if (entry == askers.end() || entry->first != key) return nullptr;
    Asker* const asker = entry->second;
    askers.erase(entry);
    return asker;
}

}  // namespace

ConferenceBridgeJsonProxyInterface::ConferenceBridgeJsonProxyInterface(PhoneInterface* phone)
    : JsonProxy(phone, "ConferenceBridgeJsonApi", {.handle = "conference"}) {
    EVENT(onConferenceEnded);
    on("onConferenceDetails", [this](const rapidjson::Value& function) { onDetails(function); });
    on("onConferenceList", [this](const rapidjson::Value& function) { onList(function); });
    on("onParticipantListState",
       [this](const rapidjson::Value& function) { onParticipants(function); });
    on("onPeerConnectionAnswer", [this](const rapidjson::Value& function) { onAnswer(function); });
    on("onWebParticipantCreated",
       [this](const rapidjson::Value& function) { onCreated(function); });
}

// ---- Requests. Whoever asks is known before his question goes out; without a connection nothing
// comes until the next one, which begins without askers.

unsigned int ConferenceBridgeJsonProxyInterface::createConference(
    const ConferenceSettings& conferenceSettings, ConferenceBridgeHandler* handler) {
    const unsigned int conference = mConferenceHandles.next();
    if (handler) post([=, this] { setHandler(conference, handler); });
    return REQUEST(conference, conferenceSettings) == 0 ? conference : 0;
}

int ConferenceBridgeJsonProxyInterface::addHandler(ConferenceBridgeHandler* handler) {
    post([=, this] { addObserver(handler); });
    return 0;
}

int ConferenceBridgeJsonProxyInterface::queryConferenceDetails(const orv::string& conferenceToken,
                                                               ConferenceDetailsHandler* handler) {
    if (handler) {
        post([=, this, key = tokenOf(conferenceToken)] { mDetails.emplace(key, handler); });
    }
    return REQUEST_AS(queryConferenceDetails2, conferenceToken);
}

int ConferenceBridgeJsonProxyInterface::queryConferenceDetails(unsigned int conference,
                                                               ConferenceDetailsHandler* handler) {
    if (handler) post([=, this] { mDetails.emplace(std::to_string(conference), handler); });
    return REQUEST(conference);
}

int ConferenceBridgeJsonProxyInterface::queryConferenceList(ConferenceListHandler* handler) {
    post([=, this] { mLists.push_back(handler); });
    return REQUEST();
}

int ConferenceBridgeJsonProxyInterface::queryParticipantList(unsigned int conference,
                                                             ParticipantListHandler* handler) {
    if (handler) post([=, this] { mParticipantLists.emplace(conference, handler); });
    return REQUEST(conference);
}

unsigned int ConferenceBridgeJsonProxyInterface::createWebParticipant(
    unsigned int conference, const WebParticipantIdentity& identityInfo, bool addToFloor,
    CreateWebParticipantHandler* handler) {
    const unsigned int participant = mParticipantHandles.next();
    if (handler) post([=, this] { mJoining.push_back({participant, conference, handler}); });
    return REQUEST(participant, conference, identityInfo, addToFloor) == 0 ? participant : 0;
}

int ConferenceBridgeJsonProxyInterface::setWebParticipantIdentity(
    unsigned int webParticipant, const WebParticipantIdentity& identity) {
    const auto& [address, displayName, owner, tags] = identity;
    return REQUEST(webParticipant, address, displayName, owner);
}

int ConferenceBridgeJsonProxyInterface::sendPeerConnectionOffer(
    unsigned int webParticipant, const PeerConnection::SessionDescription& offer,
    PeerConnectionAnswerHandler* handler) {
    const orv::string& sdpOffer = offer.sdpString;
    if (handler) post([=, this] { mAnswers.emplace(webParticipant, handler); });
    return REQUEST(webParticipant, sdpOffer);
}

int ConferenceBridgeJsonProxyInterface::sendPeerConnectionAnswer(
    unsigned int webParticipant, const PeerConnection::SessionDescription& answer) {
    const orv::string& sdpOffer = answer.sdpString;  // the bridge wants it under this name, too
    return REQUEST(webParticipant, sdpOffer);
}

// ---- Askers

void ConferenceBridgeJsonProxyInterface::clearPendingQueries() {
    phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([this] { forgetAskers(); }));
}

void ConferenceBridgeJsonProxyInterface::onSession(Session session) {
    JsonProxy::onSession(session);
    // Before a log-in servers say nothing: what was asked then would get the answers of others.
    if (session != Session::LoginAnswered) forgetAskers();
}

void ConferenceBridgeJsonProxyInterface::forgetAskers() {
    mDetails.clear();
    mLists.clear();
    mParticipantLists.clear();
    mAnswers.clear();
    mJoining.clear();
}

void ConferenceBridgeJsonProxyInterface::onDetails(const rapidjson::Value& function) {
    const auto details = recordOf<ConferenceDetailsResult>(function, "");
    auto* asker = take(mDetails, std::string(details.conferenceToken));
    if (!asker) asker = take(mDetails, std::to_string(details.conference));
    if (asker) {
        deliver(asker, &ConferenceDetailsHandler::onConferenceDetails, details.conference, details);
    } else {
        fireEvent("onConferenceDetails", &ConferenceBridgeHandler::onConferenceDetails,
                  details.conference, details.conference, details);
    }
}

void ConferenceBridgeJsonProxyInterface::onList(const rapidjson::Value& function) {
    if (mLists.empty()) return;
    orv::vector<ConferenceDetailsResult> conferences;
    Json::ReadMember(function, "conferences", conferences);
    ConferenceListHandler* const asker = mLists.front();
    mLists.pop_front();
    deliver(asker, &ConferenceListHandler::onConferenceList, conferences);
}

void ConferenceBridgeJsonProxyInterface::onParticipants(const rapidjson::Value& function) {
    const unsigned int conference = handleOf(function);
    const auto state = recordOf<ParticipantListState>(function, "");
    if (auto* const asker = take(mParticipantLists, conference)) {
        deliver(asker, &ParticipantListHandler::onParticipantListState, conference, state);
    } else {
        fireEvent("onParticipantListState", &ConferenceBridgeHandler::onParticipantListState,
                  conference, conference, state);
    }
}

void ConferenceBridgeJsonProxyInterface::onAnswer(const rapidjson::Value& function) {
    PeerConnectionAnswerEvent event;
    Json::ReadMember(function, "participant", event.participant);
    Json::ReadMember(function, "sdpAnswer", event.sdpAnswer.sdpString);
    event.sdpAnswer.sdpLen = static_cast<unsigned int>(event.sdpAnswer.sdpString.size());
    event.sdpAnswer.sdpType = PeerConnection::SessionDescriptionType_Answer;
    deliver(take(mAnswers, event.participant), &PeerConnectionAnswerHandler::onPeerConnectionAnswer,
            handleOf(function), event);
}

void ConferenceBridgeJsonProxyInterface::onCreated(const rapidjson::Value& function) {
    const unsigned int conference = handleOf(function);
    auto event = recordOf<WebParticipantCreatedEvent>(function, "");
    event.conference = conference;
    auto joining = std::find_if(mJoining.begin(), mJoining.end(), [&](const Joining& one) {
        return one.participant == event.participant;
    });
    if (joining == mJoining.end()) {
        joining = std::find_if(mJoining.begin(), mJoining.end(),
                               [&](const Joining& one) { return one.conference == conference; });
    }
    if (joining == mJoining.end()) return;
    CreateWebParticipantHandler* const asker = joining->handler;
    mJoining.erase(joining);
    deliver(asker, &CreateWebParticipantHandler::onWebParticipantCreated, conference, event);
}

ConferenceBridgeManagerJsonProxy* ConferenceBridgeManagerJsonProxy::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<ConferenceBridgeJsonProxyInterface>(
        phone, "ConferenceBridgeManagerJsonProxy");
}

}  // namespace Orvane::ConferenceBridge
