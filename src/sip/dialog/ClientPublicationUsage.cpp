/*
 * Keeps one document published at a server with PUBLISH requests, one under way at a time. What
 * the application asks for meanwhile is noted in mBody, mExpires and mEnding, and goOn sends it
 * once an answer has brought the state back to Published. An answer goes through onResponse, which
 * ends the usage, stores the new tag and starts the refresh timer, or tries to mend or wait out a
 * failure. The first request leaves by send, later ones by publish.
 */
#include "ClientPublicationUsage.h"

#include "DumCore.h"
#include "Requests.h"

namespace resip {
namespace {

std::uint32_t retryAfterOf(const SipMessage& response) {
    return response.isWellFormed(h_RetryAfter) ? response.header(h_RetryAfter).number() : 0;
}

/// Whether the same document may be welcome later.
bool mayPassLater(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    // A 408 and the answers that the stack made itself need no Retry-After. A 503 from the wire
    // counts only if it carries one, and a 403 not even then.
    if (code == 408 || !response.isFromWire()) return true;
    if (!response.isWellFormed(h_RetryAfter)) return false;
    for (const int known : {404, 413, 480, 486, 500, 503, 600, 603}) {
        if (code == known) return true;
    }
    return false;
}

}  // namespace

ClientPublicationUsage::ClientPublicationUsage(DialogSet& set, const NameAddr& target,
                                               const Contents& body, const Data& event,
                                               std::uint32_t expires)
    : UsageOf(set),
      mEvent(event),
      mRequest(makeRequest(set, PUBLISH, target, target.uri())),
      mBody(body.clone()),
      mExpires(expires ? expires : set.profile()->getDefaultPublicationTime()) {
    mRequest->header(h_Event).setValue(event);
    mRequest->header(h_Expires).setNumber(mExpires);
    mRequest->setContents(mBody.get());
}

ClientPublicationHandler* ClientPublicationUsage::handler() const {
    return InstalledHandlers::find(core().handlers.publications, mEvent);
}

// ---- What the application asks for

void ClientPublicationUsage::send(std::shared_ptr<SipMessage> message) {
    if (!isMaking(*message)) throw Exception("this PUBLISH has been sent");
    mExpires = message->header(h_Expires).number();
    if (message->exists(h_SIPIfMatch)) mTag = message->header(h_SIPIfMatch).value();
    mState = State::Publishing;
    mBodyIsNew = false;
    sendRequest(message);
}

void ClientPublicationUsage::update(const Contents& body) {
    if (mEnding) throw Exception("the publication is ending");
    mBody = body.clone();
    mBodyIsNew = true;
    if (mState == State::Retrying) mState = State::Published;  // this news need not wait
    goOn();
}

void ClientPublicationUsage::refresh(std::uint32_t expires) {
    if (expires) mExpires = expires;
    if (mEnding) return;
    if (mState == State::Retrying) return publishAgain();
    if (mState == State::Published) publish(State::Publishing, mExpires);
}

void ClientPublicationUsage::end() {
    if (isFinished() || std::exchange(mEnding, true)) return;
    if (mState == State::Preparing) return finish();
    // Published lets goOn send the removal at once. With a PUBLISH under way goOn returns, and the
    // removal waits for its answer.
    if (mState == State::Retrying) mState = State::Published;
    goOn();
}

void ClientPublicationUsage::end(bool silent) {
    silent ? finish() : end();
}

void ClientPublicationUsage::shutDown() {
    if (isFinished()) return;
    core().hasStack() ? end() : drop();
}

// ---- Requests

/// Does what was put off while a request was under way.
void ClientPublicationUsage::goOn() {
    if (isFinished() || mState != State::Published) return;
    // Ending comes first: a document that still waits is not sent any more.
    if (mEnding) {
        publish(State::Removing, 0);
    } else if (mBodyIsNew) {
        publish(State::Publishing, mExpires);
    }
}

void ClientPublicationUsage::publish(State next, std::uint32_t expires) {
    stopTimer(kRefresh);
    stopTimer(kRetry);
    auto request = std::make_shared<SipMessage>(*mRequest);
    request->header(h_CSeq) = CSeq(request->header(h_CSeq).sequence() + 1, PUBLISH);
    request->header(h_Expires).setNumber(expires);
    request->remove(h_SIPIfMatch);
    if (!mTag.empty()) request->header(h_SIPIfMatch).setValue(mTag);
    // Without a tag the server has nothing to refresh and needs the whole document. With one, a
    // refresh or a removal (expires 0) goes without a body; only a changed document with expires
    // above 0 carries it.
    const bool needsBody = mTag.empty() || (mBodyIsNew && expires);
    request->setContents(needsBody ? mBody.get() : nullptr);
    mBodyIsNew = false;
    useCurrentFlow(*request, *dialogSet().profile());
    mRequest = std::move(request);
    mState = next;
    sendRequest(mRequest);
}

// ---- Answers

void ClientPublicationUsage::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200) return;
    // The server no longer has the document, which is all that an ending publication wants, so
    // this 412 counts as a removal.
    const bool isForgotten = code == 412 && !mTag.empty();
    if ((mState == State::Removing && code < 300) || (mEnding && isForgotten)) {
        finish();
        if (auto* handler = this->handler()) handler->onRemove(handle(), response);
    } else if (code < 300) {
        onSuccess(response);
    } else {
        onFailure(response);
    }
}

void ClientPublicationUsage::onSuccess(const SipMessage& response) {
    mState = State::Published;
    mPeriodRaised = false;
    mTag = response.isWellFormed(h_SIPETag) ? Data(response.header(h_SIPETag).value()) : Data();
    std::uint32_t granted =
        response.isWellFormed(h_Expires) ? response.header(h_Expires).number() : 0;
    // A 2xx with no usable Expires, or with 0, is taken to grant what was asked for.
    if (!granted) granted = mExpires;
    startTimer(kRefresh, refreshAfterMs(granted));
    auto* handler = this->handler();
    if (handler && !mEnding) handler->onSuccess(handle(), response);
    // If the handler has called update or end, a request is already under way and this does
    // nothing.
    goOn();
}

void ClientPublicationUsage::onFailure(const SipMessage& response) {
    if (mState != State::Removing && (recover(response) || waitToRetry(response))) return;
    finish();
    if (auto* handler = this->handler()) handler->onFailure(handle(), response);
}

/// RFC 3903 4.5 and 4.4: what can be mended at once.
bool ClientPublicationUsage::recover(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    mState = State::Published;
    if (code == 412 && !mTag.empty()) {
        mTag = Data();
        mBodyIsNew = true;
        if (auto* handler = this->handler(); handler && !mEnding) handler->onStaleUpdate(handle());
    } else if (code == 423 && !mPeriodRaised && response.isWellFormed(h_MinExpires) &&
               response.header(h_MinExpires).number() > mExpires) {
        // Only once until a success, or a server that raises its minimum each time would keep us
        // sending. With 60 asked for and a Min-Expires of 300, the PUBLISH goes out again with
        // 300.
        mPeriodRaised = true;
        mExpires = response.header(h_MinExpires).number();
        mBodyIsNew = true;
    } else if (!mEnding || mTag.empty()) {
        // Nothing to mend, or ending with nothing at the server to remove. When ending with a tag,
        // a failure leads on to the removal instead.
        return false;
    }
    goOn();
    return true;
}

bool ClientPublicationUsage::waitToRetry(const SipMessage& response) {
    auto* handler = this->handler();
    if (mEnding || !handler || !mayPassLater(response)) return false;
    const std::uint32_t wanted = retryAfterOf(response);
    // Set before the handler is asked: if it calls update, refresh or end, the state changes and
    // the wait is off.
    mState = State::Retrying;
    const int seconds = handler->onRequestRetry(
        handle(), static_cast<int>(std::min(wanted, 0x7FFFFFFFu)), response);
    if (mState != State::Retrying || mEnding || isFinished()) return true;
    if (seconds <= 0) return false;
    // Not earlier than the server asked: 5 from the handler and a Retry-After of 30 give 30
    // seconds. The 64-bit type keeps the product from overflowing.
    startTimer(kRetry, std::max<std::uint64_t>(seconds, wanted) * 1000);
    return true;
}

void ClientPublicationUsage::publishAgain() {
    mBodyIsNew = true;  // nobody knows whether the server took what it did not answer
    publish(State::Publishing, mExpires);
}

void ClientPublicationUsage::onTimer(int timer) {
    timer == kRetry ? publishAgain() : publish(State::Publishing, mExpires);
}

}  // namespace resip
