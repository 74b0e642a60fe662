/*
 * Runs one subscription from the SUBSCRIBE or REFER that begins it to the last report to the
 * application. Requests go out through subscribe() and transmit(); answers come back to
 * onResponse(), NOTIFYs to onRequest(), and both move the shared mState and restart the timers.
 * mIsOpen keeps a second SUBSCRIBE from overlapping the first, and mNotify holds the one NOTIFY
 * that the application has yet to answer. The dialog exists only from the first NOTIFY on, unless
 * a REFER brought one, so an end asked for earlier waits in Leaving. Endings that the application
 * hears of go through terminate().
 */
#include "ClientSubscriptionUsage.h"

#include "DumCore.h"
#include "Requests.h"
#include "SubscriptionRules.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "base/Timer.h"
#include "sip/message/Responses.h"
#include "sip/message/SipFragContents.h"

namespace resip {
namespace {

/// Web phones write "terminated" into each report of a transfer, while it still rings, too.
constexpr std::uint32_t kLongestRingingSeconds = 180;
// Looks at the status line inside the report: a fragment with 180 counts as ringing, one with 200
// does not. Without such a body, or when it cannot be parsed, the answer is false and "terminated"
// is taken at its word.
bool isStillRinging(const SipMessage& notify) {
    const auto* report = dynamic_cast<const SipFragContents*>(notify.getContents());
    try {
        return report && report->message().isResponse() &&
               report->message().header(h_StatusLine).statusCode() < 200;
    } catch (const ParseException&) {
        return false;
    }
}

}  // namespace

ClientSubscriptionUsage::ClientSubscriptionUsage(DialogSet& set, const NameAddr& target,
                                                 const Data& event, std::uint32_t expires)
    : UsageOf(set),
      mEvent(event),
      mIsRefer(false),
      mRequest(makeRequest(set, SUBSCRIBE, target, target.uri())),
      mExpires(expires ? expires : set.profile()->getDefaultSubscriptionTime()) {
    mRequest->header(h_Event).setValue(event);
    mRequest->header(h_Expires).setNumber(mExpires);
}

ClientSubscriptionUsage::ClientSubscriptionUsage(DialogSet& set, Dialog* dialog,
                                                 std::shared_ptr<SipMessage> refer)
    : UsageOf(set),
      mState(State::NotifyWait),
      mEvent("refer"),
      mIsRefer(true),
      mExpires(set.profile()->getDefaultSubscriptionTime()),
      mDialog(dialog) {
    // Stores the REFER and derives the event id from its CSeq, so that a NOTIFY can be matched
    // before the REFER is answered.
    onRequestRepeated(refer);
    // In case that nobody lives to pass on the answer.
    startTimer(kNoNotify, Timer::TF + 64 * Timer::T1);
}

ClientSubscriptionHandler* ClientSubscriptionUsage::handler() const {
    return InstalledHandlers::find(core().handlers.clientSubscriptions, mEvent);
}

const Uri& ClientSubscriptionUsage::remoteTarget() const {
    return mDialog ? mDialog->remoteTarget() : mRequest->header(h_RequestLine).uri();
}

AppDialogHandle ClientSubscriptionUsage::getAppDialog() const {
    return mDialog ? mDialog->app().getHandle() : AppDialogHandle();
}

// ---- Requests

void ClientSubscriptionUsage::transmit(const std::shared_ptr<SipMessage>& message) {
    // The handler comes first, and for answers to NOTIFYs as well as for requests.
    if (auto* handler = this->handler()) handler->onReadyToSend(handle(), *message);
    message->isRequest() ? sendRequest(message) : sendResponse(message);
}

void ClientSubscriptionUsage::send(std::shared_ptr<SipMessage> message) {
    if (!isMaking(*message)) throw Exception("this SUBSCRIBE has been sent");
    // Copied after the application's edits and before transmit(), so that later SUBSCRIBEs start
    // from what it wrote. The id and period are read back for the same reason: it may have changed
    // them.
    mFirst = std::make_shared<SipMessage>(*message);
    mEventId = mFirst->header(h_Event).param("id");
    mExpires = mFirst->header(h_Expires).number();
    mState = State::NotifyWait;
    mIsOpen = true;
    transmit(message);
}

// Outside a dialog the copy comes from mFirst but the number from the latest request: after CSeq 1
// and 2 the next is 3, where counting from mFirst would give 2 again. mFirst is null for a REFER,
// so callers must not come here for one that has no dialog.
std::shared_ptr<SipMessage> ClientSubscriptionUsage::makeSubscribe() {
    if (!mDialog) {
        auto request = std::make_shared<SipMessage>(*mFirst);
        request->header(h_CSeq) = CSeq(mRequest->header(h_CSeq).sequence() + 1, SUBSCRIBE);
        useCurrentFlow(*request, *dialogSet().profile());
        return request;
    }
    auto request = mDialog->makeRequest(SUBSCRIBE);
    if (mIsRefer) {
        request->header(h_Event).setValue(mEvent);
        request->header(h_Event).setParam("id", mEventId);
        return request;
    }
    request->header(h_Event) = mFirst->header(h_Event);
    if (mFirst->exists(h_Accepts)) request->header(h_Accepts) = mFirst->header(h_Accepts);
    if (mFirst->exists(h_Supporteds)) request->header(h_Supporteds) = mFirst->header(h_Supporteds);
    return request;
}

void ClientSubscriptionUsage::subscribe(std::uint32_t expires) {
    // The new request takes the place of a planned refresh or retry; left running, either timer
    // could send another one soon after.
    stopTimer(kRefresh);
    stopTimer(kRetry);
    mRequest = makeSubscribe();
    mRequest->header(h_Expires).setNumber(expires);
    mIsOpen = true;
    transmit(mRequest);
}

void ClientSubscriptionUsage::requestRefresh(std::uint32_t expires) {
    // Kept even when nothing can be sent now: a wish for 600 seconds during an open SUBSCRIBE
    // takes effect with the next one. 0 leaves the period as it is.
    if (expires) mExpires = expires;
    if (mIsOpen || isEnding() || mState == State::Preparing) return;
    // Without a dialog there is only something to do when we wait to try again.
    if (mDialog || (!mIsRefer && !mExpiresAtMs)) subscribe(mExpires);
}

void ClientSubscriptionUsage::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    mRequest = request;
    // RFC 3515 2.4.6: NOTIFYs name the REFER by its number.
    if (mIsRefer) mEventId = std::to_string(request->header(h_CSeq).sequence());
}

// ---- The end

void ClientSubscriptionUsage::end() {
    if (isEnding() || isFinished()) return;
    if (mState == State::Preparing) return finish();
    // False while we wait to retry a first SUBSCRIBE that failed: the peer holds nothing to
    // cancel, so only the application is told.
    const bool isKnownThere = mDialog || mIsOpen || mExpiresAtMs;
    if (!isKnownThere) return end(true);
    stopTimer(kRetry);
    mState = State::Leaving;
    unsubscribeIfPossible();
}

// Called wherever one of its conditions may have come true: from end(), after a 2xx and after a
// NOTIFY. The state changes before anything is sent, so a nested call returns at once.
void ClientSubscriptionUsage::unsubscribeIfPossible() {
    if (mState != State::Leaving || !mDialog || mIsOpen) return;
    mState = State::Ending;
    if (mNotify) answerNotify(200, {});
    subscribe(0);
}

// Silent means that no SUBSCRIBE with Expires 0 goes out. The timer of 0 ms puts off onTerminated
// until the caller has returned, and Ended meanwhile shuts out responses and NOTIFYs.
void ClientSubscriptionUsage::end(bool silent) {
    if (!silent) return end();
    if (mState == State::Ended || isFinished()) return;
    if (mState == State::Preparing) return finish();
    if (mNotify) answerNotify(200, {});
    mState = State::Ended;
    startTimer(kReportEnd, 0);
}

void ClientSubscriptionUsage::shutDown() {
    if (isFinished()) return;
    core().hasStack() ? end() : drop();
}

void ClientSubscriptionUsage::leave() {
    if (mDialog) dialogSet().removeDialog(*mDialog);
    finish();
}

void ClientSubscriptionUsage::terminate(const SipMessage* message) {
    if (isFinished()) return;
    // Comes before the handler, so that an end() from inside onTerminated finds the usage finished
    // and does nothing.
    leave();
    if (auto* handler = this->handler()) handler->onTerminated(handle(), message);
}

// ---- Answers

void ClientSubscriptionUsage::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200 || mState == State::Ended) return;
    // Cleared before the branches, since both may send the next SUBSCRIBE.
    mIsOpen = false;
    if (code < 300) {
        onAccepted(response);
    } else {
        onFailure(response);
    }
}

void ClientSubscriptionUsage::onAccepted(const SipMessage& response) {
    mPeriodRaised = false;
    // Left set when the 2xx comes before the first NOTIFY. A peer that accepts us anew and forgets
    // us again by the next refresh thus gets no third beginning.
    if (mDialog) mSubscribedAnew = false;
    mFlow = response.getSource();
    const std::uint32_t asked = mRequest->header(h_Expires).number();
    // A 2xx without a usable Expires is taken to grant what was asked, which is 0 when
    // unsubscribing.
    const std::uint32_t granted =
        response.isWellFormed(h_Expires) ? response.header(h_Expires).number() : asked;
    if (mState == State::Subscribed && mDialog) mDialog->refreshTarget(response);
    if (!granted) mExpiresAtMs = 0;
    if (granted && !isEnding()) scheduleRefresh(granted);
    // Timer N of RFC 6665 4.1.2.4.
    if (!granted || mState != State::Subscribed) startTimer(kNoNotify, 64 * Timer::T1);
    unsubscribeIfPossible();
}

void ClientSubscriptionUsage::scheduleRefresh(std::uint32_t seconds) {
    // The ull widens the product: 5,000,000 seconds are 5,000,000,000 ms, more than 32 bits hold.
    mExpiresAtMs = Clock::monoMs() + seconds * 1000ull;
    startTimer(kRefresh, refreshAfterMs(seconds));
}

void ClientSubscriptionUsage::onFailure(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (isEnding()) return terminate(&response);
    // Asking for 60 and told at least 300, we ask again for 300. A minimum that is no higher than
    // our period, or a second 423 before a success, is treated as a failure, or the two sides
    // could go on forever.
    if (code == 423 && !mPeriodRaised && response.isWellFormed(h_MinExpires) &&
        response.header(h_MinExpires).number() > mExpires) {
        mPeriodRaised = true;
        mExpires = response.header(h_MinExpires).number();
        return subscribe(mExpires);
    }
    if (code == 481 && mDialog && !mIsRefer && !mSubscribedAnew) return subscribeAnew();
    if (waitToRetry(response)) return;
    if (mIsRefer && mDialog && mExpiresAtMs) {
        // Many peers refuse to prolong it and report all the same, for as long as they said.
        const std::uint64_t now = Clock::monoMs();
        // Compared first because the numbers are unsigned: a time already past would wrap to a
        // huge wait. With 100 seconds left and T1 at 500 ms, the timer runs for 132 seconds.
        const std::uint64_t left = mExpiresAtMs > now ? mExpiresAtMs - now : 0;
        return startTimer(kNoNotify, left + 64 * Timer::T1);
    }
    terminate(&response);
}

// Asks the application only about failures made on our side, not about a peer's answer. A negative
// number gives up, and 0 still waits one second, so retries cannot spin. True also covers a
// handler that ended the subscription during the call.
bool ClientSubscriptionUsage::waitToRetry(const SipMessage& response) {
    auto* handler = this->handler();
    if (response.isFromWire() || !handler) return false;
    const int seconds = handler->onRequestRetry(handle(), 0, response);
    if (isFinished() || isEnding()) return true;
    if (seconds < 0) return false;
    startTimer(kRetry, std::max(seconds, 1) * 1000ull);
    return true;
}

/// The notifier has forgotten us: everything begins again, but for the application.
void ClientSubscriptionUsage::subscribeAnew() {
    LOG_AT(Info, Subsystem::RESIP, "subscribing to " << mEvent << " anew: the peer forgot us");
    mSubscribedAnew = true;
    dialogSet().removeDialog(*mDialog);
    // Must go with the removed dialog; it also makes makeSubscribe() build from mFirst, outside
    // any dialog.
    mDialog = nullptr;
    mExpiresAtMs = 0;
    mState = State::NotifyWait;
    subscribe(mExpires);
}

// ---- NOTIFYs

bool ClientSubscriptionUsage::claims(const SipMessage& request) const {
    if (request.method() != NOTIFY || !request.isWellFormed(h_Event)) return false;
    if (mState == State::Preparing || mState == State::Ended) return false;
    const TokenValue& event = request.header(h_Event);
    if (event.value() != std::string_view(mEvent)) return false;
    // Before there is a dialog any remote tag will do, since the first NOTIFY is what tells us the
    // tag.
    if (mDialog && mDialog->id().remoteTag != request.header(h_From).param("tag")) return false;
    return event.param("id") == mEventId || (mIsRefer && !event.hasParam("id"));
}

void ClientSubscriptionUsage::joinDialog(const SipMessage& notify) {
    if (mDialog) return mDialog->refreshTarget(notify);
    mDialog = &dialogSet().dialogFor(notify);
    // A dialog made from a peer's request starts counting at 0. If our SUBSCRIBE had CSeq 2, this
    // makes the next one 3 instead of 1.
    mDialog->useSequence(mRequest->header(h_CSeq).sequence());
    mDialog->setLocalContact(mRequest->header(h_Contacts).front());
}

void ClientSubscriptionUsage::onRequest(const SipMessage& notify) {
    if (mNotify) answerNotify(200, {});  // nobody will: the application has a newer one
    mNotify = std::make_unique<SipMessage>(notify);
    // Checked before joinDialog(), so that a NOTIFY without a usable state does not create a
    // dialog.
    if (!notify.isWellFormed(h_SubscriptionState)) return answerNotify(400, {});
    joinDialog(notify);
    const TokenValue& state = notify.header(h_SubscriptionState);
    const bool isTerminated = state == "terminated";
    if (isTerminated && !(mIsRefer && isStillRinging(notify))) {
        // Answered while the dialog still exists, as terminate() removes it; announced so that the
        // application knows the handle before it hears of the end.
        answerNotify(200, {});
        announce(notify);
        return terminate(&notify);
    }
    if (isEnding()) {
        answerNotify(200, {});
        return unsubscribeIfPossible();
    }
    if (mState == State::NotifyWait) stopTimer(kRetry);
    mState = State::Subscribed;
    // RFC 6665 4.1.3: the notifier may change the period.
    std::uint32_t left = isTerminated ? kLongestRingingSeconds : state.param("expires").toUInt32();
    if (!left && mIsRefer && !mExpiresAtMs) left = mExpires;  // many do not say
    // Without a period in the NOTIFY the earlier schedule stands. For a REFER the default is used
    // just once, so silent reports do not push the expiry further away.
    if (left) scheduleRefresh(left);
    // Who was granted nothing goes on waiting for "terminated".
    if (mExpiresAtMs) stopTimer(kNoNotify);
    report(notify);
}

void ClientSubscriptionUsage::announce(const SipMessage& notify) {
    auto* handler = this->handler();
    // The flag is set only if there is a handler, because && stops before the exchange otherwise.
    if (handler && !std::exchange(mIsAnnounced, true)) handler->onNewSubscription(handle(), notify);
}

void ClientSubscriptionUsage::report(const SipMessage& notify) {
    announce(notify);
    auto* handler = this->handler();
    // Checked after announce(), in which the handler may have ended the subscription or answered
    // already; hence the look at mNotify too. In the cases below the answer is left to
    // acceptUpdate() or rejectUpdate().
    if (!handler || mState != State::Subscribed) {
        if (mNotify) answerNotify(200, {});
        return;
    }
    // A NOTIFY older than one that has come does not get here: the dialog refuses it.
    const TokenValue& state = notify.header(h_SubscriptionState);
    if (state == "active") {
        handler->onUpdateActive(handle(), notify, false);
    } else if (state == "pending") {
        handler->onUpdatePending(handle(), notify, false);
    } else {
        handler->onUpdateExtension(handle(), notify, false);
    }
}

void ClientSubscriptionUsage::answerNotify(int code, const Data& reason) {
    if (!mNotify) throw Exception("no NOTIFY waits for an answer");
    // Taken out before sending, so that end(true) below, or a handler called on the way, does not
    // answer the same NOTIFY twice.
    const auto notify = std::exchange(mNotify, nullptr);
    std::shared_ptr<SipMessage> response =
        mDialog ? mDialog->makeResponse(*notify, code) : makeResponse(*notify, code);
    if (!reason.empty()) response->header(h_StatusLine).setReason(reason);
    transmit(response);
    if (endsSubscription(code)) end(true);
}

void ClientSubscriptionUsage::onAnswerTooLate(const Data& transactionId) {
    // The ids are compared because a newer NOTIFY may have taken the place of the late one and
    // must stay answerable.
    if (mNotify && mNotify->getTransactionId() == transactionId) mNotify.reset();
}

// ---- Time and connections

void ClientSubscriptionUsage::onTimer(int timer) {
    switch (timer) {
        case kRefresh:
        case kRetry:
            if (!mIsOpen && !isEnding()) subscribe(mExpires);
            break;
        case kNoNotify:
            // Only a missing first NOTIFY is reported as such. After that the timer means that the
            // final one did not come, and both cases end the usage.
            if (auto* handler = this->handler(); handler && mState == State::NotifyWait) {
                handler->onNotifyNotReceived(handle());
            }
            [[fallthrough]];
        case kReportEnd:
            terminate(nullptr);
            break;
        default:
            break;
    }
}

void ClientSubscriptionUsage::onConnectionTerminated(const Tuple& flow) {
    if (!mFlow.flowKey() || flow.flowKey() != mFlow.flowKey()) return;
    // Forgotten at once, so one lost connection is reported once; the next 2xx sets it again. The
    // subscription itself goes on.
    mFlow = Tuple();
    auto* handler = this->handler();
    if (handler && dialogSet().profile()->getClientOutboundEnabled()) {
        handler->onFlowTerminated(handle());
    }
}

void ClientSubscriptionUsage::onReferResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) return;
    // Leaves without onTerminated.
    if (code >= 300 || !bringsReports(response)) return leave();
    // Replaces the longer wait set at construction, now that the answer is here. If a NOTIFY
    // overtook the answer, the state is Subscribed and no wait is needed.
    if (mState == State::NotifyWait) startTimer(kNoNotify, 64 * Timer::T1);
}

}  // namespace resip
