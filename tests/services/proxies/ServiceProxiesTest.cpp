/*
 * Checks four JSON proxies from both sides: what their methods send to the server, and how the
 * server's events reach the app. A Transcript makes up the arguments, plays the server and gathers
 * what was said and heard, which expect() then holds against a text file. Methods that return a
 * handle of the server need their answer laid ready first. The event tests follow one path:
 * register a handler under a handle, tell events that carry the same handle, await their number,
 * then compare. Logging differs, as its listener is a single callback object fed with raw JSON.
 */
#include <orvane/ConferenceConnectorManagerJsonProxy.h>
#include <orvane/LoggingJsonProxy.h>
#include <orvane/PushNotificationEndpointManagerJsonProxy.h>
#include <orvane/RemoteSyncJsonProxy.h>

#include <future>

#include "Transcript.h"
#include "services/proxies/ConferenceConnectorJsonRecords.h"
#include "services/proxies/PushEndpointJsonRecords.h"
#include "services/sync/RemoteSyncRecords.h"

namespace Orvane {
namespace {

using JsonApi::Transcript;
using JsonApi::with;

// Pairs each handler method with its event type, once for two uses: SYNC_HEARS turns the list into
// the overrides of the handler, SYNC_TELL into the events that the server sends. A new line here
// therefore needs a higher number in await() and in the count of the hook, both 14 now, and a
// change in the expected text.
#define SYNC_EVENTS(EVENT)                                               \
    EVENT(onSetAccounts, SetAccountsEvent)                               \
    EVENT(onNotificationUpdate, NotificationUpdateEvent)                 \
    EVENT(onMessageReactions, MessageReactionsEvent)                     \
    EVENT(onSyncItemsComplete, SyncItemsCompleteEvent)                   \
    EVENT(onUpdateItemComplete, UpdateItemCompleteEvent)                 \
    EVENT(onFetchRangeComplete, FetchRangeCompleteEvent)                 \
    EVENT(onFetchConversationsComplete, FetchConversationsCompleteEvent) \
    EVENT(onConversationUpdated, ConversationUpdatedEvent)               \
    EVENT(onMessageCount, MessageCountEvent)                             \
    EVENT(onError, OnErrorEvent)                                         \
    EVENT(onConnectionState, OnConnectionStateEvent)                     \
    EVENT(onTimestampDelta, OnTimestampDeltaEvent)                       \
    EVENT(onUpdateItemsComplete, UpdateItemsCompleteEvent)               \
    EVENT(onItemsUpdated, ItemsUpdatedEvent)

TEST(RemoteSyncJsonProxy, SaysAndHears) {
    using namespace RemoteSync;
    using Proxy = RemoteSyncJsonProxy;
    Transcript transcript("RemoteSyncJsonProxy");
    auto* const sync = Proxy::getInterface(transcript.remote.phone);
    // Laid ready before the call, because create() returns the sessionHandle out of this answer.
    transcript.answer("create", {{"functionName", "onCreateResult"}, {"sessionHandle", 5}});
    EXPECT_EQ(transcript.call(sync, &Proxy::create), 5);
    transcript.call(sync, &Proxy::configureSettings);
    transcript.call(sync, &Proxy::connect);
    transcript.call(sync, &Proxy::disconnect);
    transcript.call(sync, &Proxy::destroy);
    const RequestHandle first = transcript.call(sync, &Proxy::setAccounts);
    // Requests are numbered in sequence across different methods: if setAccounts got 1, syncItem
    // must get 2.
    EXPECT_EQ(transcript.call(sync, &Proxy::syncItem), first + 1);
    transcript.call(sync, &Proxy::syncItems);
    transcript.call(sync, &Proxy::fetchRangeRevision);
    transcript.call(sync, &Proxy::fetchRangeCreatedTime);
    // The method is overloaded, so its bare address would be ambiguous. with<> picks one by its
    // parameter types, here the list of strings and below the range of numbers.
    transcript.call(sync, with<const SessionHandle&, const orv::vector<orv::string>&>(
                              &Proxy::fetchConversations));
    transcript.call(sync, with<const SessionHandle&, std::int64_t, std::int64_t, int, int>(
                              &Proxy::fetchConversations));
    transcript.call(sync, &Proxy::updateConversation);
    transcript.call(sync, &Proxy::getMessageCount);
    transcript.call(sync, &Proxy::updateItem);
    transcript.call(sync, &Proxy::sendReaction);
    transcript.call(sync, &Proxy::fetchMessagesReactions);
    transcript.call(sync, &Proxy::updateItems);

    struct App : RemoteSyncHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
// The list passes two arguments, while HEARS_OF also wants the type of the handle, which this
// handler takes by const reference.
#define SYNC_HEARS(name, Event) HEARS_OF(const SessionHandle&, name, Event)
        SYNC_EVENTS(SYNC_HEARS)
        Transcript& transcript;
    } app(transcript);
    // Atomic, so that the hook may count on another thread than the one that reads.
    std::atomic<int> former = 0, latter = 0;
    // Sets the hook twice with different counters. The second must replace the first, not join it.
    for (std::atomic<int>* const count : {&former, &latter}) {
        sync->setCallbackHook([](void* p) { ++*static_cast<std::atomic<int>*>(p); }, count);
    }
    // The handler is registered for session 5, the same number that each told event carries.
    sync->setHandler(5, &app);
#define SYNC_TELL(name, Event) transcript.tell<Event>(#name, "event", {{"sessionHandle", 5}});
    SYNC_EVENTS(SYNC_TELL)
    transcript.await(sync, 14);
    // The hook holds a pointer to a local counter, so it is taken out before the counts are read
    // and long before they go out of scope.
    sync->setCallbackHook(nullptr, nullptr);
    // All 14 events went to the second counter and none to the first.
    EXPECT_THAT(std::pair(former.load(), latter.load()), testing::Pair(0, 14));
    transcript.expect("RemoteSync.txt");
    // app is destroyed before the transcript and its phone, so the proxy must let go of it first.
    sync->setHandler(5, nullptr);
    transcript.remote.client->disconnect();
    EXPECT_TRUE(transcript.remote.hears("disconnected"));
    // Without a connection the request gets kFailed in place of a number. The call is made
    // directly, as there is no server left to receive it.
    EXPECT_EQ(sync->setAccounts(5, {}), kFailed);
}

// Seven events, the number that await() is given below.
#define CONNECTOR_EVENTS(EVENT)                                                      \
    EVENT(onServiceConnectionStatusChanged, ServiceConnectionStatusEvent)            \
    EVENT(onConferenceCreated, ConferenceCreatedEvent)                               \
    EVENT(onConferenceEnded, ConferenceEndedEvent)                                   \
    EVENT(onConferenceListUpdated, ConferenceListUpdatedEvent)                       \
    EVENT(onConferenceParticipantListUpdated, ConferenceParticipantListUpdatedEvent) \
    EVENT(onConferenceSessionStatusChanged, ConferenceSessionStatusChangedEvent)     \
    EVENT(onConferenceSessionMediaStatusChanged, ConferenceSessionMediaStatusChangedEvent)

TEST(ConferenceConnectorJsonProxy, SaysAndHears) {
    using namespace ConferenceConnector;
    using Proxy = ConferenceConnectorManagerJsonProxy;
    Transcript transcript("ConferenceConnectorManagerJsonProxy");
    auto* const conferences = Proxy::getInterface(transcript.remote.phone);
    // Two answers under different keys, conn and session. Their values differ too, so a proxy that
    // mixed up the handles would return 5 where 6 is expected.
    transcript.answer("createConferenceConnector",
                      {{"functionName", "onCreateConferenceConnector"}, {"conn", 5}});
    transcript.answer("createConferenceSession",
                      {{"functionName", "onCreateConferenceSession"}, {"session", 6}});
    EXPECT_EQ(transcript.call(conferences, &Proxy::createConferenceConnector), 5u);
    transcript.call(conferences, &Proxy::destroyConferenceConnector);
    transcript.call(conferences, &Proxy::setConnectionSettings);
    transcript.call(conferences, &Proxy::connectToConferenceService);
    transcript.call(conferences, &Proxy::disconnectFromConferenceService);
    transcript.call(conferences, &Proxy::queryConferenceList);
    transcript.call(conferences, &Proxy::createNewConference);
    transcript.call(conferences, &Proxy::queryParticipantList);
    transcript.call(conferences, &Proxy::destroyConference);
    EXPECT_EQ(transcript.call(conferences,
                              with<CloudConferenceHandle, const CloudConferenceSessionSettings&>(
                                  &Proxy::createConferenceSession)),
              6u);
    // The overload without settings. Only its message matters here, so the returned handle is not
    // checked.
    transcript.call(conferences, with<CloudConferenceHandle>(&Proxy::createConferenceSession));
    transcript.call(conferences, &Proxy::setSessionSettings);
    transcript.call(conferences, &Proxy::setSessionMediaSettings);
    transcript.call(conferences, &Proxy::startSession);
    transcript.call(conferences, &Proxy::endSession);
    transcript.call(conferences, &Proxy::updateSessionMedia);
    transcript.call(conferences, &Proxy::setParticipantPermissions);
    transcript.call(conferences, &Proxy::pauseSessionPlayout);
    transcript.call(conferences, &Proxy::resumeSessionPlayout);

    struct App : ConferenceConnectorHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        // These methods need no adapter like SYNC_HEARS: HEARS itself takes the two arguments of
        // the list.
        CONNECTOR_EVENTS(HEARS)
        Transcript& transcript;
    } app(transcript);
    conferences->setHandler(5, &app);
#define CONNECTOR_TELL(name, Event) transcript.tell<Event>(#name, "", {{"conn", 5}});
    CONNECTOR_EVENTS(CONNECTOR_TELL)
    transcript.await(conferences, 7);
    // Comes after await(), when the seven events have been heard and can be in the text.
    transcript.expect("ConferenceConnector.txt");
}

// Three events, as await() expects below.
#define PUSH_EVENTS(EVENT)                                         \
    EVENT(onPushNotification, PushNotificationEvent)               \
    EVENT(onPushRegistrationSuccess, PushRegistrationSuccessEvent) \
    EVENT(onPushRegistrationFailure, PushRegistrationFailureEvent)

TEST(PushEndpointJsonProxy, SaysAndHears) {
    using namespace PushEndpoint;
    using Proxy = PushNotificationEndpointManagerJsonProxy;
    Transcript transcript("PushNotificationEndpointManagerJsonProxy");
    auto* const endpoints = Proxy::getInterface(transcript.remote.phone);
    transcript.answer("createPushNotificationEndpoint",
                      {{"functionName", "onCreatePushNotificationEndpoint"}, {"device", 5}});
    EXPECT_EQ(transcript.call(endpoints, &Proxy::createPushNotificationEndpoint), 5u);
    transcript.call(endpoints, &Proxy::registerForPushNotifications);
    transcript.call(endpoints, &Proxy::unregisterForPushNotifications);

    struct App : PushNotificationEndpointHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        PUSH_EVENTS(HEARS)
        Transcript& transcript;
    } app(transcript);
    // Events are told with device 5, so the handler must be registered under that number to hear
    // them.
    endpoints->setHandler(5, &app);
#define PUSH_TELL(name, Event) transcript.tell<Event>(#name, "event", {{"device", 5}});
    PUSH_EVENTS(PUSH_TELL)
    transcript.await(endpoints, 3);
    transcript.expect("PushEndpoint.txt");
}

TEST(LoggingJsonProxy, SaysAndHears) {
    using Proxy = LoggingJsonProxy;
    Transcript transcript("LoggingJsonProxy");
    auto* const logging = Proxy::getInterface(transcript.remote.phone);
    transcript.call(logging, &Proxy::setFileLoggingEnabled);
    transcript.call(logging, &Proxy::setLogLevel);
    transcript.call(logging, &Proxy::logLibVersions);
    // Compared before the callback is tried, so the second half of the test adds nothing to this
    // text.
    transcript.expect("Logging.txt");

    struct App : PhoneLoggerJson {
        bool operator()(LogLevel level, const char* subsystem, const char*, const char* file,
                        int line, const char* message, const char*) override {
            // Joins the fields without separators. Adding a null pointer to a string is undefined,
            // so this relies on the proxy passing an empty text for a field that the server left
            // out.
            heard.set_value(std::to_string(level) + subsystem + file + std::to_string(line) +
                            message);
            return true;
        }
        // Can be set once: a second log line to the same object would throw from set_value().
        std::promise<std::string> heard;
    };
    // On the heap, so that the test can destroy it while the proxy lives on.
    auto app = std::make_unique<App>();
    logging->setCallbackLoggingEnabled(app.get(), true);
    const auto log = [&](const char* line) {
        transcript.server.send(
            {{"moduleId", "LoggingJsonProxy"}, {"functionObject", MockService::Json::parse(line)}});
    };
    log(R"({"functionName":"log","level":3,"subsystem":"SIP","line":"12","message":"hello"})");
    // Waits without limit for the line. The result reads 3, SIP, no file since none was sent, 0
    // and hello: the line came as the string "12" and not as a number, so it counts as 0.
    EXPECT_EQ(app->heard.get_future().get(), "3SIP0hello");
    // Logging stays enabled but has no listener any more. This must come before reset(), or the
    // next line would be given to a destroyed object.
    logging->setCallbackLoggingEnabled(nullptr, true);
    app.reset();
    log(R"({"functionName":"log"})");
    // The proxy must still work after a log line that had neither fields nor a listener.
    transcript.call(logging, &Proxy::logLibVersions);
}

}  // namespace
}  // namespace Orvane
