/*
 * Keeps an account's subscriptions in both directions and carries events between the dialog layer
 * and the application's handlers. mRecords holds them by number; mOurs finds the record of an
 * outgoing one by its dialog set, mTheirs that of an incoming one by its server handle. Outgoing
 * ones go from create and addParticipant through start to onTerminated, which drops the record or
 * begins again, perhaps after a timer. Incoming ones begin in onNewSubscription and wait for
 * accept, provisionalAccept or reject. Handlers may call back at once, so code that goes on after
 * telling them must not rely on earlier pointers.
 */
#include "SipEventManagerImpl.h"

#include "ResourceList.h"
#include "account/AppDialogSetFactory.h"
#include "base/Clock.h"
#include "base/Helper.h"
#include "base/Log.h"
#include "phone/PhoneInterface.h"
#include "sip/dialog/Requests.h"

namespace Orvane {
namespace SipEvent {
namespace {

// The ceiling both for nextRetryInterval and for the pauses of beginAgain.
constexpr int kMostRetrySeconds = 1800;
constexpr int kFirstPauseSeconds = 5;
// A subscription that ends sooner than this after its start counts as hasty in beginAgain.
constexpr std::uint64_t kHastyMs = 10'000;
/// Of one watcher and package. Each lasts for as long as he likes, and takes memory.
constexpr std::size_t kMostOfAWatcher = 50;
/// Of all watchers at one host: without our server between us they can have any names.
constexpr int kMostOfAHost = 2000;
constexpr std::size_t kUsualBytes = 2000;  ///< of a request, at most

// Claims incoming SUBSCRIBE requests. A plain AppDialogSet is enough, as incoming subscriptions
// are found by their server handle and not by their dialog set.
class SubscriptionDialogs final : public SipAccount::AppDialogFactoryDelegate {
public:
    bool isMyMessage(const resip::SipMessage& request) override {
        return request.method() == resip::SUBSCRIBE;
    }
    std::unique_ptr<resip::AppDialogSet> createAppDialogSet(resip::DialogUsageManager& dum,
                                                            const resip::SipMessage&) override {
        return std::make_unique<resip::AppDialogSet>(dum);
    }
};

SipEventState stateOf(const resip::SipMessage& notify) {
    SipEventState state;
    // The type stays empty when the NOTIFY has no readable Content-Type; the body is passed on as
    // it came.
    if (notify.isWellFormed(resip::h_ContentType)) {
        state.mimeType = notify.header(resip::h_ContentType).type();
        state.mimeSubType = notify.header(resip::h_ContentType).subtype();
    }
    state.eventPackage = notify.header(resip::h_Event).value();
    state.content = notify.rawBody();
    state.contentLength = static_cast<int>(state.content.size());
    state.expires = notify.header(resip::h_SubscriptionState).param("expires").toInt();
    return state;
}

SubscriptionEndedEvent endOf(const resip::SipMessage& message, bool wasActive) {
    SubscriptionEndedEvent event;
    const bool isNotify = message.isRequest() && message.method() == resip::NOTIFY;
    if (message.isWellFormed(resip::h_SubscriptionState)) {
        const auto& state = message.header(resip::h_SubscriptionState);
        event.retryTime = state.param("retry-after").toUInt32();
        // onTerminated decides by this reason whether to go on, so a subscription that was not yet
        // active does not begin again by itself, even for "deactivated".
        if (wasActive) event.reason = state.param("reason").c_str();
    }
    // Comes after the parameter and replaces it: retry-after=30 together with a Retry-After header
    // of 120 gives 120.
    if (message.isWellFormed(resip::h_RetryAfter)) {
        event.retryTime = message.header(resip::h_RetryAfter).number();
    }
    event.endedByNotify = isNotify;
    // The other side is the sender of a NOTIFY, but the recipient of the request that a response
    // answers.
    event.remoteAddress =
        (isNotify ? message.header(resip::h_From) : message.header(resip::h_To)).uri().text();
    if (message.isResponse()) {
        event.statusCode =
            static_cast<unsigned int>(message.header(resip::h_StatusLine).statusCode());
    }
    return event;
}

// Key of mWatchers: address, user and package, parted by spaces. The address must stay first, as
// hostOf cuts at the first space to get the key of mWatchersAt.
std::string watcherOf(const resip::SipMessage& subscribe) {
    return subscribe.getSource().addressText().toString() + " " +
           subscribe.header(resip::h_From).uri().getAorLower().toString() + " " +
           std::string(subscribe.header(resip::h_Event).value());
}
std::string hostOf(const std::string& watcher) {
    return watcher.substr(0, watcher.find(' '));
}

bool isEnding(const OwnSubscription& own) {
    // False as long as onReadyToSend has not set the client.
    return own.client.isValid() && own.client->isEnding();
}

}  // namespace

// ---- Records

SipEventManagerImpl::Subscription* SipEventManagerImpl::of(
    const resip::ClientSubscriptionHandle& client) {
    // Null once reset has taken the dialog set out of mOurs. So late callbacks of an old
    // subscription cannot touch a record that has been begun anew with other dialogs.
    const auto entry = mOurs.find(client->getAppDialogSet());
    return entry == mOurs.end() ? nullptr : find(entry->second);
}

SipEventManagerImpl::Subscription* SipEventManagerImpl::of(
    const resip::ServerSubscriptionHandle& server) {
    // Null as well for those that onNewSubscription turned away, since they got no record.
    const auto entry = mTheirs.find(server);
    return entry == mTheirs.end() ? nullptr : find(entry->second);
}

void SipEventManagerImpl::create(SipEventSubscriptionHandle handle) {
    // Enters the number only. The package is still empty then, and start refuses such a record.
    mRecords[handle].handle = handle;
}

void SipEventManagerImpl::fireError(const Subscription& subscription, const std::string& text) {
    // Without a served package there is no handler to tell, so the module reports the error with
    // the number appended, as in "text: 17".
    if (!mEventTypes.contains(subscription.package)) {
        if (mModule) mModule->fireError(text + ": " + std::to_string(subscription.handle));
        return;
    }
    tellOf(subscription, "SipEventSubscriptionHandler::onError",
           &SipEventSubscriptionHandler::onError, ErrorEvent{text});
}

void SipEventManagerImpl::tellState(Subscription& subscription, SipSubscriptionState state) {
    // Set before the handler hears, so that a call it makes at once meets the new state.
    // onUpdateActive compares with it so as not to repeat Active, and onDumBeingDestroyed derives
    // endedBeforeActive from it.
    subscription.told = state;
    tellOf(subscription, "SipEventSubscriptionHandler::onSubscriptionStateChanged",
           &SipEventSubscriptionHandler::onSubscriptionStateChanged,
           SubscriptionStateChangedEvent{state});
}

// ---- With the account

void SipEventManagerImpl::serve(const std::string& package) {
    // Both roles are needed: client for our own subscriptions, server for those of peers.
    mDum->addClientSubscriptionHandler(package, this);
    mDum->addServerSubscriptionHandler(package, this);
    mDum->getMasterProfile()->addAllowedEvent(package);
}

void SipEventManagerImpl::adornMasterProfile(resip::MasterProfile& profile) {
    profile.addSupportedMethod(resip::SUBSCRIBE);
    profile.addSupportedMethod(resip::NOTIFY);
    // serve enters a package on the profile in use at that time; the profile given here gets those
    // known by now.
    for (const std::string& package : mEventTypes) profile.addAllowedEvent(package);
    profile.addSupportedOptionTag("eventlist", resip::NOTIFY);  // those of lists require it
}

void SipEventManagerImpl::registerSdkDialogSetFactory(SipAccount::AppDialogSetFactory& factory) {
    factory.addDelegate(std::make_shared<SubscriptionDialogs>(), true);
}

/// Peers and servers go on telling the contact that they know, and forget whom they do not reach.
void SipEventManagerImpl::onRegistrationSuccess(
    const SipAccount::SipRegistrationSuccessEvent& event) {
    LOG_AT(Debug, LogSubsystem::SIP_EVENT,
           "SipEventManagerImpl::onRegistrationSuccess(): subscription list size: "
               << mRecords.size() << " server: " << event.server
               << " localContact: " << event.localContact.uri().text()
               << " overrideSourceIpForNAT64: " << event.overrideSourceIp
               << " continuity: " << event.continuity);
    if (event.continuity == SipAccount::Continuity::Unbroken) return;
    std::uint32_t turn = 0;
    // Each number is looked up again in its turn, as a handler told during an earlier one may have
    // removed the record.
    for (const auto handle : handles()) {
        attempt(handle, [&] {
            Subscription* const subscription = find(handle);
            if (!subscription) return;
            if (PeerSubscription* const peer = subscription->peers()) {
                // Peers get word only when our contact has moved; after another break their
                // subscriptions are left as they are.
                if (event.continuity == SipAccount::Continuity::HasMoved) tellNewContact(*peer);
                return;
            }
            OwnSubscription& own = *subscription->own();
            // Leaves alone what has not begun, what is ending, and what waits in a pause of
            // beginAgain. The last is not in mOurs, and its timer starts it anyway.
            if (!mOurs.contains(own.dialogs) || isEnding(own)) return;
            LOG_AT(Debug, LogSubsystem::SIP_EVENT,
                   "SipEventManagerImpl::onRegistrationSuccess(): recreate subscription with "
                   "subscription handle: "
                       << handle << " (event: " << subscription->package
                       << ") as the contact header may have been updated "
                       << event.localContact.uri().text());
            // Spreads the new requests over time. With 0 the subscription begins anew right here;
            // with more it keeps its old dialogs and their entry in mOurs until onTimer resets it.
            if (const std::uint32_t ms = turnMs(turn++)) return startAnewIn(ms, handle, own);
            reset(*subscription);
            start(*subscription);
        });
    }
}

void SipEventManagerImpl::onDumBeingDestroyed() {
    LOG_AT(Info, LogSubsystem::SIP_EVENT, "SipEventManagerImpl::onDumBeingDestroyed()");
    FeatureEngine::onDumBeingDestroyed();
    // The maps are emptied before the loop below ends and tells the records. What the dialog layer
    // reports during it finds no record, and a handler that calls back meets an empty mRecords
    // while the loop runs over its own copy.
    mOurs.clear();
    mTheirs.clear();
    mWatchers.clear();
    mWatchersAt.clear();
    auto records = std::exchange(mRecords, {});
    for (auto& [handle, subscription] : records) {
        const OwnSubscription* const own = subscription.own();
        SubscriptionEndedEvent event;
        event.endReason = SipSubscriptionEndReason_Unknown;
        event.subscriptionType = own ? SipSubscriptionType_Outgoing : SipSubscriptionType_Incoming;
        event.endedBeforeActive = subscription.told != SipSubscriptionState_Active;
        if (own && !own->participants.empty()) {
            event.remoteAddress = own->participants.front().uri().text();
        }
        // One that is ending already may finish that.
        if (own && own->client.isValid() && !isEnding(*own)) own->client->end(true);
        tellOf(subscription, "SipEventSubscriptionHandler::onSubscriptionEnded",
               &SipEventSubscriptionHandler::onSubscriptionEnded, event);
    }
}

// ---- Our subscriptions

void SipEventManagerImpl::addParticipant(Subscription& subscription, const orv::string& address,
                                         bool isEventServer) {
    resip::NameAddr participant;
    if (!SipAccount::Account::readAddress(address, participant)) {
        return fireError(subscription,
                         "Failed to parse participant URI '" + std::string(address) + "'");
    }
    // Nothing happens for a peer's subscription, which has no participants.
    OwnSubscription* const own = subscription.own();
    if (!own) return;
    own->participants.push_back(participant);
    // Stays set once one participant was an event server, whatever the later ones are.
    own->isList |= isEventServer;
}

// Sends the SUBSCRIBE, to the first participant only. An entry in mOurs is what counts as started,
// so a second start is merely logged; whoever wants to begin anew must call reset first. Missing
// settings, participants or handlers are reported through fireError and leave the record
// unchanged, so that it can be started later.
void SipEventManagerImpl::start(Subscription& subscription) {
    OwnSubscription* const own = subscription.own();
    if (!own || mOurs.contains(own->dialogs)) {
        LOG_AT(Err, LogSubsystem::SIP_EVENT,
               "Subscription " << subscription.handle << " (" << subscription.package
                               << ") already started");
        return;
    }
    if (subscription.package.empty()) {
        return fireError(subscription, "Cannot start subscription. It has no settings");
    }
    if (own->participants.empty()) {
        return fireError(subscription,
                         "Cannot start subscription. No participants have been added");
    }
    if (!mEventTypes.contains(subscription.package)) {
        return fireError(subscription, "Cannot start subscription. No handler is set for event '" +
                                           subscription.package + "'");
    }
    const SipEventSubscriptionSettings& settings = subscription.settings;
    auto* const dialogs = new resip::AppDialogSet(*mDum);  // the dialog layer's from the next line
    const auto request =
        mDum->makeSubscription(own->participants.front(), subscription.package, 0, dialogs);
    // Takes the place of the 0 passed to makeSubscription.
    request->header(resip::h_Expires).setNumber(settings.expiresSeconds);
    addParameters(request->header(resip::h_Event), settings.eventParameters);
    // Adds a type only if the request does not name it yet.
    const auto accept = [&](const resip::Mime& type) {
        auto& types = request->header(resip::h_Accepts);
        if (std::find(types.begin(), types.end(), type) == types.end()) types.push_back(type);
    };
    for (const MimeType& type : settings.supportedMimeTypes) {
        accept(resip::Mime(type.mimeType.view(), type.mimeSubType.view()));
    }
    // A list arrives as multipart/related with an rlmi+xml part inside, so both types must be
    // accepted. The option tells the server that we understand lists at all.
    if (own->isList) {
        accept(resip::Mime("application", "rlmi+xml"));
        accept(resip::Mime("multipart", "related"));
        request->header(resip::h_Supporteds).push_back(resip::TokenValue("eventlist"));
    }
    if (own->offersEow) {
        request->header(resip::h_Supporteds).push_back(resip::TokenValue("X-nt-eow"));
    }
    // refresh may have come here ahead of the timer; without this the timer would still fire and
    // begin the subscription once more.
    own->pause.reset();
    own->begunMs = resip::Clock::monoMs();
    own->dialogs = dialogs->getHandle();
    // Must stand before the send: onReadyToSend and the later callbacks find the record through
    // this entry.
    mOurs[own->dialogs] = subscription.handle;
    mDum->send(request);
}

// Parts the record from its present dialogs and puts it back to where it was before start. The
// entry leaves mOurs first, so that whatever the old client still reports finds no record and the
// handler hears of no end. Participants and settings stay for the next start, and hastyEnds stays
// so that beginAgain can count across restarts.
void SipEventManagerImpl::reset(Subscription& subscription) {
    OwnSubscription* const own = subscription.own();
    if (!own) return;
    mOurs.erase(std::exchange(own->dialogs, {}));
    if (own->client.isValid()) own->client->end(true);
    own->client = {};
    own->pause.reset();
    own->wasActive = false;
    subscription.told = SipSubscriptionState_NotStarted;
}

void SipEventManagerImpl::refresh(Subscription& subscription) {
    OwnSubscription* const own = subscription.own();
    // A live client asks for a refresh; one that waits in a pause is started now instead of later;
    // for the rest there is only a log entry.
    if (own && own->client.isValid()) {
        LOG_AT(Debug, LogSubsystem::SIP_EVENT,
               "Refreshing subscription " << subscription.handle << "(" << subscription.package
                                          << ")");
        return own->client->requestRefresh();
    }
    if (own && own->pause) return start(subscription);
    LOG_AT(Err, LogSubsystem::SIP_EVENT, "Unable to refresh subscription " << subscription.handle);
}

// Ends a subscription of either side. With live dialogs the record stays until onTerminated has
// told the handler and removes it. An outgoing one without a client is removed right here and no
// event is fired; the reference passed in is dead after that. Reason and retryAfter matter only to
// peers.
void SipEventManagerImpl::end(Subscription& subscription, resip::SubscriptionEnd reason,
                              int retryAfter) {
    if (const PeerSubscription* const peer = subscription.peers()) {
        if (peer->server.isValid()) peer->server->end(reason, nullptr, retryAfter);
        return;
    }
    OwnSubscription& own = *subscription.own();
    // Also drops a renewal that onRegistrationSuccess has put off, which would otherwise revive
    // what is being ended.
    own.pause.reset();
    if (own.client.isValid()) return own.client->end();
    mRecords.erase(subscription.handle);  // it has not begun, or waits to begin again
}

/// The first word of a subscription, so that it can be refreshed and ended from then on.
void SipEventManagerImpl::onReadyToSend(resip::ClientSubscriptionHandle client,
                                        resip::SipMessage&) {
    if (Subscription* const subscription = of(client)) subscription->own()->client = client;
}

void SipEventManagerImpl::onNewSubscription(resip::ClientSubscriptionHandle client,
                                            const resip::SipMessage& notify) {
    Subscription* const subscription = of(client);
    if (!subscription) return;
    // The server has been reached, so the next run of retries starts from the small steps again.
    mRetryInterval = 0;
    const resip::NameAddr& from = notify.header(resip::h_From);
    NewSubscriptionEvent event;
    event.subscriptionType = SipSubscriptionType_Outgoing;
    event.remoteAddress = from.uri().text();
    event.remoteDisplayName = from.displayName().c_str();
    event.account = account();
    tellOf(*subscription, "SipEventSubscriptionHandler::onNewSubscription",
           &SipEventSubscriptionHandler::onNewSubscription, event);
}

void SipEventManagerImpl::onUpdateActive(resip::ClientSubscriptionHandle client,
                                         const resip::SipMessage& notify, bool) {
    // The NOTIFY is answered first, even when there is no record for it any more.
    client->acceptUpdate();
    Subscription* const subscription = of(client);
    if (!subscription) return;
    mRetryInterval = 0;
    OwnSubscription& own = *subscription->own();
    const bool isFirst = !std::exchange(own.wasActive, true);
    // Without a body there is no state, or no longer one: it has run out.
    const bool hasState = !notify.rawBody().empty();
    // The exchange stands first so that the new value is stored in any case. After a NOTIFY with a
    // body, an empty one is news, because the state has gone; a second empty one is not. An empty
    // one that is the first of all is news too.
    const bool isNews = std::exchange(own.hasState, hasState) || hasState || isFirst;
    const auto handle = subscription->handle;
    if (subscription->told != SipSubscriptionState_Active) {
        tellState(*subscription, SipSubscriptionState_Active);
    }
    // Somebody who hears at once may have ended it.
    const Subscription* const still = find(handle);
    if (still && isNews) takeBody(*still, notify);
}

void SipEventManagerImpl::takeBody(const Subscription& subscription,
                                   const resip::SipMessage& notify) {
    if (isResourceList(notify)) {
        IncomingResourceListEvent event;
        // A broken list is dropped whole, so the handler keeps what it knew before.
        if (!readResourceList(notify, event)) return;
        return tellOf(subscription, "SipEventSubscriptionHandler::onIncomingResourceList",
                      &SipEventSubscriptionHandler::onIncomingResourceList, event);
    }
    tellOf(subscription, "SipEventSubscriptionHandler::onIncomingEventState",
           &SipEventSubscriptionHandler::onIncomingEventState,
           IncomingEventStateEvent{stateOf(notify), {}});
}

void SipEventManagerImpl::onUpdatePending(resip::ClientSubscriptionHandle client,
                                          const resip::SipMessage&, bool) {
    client->acceptUpdate();
    mRetryInterval = 0;
    if (auto* const subscription = of(client)) {
        tellState(*subscription, SipSubscriptionState_Pending);
    }
}

void SipEventManagerImpl::onUpdateExtension(resip::ClientSubscriptionHandle client,
                                            const resip::SipMessage&, bool) {
    client->acceptUpdate();
    mRetryInterval = 0;
    if (auto* const subscription = of(client)) {
        tellState(*subscription, SipSubscriptionState_Active);
    }
}

int SipEventManagerImpl::onRequestRetry(resip::ClientSubscriptionHandle, int,
                                        const resip::SipMessage& response) {
    LOG_AT(Info, LogSubsystem::SIP_EVENT,
           "SipEventManagerImpl::onRequestRetry() handling internally generated 408/503: "
               << response.brief());
    // The result goes back to the dialog layer: the seconds until it tries again, or a negative
    // number to give up.
    const int seconds = retrySecondsAfter(response);
    if (seconds < 0) {
        LOG_AT(Info, LogSubsystem::SIP_EVENT,
               "Failing the subscription, no retry will be attempted");
    } else {
        LOG_AT(Info, LogSubsystem::SIP_EVENT,
               "Retry subscription due to internally-generated 408/503 from stack in "
                   << seconds << " seconds");
    }
    return seconds;
}

/// Negative: never.
int SipEventManagerImpl::retrySecondsAfter(const resip::SipMessage& response) {
    // The order decides: alternatives give a short wait whatever the status code, codes other than
    // 503, such as 408, take the growing interval, and a 503 goes by its warning.
    if (response.exists(resip::h_XAlternativesAvailable)) return 5;
    if (response.header(resip::h_StatusLine).statusCode() != 503) return nextRetryInterval();
    // Look-ups that failed and connections that broke mend themselves.
    if (!response.isWellFormed(resip::h_Warnings) || response.header(resip::h_Warnings).empty()) {
        return -1;
    }
    // Only the first warning counts: 397 gives 5 seconds, 399 gives -1.
    const int warning = response.header(resip::h_Warnings).front().code();
    return warning >= 396 && warning <= 398 ? 5 : -1;
}

int SipEventManagerImpl::nextRetryInterval() {
    // The steps grow with the interval. Leaving the jitter aside, successive calls give 5, 10, 15,
    // 20, 25, 35, 45 and so on to 305, then 605, 905, 1205, 1505 and at last 1800. The jitter
    // between 80 and 120 per cent keeps clients that failed together from returning together. The
    // result is stored for the next call, until a callback that shows progress or an end sets it
    // to 0.
    const int step = mRetryInterval < 25 ? 5 : mRetryInterval < 300 ? 10 : 300;
    const int next = resip::Helper::jitterValue(mRetryInterval + step, 80, 120, 6);
    return mRetryInterval = std::min(next, kMostRetrySeconds);
}

// Tells the handler of the end, then begins again or removes the record. wasActive and handle are
// copied beforehand, because the handler may call back and change or remove the record. Without a
// message there is no status or reason to pass on, and the end counts as one before active.
void SipEventManagerImpl::onTerminated(resip::ClientSubscriptionHandle client,
                                       const resip::SipMessage* message) {
    Subscription* const subscription = of(client);
    if (!subscription) return;
    mRetryInterval = 0;
    const bool wasActive = subscription->own()->wasActive;
    const auto handle = subscription->handle;
    SubscriptionEndedEvent event;
    if (message) {
        event = endOf(*message, wasActive);
    } else {
        // There is a first participant, since start refuses a record without one.
        event.remoteAddress = subscription->own()->participants.front().uri().text();
    }
    event.endReason = SipSubscriptionEndReason_ServerEnded;
    event.subscriptionType = SipSubscriptionType_Outgoing;
    event.endedBeforeActive = !message || !wasActive;
    // RFC 6665 4.1.3: after these the subscriber begins again at once.
    const bool isToGoOn = event.endedByNotify && !client->isEnding() &&
                          (event.reason == "deactivated" || event.reason == "timeout");
    tellOf(*subscription, "SipEventSubscriptionHandler::onSubscriptionEnded",
           &SipEventSubscriptionHandler::onSubscriptionEnded, event);

    // Unless somebody who hears at once has begun it again.
    Subscription* const ended = of(client);
    // The lookup went by the old client. If the handler has started the record anew, that belongs
    // to other dialogs by now, ended is null and the new subscription is left in peace.
    if (ended && isToGoOn && mDum) {
        reset(*ended);
        beginAgain(*ended);
    } else if (ended) {
        // Has to come before the next line, after which ended points to nothing.
        mOurs.erase(ended->own()->dialogs);
        mRecords.erase(handle);
    }
    // The account hears of a failed response last, when the records are in order again.
    if (message && message->isResponse()) mAccount.handle5xx(*message);
}

/// At once. Who ends it again and again right after its beginning is left alone for longer each
/// time.
void SipEventManagerImpl::beginAgain(Subscription& subscription) {
    const auto handle = subscription.handle;
    OwnSubscription& own = *subscription.own();
    // Example with ends that come within 10 seconds of the start: the first makes hastyEnds 1 and
    // starts at once, the second waits 5 seconds, the third 10, the fourth 20, the tenth 1280, and
    // from the eleventh on it is 1800. One subscription that lasts 10 seconds or longer sets the
    // count back to 0.
    const bool isHasty = resip::Clock::monoMs() - own.begunMs < kHastyMs;
    own.hastyEnds = isHasty ? own.hastyEnds + 1 : 0;
    if (own.hastyEnds < 2) return attempt(handle, [&] { start(subscription); });
    // Limits the shift, so that a long series cannot overflow it; 5 << 10 is above the ceiling
    // already.
    const int doublings = std::min(own.hastyEnds - 2, 10);
    const int seconds = std::min(kFirstPauseSeconds << doublings, kMostRetrySeconds);
    startAnewIn(static_cast<std::uint32_t>(seconds) * 1000, handle, own);
}

void SipEventManagerImpl::startAnewIn(std::uint32_t ms, SipEventSubscriptionHandle handle,
                                      OwnSubscription& own) {
    // Takes the place of a timer still pending, so a record has one at most. The timer belongs to
    // the record and goes with it.
    own.pause = std::make_unique<resip::DeadlineTimer>(mAccount.phone()->getSdkReactor());
    own.pause->expires_from_now(ms);
    // The pointer argument carries the number itself and no address. onTimer turns it back and
    // looks the record up.
    own.pause->async_wait(this, 0, reinterpret_cast<void*>(std::uintptr_t{handle}));
}

void SipEventManagerImpl::onTimer(unsigned short, void* subscription) {
    const auto handle =
        static_cast<SipEventSubscriptionHandle>(reinterpret_cast<std::uintptr_t>(subscription));
    attempt(handle, [&] {
        // A renewal put off by onRegistrationSuccess still has its old dialogs in mOurs, and start
        // would refuse it without the reset. After a pause of beginAgain they are gone already.
        // The record is looked up anew for the second step.
        reset(*find(handle));
        start(*find(handle));
    });
}

// ---- Subscriptions of peers

/// Where the peer refreshes his subscription from now on.
void SipEventManagerImpl::tellNewContact(PeerSubscription& peer) {
    // One that still waits for its answer gets no NOTIFY.
    if (!peer.isAnswered || !peer.server.isValid()) return;
    const auto profile = mDum->getMasterProfile();
    // Must precede the send, as the NOTIFY is what brings the new contact to the peer.
    peer.server->getAppDialog()->setLocalContact(
        resip::makeContact(*profile, profile->getDefaultFrom()));
    peer.server->send(peer.server->neutralNotify());
}

// Two limits hold together. The same watcher may have 50 subscriptions to one package, so the
// fifty-first is refused. The weights of one host are summed up, and at 2000 it is full; the last
// one let in may carry the sum past that, for example from 1999 to 2002. The host of our server is
// exempt from the second limit, since many watchers come through it, but not from the first.
bool SipEventManagerImpl::hasRoomFor(const std::string& watcher) const {
    const auto host = mWatchersAt.find(hostOf(watcher));
    const bool isFull = host != mWatchersAt.end() && host->second >= kMostOfAHost;
    // host may be dereferenced here, because isFull is true only when an entry was found.
    return mWatchers.count(watcher) < kMostOfAWatcher &&
           (!isFull || mAccount.isServerHost(host->first));
}

void SipEventManagerImpl::onNewSubscription(resip::ServerSubscriptionHandle server,
                                            const resip::SipMessage& subscribe) {
    std::string watcher = watcherOf(subscribe);
    if (!mModule || !hasRoomFor(watcher)) {
        // Refused before a record or a count exists, so onTerminated has nothing to undo for it.
        return server->send(server->reject(480));
    }
    const resip::TokenValue& package = subscribe.header(resip::h_Event);
    const resip::NameAddr& from = subscribe.header(resip::h_From);
    NewSubscriptionEvent event;
    event.subscriptionType = SipSubscriptionType_Incoming;
    event.remoteAddress = from.uri().text();
    event.remoteDisplayName = from.displayName().c_str();
    event.eventPackage = package.value();
    for (const resip::Parameter& parameter : package.unknownParams()) {
        event.eventParameters.push_back({parameter.name.c_str(), parameter.value.c_str()});
    }
    if (subscribe.isWellFormed(resip::h_Accepts)) {
        for (const resip::Mime& type : subscribe.header(resip::h_Accepts)) {
            event.acceptedContentTypes.push_back({type.type(), type.subtype()});
        }
    }
    event.account = account();

    const auto handle = SipEventManagerInterface::nextHandle();
    Subscription& subscription = mRecords[handle];
    subscription.handle = handle;
    subscription.package = server->eventType().toString();
    // What the peer asked for. answer takes it as the upper bound of what is granted.
    subscription.settings.expiresSeconds = subscribe.header(resip::h_Expires).number();
    // Large requests weigh more, as they take more memory: 1500 bytes count 1, 4500 bytes count 1
    // + 2 = 3.
    const int weight = 1 + static_cast<int>(subscribe.receivedBytes() / kUsualBytes);
    mWatchersAt[hostOf(watcher)] += weight;
    mWatchers.insert(watcher);
    // watcher is moved from here, so the two counts above must have used it first. Text and weight
    // are kept in the record for onTerminated, which has to take away exactly what was added.
    subscription.side = PeerSubscription{server, std::move(watcher), weight};
    mTheirs[server] = handle;
    // Comes last: the handler may accept or reject at once, and for that the record, its side and
    // mTheirs must be complete.
    tellOf(subscription, "SipEventSubscriptionHandler::onNewSubscription",
           &SipEventSubscriptionHandler::onNewSubscription, event);
}

void SipEventManagerImpl::answer(PeerSubscription& peer, unsigned int asked,
                                 const SipEventState& state) {
    // Only the first call sends a response. accept after provisionalAccept passes here without one
    // and merely changes the state.
    if (std::exchange(peer.isAnswered, true)) return;
    const auto response = peer.server->accept();
    // Never more than was asked for: with 3600 asked, an expires of 600 grants 600, while 7200 or
    // 0 grants 3600. The test for a positive value also keeps a negative one from turning into a
    // huge unsigned number.
    const unsigned int granted =
        state.expires > 0 ? std::min(asked, static_cast<unsigned int>(state.expires)) : asked;
    response->header(resip::h_Expires).setNumber(granted);
    peer.server->send(response);
}

void SipEventManagerImpl::accept(Subscription& subscription, const SipEventState& state,
                                 bool suppressNotify) {
    PeerSubscription* const peer = subscription.peers();
    if (!peer || !peer->server.isValid()) return;
    answer(*peer, subscription.settings.expiresSeconds, state);
    // Set between response and NOTIFY, so that the peer first learns that he is let in and the
    // NOTIFY then says active.
    peer->server->setSubscriptionState(resip::SubscriptionState::Active);
    if (!suppressNotify) notify(subscription, state, state.content.view());
    tellState(subscription, SipSubscriptionState_Active);
}

void SipEventManagerImpl::provisionalAccept(Subscription& subscription,
                                            const SipEventState& state) {
    PeerSubscription* const peer = subscription.peers();
    if (!peer || !peer->server.isValid()) return;
    answer(*peer, subscription.settings.expiresSeconds, state);
    peer->server->setSubscriptionState(resip::SubscriptionState::Pending);
    // Carries no body: the peer learns that he is pending, and the content waits for accept.
    peer->server->send(peer->server->update(nullptr));
    tellState(subscription, SipSubscriptionState_Pending);
}

void SipEventManagerImpl::reject(Subscription& subscription, int statusCode) {
    const PeerSubscription* const peer = subscription.peers();
    if (!peer || !peer->server.isValid()) return;
    // Copied, as is the choice of the response below, because the handler told by tellState may
    // act at once; peer is not used after that.
    const auto server = peer->server;
    // Who has been let in provisionally has had its answer.
    const auto response = peer->isAnswered ? nullptr : server->reject(statusCode);
    tellState(subscription, SipSubscriptionState_Terminated);
    // One without an answer gets the status code. One let in provisionally is ended by a NOTIFY
    // instead, and statusCode plays no part.
    response ? server->send(response) : server->end(resip::SubscriptionEnd::Rejected);
}

void SipEventManagerImpl::notify(Subscription& subscription, const SipEventState& state,
                                 std::string_view body) {
    const PeerSubscription* const peer = subscription.peers();
    if (!peer || !peer->server.isValid()) return;
    const resip::GenericContents contents = bodyOf(state, body);
    // Only when both type and body are empty does the NOTIFY go out without contents. An empty
    // body with a type is still sent as such.
    const bool isNothing = state.mimeType.empty() && contents.bodyData().empty();
    peer->server->send(peer->server->update(isNothing ? nullptr : &contents));
}

void SipEventManagerImpl::onRefresh(resip::ServerSubscriptionHandle server,
                                    const resip::SipMessage& subscribe) {
    LOG_AT(Debug, LogSubsystem::SIP_EVENT,
           "received refresh for SipEventManagerImpl, handle " << server.getId());
    ServerSubscriptionHandler::onRefresh(server, subscribe);
}

void SipEventManagerImpl::onNotifyRejected(resip::ServerSubscriptionHandle server,
                                           const resip::SipMessage& response) {
    const Subscription* const subscription = of(server);
    if (!subscription) return;
    tellOf(*subscription, "SipEventSubscriptionHandler::onNotifyFailure",
           &SipEventSubscriptionHandler::onNotifyFailure,
           NotifyFailureEvent{response.header(resip::h_StatusLine).statusCode()});
}

// Takes back what onNewSubscription entered, then tells the handler and removes the record. It
// also covers the ends that reject and end bring about. Nothing happens after onDumBeingDestroyed,
// which has emptied mTheirs.
void SipEventManagerImpl::onTerminated(resip::ServerSubscriptionHandle server) {
    Subscription* const subscription = of(server);
    if (!subscription) return;
    // Found without a check, because the watcher was entered together with the record.
    const auto watcher = mWatchers.find(subscription->peers()->watcher);
    const auto host = mWatchersAt.find(hostOf(*watcher));
    // The stored weight is used, as the request it came from is no longer at hand. At 0 the entry
    // goes, so that hosts without subscriptions take no room.
    host->second -= subscription->peers()->weight;
    if (host->second == 0) mWatchersAt.erase(host);
    // Erases by position, so that one entry goes and equal ones of the same watcher remain
    // counted.
    mWatchers.erase(watcher);
    const auto handle = subscription->handle;
    SubscriptionEndedEvent event;
    event.endReason = SipSubscriptionEndReason_ServerEnded;
    event.subscriptionType = SipSubscriptionType_Incoming;
    tellOf(*subscription, "SipEventSubscriptionHandler::onSubscriptionEnded",
           &SipEventSubscriptionHandler::onSubscriptionEnded, event);
    // The record outlasts the call to the handler, which is given a reference to it; both entries
    // go only after that.
    mTheirs.erase(server);
    mRecords.erase(handle);
}

}  // namespace SipEvent
}  // namespace Orvane
