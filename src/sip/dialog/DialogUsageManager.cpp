/*
 * Gives applications their way into the dialog layer; the state itself is in DumCore, to which
 * nearly every method passes its call. Messages wait in the queue from post until process takes
 * one out and has the core dispatch it. The make methods begin a usage, in a given or a new dialog
 * set, and hand out its request; send later finds that usage again from the message. Setters write
 * straight into the core's fields and handler tables, so they take effect at once.
 */
#include "DialogUsageManager.h"

#include "ClientAuthManager.h"
#include "ClientInviteUsage.h"
#include "ClientPublicationUsage.h"
#include "ClientRegistrationUsage.h"
#include "ClientSubscriptionUsage.h"
#include "DumCore.h"
#include "KeepAliveManager.h"
#include "OutOfDialogUsages.h"
#include "base/Log.h"

namespace resip {

DialogUsageManager::DialogUsageManager(SipStack& stack)
    : mWakeUp(stack.wakeUp()), mCore(std::make_unique<DumCore>(*this, stack)) {
    // Comes last: once the stack knows this object it may hand it messages, and mCore has to be
    // there by then.
    stack.registerTransactionUser(*this);
}

DialogUsageManager::~DialogUsageManager() {
    mCore->dropEverything();
    // The usages go while the stack can still be reached, and only then is the tie to it cut. The
    // question is needed because stack() throws when the stack has gone, and an exception that
    // leaves a destructor ends the program.
    if (mCore->hasStack()) mCore->stack().unregisterTransactionUser(*this);
}

void DialogUsageManager::onStackGone() {
    mCore->onStackGone();
}

const Data& DialogUsageManager::name() const {
    static const Data name = "DialogUsageManager";
    return name;
}

// Queues first and notifies afterwards. The other way round, the stack's thread could wake, find
// nothing and go back to sleep with the message still to come.
void DialogUsageManager::post(std::unique_ptr<Message> message) {
    TransactionUser::post(std::move(message));
    if (mWakeUp) mWakeUp->notify();
}

bool DialogUsageManager::process() {
    if (mFifo.empty()) return false;
    auto message = mFifo.getNext(-1);
    // The message belongs to this function and dies at its end. Handlers get a reference, so
    // whatever they want to keep they have to copy.
    if (message) mCore->dispatch(*message);
    return true;
}

// ---- Requests

std::shared_ptr<SipMessage> DialogUsageManager::makeRegistration(const NameAddr& target,
                                                                 AppDialogSet* dialogs) {
    return makeRegistration(target, mCore->masterProfile, dialogs);
}

std::shared_ptr<SipMessage> DialogUsageManager::makeRegistration(
    const NameAddr& target, std::shared_ptr<UserProfile> profile, AppDialogSet* dialogs) {
    return mCore->begin<ClientRegistrationUsage>(dialogs, std::move(profile), target).request();
}

std::shared_ptr<SipMessage> DialogUsageManager::makeOutOfDialogRequest(const NameAddr& target,
                                                                       MethodTypes method,
                                                                       AppDialogSet* dialogs) {
    return mCore->begin<ClientOutOfDialogUsage>(dialogs, mCore->masterProfile, target, method)
        .request();
}

std::shared_ptr<SipMessage> DialogUsageManager::makeSubscription(const NameAddr& target,
                                                                 const Data& event,
                                                                 std::uint32_t expires,
                                                                 AppDialogSet* dialogs) {
    return makeSubscription(target, mCore->masterProfile, event, expires, dialogs);
}

std::shared_ptr<SipMessage> DialogUsageManager::makeSubscription(
    const NameAddr& target, std::shared_ptr<UserProfile> profile, const Data& event,
    std::uint32_t expires, AppDialogSet* dialogs) {
    return mCore
        ->begin<ClientSubscriptionUsage>(dialogs, std::move(profile), target, event, expires)
        .request();
}

std::shared_ptr<SipMessage> DialogUsageManager::makePublication(const NameAddr& target,
                                                                const Contents& body,
                                                                const Data& event,
                                                                std::uint32_t expires,
                                                                AppDialogSet* dialogs) {
    return mCore
        ->begin<ClientPublicationUsage>(dialogs, mCore->masterProfile, target, body, event, expires)
        .request();
}

std::shared_ptr<SipMessage> DialogUsageManager::makeInviteSession(const NameAddr& target,
                                                                  const SdpContents* offer,
                                                                  AppDialogSet* dialogs) {
    return makeInviteSession(target, mCore->masterProfile, offer, dialogs);
}

std::shared_ptr<SipMessage> DialogUsageManager::makeInviteSession(
    const NameAddr& target, std::shared_ptr<UserProfile> profile, const SdpContents* offer,
    AppDialogSet* dialogs) {
    return mCore->begin<ClientInvitation>(dialogs, std::move(profile), target, offer).request();
}

std::shared_ptr<SipMessage> DialogUsageManager::makeInviteSessionFromRefer(
    const SipMessage& refer, std::shared_ptr<UserProfile> profile,
    ServerSubscriptionHandle progress, const SdpContents* offer, AppDialogSet* dialogs) {
    auto& invitation =
        mCore->begin<ClientInvitation>(dialogs, std::move(profile), refer.header(h_ReferTo), offer);
    invitation.reportTo(progress);
    const auto& invite = invitation.request();
    // A Referred-By that is not well formed is left out, and the call is made without it.
    if (refer.isWellFormed(h_ReferredBy)) {
        invite->header(h_ReferredBy) = refer.header(h_ReferredBy);  // RFC 3892 2.2
    }
    return invite;
}

ClientPagerMessageHandle DialogUsageManager::makePagerMessage(const NameAddr& target,
                                                              AppDialogSet* dialogs) {
    // Gives back the handle of the usage, where the other make methods give out a request to edit.
    return mCore->begin<ClientPagerUsage>(dialogs, mCore->masterProfile, target).handle();
}

void DialogUsageManager::send(std::shared_ptr<SipMessage> message) {
    // What was given out for editing goes back through the usage that made it.
    if (Usage* owner = mCore->ownerOf(*message)) {
        // For an owner that is no DialogUsage this cast throws std::bad_cast, not DumException.
        dynamic_cast<DialogUsage&>(*owner).send(std::move(message));
    } else {
        throw DumException("nobody sends " + message->brief());
    }
}

// ---- Look-ups

AppDialogSetHandle DialogUsageManager::findAppDialogSet(const DialogSetId& id) {
    const DialogSet* const set = mCore->findSet(id);
    return set ? set->app().getHandle() : AppDialogSetHandle();
}

// Goes down in two steps, from the set to the dialog with that remote tag. A miss in either one
// gives an invalid handle, as does a dialog without a call.
InviteSessionHandle DialogUsageManager::findSession(const DialogId& id) {
    const DialogSet* const set = mCore->findSet(id.set);
    Dialog* const dialog = set ? set->findDialog(id.remoteTag) : nullptr;
    return dialog ? dialog->app().inviteSession() : InviteSessionHandle();
}

std::pair<InviteSessionHandle, int> DialogUsageManager::findSession(const CallIdValue& header) {
    // To-tag is ours in what a peer sends: RFC 3891 3. Target-Dialog has other names for the tags,
    // and peers differ in whose side they take.
    const bool isTarget = header.hasParam("local-tag");
    // For Replaces and Join, to-tag=a and from-tag=b make a our tag and b theirs. In
    // Target-Dialog, local-tag is first taken as the sender's own, so local-tag=a and remote-tag=b
    // make b ours.
    const Data ours = header.param(isTarget ? "remote-tag" : "to-tag");
    const Data theirs = header.param(isTarget ? "local-tag" : "from-tag");
    auto session = findSession(DialogId(header.value(), ours, theirs));
    // Second try with the tags exchanged, for peers that write Target-Dialog from our side.
    // Replaces and Join get none, as their meaning is fixed.
    if (isTarget && !session.isValid()) {
        session = findSession(DialogId(header.value(), theirs, ours));
    }
    // The order decides the code. No session gives 481; one that has ended gives 603, even with
    // early-only; only a live and connected one can fail early-only with 486. The last two give
    // back an empty handle, so a valid handle and code 0 go together.
    if (!session.isValid()) return {session, 481};
    if (session->isTerminated()) return {{}, 603};
    if (header.hasParam("early-only") && session->isConnected()) return {{}, 486};
    return {session, 0};
}

// ---- Set-up

SipStack& DialogUsageManager::stack() const {
    // Throws DumException once the stack has gone.
    return mCore->stack();
}
std::shared_ptr<MasterProfile> DialogUsageManager::getMasterProfile() const {
    return mCore->masterProfile;
}
// Dialog sets keep the profile they were made with. The new one counts for later sets that name
// none, and at once wherever the core reads masterProfile itself, as in the checks on incoming
// requests and the decorator for responses.
void DialogUsageManager::setMasterProfile(std::shared_ptr<MasterProfile> profile) {
    mCore->masterProfile = std::move(profile);
}
void DialogUsageManager::setClientAuthManager(std::unique_ptr<ClientAuthManager> manager) {
    mCore->auth = std::move(manager);
}
void DialogUsageManager::setAppDialogSetFactory(std::unique_ptr<AppDialogSetFactory> factory) {
    mCore->factory = std::move(factory);
}
void DialogUsageManager::setKeepAliveManager(std::unique_ptr<KeepAliveManager> manager) {
    mCore->keepAlive = std::move(manager);
    // The manager needs the way back to this object, so it has to be told before it is of use.
    // Null takes the old manager away and puts none in its place.
    if (mCore->keepAlive) mCore->keepAlive->setDialogUsageManager(this);
}
void DialogUsageManager::setRedirectHandler(RedirectHandler* handler) {
    mCore->handlers.redirections = handler;
}
void DialogUsageManager::setDialogSetHandler(DialogSetHandler* handler) {
    mCore->handlers.dialogSets = handler;
}
void DialogUsageManager::setDialogDnsResultHandler(DialogDnsResultHandler* handler) {
    mCore->handlers.dnsResults = handler;
}
void DialogUsageManager::setClientRegistrationHandler(ClientRegistrationHandler* handler) {
    mCore->handlers.registrations = handler;
}
void DialogUsageManager::setServerPagerMessageHandler(ServerPagerMessageHandler* handler) {
    mCore->handlers.serverPager = handler;
}
void DialogUsageManager::setClientPagerMessageHandler(ClientPagerMessageHandler* handler) {
    mCore->handlers.clientPager = handler;
}
// Changes only the built-in selector allCalls. The pointer handlers.calls is another matter, so a
// selector set from outside stays in force.
void DialogUsageManager::setInviteSessionHandler(InviteSessionHandler* handler) {
    mCore->handlers.allCalls.setHandler(handler);
}
void DialogUsageManager::setInviteSessionHandlerSelector(InviteSessionHandlerSelector* selector) {
    mCore->handlers.calls = selector;
}
void DialogUsageManager::addClientSubscriptionHandler(const Data& event,
                                                      ClientSubscriptionHandler* handler) {
    mCore->handlers.clientSubscriptions[event] = handler;
}
// DumCore::objection looks for the event here and answers 489 to a SUBSCRIBE whose event has no
// entry. A second handler for the same event replaces the first.
void DialogUsageManager::addServerSubscriptionHandler(const Data& event,
                                                      ServerSubscriptionHandler* handler) {
    mCore->handlers.serverSubscriptions[event] = handler;
}
void DialogUsageManager::addClientPublicationHandler(const Data& event,
                                                     ClientPublicationHandler* handler) {
    mCore->handlers.publications[event] = handler;
}

void DialogUsageManager::addOutOfDialogHandler(MethodTypes method, OutOfDialogHandler* handler,
                                               bool atBack) {
    auto& handlers = mCore->handlers.outOfDialog[method];
    // Each handler stands in the list once. With A and B there, adding A at the back gives B, A,
    // and not A, B, A. Erasing has to come before begin() or end() is taken, as it invalidates
    // iterators.
    std::erase(handlers, handler);
    handlers.insert(atBack ? handlers.end() : handlers.begin(), handler);
}

void DialogUsageManager::removeOutOfDialogHandler(MethodTypes method, OutOfDialogHandler* handler) {
    std::erase(mCore->handlers.outOfDialog[method], handler);
}

bool DialogUsageManager::hasOutOfDialogHandler(MethodTypes method,
                                               OutOfDialogHandler* handler) const {
    const auto& handlers = mCore->handlers.outOfDialog[method];
    return std::find(handlers.begin(), handlers.end(), handler) != handlers.end();
}

// Features run in the order they were added, and each sees the message as the one before left it.
void DialogUsageManager::addIncomingFeature(std::shared_ptr<DumFeature> feature) {
    mCore->handlers.incoming.push_back(std::move(feature));
}
void DialogUsageManager::addOutgoingFeature(std::shared_ptr<DumFeature> feature) {
    mCore->handlers.outgoing.push_back(std::move(feature));
}

// Takes the way through the queue, so the command runs in a later process() and not in the middle
// of the message that the feature is looking at.
void DumFeature::postCommand(std::unique_ptr<DumCommand> command) {
    mDum.post(std::move(command));
}

// ---- The end

void DialogUsageManager::stopRegistration() {
    LOG_AT(Info, Subsystem::RESIP,
           "DialogUsageManager::stopRegistration() have " << mCore->sets().size() << " dialogs");
    for (const auto& [id, set] : mCore->sets()) {
        LOG_AT(Debug, Subsystem::RESIP, "DialogUsageManager::stopRegistration() DialgSetId:" << id);
        // Gives the first unfinished registration of the set, or null. Sets of calls and
        // subscriptions are passed over, and so are registrations that have finished.
        auto* registration = set->usage<ClientRegistration>();
        if (!registration) continue;
        LOG_AT(Info, Subsystem::RESIP,
               "DialogUsageManager::stopRegistration() DialgSetId:" << id
                                                                    << " is a registration dialog");
        registration->stop();
    }
}

// Returns before the usages have gone. The handler is called from a later process(), so the
// application has to go on calling that.
void DialogUsageManager::shutdown(DumShutdownHandler* handler) {
    mCore->beginShutdown(handler);
}

// The handler has no name here because it is not called: everything has gone when this returns.
// From then on the make methods throw.
void DialogUsageManager::forceShutdown(DumShutdownHandler*) {
    mCore->dropEverything();
}

}  // namespace resip
