/*
 * Runs requests outside dialogs, in both directions, and MESSAGEs as a special case. On the client
 * side a final response goes to the handlers and then ends the usage, except that a pager first
 * works through its queue. On the server side the usage keeps a copy of the request, from which
 * responses are made; the copy is dropped when the answer is sent, so a null `mRequest` means that
 * nothing more may be answered.
 */
#include "OutOfDialogUsages.h"

#include "ClientSubscriptionUsage.h"
#include "DumCore.h"
#include "Requests.h"
#include "SubscriptionRules.h"
#include "base/Clock.h"
#include "base/Log.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

/// For the question for the password, and for copies of what gets lost. Some servers are silent for
/// half a minute: until the receiver's phone answers, which may be off.
constexpr std::uint64_t kLongestOnItsWayMs = 3000;

// Called before each use of the stored request, so a late answer ends in an exception and not in a
// null pointer.
void refuseSecondAnswer(const std::unique_ptr<SipMessage>& request) {
    if (!request) throw DialogUsage::Exception("this request has been answered");
}

}  // namespace

// ---- Our requests

ClientOutOfDialogUsage::ClientOutOfDialogUsage(DialogSet& set, const NameAddr& target,
                                               MethodTypes method)
    : UsageOf(set), mRequest(makeRequest(set, method, target, target.uri())) {}

void ClientOutOfDialogUsage::send(std::shared_ptr<SipMessage> message) {
    const bool isHeard = core().handlers.clientSubscriptions.contains("refer");
    // The usage for the reports is added before the REFER goes out, so that it is there for the
    // response and for a repetition with new credentials. Without a handler for "refer" nobody
    // would hear the reports, and none is made.
    if (message->method() == REFER && bringsReports(*message) && isHeard) {
        dialogSet().addUsage<ClientSubscriptionUsage>(nullptr, message);
    }
    sendRequest(message);
}

void ClientOutOfDialogUsage::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    if (auto* reports = dialogSet().usage<ClientSubscriptionUsage>()) {
        reports->onRequestRepeated(request);
    }
}

void ClientOutOfDialogUsage::onResponse(const SipMessage& response) {
    // The subscription hears of provisional responses too, so this comes before the check for
    // them.
    if (auto* reports = dialogSet().usage<ClientSubscriptionUsage>()) {
        reports->onReferResponse(response);
    }
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) {
        LOG_AT(Info, Subsystem::RESIP, "provisional: " << response);
        return;
    }
    // Over a copy: handlers come and go from inside their calls.
    const MethodTypes method = response.method();
    const auto handlers = core().handlers.outOfDialog[method];
    for (OutOfDialogHandler* handler : handlers) {
        // A handler called earlier in this round may have removed this one, and the copied list
        // would still name it.
        if (!core().dum().hasOutOfDialogHandler(method, handler)) continue;
        // Redirections count as failures: a 302 goes to `onFailure`.
        if (code < 300 ? handler->onSuccess(handle(), response)
                       : handler->onFailure(handle(), response)) {
            break;
        }
    }
    finish();
}

// ---- Requests of peers

void ServerOutOfDialogUsage::onRequest(const SipMessage& request) {
    // Stored before the handlers are asked, since they may answer from inside the call.
    mRequest = std::make_unique<SipMessage>(request);
    const MethodTypes method = request.method();
    const auto handlers = core().handlers.outOfDialog[method];
    bool taken = false;
    for (OutOfDialogHandler* handler : handlers) {
        if (!core().dum().hasOutOfDialogHandler(method, handler)) continue;
        taken = handler->onReceivedRequest(handle(), request);
        if (taken) break;
    }
    // A handler may answer or end the usage and still return false; a default answer would then be
    // a second one.
    if (taken || !mRequest || isFinished()) return;
    // Unclaimed requests get a default: our capabilities for OPTIONS, 481 for a NOTIFY, which
    // belongs to no subscription here, and 405 for other methods.
    send(method == OPTIONS ? answerOptions() : answer(method == NOTIFY ? 481 : 405));
}

std::shared_ptr<SipMessage> ServerOutOfDialogUsage::answer(int code) {
    // Making a response does not use up the request. Only sending a final one does, so a caller
    // may make one, drop it and make another.
    refuseSecondAnswer(mRequest);
    return makeResponse(*mRequest, code);
}

std::shared_ptr<SipMessage> ServerOutOfDialogUsage::accept(int code) {
    return answer(code);
}
std::shared_ptr<SipMessage> ServerOutOfDialogUsage::reject(int code) {
    return answer(code);
}

std::shared_ptr<SipMessage> ServerOutOfDialogUsage::answerOptions() {
    auto response = answer(200);
    const MasterProfile& profile = *core().masterProfile;
    addCapabilities(*response, *core().masterProfile, profile);
    for (const Mime& type : profile.supportedMimeTypes(INVITE)) {
        response->header(h_Accepts).push_back(type);
    }
    for (const Data& encoding : profile.supportedEncodings()) {
        response->header(h_AcceptEncodings).push_back(TokenValue(encoding));
    }
    for (const Data& language : profile.supportedLanguages()) {
        response->header(h_AcceptLanguages).push_back(TokenValue(language));
    }
    response->header(h_Contacts).push_back(makeContact(profile, response->header(h_To)));
    return response;
}

void ServerOutOfDialogUsage::send(std::shared_ptr<SipMessage> message) {
    refuseSecondAnswer(mRequest);
    const bool isFinal = message->header(h_StatusLine).statusCode() >= 200;
    sendResponse(message);
    // After a provisional response such as 180 the request stays, and a final one can follow.
    if (!isFinal) return;
    mRequest.reset();
    finish();
}

void ServerOutOfDialogUsage::end() {
    // A peer that still waits gets 480 rather than silence.
    if (mRequest) send(answer(480));
    finish();
}

void ServerOutOfDialogUsage::shutDown() {
    // Without a stack there is nothing to send the 480 through.
    if (core().hasStack()) end();
}

// ---- Messages to a peer

ClientPagerUsage::ClientPagerUsage(DialogSet& set, const NameAddr& target)
    : UsageOf(set), mRequest(makeRequest(set, MESSAGE, target, target.uri())) {
    mRequest->remove(h_Contacts);  // RFC 3428 4
}

void ClientPagerUsage::page(std::unique_ptr<Contents> body, EncryptionLevel) {
    if (isFinished()) throw UsageUseException("no more messages here");
    mWaiting.push_back(std::move(body));
    // A size of 1 means that nothing was under way. Otherwise `onResponse` sends this message when
    // its turn comes.
    if (mWaiting.size() == 1) sendNext();
}

void ClientPagerUsage::sendNext() {
    // Zero marks the first message, which uses the request as it was made. Each later one gets a
    // copy with the next CSeq, 2 after 1 for example; a copy, because others may still share the
    // request sent before.
    if (std::exchange(mSentMs, Clock::monoMs())) {
        auto next = std::make_shared<SipMessage>(*mRequest);
        next->header(h_CSeq) = CSeq(next->header(h_CSeq).sequence() + 1, MESSAGE);
        mRequest = std::move(next);
    }
    useCurrentFlow(*mRequest, *dialogSet().profile());
    // The body stays in the queue until the final response, so that a failure can give it back.
    mRequest->setContents(mWaiting.front().get());
    sendRequest(mRequest);
    // During shutdown each message that goes out gets its own wait.
    if (mEndsWhenSent) startTimer(0, kLongestOnItsWayMs);
}

void ClientPagerUsage::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200 || mWaiting.empty()) return;
    auto body = std::move(mWaiting.front());
    // Off the queue before the handler is called, which receives the body back only on failure.
    mWaiting.pop_front();
    if (auto* handler = core().handlers.clientPager) {
        if (code < 300) {
            handler->onSuccess(handle(), response);
        } else {
            handler->onFailure(handle(), response, std::move(body));
        }
    }
    // The handler may have ended the usage; then what is left in the queue is not sent.
    if (isFinished()) return;
    if (!mWaiting.empty())
        sendNext();
    else if (mEndsWhenSent)
        finish();
}

void ClientPagerUsage::shutDown() {
    mEndsWhenSent = true;
    if (!mSentMs) return;
    // The wait counts from the last sending: sent at 10,000 ms and shut down at 11,000, it has
    // 2,000 left. If no message is waiting or the time is up, the usage ends at once.
    const std::uint64_t now = Clock::monoMs(), end = mSentMs + kLongestOnItsWayMs;
    if (mWaiting.empty() || now >= end) return finish();
    startTimer(0, end - now);
}

// ---- Messages from a peer

void ServerPagerUsage::onRequest(const SipMessage& request) {
    // The handler may answer from inside its call, and needs the copy by then.
    mRequest = std::make_unique<SipMessage>(request);
    core().handlers.serverPager->onMessageArrived(handle(), request);
}

std::shared_ptr<SipMessage> ServerPagerUsage::accept(int code) {
    refuseSecondAnswer(mRequest);
    return makeResponse(*mRequest, code);
}

void ServerPagerUsage::send(std::shared_ptr<SipMessage> message) {
    refuseSecondAnswer(mRequest);
    sendResponse(message);
    // Unlike in ServerOutOfDialogUsage, the status code is not looked at: whatever is sent is the
    // answer and ends the usage.
    mRequest.reset();
    finish();
}

void ServerPagerUsage::end() {
    if (mRequest) send(accept(480));
    finish();
}

void ServerPagerUsage::shutDown() {
    if (core().hasStack()) end();
}

}  // namespace resip
