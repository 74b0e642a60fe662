#include <orvane/ConferenceConnectorManagerJsonProxy.h>

#include "ConferenceConnectorJsonRecords.h"
#include "services/remote/JsonProxy.h"

namespace Orvane::ConferenceConnector {
namespace {

/// ConferenceConnectorManager on another phone.
class ConferenceConnectorJsonProxyInterface final
    : public JsonApi::JsonProxy<ConferenceConnectorManagerJsonProxy, ConferenceConnectorHandler> {
public:
    explicit ConferenceConnectorJsonProxyInterface(PhoneInterface* phone)
        : JsonProxy(phone, "ConferenceConnectorJsonApi", {.handle = "conn", .absent = 0}) {
        answer("onCreateConferenceConnector", "conn", mConnectors);
        answer("onCreateConferenceSession", "session", mSessions);
        EVENT(onServiceConnectionStatusChanged);
        EVENT(onConferenceCreated);
        EVENT(onConferenceEnded);
        EVENT(onConferenceListUpdated);
        EVENT(onConferenceParticipantListUpdated);
        EVENT(onConferenceSessionStatusChanged);
        EVENT(onConferenceSessionMediaStatusChanged);
    }

    // ---- The service

    ConferenceConnectorHandle createConferenceConnector() override { return ASK(mConnectors); }
    int destroyConferenceConnector(ConferenceConnectorHandle conn) override {
        return REQUEST(conn);
    }
    int setConnectionSettings(ConferenceConnectorHandle conn,
                              const ConferenceConnectorSettings& settings) override {
        return REQUEST(conn, settings);
    }
    int connectToConferenceService(ConferenceConnectorHandle conn) override {
        return REQUEST(conn);
    }
    int disconnectFromConferenceService(ConferenceConnectorHandle conn) override {
        return REQUEST(conn);
    }

    // ---- Conferences

    int queryConferenceList(ConferenceConnectorHandle conn) override { return REQUEST(conn); }
    int createNewConference(ConferenceConnectorHandle conn,
                            const CloudConferenceSettings& settings) override {
        return REQUEST(conn, settings);
    }
    int queryParticipantList(CloudConferenceHandle conference) override {
        return REQUEST(conference);
    }
    int destroyConference(CloudConferenceHandle conference) override { return REQUEST(conference); }

    // ---- Taking part

    CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference, const CloudConferenceSessionSettings& settings) override {
        return ASK(mSessions, conference, settings);
    }
    CloudConferenceSessionHandle createConferenceSession(
        CloudConferenceHandle conference) override {
        return createConferenceSession(conference, {});
    }
    int setSessionSettings(CloudConferenceSessionHandle session,
                           const CloudConferenceSessionSettings& settings) override {
        return REQUEST(session, settings);
    }
    int setSessionMediaSettings(CloudConferenceSessionHandle session,
                                const CloudConferenceSessionMediaSettings& settings) override {
        return REQUEST(session, settings);
    }
    int startSession(CloudConferenceSessionHandle session) override { return REQUEST(session); }
    int endSession(CloudConferenceSessionHandle session) override { return REQUEST(session); }
    int updateSessionMedia(CloudConferenceSessionHandle session) override {
        return REQUEST(session);
    }
    int setParticipantPermissions(CloudConferenceSessionHandle session,
                                  CloudConferenceParticipantHandle participant,
                                  const ConferenceSessionPermissions& permissions) override {
        return REQUEST(session, participant, permissions);
    }
    int pauseSessionPlayout(CloudConferenceSessionHandle session) override {
        return REQUEST(session);
    }
    int resumeSessionPlayout(CloudConferenceSessionHandle session) override {
        return REQUEST(session);
    }

private:
    JsonApi::Answers<ConferenceConnectorHandle> mConnectors{0};
    JsonApi::Answers<CloudConferenceSessionHandle> mSessions{0};
};

}  // namespace

ConferenceConnectorManagerJsonProxy* ConferenceConnectorManagerJsonProxy::getInterface(
    Phone* phone) {
    return PhoneInterface::getOrCreateModule<ConferenceConnectorJsonProxyInterface>(
        phone, "ConferenceConnectorManagerJsonProxy");
}

}  // namespace Orvane::ConferenceConnector
