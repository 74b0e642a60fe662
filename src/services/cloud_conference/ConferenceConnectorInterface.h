/*
 * Joins the application's manager interface to the connectors on the worker. Calls come in through
 * the overrides, most of which post work by way of the private helpers; events go out through
 * fire(), which logs them and gives them to EventSource for the handler. mConnectors owns the
 * connectors, while mConferences and mSessions only record whose a number is. None of the three
 * maps has a lock, so work on them belongs on the worker.
 */
#pragma once

#include <orvane/ConferenceConnectorManager.h>

#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane::ConferenceConnector {

// Only declared, which spares users of this header the headers of these classes. Inline code here
// can therefore not look inside them.
class CloudConferences;
class ConferenceConnectorImpl;
class ConferenceSession;

/// The module behind ConferenceConnectorManager. It finds connectors, and whose a conference or a
/// session is, by their numbers.
class ConferenceConnectorInterface final
    : public EventSource<ConferenceConnectorHandle, ConferenceConnectorHandler,
                         EventSyncHandlerBase>,
      public ConferenceConnectorInternal,
      public PhoneModule,
      public EventSyncHandler<NetworkChangeHandler> {
public:
    explicit ConferenceConnectorInterface(PhoneInterface* phone);

    // ---- For connectors. Worker only.

    PhoneInterface& phone() const { return mPhone; }
    /// `name` is that of the handler's operation.
    template <typename Event>
    void fire(const char* name,
              int (ConferenceConnectorHandler::*member)(ConferenceConnectorHandle, const Event&),
              ConferenceConnectorHandle connector, const Event& event) {
        // The overload is picked at compile time: three status events have a statusOf() of their
        // own, and the others fall to the template, whose empty text leaves the status out of the
        // log line.
        logEvent(name, connector, statusOf(event));
        // The handle stands here twice: first to choose the handler, then as the first argument of
        // its operation.
        fireEvent(name, member, connector, connector, event);
    }
    /// The number by which the application will know a conference: the one that the service gave
    /// it, unless another connector has a conference of that number.
    CloudConferenceHandle registerConference(CloudConferenceHandle wanted,
                                             ConferenceConnectorHandle connector);
    // Erasing an absent number does nothing, so a second call does no harm. Queued work for the
    // number finds no owner afterwards.
    void unregisterConference(CloudConferenceHandle conference) { mConferences.erase(conference); }
    void unregisterSession(CloudConferenceSessionHandle session) { mSessions.erase(session); }
    /// Null when there is none.
    ConferenceConnectorImpl* find(ConferenceConnectorHandle connector) const;

    // ---- ConferenceConnectorManager

    int process(int timeout) override { return EventSource::process(timeout); }
    void interruptProcess() override { EventSource::interruptProcess(); }
    void setCallbackHook(void (*function)(void*), void* context) override {
        EventSource::setCallbackHook(function, context);
    }
    ConferenceConnectorHandle createConferenceConnector() override;
    int setHandler(ConferenceConnectorHandle connector,
                   ConferenceConnectorHandler* handler) override {
        // Not posted, unlike the operations around it: it takes effect on the caller's thread,
        // ahead of work still queued for the connector.
        return EventSource::setHandler(connector, handler);
    }
    int destroyConferenceConnector(ConferenceConnectorHandle connector) override;
    int setConnectionSettings(ConferenceConnectorHandle connector,
                              const ConferenceConnectorSettings& settings) override;
    int connectToConferenceService(ConferenceConnectorHandle connector) override;
    int disconnectFromConferenceService(ConferenceConnectorHandle connector) override;
    int queryConferenceList(ConferenceConnectorHandle connector) override;
    int createNewConference(ConferenceConnectorHandle connector,
                            const CloudConferenceSettings& settings) override;
    int queryParticipantList(CloudConferenceHandle conference) override;
    int destroyConference(CloudConferenceHandle conference) override;
    CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference, const CloudConferenceSessionSettings& settings) override;
    CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference) override {
        // The session starts with default settings, which setSessionSettings() can replace later.
        return createConferenceSession(conference, {});
    }
    int setSessionSettings(CloudConferenceSessionHandle session,
                           const CloudConferenceSessionSettings& settings) override;
    int setSessionMediaSettings(CloudConferenceSessionHandle session,
                                const CloudConferenceSessionMediaSettings& settings) override;
    int startSession(CloudConferenceSessionHandle session) override;
    int endSession(CloudConferenceSessionHandle session) override;
    int updateSessionMedia(CloudConferenceSessionHandle session) override;
    int setParticipantPermissions(CloudConferenceSessionHandle session,
                                  CloudConferenceParticipantHandle participant,
                                  const ConferenceSessionPermissions& permissions) override;
    int pauseSessionPlayout(CloudConferenceSessionHandle session) override;
    int resumeSessionPlayout(CloudConferenceSessionHandle session) override;

    // ---- ConferenceConnectorInternal

    int dropIncomingJsonMessages(ConferenceConnectorHandle connector, bool enable) override;
    int queryMediaStatistics(CloudConferenceSessionHandle) override { return 0; }
    int setMediaInactivityMonitor(CloudConferenceSessionHandle session, bool enabled,
                                  int inactivityInterval) override;

    // ---- PhoneModule

    void PreRelease() override;
    void Release() override;

private:
    // Private, so that code outside can neither delete the module nor put one on the stack.
    // Release() deletes it from posted work.
    ~ConferenceConnectorInterface() override;

    using Numbers = std::map<unsigned int, ConferenceConnectorHandle>;

    // The work runs after the caller has returned, so it must not refer to the caller's locals.
    int post(std::function<void()> work);
    /// Logs `text` and the handle. Nothing else happens when there is no such connector, conference
    /// or session.
    int postTo(const char* text, ConferenceConnectorHandle connector,
               std::function<void(ConferenceConnectorImpl&)> work);
    // `numbers` has to be one of the two maps below and not a local one, since the posted work
    // still refers to it.
    int postToOwner(const char* text, const Numbers& numbers, unsigned int number,
                    std::function<void(CloudConferences&)> work);
    // The session passed to `work` is borrowed for that one run and must not be kept.
    int postToSession(const char* text, CloudConferenceSessionHandle session,
                      std::function<void(ConferenceSession&)> work);
    int onNetworkChange(const NetworkChangeEvent& event) override;
    static void logEvent(const char* name, ConferenceConnectorHandle connector,
                         const std::string& status);
    /// For the log; "" for events without one.
    static std::string statusOf(const ServiceConnectionStatusEvent& event);
    static std::string statusOf(const ConferenceSessionStatusChangedEvent& event);
    static std::string statusOf(const ConferenceSessionMediaStatusChangedEvent& event);
    template <typename Event>
    static std::string statusOf(const Event&) {
        return {};
    }

    PhoneInterface& mPhone;
    const PhoneRef mPhoneRef{&mPhone};
    // Kept so that Release() takes the observer off the same manager to which the constructor
    // added it.
    NetworkChangeManagerInterface& mNetwork;
    Numbers mConferences;  ///< whose they are
    // Each entry is a copy of the owner noted for the session's conference at creation. After that
    // the two maps are independent, and a session can be reached even when its conference's number
    // is gone.
    Numbers mSessions;
    // The sole owner: taking an entry out destroys the connector, which ends its conferences and
    // closes its line.
    std::map<ConferenceConnectorHandle, std::unique_ptr<ConferenceConnectorImpl>> mConnectors;
};

}  // namespace Orvane::ConferenceConnector
