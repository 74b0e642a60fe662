/*
 * Turns calls of the application into work on the SDK reactor and brings each piece of work to the
 * connector it concerns. Operations on connectors, conferences and sessions only post and return;
 * the target is looked up when the work runs. Since work runs in the order in which it was posted,
 * a new handle can be used as soon as the create call has returned it. A number that is unknown by
 * then is logged and otherwise ignored. At the end the connectors are dropped first, and the
 * module deletes itself in a posted task.
 */
#include "ConferenceConnectorInterface.h"

#include "ConferenceConnectorImpl.h"
#include "ConferenceSession.h"

namespace Orvane::ConferenceConnector {
namespace {

// The value serves as an index, so the names must stand in the order of the enum's values, from 0
// and without gaps.
std::string nameIn(std::initializer_list<const char*> names, int value) {
    // The cast folds both range checks into one: -1 becomes 4294967295 with 32 bits and fails the
    // test like any number past the end.
    const auto number = static_cast<unsigned>(value);
    return number < names.size() ? names.begin()[number] : "Unknown";
}

}  // namespace

// Null when the peer connection module cannot be had; no connector module is made then.
ConferenceConnectorManager* ConferenceConnectorManager::getInterface(Phone* phone) {
    // Made first, it ends last.
    if (!PeerConnection::PeerConnectionManager::getInterface(phone)) return nullptr;
    return PhoneInterface::getOrCreateModule<ConferenceConnectorInterface>(
        phone, "ConferenceConnectorManager");
}

// The cast to a reference throws std::bad_cast if the network manager is of another type, so
// mNetwork is valid once the constructor has finished.
ConferenceConnectorInterface::ConferenceConnectorInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()),
      mPhone(*phone),
      mNetwork(dynamic_cast<NetworkChangeManagerInterface&>(
          *NetworkChangeManager::getInterface(phone))) {
    phone->addUnpumpedQueue(callbackFifo());
    // Comes last, when the members are set up, since network changes may arrive from here on.
    // Release() undoes it.
    mNetwork.addSdkObserver(this);
}

// Defined here and not in the header because it destroys the connectors in mConnectors, and
// unique_ptr needs their full type for that.
ConferenceConnectorInterface::~ConferenceConnectorInterface() = default;

void ConferenceConnectorInterface::PreRelease() {
    // The map is swapped for an empty one before the connectors die. Whatever their destructors
    // call in this module then meets a consistent map, in which find() gives null.
    std::exchange(mConnectors, {}).clear();
}

void ConferenceConnectorInterface::Release() {
    // Cut off first, so that no network change reaches a module that is about to go.
    mNetwork.removeSdkObserver(this);
    // Has nothing to do when PreRelease() has already emptied the map.
    std::exchange(mConnectors, {}).clear();
    // Calls that are on their way to the worker must still find this module.
    post([this] { delete this; });
}

int ConferenceConnectorInterface::onNetworkChange(const NetworkChangeEvent& event) {
    // No connector may leave the map during this loop. destroyConferenceConnector() keeps to that,
    // as its removal is posted and runs later.
    for (const auto& [handle, connector] : mConnectors) {
        connector->onNetworkChange(event);
    }
    return 0;
}

// ---- The log of events

void ConferenceConnectorInterface::logEvent(const char* name, ConferenceConnectorHandle connector,
                                            const std::string& status) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorHandler::" << name << " - handle: " << connector
                                          << (status.empty() ? "" : ", status=") << status);
}

std::string ConferenceConnectorInterface::statusOf(const ServiceConnectionStatusEvent& event) {
    // Index 0 is Disconnecting, so 4 gives "ServiceConnectionStatus_Connected", and 7 or more
    // gives "Unknown".
    return nameIn({"ServiceConnectionStatus_Disconnecting", "ServiceConnectionStatus_Disconnected",
                   "ServiceConnectionStatus_Connecting", "ServiceConnectionStatus_Authenticating",
                   "ServiceConnectionStatus_Connected", "ServiceConnectionStatus_ConnFailure",
                   "ServiceConnectionStatus_AuthFailure"},
                  event.connectionStatus);
}

std::string ConferenceConnectorInterface::statusOf(
    const ConferenceSessionStatusChangedEvent& event) {
    return nameIn(
        {"SessionStatus_NotConnected", "SessionStatus_Connecting", "SessionStatus_Connected",
         "SessionStatus_ConnectionFailed", "SessionStatus_Reconnecting"},
        event.sessionStatus);
}

std::string ConferenceConnectorInterface::statusOf(
    const ConferenceSessionMediaStatusChangedEvent& event) {
    return nameIn({"SessionMediaStatus_None", "SessionMediaStatus_OfferSent",
                   "SessionMediaStatus_AnswerReceived"},
                  event.mediaStatus);
}

// ---- Who is who

ConferenceConnectorImpl* ConferenceConnectorInterface::find(
    ConferenceConnectorHandle connector) const {
    // The pointer is only borrowed. It should not be kept beyond the current task, as a later one
    // may destroy the connector.
    const auto entry = mConnectors.find(connector);
    return entry == mConnectors.end() ? nullptr : entry->second.get();
}

CloudConferenceHandle ConferenceConnectorInterface::registerConference(
    CloudConferenceHandle wanted, ConferenceConnectorHandle connector) {
    while (!mConferences.emplace(wanted, connector).second) ++wanted;
    // Counted up until emplace() found a free number: with 7 and 8 taken, a wish for 7 gives 9.
    // The caller must go on with this number, as the table does not know the wanted one as its
    // own.
    return wanted;
}

// The 0 says only that the work is queued. The operations pass it on, so the application gets 0
// for an unknown handle too.
int ConferenceConnectorInterface::post(std::function<void()> work) {
    sdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

int ConferenceConnectorInterface::postTo(const char* text, ConferenceConnectorHandle connector,
                                         std::function<void(ConferenceConnectorImpl&)> work) {
    // `text` is kept as a pointer and read when the work runs, so it must be a string literal or
    // live as long as one.
    return post([=, this, work = std::move(work)] {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR, text << connector);
        // Looked up now and not when the call was made, because work queued earlier may have
        // created or destroyed the connector in between.
        if (ConferenceConnectorImpl* const impl = find(connector)) work(*impl);
    });
}

int ConferenceConnectorInterface::postToOwner(const char* text, const Numbers& numbers,
                                              unsigned int number,
                                              std::function<void(CloudConferences&)> work) {
    // The table is captured by reference on purpose: a copy taken at the time of the call would
    // miss entries that queued work has yet to make. With createConferenceSession() returning 5
    // and startSession(5) right behind it, number 5 is entered by the first task and found by the
    // second.
    return post([=, this, &numbers, work = std::move(work)] {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR, text << number);
        const auto owner = numbers.find(number);
        // The result of find() is used unchecked. A connector's numbers must therefore be gone
        // from both tables by the end of the task that removes the connector.
        if (owner != numbers.end()) work(find(owner->second)->conferences());
    });
}

int ConferenceConnectorInterface::postToSession(const char* text,
                                                CloudConferenceSessionHandle session,
                                                std::function<void(ConferenceSession&)> work) {
    return postToOwner(text, mSessions, session,
                       [=, work = std::move(work)](CloudConferences& owner) {
                           // An entry in mSessions only names the connector. The session itself is
                           // looked up among its conferences, and nothing is done if it is missing
                           // there.
                           if (ConferenceSession* const found = owner.findSession(session))
                               work(*found);
                       });
}

// ---- Connectors

ConferenceConnectorHandle ConferenceConnectorInterface::createConferenceConnector() {
    // Static, hence shared by all phones in the process, and atomic, so callers on different
    // threads get different handles. Counting starts at 1, so 0 is not among the first ones given
    // out.
    static std::atomic<ConferenceConnectorHandle> next{1};
    const ConferenceConnectorHandle connector = next++;
    post([=, this] {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "createConferenceConnector - handle: " << connector);
        // A creation still queued while the phone is being released must not put a connector into
        // the emptied map. The handle already returned then stays unknown.
        if (mPhone.isReleasing()) return;
        mConnectors[connector] = std::make_unique<ConferenceConnectorImpl>(*this, connector);
    });
    return connector;
}

int ConferenceConnectorInterface::destroyConferenceConnector(ConferenceConnectorHandle connector) {
    // extract() first takes the entry out of the map; the connector dies at the end of the
    // statement, with the returned node. Its destructor thus runs while find() already gives null
    // for it. The reference passed in is dead afterwards, so nothing may follow that uses it.
    return postTo(
        "ConferenceConnectorInterface::destroyConferenceConnectorImpl(): conn: ", connector,
        [=, this](ConferenceConnectorImpl&) { mConnectors.extract(connector); });
}

int ConferenceConnectorInterface::setConnectionSettings(
    ConferenceConnectorHandle connector, const ConferenceConnectorSettings& settings) {
    // The lambda holds its own copy of the settings, so the caller's object may change or go once
    // the call has returned.
    return postTo("setConnectionSettings - handle: ", connector,
                  [=](ConferenceConnectorImpl& impl) { impl.setConnectionSettings(settings); });
}

int ConferenceConnectorInterface::connectToConferenceService(ConferenceConnectorHandle connector) {
    return postTo("ConferenceConnectorInterface::connectToConferenceService(): conn: ", connector,
                  [](ConferenceConnectorImpl& impl) { impl.connectToService(); });
}

int ConferenceConnectorInterface::disconnectFromConferenceService(
    ConferenceConnectorHandle connector) {
    return postTo("ConferenceConnectorInterface::disconnectFromConferenceService(): conn: ",
                  connector, [](ConferenceConnectorImpl& impl) { impl.disconnectFromService(); });
}

int ConferenceConnectorInterface::dropIncomingJsonMessages(ConferenceConnectorHandle connector,
                                                           bool enable) {
    return postTo(
        "ConferenceConnectorInterface::dropIncomingJsonMessagesImpl(): connector handle: ",
        connector, [=](ConferenceConnectorImpl& impl) { impl.dropIncomingJsonMessages(enable); });
}

// ---- Conferences

int ConferenceConnectorInterface::queryConferenceList(ConferenceConnectorHandle connector) {
    return postTo("queryConferenceList - handle: ", connector,
                  [](ConferenceConnectorImpl& impl) { impl.conferences().queryConferenceList(); });
}

int ConferenceConnectorInterface::createNewConference(ConferenceConnectorHandle connector,
                                                      const CloudConferenceSettings& settings) {
    return postTo("createNewConference - handle: ", connector, [=](ConferenceConnectorImpl& impl) {
        impl.conferences().createNewConference(settings);
    });
}

int ConferenceConnectorInterface::queryParticipantList(CloudConferenceHandle conference) {
    return postToOwner(
        "queryParticipantList - handle: ", mConferences, conference,
        [=](CloudConferences& conferences) { conferences.queryParticipantList(conference); });
}

int ConferenceConnectorInterface::destroyConference(CloudConferenceHandle conference) {
    // The entry in mConferences is not removed here; that takes a call of unregisterConference().
    return postToOwner(
        "destroyConference - handle: ", mConferences, conference,
        [=](CloudConferences& conferences) { conferences.destroyConference(conference); });
}

// ---- Sessions

CloudConferenceSessionHandle ConferenceConnectorInterface::createConferenceSession(
    CloudConferenceHandle conference, const CloudConferenceSessionSettings& settings) {
    static std::atomic<CloudConferenceSessionHandle> next{1};
    // Returned even if the conference turns out to be unknown. Later calls with this number then
    // find no owner and do nothing.
    const CloudConferenceSessionHandle session = next++;
    postToOwner("createConferenceSession - conference handle: ", mConferences, conference,
                [=, this](CloudConferences& conferences) {
                    // Entered before createSession(), so the number is known while that runs, and
                    // a session given up at once can be unregistered without leaving a stale
                    // entry. The index on mConferences adds nothing, as postToOwner() has just
                    // found this conference.
                    mSessions[session] = mConferences[conference];
                    conferences.createSession(conference, session, settings);
                });
    return session;
}

int ConferenceConnectorInterface::setSessionSettings(
    CloudConferenceSessionHandle session, const CloudConferenceSessionSettings& settings) {
    return postToSession("setSessionSettings - session handle: ", session,
                         [=](ConferenceSession& found) { found.setSettings(settings); });
}

int ConferenceConnectorInterface::setSessionMediaSettings(
    CloudConferenceSessionHandle session, const CloudConferenceSessionMediaSettings& settings) {
    return postToSession("setSessionMediaSettings - session handle: ", session,
                         [=](ConferenceSession& found) { found.setMedia(settings); });
}

int ConferenceConnectorInterface::startSession(CloudConferenceSessionHandle session) {
    return postToSession("startSession - session handle: ", session,
                         [](ConferenceSession& found) { found.start(); });
}

int ConferenceConnectorInterface::endSession(CloudConferenceSessionHandle session) {
    // Goes to the owner and not through postToSession(), so no reference to the session is held
    // here while it is being ended.
    return postToOwner("endSessionImpl - session handle: ", mSessions, session,
                       [=](CloudConferences& conferences) { conferences.endSession(session); });
}

int ConferenceConnectorInterface::updateSessionMedia(CloudConferenceSessionHandle session) {
    return postToSession("updateSessionMedia - session handle: ", session,
                         [](ConferenceSession& found) { found.updateMedia(); });
}

int ConferenceConnectorInterface::setParticipantPermissions(
    CloudConferenceSessionHandle session, CloudConferenceParticipantHandle participant,
    const ConferenceSessionPermissions& permissions) {
    return postToSession(
        "setParticipantPermissions - session handle: ", session,
        [=](ConferenceSession& found) { found.setPermissions(participant, permissions); });
}

int ConferenceConnectorInterface::pauseSessionPlayout(CloudConferenceSessionHandle session) {
    // Pausing and resuming share one operation of the session and differ only in the flag.
    return postToSession("pauseSessionPlayout - session handle: ", session,
                         [](ConferenceSession& found) { found.pausePlayout(true); });
}

int ConferenceConnectorInterface::resumeSessionPlayout(CloudConferenceSessionHandle session) {
    return postToSession("resumeSessionPlayout - session handle: ", session,
                         [](ConferenceSession& found) { found.pausePlayout(false); });
}

int ConferenceConnectorInterface::setMediaInactivityMonitor(CloudConferenceSessionHandle session,
                                                            bool enabled, int inactivityInterval) {
    // The interval is handed on unchecked, also when `enabled` is false.
    return postToSession(
        "ConferenceConnectorInterface::setMediaInactivityMonitorImpl(): session handle: ", session,
        [=](ConferenceSession& found) { found.setInactivityMonitor(enabled, inactivityInterval); });
}

}  // namespace Orvane::ConferenceConnector
