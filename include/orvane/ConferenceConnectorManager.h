#pragma once

#include <orvane/ConferenceConnectorHandler.h>

namespace Orvane {

class Phone;

namespace ConferenceConnector {

/// Conferences in a cloud, with sound, cameras and a shared screen.
///
///     const auto service = conferences->createConferenceConnector();
///     conferences->setHandler(service, &app);
///     conferences->setConnectionSettings(service, settings);
///     conferences->connectToConferenceService(service);
///
///     // after onServiceConnectionStatusChanged with ServiceConnectionStatus_Connected
///     conferences->queryConferenceList(service);
///
///     // with a conference of onConferenceListUpdated or onConferenceCreated
///     const auto session = conferences->createConferenceSession(conference);
///     conferences->setSessionMediaSettings(session, media);
///     conferences->startSession(session);
///
/// A line that is lost comes back by itself, and the sessions with it, under their handles. What
/// was asked before gets no answer: ask again after ServiceConnectionStatus_Connected.
///
/// Any thread. Calls return 0 at once; the handler hears what becomes of them. Handles that do not
/// exist are passed over.
class ORVANE_API ConferenceConnectorManager {
public:
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kConferenceConnectorModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static ConferenceConnectorManager* getInterface(Phone* phone);

    /// Calls the handlers of all connectors, as Phone::process does for other managers: the phone's
    /// does not call these. -1 once the phone ends, else 0.
    virtual int process(int timeout) = 0;
    virtual void interruptProcess() = 0;
    /// Calls `function(context)` after every event that waits for `process`. The first one stays
    /// until null takes it away.
    virtual void setCallbackHook(void (*)(void*), void* /*context*/) {}

    // ---- The service

    virtual ConferenceConnectorHandle createConferenceConnector() = 0;
    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(ConferenceConnectorHandle connector,
                           ConferenceConnectorHandler* handler) = 0;
    virtual int destroyConferenceConnector(ConferenceConnectorHandle connector) = 0;
    /// From the next `connectToConferenceService` on.
    virtual int setConnectionSettings(ConferenceConnectorHandle connector,
                                      const ConferenceConnectorSettings& settings) = 0;
    virtual int connectToConferenceService(ConferenceConnectorHandle connector) = 0;
    /// Sessions go on, and begin anew with the next connection: end them first.
    virtual int disconnectFromConferenceService(ConferenceConnectorHandle connector) = 0;

    // ---- Conferences

    virtual int queryConferenceList(ConferenceConnectorHandle connector) = 0;
    /// `onConferenceCreated` brings its handle.
    virtual int createNewConference(ConferenceConnectorHandle connector,
                                    const CloudConferenceSettings& settings) = 0;
    virtual int queryParticipantList(CloudConferenceHandle conference) = 0;
    /// For everybody.
    virtual int destroyConference(CloudConferenceHandle conference) = 0;

    // ---- Taking part

    virtual CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference, const CloudConferenceSessionSettings& settings) = 0;
    virtual CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference) = 0;
    /// Whom the others see, from the next `startSession` on.
    virtual int setSessionSettings(CloudConferenceSessionHandle session,
                                   const CloudConferenceSessionSettings& settings) = 0;
    /// In force with `startSession`, or with `updateSessionMedia` once it has started.
    virtual int setSessionMediaSettings(CloudConferenceSessionHandle session,
                                        const CloudConferenceSessionMediaSettings& settings) = 0;
    virtual int startSession(CloudConferenceSessionHandle session) = 0;
    virtual int endSession(CloudConferenceSessionHandle session) = 0;
    virtual int updateSessionMedia(CloudConferenceSessionHandle session) = 0;
    virtual int setParticipantPermissions(CloudConferenceSessionHandle session,
                                          CloudConferenceParticipantHandle participant,
                                          const ConferenceSessionPermissions& permissions) = 0;
    /// The others are not heard any more, until `resumeSessionPlayout`.
    virtual int pauseSessionPlayout(CloudConferenceSessionHandle session) = 0;
    virtual int resumeSessionPlayout(CloudConferenceSessionHandle session) = 0;

protected:
    virtual ~ConferenceConnectorManager() = default;
};

/// What programs that know more of the library can do:
/// `dynamic_cast<ConferenceConnectorInternal*>(ConferenceConnectorManager::getInterface(phone))`.
class ORVANE_API ConferenceConnectorInternal : public ConferenceConnectorManager {
public:
    /// For tests: as if the service said nothing.
    virtual int dropIncomingJsonMessages(ConferenceConnectorHandle connector, bool enable) = 0;
    virtual int queryMediaStatistics(CloudConferenceSessionHandle session) = 0;  ///< does nothing
    /// From the next `startSession` on: whether to watch for silence, and after how many
    /// milliseconds it counts.
    virtual int setMediaInactivityMonitor(CloudConferenceSessionHandle session, bool enabled,
                                          int inactivityInterval) = 0;
};

}  // namespace ConferenceConnector
}  // namespace Orvane
