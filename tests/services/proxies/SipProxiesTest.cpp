/*
 * Checks the JSON proxies for SIP accounts and calls: the messages that their methods send, and
 * the events that come back to the app. The first two tests run over a Transcript, which makes up
 * arguments and events and compares the whole exchange with a text file. Handlers hang on an
 * account, while state handlers are set once for the proxy. Events of calls are fetched through
 * the account proxy, so tests of calls need both. The last test uses the server and the phone
 * directly, to follow one error from the server to the handler of the account.
 */
#include "Transcript.h"
#include "services/proxies/SipAccountJsonRecords.h"
#include "services/proxies/SipConversationJsonRecords.h"

namespace Orvane {
namespace {

using JsonApi::Transcript;
using JsonApi::with;

TEST(SipAccountJsonProxy, SaysAndHears) {
    using namespace SipAccount;
    using Proxy = SipAccountManagerJsonProxy;
    Transcript transcript("SipAccountManagerJsonProxy");
    auto* const accounts = Proxy::getInterface(transcript.remote.phone);

    // Must be ready before create() is called, which returns the account number out of it.
    transcript.answer("create", {{"functionName", "createResult"}, {"account", 512}});
    // Picks the overload of create() that takes settings.
    EXPECT_EQ(transcript.call(accounts, with<const SipAccountSettings&>(&Proxy::create)), 512u);
    transcript.call(accounts, &Proxy::enable);
    transcript.call(accounts, &Proxy::disable);
    transcript.call(accounts, &Proxy::discard);
    transcript.call(accounts, &Proxy::requestStateAllAccounts);

    // One object plays both roles, so that events of an account and reports of state land in the
    // same transcript.
    struct App : SipAccountHandler, SipAccountJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        HEARS(onAccountStatusChanged, SipAccountStatusChangedEvent)
        int onError(SipAccountHandle, const ErrorEvent&) override { return 0; }
        // Written out by hand: a report of state belongs to no single account, and its first
        // parameter is a plain int.
        int onAccountState(int, const JsonProxyAccountStateEvent& event) override {
            return transcript.hear("onAccountState", event);
        }
        Transcript& transcript;
    } app(transcript);
    int calls = 0;
    accounts->setCallbackHook([](void* count) { ++*static_cast<int*>(count); }, &calls);
    // The handler hears account 7, the number in the event below. The 512 from create() plays no
    // part in this.
    accounts->setHandler(7, &app);
    accounts->setStateHandler(&app);
    transcript.tell<SipAccountStatusChangedEvent>("onAccountStatusChanged", "args",
                                                  {{"account", 7}});
    transcript.tell<JsonProxyAccountStateEvent>("onAccountState", "");
    transcript.await(accounts, 2);
    // One call of the hook for two awaited events, unlike the proxy for remote sync, where 14
    // events make 14 calls.
    EXPECT_EQ(calls, 1);
    transcript.expect("SipAccount.txt");

    // With both handlers gone the same two events are told again. They must still be worked off,
    // as await() asks for two, but must not reach app.
    accounts->setStateHandler(nullptr);
    accounts->setHandler(7, nullptr);
    transcript.tell<SipAccountStatusChangedEvent>("onAccountStatusChanged", "args",
                                                  {{"account", 7}});
    transcript.tell<JsonProxyAccountStateEvent>("onAccountState", "");
    transcript.call(accounts, &Proxy::enable);
    transcript.await(accounts, 2);
}

// Fifteen pairs of handler method and event type, used for the overrides of App and for the
// telling. The order counts: onNewConversation comes first because it ties the call to its
// account, and onConversationEnded comes last because nothing can follow the end of a call.
#define CALL_EVENTS(EVENT)                                                       \
    EVENT(onNewConversation, NewConversationEvent)                               \
    EVENT(onConversationMediaChanged, ConversationMediaChangedEvent)             \
    EVENT(onConversationMediaChangeRequest, ConversationMediaChangeRequestEvent) \
    EVENT(onConversationStateChanged, ConversationStateChangedEvent)             \
    EVENT(onConversationStateChangeRequest, ConversationStateChangeRequestEvent) \
    EVENT(onIncomingTransferRequest, TransferRequestEvent)                       \
    EVENT(onIncomingRedirectRequest, RedirectRequestEvent)                       \
    EVENT(onIncomingTargetChangeRequest, TargetChangeRequestEvent)               \
    EVENT(onIncomingHangupRequest, HangupRequestEvent)                           \
    EVENT(onIncomingBroadsoftTalkRequest, BroadsoftTalkEvent)                    \
    EVENT(onIncomingBroadsoftHoldRequest, BroadsoftHoldEvent)                    \
    EVENT(onTransferProgress, TransferProgressEvent)                             \
    EVENT(onConversationStatisticsUpdated, ConversationStatisticsUpdatedEvent)   \
    EVENT(onAudioDeviceLevelChange, ConversationAudioDeviceLevelChangeEvent)     \
    EVENT(onConversationEnded, ConversationEndedEvent)

TEST(SipConversationJsonProxy, SaysAndHears) {
    using namespace SipConversation;
    using Proxy = SipConversationManagerJsonProxy;
    Transcript transcript("SipConversationManagerJsonProxy");
    // Needed for await() further down, since the events of calls come out through the account
    // proxy.
    auto* const accounts =
        SipAccount::SipAccountManagerJsonProxy::getInterface(transcript.remote.phone);
    auto* const calls = Proxy::getInterface(transcript.remote.phone);

    // The adaptor supplies the handler methods that the list leaves out, such as onError.
    struct App : SipConversationHandlerAdaptor, SipConversationJsonProxyStateHandler {
        explicit App(Transcript& transcript) : transcript(transcript) {}
        CALL_EVENTS(HEARS)
        int onConversationState(int, const JsonProxyConversationStateEvent& event) override {
            return transcript.hear("onConversationState", event);
        }
        Transcript& transcript;
    } app(transcript);

    transcript.answer("createConversation",
                      {{"functionName", "createConversationResult"}, {"conversation", 5}});
    // The handle comes from the server's answer, not from a count in the proxy.
    EXPECT_EQ(transcript.call(calls, &Proxy::createConversation), 5u);
    using Account = SipAccount::SipAccountHandle;
    using Call = SipConversationHandle;
    // Both overloads of setDefaultSettings are called, with and without a transport, as their
    // messages may differ.
    transcript.call(calls, with<Account, const SipConversationSettings&, NetworkTransport>(
                               &Proxy::setDefaultSettings));
    transcript.call(calls,
                    with<Account, const SipConversationSettings&>(&Proxy::setDefaultSettings));
    transcript.call(calls, &Proxy::setCallInitiatedFromPush);
    transcript.call(calls, &Proxy::addParticipant);
    transcript.call(calls, &Proxy::configureMedia);
    transcript.call(calls, &Proxy::setMediaEnabled);
    transcript.call(calls, &Proxy::setMediaEnabledByDirection);
    transcript.call(calls, &Proxy::setAnonymousMode);
    transcript.call(calls, &Proxy::setBestEffortMediaEncryption);
    transcript.call(calls, &Proxy::setMediaCryptoSuites);
    transcript.call(calls, &Proxy::setCryptoSuitesForMedia);
    transcript.call(calls, &Proxy::start);
    transcript.call(calls, &Proxy::hold);
    transcript.call(calls, &Proxy::unhold);
    transcript.call(calls, &Proxy::sendMediaChangeRequest);
    transcript.call(calls, &Proxy::end);
    transcript.call(calls, &Proxy::redirect);
    transcript.call(calls, &Proxy::sendRingingResponse);
    transcript.call(calls, &Proxy::reject);
    transcript.call(calls, &Proxy::accept);
    transcript.call(calls, &Proxy::acceptIncomingTransferRequest);
    transcript.call(calls, &Proxy::rejectIncomingTransferRequest);
    // Three overloads share this name: a transfer to an address, and one to another call with or
    // without a flag. The types in with<> tell them apart.
    transcript.call(calls, with<Call, const orv::string&>(&Proxy::transfer));
    transcript.call(calls, with<Call, Call, bool>(&Proxy::transfer));
    transcript.call(calls, with<Call, Call>(&Proxy::transfer));
    transcript.call(calls, &Proxy::setDtmfMode);
    transcript.call(calls, &Proxy::startDtmfTone);
    transcript.call(calls, &Proxy::stopDtmfTone);
    transcript.call(calls, &Proxy::setAnswerMode);
    // Again two overloads, one with three flags and one with the call alone.
    transcript.call(calls, with<Call, bool, bool, bool>(&Proxy::refreshConversationStatistics));
    transcript.call(calls, with<Call>(&Proxy::refreshConversationStatistics));
    transcript.call(calls, &Proxy::adornMessage);
    transcript.call(calls, &Proxy::playSound);
    transcript.call(calls, &Proxy::stopPlaySound);
    transcript.call(calls, &Proxy::startMonitoringAudioDeviceLevels);
    transcript.call(calls, &Proxy::stopMonitoringAudioDeviceLevels);
    transcript.call(calls, &Proxy::setCallKitMode);
    transcript.call(calls, &Proxy::setTelecomFrameworkMode);
    transcript.call(calls, &Proxy::setIncomingVideoRenderTarget);
    transcript.call(calls, &Proxy::setAudioDeviceCloseDelay);
    transcript.call(calls, &Proxy::setCallGeolocationInfo);
    transcript.call(calls, &Proxy::joinRemoteConversation);
    transcript.call(calls, &Proxy::requestStateAllConversations);
    transcript.call(calls, &Proxy::setVideoNackSettings);

    // The made-up account of a new call hears of it, and of all that becomes of it.
    NewConversationEvent made;
    // Makes up the same event that tell() will send for onNewConversation, so made.account is
    // known beforehand. This holds only as long as made-up values are the same each time.
    JsonApi::MakeUp()(made);
    calls->setHandler(made.account, &app);
    // Setting a handler is itself a message to the server, and it must name the account.
    EXPECT_EQ(transcript.server.next("setHandler")["functionObject"]["account"], made.account);
    calls->setStateHandler(&app);
// Call 9 is not the 5 created above. The app hears of it only because onNewConversation links it
// to the account of the handler; the later events name just the call.
#define TELL(name, Event) transcript.tell<Event>(#name, "args", {{"conversation", 9}});
    CALL_EVENTS(TELL)
    transcript.tell<JsonProxyConversationStateEvent>("onConversationState", "");
    // The 15 events of the list and one onConversationState make 16.
    transcript.await(accounts, 16);
    transcript.expect("SipConversation.txt");
    // Both are taken back while app still exists, as the phone in the transcript outlives it.
    calls->setStateHandler(nullptr);
    calls->setHandler(made.account, nullptr);
}

TEST(SipConversationJsonProxy, TellsWhyACallCannotBegin) {
    using namespace SipConversation;
    // Declared before the phone, so the phone is destroyed first and has its server until then.
    MockService server;
    JsonApi::RemotePhone remote;
    remote.connect(server);
    auto* const accounts = SipAccount::SipAccountManagerJsonProxy::getInterface(remote.phone);
    auto* const calls = SipConversationManagerJsonProxy::getInterface(remote.phone);
    struct App : SipConversationHandlerAdaptor {
        // Keeps only the text. The loop below ends as soon as it is no longer empty.
        int onError(SipConversationHandle, const ErrorEvent& event) override {
            reason = event.errorText;
            return 0;
        }
        orv::string reason;
    } app;
    // Both answers name call 5. The first ties that number to account 7 through
    // createConversation(7), so the error in the second, which names no account, can find its
    // handler.
    server.answer("createConversation", R"({"moduleId": "SipConversationManagerJsonProxy",
        "functionObject": {"functionName": "createConversationResult", "conversation": 5}})");
    server.answer("start", R"({"moduleId": "SipConversationManagerJsonProxy",
        "functionObject": {"functionName": "onError", "conversation": 5,
                           "args": {"errorText": "no such address"}}})");
    calls->setHandler(7, &app);
    // start() gets the handle that createConversation() returned, so the inner call has to have
    // its answer before the second message goes out.
    calls->start(calls->createConversation(7));
    // Makes sure that the server has the start, and so the cause of the error, before the wait
    // begins.
    server.next("start");
    // Handlers run inside process(), so the test has to keep calling it, and reason needs no lock.
    // After 100 rounds without an error it gives up, and the comparison fails instead of the test
    // hanging.
    for (int i = 0; i < 100 && app.reason.empty(); ++i) accounts->process(50);
    EXPECT_EQ(app.reason.view(), "no such address");
    // app goes out of scope before the phone does, so the account must forget it first.
    calls->setHandler(7, nullptr);
}

}  // namespace
}  // namespace Orvane
