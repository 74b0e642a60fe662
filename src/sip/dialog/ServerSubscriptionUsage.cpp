/*
 * Runs a subscription from its first request to its last NOTIFY. A request waits in mRequest until
 * sendAnswer() sends a final response: a 2xx leads to Accepted and starts the expiry timer, a
 * refusal of the first request leads to Ended. NOTIFYs go out one at a time, mOpen being under way
 * and mWaiting next, and onResponse() moves the queue on. A terminated NOTIFY leads to Ending, and
 * its final response to terminate(). Handlers may send or end from within a callback, so the state
 * is checked again after those that are followed by more work.
 */
#include "ServerSubscriptionUsage.h"

#include "DumCore.h"
#include "SubscriptionRules.h"
#include "base/Clock.h"
#include "sip/message/Responses.h"
#include "sip/message/SipFragContents.h"

namespace resip {
namespace {

/// Longer than a phone rings: by then the sender of a REFER has heard what became of it.
constexpr std::uint32_t kReferSeconds = 300;

const char* reasonText(SubscriptionEnd reason) {
    switch (reason) {
        case SubscriptionEnd::NoResource:
            return "noresource";
        case SubscriptionEnd::Deactivated:
            return "deactivated";
        case SubscriptionEnd::Probation:
            return "probation";
        case SubscriptionEnd::Rejected:
            return "rejected";
        case SubscriptionEnd::Timeout:
            return "timeout";
        case SubscriptionEnd::Giveup:
            return "giveup";
        case SubscriptionEnd::Invariant:
            return "invariant";
        case SubscriptionEnd::NoReason:
            break;
    }
    return "";
}

bool saysTerminated(const SipMessage& notify) {
    return notify.header(h_SubscriptionState) == "terminated";
}

SipFragContents progressOf(int statusCode) {
    SipFragContents progress;
    progress.message().header(h_StatusLine).setStatusCode(statusCode);
    progress.message().header(h_StatusLine).setReason(reasonPhrase(statusCode));
    return progress;
}

}  // namespace

ServerSubscriptionUsage::ServerSubscriptionUsage(DialogSet& set, const SipMessage& request)
    : UsageOf(set),
      mDialog(set.dialogFor(request)),
      mEvent(request.method() == REFER ? Data("refer") : Data(request.header(h_Event).value())),
      mRequest(std::make_unique<SipMessage>(request)) {
    // The CSeq number keeps several REFERs in one dialog apart: one sent with CSeq 7 gets a
    // subscription with the id "7".
    mEventId = request.method() == REFER ? Data(std::to_string(request.header(h_CSeq).sequence()))
                                         : request.header(h_Event).param("id");
    if (isRefer()) mExpires = kReferSeconds;
    core().expectAnswer(request, *this);
}

ServerSubscriptionHandler* ServerSubscriptionUsage::handler() const {
    // Null when no handler is installed for this event, so callers check before they use it.
    return InstalledHandlers::find(core().handlers.serverSubscriptions, mEvent);
}

// ---- Requests of the subscriber

bool ServerSubscriptionUsage::claims(const SipMessage& request) const {
    if (request.method() != SUBSCRIBE || !request.isWellFormed(h_Event)) return false;
    const TokenValue& event = request.header(h_Event);
    if (event.value() != std::string_view(mEvent)) return false;
    if (mDialog.id().remoteTag != request.header(h_From).param("tag")) return false;
    // A SUBSCRIBE without an id still matches the subscription of a REFER; with one, it must be
    // the right one.
    return event.param("id") == mEventId || (isRefer() && !event.hasParam("id"));
}

void ServerSubscriptionUsage::onRequest(const SipMessage& request) {
    if (mState == State::Accepted) return onSubscribeAgain(request);
    // The constructor has stored the first request, and the transaction id tells it from a later
    // one. While the first is unanswered another gets 500, and once the subscription is ending or
    // has ended, 481.
    const bool isFirst = mRequest && mRequest->getTransactionId() == request.getTransactionId();
    if (!isFirst) {
        // This goes past sendAnswer(), which would take the response for the answer to mRequest
        // and let go of it.
        return sendResponse(mDialog.makeResponse(request, mState == State::Asked ? 500 : 481));
    }
    auto* handler = this->handler();
    if (!handler) return refuse(mDialog.makeResponse(request, 489));
    if (request.method() == REFER) {
        return handler->onNewSubscriptionFromRefer(handle(), request);
    }
    // RFC 3515 2.4.4: only a REFER begins one of these.
    if (isRefer()) return refuse(mDialog.makeResponse(request, 403));
    if (!refuseExpires(request)) handler->onNewSubscription(handle(), request);
}

// Settles mExpires; both callers have made sure that there is a handler. With a minimum of 60 and
// a maximum of 3600, a request for 30 seconds gets 423 with Min-Expires 60, and one for 7200 is
// cut to 3600. Zero passes the minimum, since it asks for the end and not for a short
// subscription.
bool ServerSubscriptionUsage::refuseExpires(const SipMessage& subscribe) {
    const ServerSubscriptionHandler& handler = *this->handler();
    if (subscribe.isWellFormed(h_Expires)) {
        mExpires = subscribe.header(h_Expires).number();
    } else if (!handler.defaultExpires(mExpires)) {
        refuse(mDialog.makeResponse(subscribe, 400));
        return true;
    }
    std::uint32_t limit = 0;
    if (mExpires && handler.minExpires(limit) && mExpires < limit) {
        const auto response = mDialog.makeResponse(subscribe, 423);
        response->header(h_MinExpires).setNumber(limit);
        refuse(response);
        return true;
    }
    if (handler.maxExpires(limit)) mExpires = std::min(mExpires, limit);
    return false;
}

/// Without the application: it never hears of a subscription that begins like this.
void ServerSubscriptionUsage::refuse(const std::shared_ptr<SipMessage>& response) {
    sendAnswer(response);
    // leave() and not terminate(), so no onTerminated() follows. A refused refresh does not get
    // here: the state is still Accepted, and the subscription runs on.
    if (mState == State::Ended) leave();
}

void ServerSubscriptionUsage::onSubscribeAgain(const SipMessage& subscribe) {
    if (mRequest) answer(500);  // the subscriber no longer waits for that one
    mRequest = std::make_unique<SipMessage>(subscribe);
    auto* handler = this->handler();
    if (!handler) return refuse(mDialog.makeResponse(subscribe, 489));
    if (refuseExpires(subscribe)) return;
    // Only a refresh that was not refused may move the target of our NOTIFYs.
    mDialog.refreshTarget(subscribe);
    if (mExpires) return handler->onRefresh(handle(), subscribe);

    // Zero seconds were asked for: the 200 goes first, then the last NOTIFY. The expiry timer that
    // this answer starts is stopped again when the terminated NOTIFY is sent.
    answer(200);
    const auto notify = makeLastNotify("timeout", nullptr);
    // With nothing newer to tell, the body sent last is repeated.
    if (mLatest && !notify->getContents()) notify->setContents(mLatest->getContents());
    handler->onExpiredByClient(handle(), subscribe, *notify);
    if (!isFinished() && mState == State::Accepted) sendNotify(notify);
}

void ServerSubscriptionHandler::onRefresh(ServerSubscriptionHandle subscription,
                                          const SipMessage&) {
    // The answer must go first: it moves mExpiresAtMs, from which the NOTIFY works out its
    // "expires".
    subscription->send(subscription->accept());
    subscription->send(subscription->neutralNotify());
}

// ---- Our answers

std::shared_ptr<SipMessage> ServerSubscriptionUsage::accept(int code) {
    if (!mRequest) throw Exception("no SUBSCRIBE waits for an answer");
    // Kept until send(), so that isMaking() recognises the message the application is editing.
    mMade = mDialog.makeResponse(*mRequest, code);
    if (code < 300 && mRequest->method() == SUBSCRIBE) {
        mMade->header(h_Expires).setNumber(mExpires);
    }
    return mMade;
}

std::shared_ptr<SipMessage> ServerSubscriptionUsage::reject(int code) {
    if (code < 300) throw Exception("this code does not reject");
    return accept(code);
}

void ServerSubscriptionUsage::answer(int code) {
    sendAnswer(accept(code));
}

void ServerSubscriptionUsage::sendAnswer(const std::shared_ptr<SipMessage>& response) {
    if (!mRequest) throw Exception("no SUBSCRIBE waits for an answer");
    transmit(response);
    const int code = response->header(h_StatusLine).statusCode();
    // A provisional response leaves the request waiting; a final one releases it, and a second
    // answer then throws.
    if (code < 200) return;
    mRequest.reset();
    if (code < 300) {
        onAccepted(*response);
    } else if (mState == State::Asked) {
        endSoon();
    }
}

void ServerSubscriptionUsage::onAccepted(const SipMessage& response) {
    // The application may have changed Expires in the response, so that value counts before
    // mExpires. accept() writes none for a REFER, which thus gets its 300 seconds, or 300000 ms.
    const std::uint32_t granted =
        response.isWellFormed(h_Expires) ? response.header(h_Expires).number() : mExpires;
    mExpiresAtMs = Clock::monoMs() + granted * 1000ull;
    startTimer(kExpiry, granted * 1000ull);
    // The state changes before sendNotify(), which throws while it is still Asked. A refresh finds
    // Accepted already and returns, so "100 Trying" is told once.
    if (std::exchange(mState, State::Accepted) == State::Accepted || !isRefer()) return;
    const SipFragContents trying = progressOf(100);
    sendNotify(makeNotify(&trying));
}

void ServerSubscriptionUsage::send(std::shared_ptr<SipMessage> message) {
    mMade.reset();
    message->isResponse() ? sendAnswer(message) : sendNotify(std::move(message));
}

void ServerSubscriptionUsage::transmit(const std::shared_ptr<SipMessage>& message) {
    // The handler sees each answer and NOTIFY here, also those it did not make itself.
    if (auto* handler = this->handler()) handler->onReadyToSend(handle(), *message);
    message->isRequest() ? sendRequest(message) : sendResponse(message);
}

// ---- NOTIFYs

std::shared_ptr<SipMessage> ServerSubscriptionUsage::makeNotify(const Contents* body) {
    auto notify = mDialog.makeRequest(NOTIFY);
    notify->header(h_Event).setValue(mEvent);
    if (!mEventId.empty()) notify->header(h_Event).setParam("id", mEventId);
    const std::uint64_t now = Clock::monoMs();
    const bool isOver = mState == State::Accepted && mExpiresAtMs <= now;
    TokenValue& state = notify->header(h_SubscriptionState);
    if (isOver || mSays == SubscriptionState::Terminated) {
        state.setValue("terminated");
        if (isOver) state.setParam("reason", "timeout");
    } else {
        state.setValue(mSays == SubscriptionState::Active ? "active" : "pending");
        const std::uint64_t left = mExpiresAtMs > now ? mExpiresAtMs - now : 0;
        // Rounded up, so that a subscription still running does not claim zero: 1 ms left gives 1,
        // and 1500 ms give 2.
        state.setParam("expires", std::to_string((left + 999) / 1000));
    }
    notify->setContents(body);
    return notify;
}

std::shared_ptr<SipMessage> ServerSubscriptionUsage::update(const Contents* body) {
    if (mState >= State::Ending) throw Exception("the subscription has ended");
    return mMade = makeNotify(body);
}

std::shared_ptr<SipMessage> ServerSubscriptionUsage::neutralNotify() {
    return update(mLatest ? mLatest->getContents() : nullptr);
}

std::shared_ptr<SipMessage> ServerSubscriptionUsage::makeLastNotify(const char* reason,
                                                                    const Contents* body) {
    // What has not been told yet is told now.
    if (!body && mWaiting) body = mWaiting->getContents();
    auto notify = makeNotify(body);
    TokenValue state("terminated");
    if (*reason) state.setParam("reason", reason);
    // The whole header is replaced, and with it the "expires" that makeNotify() may have written.
    notify->header(h_SubscriptionState) = state;
    if (isRefer() && !body && !mOutcomeTold) {
        const SipFragContents declined = progressOf(603);
        notify->setContents(&declined);
    }
    return notify;
}

/// RFC 3515 2.4.4: from then on the sender of a REFER expects nothing more.
void ServerSubscriptionUsage::noteOutcome(const SipMessage& notify) {
    const auto* progress = dynamic_cast<const SipFragContents*>(notify.getContents());
    if (!progress || !progress->message().isResponse()) return;
    // A 180 leaves the outcome open, a 200 or 486 settles it, and later provisional codes do not
    // undo that.
    mOutcomeTold |= progress->message().header(h_StatusLine).statusCode() >= 200;
}

void ServerSubscriptionUsage::sendNotify(std::shared_ptr<SipMessage> notify) {
    if (mState == State::Asked) throw Exception("the subscription has not been accepted");
    if (mState >= State::Ending) throw Exception("the subscription has ended");
    if (isRefer()) noteOutcome(*notify);
    mLatest = notify;
    if (saysTerminated(*notify)) {
        // Set as soon as the last NOTIFY is queued, so that no other can take its place in
        // mWaiting.
        mState = State::Ending;
        stopTimer(kExpiry);
    }
    // A NOTIFY that still waits is replaced by the newer one: with A under way, B and then C sent,
    // the peer gets A and C.
    mWaiting = std::move(notify);
    if (!mOpen) sendWaiting();
}

void ServerSubscriptionUsage::sendWaiting() {
    // mOpen is set before transmit(), so a NOTIFY sent out of onReadyToSend() queues up behind
    // this one.
    mOpen = std::exchange(mWaiting, nullptr);
    transmit(mOpen);
}

void ServerSubscriptionUsage::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200 || !mOpen || mState == State::Ended) return;
    // Any final response to the last NOTIFY ends the subscription, a failure too.
    const bool wasLast = saysTerminated(*std::exchange(mOpen, nullptr));
    if (wasLast) return terminate();
    auto* handler = this->handler();
    if (endsSubscription(code)) {
        if (handler) handler->onError(handle(), response);
        return terminate();
    }
    if (code >= 300 && handler) handler->onNotifyRejected(handle(), response);
    // onNotifyRejected() may have ended the usage or sent a NOTIFY itself; then mOpen is taken
    // again, and its response continues the queue.
    if (isFinished() || mOpen || !mWaiting) return;
    mWaiting->header(h_CSeq) = CSeq(mDialog.nextSequence(), NOTIFY);  // others may have gone first
    sendWaiting();
}

// ---- The end

void ServerSubscriptionUsage::end() {
    end(isRefer() ? SubscriptionEnd::NoResource : SubscriptionEnd::Deactivated, nullptr, -1);
}

// A negative retryAfter leaves the parameter out.
void ServerSubscriptionUsage::end(SubscriptionEnd reason, const Contents* body, int retryAfter) {
    if (isFinished() || mState >= State::Ending) return;
    // For the first request the 480 is the end, and the next line returns. For a refresh the state
    // stays Accepted, and the last NOTIFY follows.
    if (mRequest) answer(480);
    if (mState != State::Accepted) return;
    const auto notify = makeLastNotify(reasonText(reason), body);
    if (retryAfter >= 0) {
        notify->header(h_SubscriptionState).setParam("retry-after", std::to_string(retryAfter));
    }
    sendNotify(notify);
}

void ServerSubscriptionUsage::shutDown() {
    if (isFinished()) return;
    // end() still needs the stack to send its messages; without one the usage is dropped.
    core().hasStack() ? end() : drop();
}

/// `onTerminated` follows out of `process`.
void ServerSubscriptionUsage::endSoon() {
    // The timer keeps onTerminated() out of the application's own call that sent the refusal.
    // Until then, further requests already get 481.
    mState = State::Ended;
    startTimer(kReportEnd, 0);
}

void ServerSubscriptionUsage::leave() {
    dialogSet().removeDialog(mDialog);
    finish();
}

void ServerSubscriptionUsage::terminate() {
    if (isFinished()) return;
    // Finished before the handler is called, so that an end() from within onTerminated() does
    // nothing.
    leave();
    if (auto* handler = this->handler()) handler->onTerminated(handle());
}

void ServerSubscriptionUsage::onAnswerTooLate(const Data& transactionId) {
    // The notice may concern a request that has been answered or replaced since.
    if (!mRequest || mRequest->getTransactionId() != transactionId) return;
    mRequest.reset();
    // A refresh that went unanswered does not end a subscription that is running.
    if (mState == State::Asked) terminate();
}

void ServerSubscriptionUsage::onTimer(int timer) {
    if (timer == kReportEnd) return terminate();
    if (mState != State::Accepted) return;
    const auto notify = makeLastNotify("timeout", nullptr);
    if (auto* handler = this->handler()) handler->onExpired(handle(), *notify);
    // onExpired() may have ended the subscription itself; a second last NOTIFY would throw.
    if (!isFinished() && mState == State::Accepted) sendNotify(notify);
}

}  // namespace resip
