/*
 * Routes messages between the stack, the usages and the application's handlers. dispatch takes one
 * message and sorts it by type: a response goes to the usage that waits for it, unless a
 * challenge, a redirection or a repeat is settled here first; a request goes to the usage that
 * claims it or to a new one. mRequests ties transactions to usages in both directions. A dialog
 * set that may be over is only noted during this work, and sweep frees it after the message, so
 * callbacks can go on using the set they are about.
 */
#include "DumCore.h"

#include <algorithm>

#include "ClientAuthManager.h"
#include "KeepAliveManager.h"
#include "Refusals.h"
#include "Requests.h"
#include "ServerProbe.h"
#include "UnwantedAnswer.h"
#include "UsageFactory.h"
#include "base/Log.h"
#include "base/Random.h"
#include "sip/message/Responses.h"
#include "sip/transaction/DnsResultDataMessage.h"

namespace resip {
namespace {

/// Does nothing itself: after every message the core lets go of what is over.
class Sweep final : public DumCommand {
    void executeCommand() override {}
    std::ostream& encodeBrief(std::ostream& out) const override { return out << "Sweep"; }
};

Data newBranch() {
    // The prefix marks the branch as unique by the rules of RFC 3261, so that peers may match
    // transactions by it.
    return "z9hG4bK" + Random::randomHex(8);
}

/// A phone that has crashed stays registered for a while, and another one may get its port: that of
/// a colleague, where many share a machine. The name alone does not tell: providers put the number
/// that was dialled there.
bool isForOneBeforeUs(const SipMessage& request, const MasterProfile& profile) {
    constexpr const char* kMark = "rinstance";
    const Uri& called = request.header(h_RequestLine).uri();
    // All three have to hold. If we are alice with rinstance x1, a request for bob with rinstance
    // x2 is for somebody else, and objection answers 404. One for alice with x2 passes, and so
    // does one for bob without the mark.
    return called.hasParam(kMark) && called.param(kMark) != profile.getFixedRinstance() &&
           called.user() != profile.getDefaultFrom().uri().user();
}

}  // namespace

DumCore::DumCore(DialogUsageManager& dum, SipStack& stack) : mDum(dum), mStack(&stack) {}

DumCore::~DumCore() {
    // Done by hand while the other members still exist: the destructor of a DialogSet asks the
    // core whether it is shut down.
    mSets.clear();
}

SipStack& DumCore::stack() const {
    if (!mStack) throw DumException("the SIP stack has gone");
    return *mStack;
}

DialogSet* DumCore::findSet(const DialogSetId& id) const {
    const auto entry = mSets.find(id);
    return entry == mSets.end() ? nullptr : entry->second.get();
}

DialogSet& DumCore::makeDialogSet(AppDialogSet* app, std::shared_ptr<UserProfile> profile) {
    // Has to come before ownership is taken. This object belongs to its set already, and a second
    // owner would delete it again.
    if (app && app->mSet) throw DumException("this dialog set has a request already");
    std::unique_ptr<AppDialogSet> owned(app ? app : new AppDialogSet(mDum));  // whatever happens
    if (mState != State::Running) throw DumException("the dialog layer is shutting down");
    // Called for its exception alone: without a stack no set is made.
    stack();
    return addDialogSet(std::move(owned), profile ? std::move(profile) : masterProfile);
}

DialogSet& DumCore::addDialogSet(std::unique_ptr<AppDialogSet> app,
                                 std::shared_ptr<UserProfile> profile) {
    const DialogSetId id(Random::cryptoHex(16), Random::randomHex(4));
    auto& set = mSets[id];
    set = std::make_unique<DialogSet>(*this, id, std::move(app), std::move(profile));
    return *set;
}

// ---- For usages

void DumCore::sendRequest(const std::shared_ptr<SipMessage>& request, Usage& owner) {
    // Fetched first, so that a missing stack throws before the request is changed or entered in
    // mRequests.
    SipStack& stack = this->stack();
    const UserProfile& profile = *owner.dialogSet().profile();
    Via& via = request->header(h_Vias).front();
    // A CANCEL has to carry the branch of the INVITE it is for, or the peer cannot match the two.
    if (request->method() != CANCEL) via.setBranch(newBranch());
    if (profile.getRportEnabled()) via.setFlag("rport");
    if (auto decorator = profile.getOutboundDecorator()) request->setOutboundDecorator(decorator);
    if (auth) auth->addCredentials(profile, *request);

    // No response comes to an ACK, so there is nothing to wait for.
    if (request->method() != ACK) mRequests.add(*request, owner);
    // Features change this copy only. A request that sendAgain repeats goes through them afresh
    // and does not carry their changes twice.
    auto sent = std::make_unique<SipMessage>(*request);
    for (const auto& feature : handlers.outgoing) feature->process(sent.get());
    stack.send(std::move(sent), &mDum);
}

void DumCore::sendResponse(const std::shared_ptr<SipMessage>& response) {
    SipStack& stack = this->stack();
    // A 180 leaves the request open; from 200 on it counts as answered.
    if (response->header(h_StatusLine).statusCode() >= 200) {
        mRequests.onAnswered(response->getTransactionId());
    }
    const auto decorator = masterProfile->getOutboundDecorator();
    if (!decorator && handlers.outgoing.empty()) return stack.respond(*response);
    // What they change is for this one time.
    auto sent = std::make_unique<SipMessage>(*response);
    sent->setOutboundDecorator(decorator);
    for (const auto& feature : handlers.outgoing) feature->process(sent.get());
    stack.send(std::move(sent), &mDum);
}

void DumCore::addRinging(const ServerInviteSessionHandle& call, const SipMessage& invite) {
    // Without an auth manager no server is known, and the call goes to mRinging.
    const bool isOfServer = auth && auth->isOurServer(invite.getSource().addressText());
    (isOfServer ? mRingingThroughServer : mRinging).add(call, invite);
}

// Without a stack the message is dropped in silence, where sendRequest would throw.
void DumCore::postLater(std::unique_ptr<Message> message, std::uint32_t ms) {
    if (mStack) mStack->postMS(std::move(message), ms, &mDum);
}

void DumCore::mayBeOver(DialogSet& set) {
    // Has to be read before the insert, which makes the second half true. While dispatching, a
    // sweep follows anyway; with other ids waiting, one was arranged for them. Only otherwise does
    // a message have to be posted to bring one about.
    const bool isSweepDue = mIsDispatching || !mMayBeOver.empty();
    mMayBeOver.insert(set.id());
    if (!isSweepDue) mDum.post(std::make_unique<Sweep>());
}

Usage* DumCore::ownerOf(const SipMessage& message) const {
    if (message.isResponse()) return mRequests.whoAnswers(message.getTransactionId());
    const DialogSet* const set = findSet(DialogSetId(message));
    if (!set) return nullptr;
    const auto& usages = set->usages();
    const auto owner = std::find_if(usages.begin(), usages.end(), [&](const auto& usage) {
        // Finished usages stay in the set until the next sweep, so they have to be passed over.
        return !usage->isFinished() && usage->isMaking(message);
    });
    return owner == usages.end() ? nullptr : owner->get();
}

std::shared_ptr<const SipMessage> DumCore::requestFor(const SipMessage& response) const {
    const OpenRequests::Sent* const sent = mRequests.find(response);
    return sent ? sent->request : nullptr;
}

// ---- Messages

void DumCore::dispatch(Message& message) {
    mIsDispatching = true;
    // The refusal is an attempt of its own, because a message broken enough to make handle throw
    // may make the building of its answer throw too.
    if (!attempt([&] { handle(message); })) attempt([&] { refuseIllegal(message); });
    // Cleared before the sweep: a set noted by a destructor in there then posts a Sweep of its own
    // and is not left lying.
    mIsDispatching = false;
    sweep();
}

bool DumCore::attempt(const std::function<void()>& step) {
    try {
        step();
        return true;
    } catch (const BaseException& error) {
        LOG_AT(Warning, Subsystem::RESIP, "Illegal message rejected: " << error);
        return false;
    }
}

/// Whoever sent it shall not wait for an answer that will not come.
void DumCore::refuseIllegal(const Message& message) {
    const auto* request = dynamic_cast<const SipMessage*>(&message);
    if (!request || !request->isRequest() || !mStack) return;
    if (request->method() == ACK || request->method() == CANCEL) return;
    // Looked up before sending, because the 400 is a final answer and settles this transaction in
    // mRequests. The usage then learns that its own answer would come too late.
    Usage* const owner = mRequests.whoAnswers(request->getTransactionId());
    sendResponse(makeResponse(*request, 400));
    if (owner) owner->onAnswerTooLate(request->getTransactionId());
}

void DumCore::handle(Message& message) {
    if (auto* command = dynamic_cast<DumCommand*>(&message)) {
        command->executeCommand();
    } else if (const auto* result = dynamic_cast<DnsResultDataMessage*>(&message)) {
        if (handlers.dnsResults) handlers.dnsResults->onDnsResult(*result);
    } else if (const auto* ended = dynamic_cast<TransactionTerminated*>(&message)) {
        onTransactionTerminated(*ended);
    } else if (const auto* closed = dynamic_cast<ConnectionTerminated*>(&message)) {
        for (const auto& [id, set] : mSets) {
            // A call that ends before anybody has rung adds a usage that tells of it.
            for (std::size_t i = 0; i < set->usages().size(); ++i) {
                Usage& usage = *set->usages()[i];
                if (!usage.isFinished()) usage.onConnectionTerminated(closed->flow());
            }
        }
    } else if (const auto* pong = dynamic_cast<KeepAlivePong*>(&message)) {
        if (keepAlive) keepAlive->receivedPong(pong->flow());
    } else if (auto* sip = dynamic_cast<SipMessage*>(&message)) {
        if (sip->isResponse()) {
            // Responses meet the incoming features later, in onResponse, when challenges and
            // repeats have been dealt with.
            onResponse(*sip);
        } else {
            for (const auto& feature : handlers.incoming) feature->process(sip);
            onRequest(*sip);
        }
    }
}

void DumCore::onTransactionTerminated(const TransactionTerminated& ended) {
    const Data& id = ended.getTransactionId();
    if (ended.isClientTransaction()) return mRequests.onClientTerminated(id);
    if (Usage* const owner = mRequests.onServerTerminated(id)) owner->onAnswerTooLate(id);
}

void DumCore::sweep() {
    // Taken out first: what an application does in its destructors may begin something new.
    std::vector<std::unique_ptr<DialogSet>> ended;
    // Takes the whole list, so ids noted during the loop go into a fresh one and wait for the next
    // sweep.
    for (const DialogSetId& id : std::exchange(mMayBeOver, {})) {
        const auto entry = mSets.find(id);
        // The set may have gone since it was noted. One that still has usages stays, but has by
        // now let go of those that are over.
        if (entry == mSets.end() || !entry->second->sweep()) continue;
        mRedirections.erase(id);
        if (auth) auth->clearState(id);
        ended.push_back(std::move(entry->second));
        mSets.erase(entry);
    }
    ended.clear();
    if (mState != State::ShuttingDown || !mSets.empty()) return;
    mState = State::ShutDown;
    // The last step, and sweep is the last step of dispatch: the handler may delete the manager
    // and this core with it, so no member may be touched afterwards. The pointer is taken out
    // first for the same reason.
    if (auto* handler = std::exchange(mShutdownHandler, nullptr)) handler->onDumCanBeDeleted();
}

// ---- Responses

void DumCore::onResponse(SipMessage& response) {
    const OpenRequests::Sent* const open = mRequests.find(response);
    if (!open) return onLateResponse(response);
    const OpenRequests::Sent outstanding = *open;  // it may go meanwhile
    const int code = response.header(h_StatusLine).statusCode();
    // Without a To tag the request was sent outside a dialog, so this answers the first request of
    // its set.
    const bool isFirst = !outstanding.request->header(h_To).hasParam("tag");
    const bool isChallenge = code == 401 || code == 407;
    const bool mayRepeat = outstanding.owner->mayRepeatRequest();
    // Where this returns true the usage hears nothing of the response. Where it returns false a
    // 401 or 407 goes on down and reaches the usage as a plain failure.
    if (isChallenge && mayRepeat && answerChallenge(outstanding, response)) return;
    if (code == 500 && mayRepeat && repeatOvertaken(outstanding, response)) return;
    // Only what came over the network tells something of the server; an answer that the stack made
    // up itself does not.
    if (auth && code >= 200 && !isChallenge && response.isFromWire()) {
        auth->noteAnswer(*outstanding.request, code);
    }
    if (isFirst) outstanding.owner->dialogSet().noteResponseTime(response, false);
    // Takes in 4xx and above as well, because a target that fails makes way for the next one of an
    // earlier 3xx.
    if (isFirst && mayRepeat && code >= 300 && followRedirection(outstanding, response)) return;
    if (isFirst && code >= 200) mRedirections.erase(outstanding.owner->dialogSet().id());
    // Features judge answers, and one of a publication that is still coming is none.
    if (code >= 200 || response.method() != PUBLISH) {
        for (const auto& feature : handlers.incoming) feature->process(&response);
    }
    if (code >= 200) mRequests.onFinalResponse(response);
    outstanding.owner->onResponse(response);
}

/// Another place may answer a call whose usages have gone: a fork, or one that the CANCEL missed.
void DumCore::onLateResponse(const SipMessage& response) {
    const auto caller = mRequests.pastCaller(response);
    const int code = response.header(h_StatusLine).statusCode();
    const bool isAnswer = response.method() == INVITE && code >= 200 && code < 300;
    // A late 2xx to an INVITE means that the peer believes in a call, which has to be hung up.
    // Other late answers are only logged.
    if (!isAnswer || !caller || isShutDown()) {
        LOG_AT(Debug, Subsystem::RESIP, "nobody waits for " << response);
        return;
    }
    const DialogSetId id(response);
    auto& set = mSets[id];
    if (!set) {
        set = std::make_unique<DialogSet>(*this, id, std::make_unique<AppDialogSet>(mDum), caller);
        // Noted at once, so that the set goes with the coming sweep if hangUp leaves no usage in
        // it.
        mayBeOver(*set);
    }
    UnwantedAnswer::hangUp(*set, response);
}

void DumCore::sendAgain(const OpenRequests::Sent& outstanding,
                        const std::shared_ptr<SipMessage>& request) {
    // Others may have gone out in the same dialog meanwhile.
    Dialog* const dialog =
        outstanding.owner->dialogSet().findDialog(request->header(h_To).param("tag"));
    // Outside a dialog CSeq 1 becomes 2. Inside one the dialog's own count goes on: if 5 went out
    // last, a repeated 3 does not become 4, which the peer has seen already.
    const std::uint32_t sequence =
        dialog ? dialog->nextSequence() : request->header(h_CSeq).sequence() + 1;
    request->header(h_CSeq) = CSeq(sequence, request->header(h_RequestLine).methodText());
    // The old entry goes before sendRequest makes the new one, so that what still comes for the
    // old transaction does not reach the usage as an answer to this request.
    mRequests.remove(*outstanding.request);
    sendRequest(request, *outstanding.owner);
    outstanding.owner->onRequestRepeated(request);
}

bool DumCore::answerChallenge(const OpenRequests::Sent& outstanding, const SipMessage& response) {
    DialogSet& set = outstanding.owner->dialogSet();
    // Works on a copy, so that the request on record stays as it was when no credentials fit.
    auto request = std::make_shared<SipMessage>(*outstanding.request);
    if (!auth) return false;
    const auto advice = auth->judge(set, *request, response);
    if (advice == ClientAuthManager::Advice::Probe) {
        // Also while the dialog layer ends: calls do so now.
        DialogSet& probe = addDialogSet(std::make_unique<AppDialogSet>(mDum), set.profile());
        mayBeOver(probe);
        probe.addUsage<ServerProbe>(*request, response);
        // Returns true without a repeat: the challenged request is put on hold, and its usage is
        // not told of a failure.
        mRequests.hold(response);
        return true;
    }
    if (advice == ClientAuthManager::Advice::Ignore ||
        !auth->handle(*set.profile(), *request, response)) {
        return false;
    }
    LOG_AT(Debug, Subsystem::RESIP, "about to re-send request with digest credentials");
    set.noteResponseTime(response, true);
    sendAgain(outstanding, request);
    return true;
}

bool DumCore::followRedirection(const OpenRequests::Sent& outstanding, const SipMessage& response) {
    if (!handlers.redirections) return false;
    DialogSet& set = outstanding.owner->dialogSet();
    Redirection& redirection = mRedirections[set.id()];
    // Only a 3xx brings new targets. After a 302 that names B and C, B is tried; if B answers 486,
    // C is next; if C answers 486 too, no target is left, and the usage gets that last 486.
    if (response.header(h_StatusLine).statusCode() < 400) {
        handlers.redirections->onRedirectReceived(set.app().getHandle(), response);
        outstanding.owner->onRedirected(response);
        redirection.take(response);
    }
    while (const auto target = redirection.next()) {
        auto request = std::make_shared<SipMessage>(*outstanding.request);
        Uri uri = target->uri();
        uri.clearEmbeddedHeaders();  // RFC 3261 19.1.1: neither may stand in a request line
        uri.removeParam("method");
        request->header(h_RequestLine).setUri(uri);
        chooseFirstHop(*request, *set.profile());
        // False passes over this target, and the loop takes the next.
        if (!handlers.redirections->onTryingNextTarget(set.app().getHandle(), *request, *target)) {
            continue;
        }
        sendAgain(outstanding, request);
        return true;
    }
    mRedirections.erase(set.id());
    return false;
}

/// RFC 3261 12.2.2 has peers refuse a request that got lost and comes after a later one. Only once:
/// those that refuse everything would have two requests overtake each other for ever.
bool DumCore::repeatOvertaken(const OpenRequests::Sent& outstanding, const SipMessage& response) {
    const SipMessage& request = *outstanding.request;
    const Dialog* const dialog =
        outstanding.owner->dialogSet().findDialog(request.header(h_To).param("tag"));
    // A 500 is taken for overtaking only if something later went out in the same dialog. If 4 was
    // lost and 5 arrived, the resent 4 gets a 500 and goes out again as 6.
    if (!dialog || !dialog->hasSentAfter(request)) return false;
    // With Retry-After the peer asks for patience, which an immediate repeat would ignore.
    if (outstanding.isRepeated || response.exists(h_RetryAfter)) return false;
    const auto again = std::make_shared<SipMessage>(request);
    sendAgain(outstanding, again);
    // Has to follow sendAgain, which enters the new request in mRequests. The mark is on that
    // entry, so a second 500 goes to the usage.
    mRequests.noteRepeated(*again);
    return true;
}

// ---- Requests

void DumCore::respond(const SipMessage& request, int statusCode) {
    if (request.method() == ACK) return;
    std::shared_ptr<SipMessage> response = makeResponse(request, statusCode);
    if (statusCode == 405 || statusCode == 200)
        addCapabilities(*response, *masterProfile, *masterProfile);
    explainRefusal(*response, request, *masterProfile);
    sendResponse(response);
}

void DumCore::onRequest(const SipMessage& request) {
    // Asked first: a CANCEL has the To of its INVITE, often without a tag, and would otherwise
    // pass for a first request.
    if (request.method() == CANCEL) return onCancel(request);
    if (request.header(h_To).hasParam("tag")) return onRequestInDialog(request);
    onFirstRequest(request);
}

void DumCore::onCancel(const SipMessage& request) {
    // A CANCEL has the branch of the request it is for, so its transaction id leads to the usage
    // that is to answer that one.
    Usage* const owner = mRequests.whoAnswers(request.getTransactionId());
    if (!owner) return respond(request, 481);
    std::shared_ptr<SipMessage> response = makeResponse(request, 200);
    // Goes past sendResponse on purpose. There the 200 would mark the INVITE, which has the same
    // transaction id, as answered, and the usage still has to answer it.
    stack().send(std::make_unique<SipMessage>(*response), &mDum);
    owner->onCancel(request);
}

void DumCore::onRequestInDialog(const SipMessage& request) {
    const DialogId id(request);
    DialogSet* const set = findSet(id.set);
    if (!set) return respond(request, 481);
    Dialog* const dialog = set->findDialog(id.remoteTag);
    if (dialog && !dialog->acceptSequence(request)) return respond(request, 500);
    for (const auto& usage : set->usages()) {
        if (usage->isFinished() || !usage->claims(request)) continue;
        if (request.method() != ACK) expectAnswer(request, *usage);
        // Leaves the loop at once, because onRequest may add a usage and so invalidate the
        // iterators.
        return usage->onRequest(request);
    }
    const bool beginsAnother = request.method() == SUBSCRIBE || request.method() == REFER ||
                               (request.method() == MESSAGE && handlers.serverPager);
    if (dialog && beginsAnother) {
        if (mState != State::Running) return respond(request, 480);
        // Only requests that would begin a usage are put to these checks; those that a usage
        // claims have gone to it above.
        if (const int code = objection(request)) return respond(request, code);
        return beginUsage(*set, request);  // RFC 5057: another usage of this dialog
    }
    const bool knownMethod =
        request.method() == NOTIFY || masterProfile->isMethodSupported(request.method());
    // An OPTIONS gets 200. A BYE that no usage claims gets 481 if the profile supports the method,
    // and 405 if not. NOTIFY counts as known whatever the profile says.
    respond(request, request.method() == OPTIONS ? 200 : knownMethod ? 481 : 405);
}

// Gives the status code of the first check that fails, or 0. The order matters where several
// would: an unsupported method with a foreign scheme gets 405, not 416. The application's factory
// comes last and is asked only about requests that passed the rest.
int DumCore::objection(const SipMessage& request) {
    if (!masterProfile->isMethodSupported(request.method())) return 405;
    const std::string_view scheme = request.header(h_RequestLine).uri().scheme();
    if (scheme != "sip" && scheme != "sips" && scheme != "tel") return 416;
    if (isForOneBeforeUs(request, *masterProfile)) return 404;
    if (mRequests.isMerged(request)) return 482;
    if (!unsupportedTags(request, *masterProfile).empty()) return 420;
    if (request.method() == SUBSCRIBE) {
        const bool known =
            request.isWellFormed(h_Event) &&
            handlers.serverSubscriptions.contains(Data(request.header(h_Event).value()));
        if (!known) return 489;
    }
    if (const int code = objectionToBody(request, *masterProfile)) return code;
    return factory ? factory->objection(request) : 0;
}

std::unique_ptr<AppDialogSet> DumCore::appFor(const SipMessage& request) {
    if (!factory) return std::make_unique<AppDialogSet>(mDum);
    auto app = factory->createAppDialogSet(mDum, request);
    const bool anybodys = request.method() == NOTIFY || request.method() == OPTIONS;
    // A factory may decline with null, which onFirstRequest answers with 500. NOTIFY and OPTIONS
    // get a plain set instead, so that beginUsage can still choose their answer.
    if (!app && anybodys) return std::make_unique<AppDialogSet>(mDum);
    return app;
}

void DumCore::onFirstRequest(const SipMessage& request) {
    // An ACK without a To tag belongs to no dialog here, and no response to it is allowed.
    if (request.method() == ACK) return;
    if (mState != State::Running) {
        if (request.method() == INVITE && masterProfile->getIgnoreInviteWhileShuttingDown()) {
            LOG_AT(Info, Subsystem::RESIP, "DUM shutting down, ignoring INVITE.");
            // Whoever takes over this address, soon perhaps, answers the next copy.
            return stack().ignore(request);
        }
        return respond(request, 480);
    }
    if (const int code = objection(request)) return respond(request, code);
    auto app = appFor(request);
    if (!app) {
        LOG_AT(Err, Subsystem::RESIP, "createAppDialogSet returned NULL");
        return respond(request, 500);
    }
    auto profile = app->selectUASUserProfile(request);
    // The Call-ID is the peer's and the tag is ours and new, so two first requests with one
    // Call-ID get sets of their own.
    const DialogSetId id(request.header(h_CallID).value(), Random::randomHex(4));
    auto& set = mSets[id];
    set = std::make_unique<DialogSet>(*this, id, std::move(app),
                                      profile ? std::move(profile) : masterProfile);
    // One Via is the sender's own. With two, a proxy has passed the request on for somebody behind
    // it.
    set->beginner = request.header(h_Vias).size() > 1 ? DialogSet::Beginner::SomebodyBehindIt
                                                      : DialogSet::Beginner::Sender;
    // Noted before the usage is made: if that yields none or throws, the sweep after this message
    // takes the empty set away.
    mayBeOver(*set);
    beginUsage(*set, request);
}

void DumCore::beginUsage(DialogSet& set, const SipMessage& request) {
    Usage* const usage = makeServerUsage(set, request);
    if (!usage)
        return respond(request, request.method() == OPTIONS  ? 200
                                : request.method() == NOTIFY ? 481
                                                             : 405);
    // Both entries have to be made before onRequest, in which the usage may answer already:
    // sendResponse reports a final answer to mRequests.
    mRequests.begin(request, *usage);
    expectAnswer(request, *usage);
    usage->onRequest(request);
}

// ---- The end

void DumCore::beginShutdown(DumShutdownHandler* handler) {
    // A second call changes nothing, and its handler is not kept.
    if (mState != State::Running) return;
    // Set before the usages end, so that an application that wants to begin something in their
    // callbacks gets an exception from makeDialogSet.
    mState = State::ShuttingDown;
    mShutdownHandler = handler;
    for (const auto& [id, set] : mSets) set->end();
    mDum.post(std::make_unique<Sweep>());  // when there was nothing to end
}

void DumCore::dropEverything() {
    // Comes first, because the destructors of the sets read it and pass it on to the application's
    // side as mDeletedByShutdown. It also keeps sweep from calling a shutdown handler later.
    mState = State::ShutDown;
    mShutdownHandler = nullptr;
    std::exchange(mSets, {}).clear();  // their destructors may look for one another
}

}  // namespace resip
