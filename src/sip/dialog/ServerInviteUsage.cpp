#include "ServerInviteUsage.h"

#include <algorithm>

#include "DumCore.h"
#include "Requests.h"
#include "base/Clock.h"
#include "base/Random.h"
#include "base/Timer.h"

namespace resip {
namespace {

/// Seconds that a call rings at most, however long its caller would wait. He may have vanished.
constexpr std::uint32_t kLongest = 600;
/// The same when he does not say how long. Proxies give up then, too, unless they are asked every
/// minute to go on (RFC 3261 13.3.1.1); and over TCP a call can arrive long after its end.
constexpr std::uint32_t kPatience = 180;
/// For so long a caller repeats that he has given up. A machine that has slept for longer would
/// ring on for nobody.
constexpr std::uint64_t kCancelMs = 32'000;
constexpr std::uint64_t kLookMs = 2'000;

bool lists(const SipMessage& message, HeaderTag<ParserContainer<TokenValue>> header,
           std::string_view tag) {
    if (!message.isWellFormed(header)) return false;
    const auto& tags = message.header(header);
    return std::any_of(tags.begin(), tags.end(), [&](const TokenValue& one) { return one == tag; });
}

}  // namespace

ServerInviteUsage::ServerInviteUsage(DialogSet& set, const SipMessage& invite)
    : SessionFace(set, set.dialogFor(invite), Role::Callee),
      mInvite(std::make_shared<SipMessage>(invite)) {
    const bool wanted = set.profile()->getUasReliableProvisionalMode() > 0;
    mPeerTakes100rel =
        lists(invite, h_Requires, "100rel") || (wanted && lists(invite, h_Supporteds, "100rel"));
}

void ServerInviteUsage::onRequest(const SipMessage& request) {
    switch (request.method()) {
        case PRACK:
            return onPrack(request);
        case INVITE:
            if (mInvite && request.getTransactionId() == mInvite->getTransactionId()) {
                return begin(request);
            }
            break;
        case BYE:
            // RFC 3261 15.1.2: the caller gave up without a CANCEL.
            if (mInvite) sendFinal(mDialog.makeResponse(*mInvite, 487));
            break;
        default:
            break;
    }
    InviteSessionUsage::onRequest(request);
}

void ServerInviteUsage::begin(const SipMessage& invite) {
    if (!selectHandler()) {
        sendFinal(mDialog.makeResponse(invite, 480));
        mDialog.set().removeDialog(mDialog);
        return finish();
    }
    learnFrom(invite);
    core().addRinging(handle(), invite);
    const auto asked = invite.isWellFormed(h_Expires) ? invite.header(h_Expires).number() : 0;
    startTimer(kInviteExpires, 1000 * (asked ? std::min(asked, kLongest) : kPatience));
    lookAgainSoon();
    const SdpContents* offer = SdpContents::find(invite.getContents());
    const auto type = offer ? OfferAnswerType::Offer : OfferAnswerType::None;
    // Both before the first callback: it may answer at once.
    mOffers.receive(mInvite);
    tell([&](auto& handler) { handler.onNewSession(handle(), type, invite); });
    if (mState != State::Early || !mOffers.waiting()) return;
    tell([&](auto& handler) {
        offer ? handler.onOffer(session(), invite, *offer)
              : handler.onOfferRequired(session(), invite);
    });
}

void ServerInviteUsage::lookAgainSoon() {
    mNextLookMs = Clock::monoMs() + kLookMs;
    startTimer(kLook, kLookMs);
}

// ---- Answers

std::shared_ptr<SipMessage> ServerInviteUsage::makeAnswer(int code, bool withSdp) {
    if (!mInvite || mState != State::Early) throw Exception("the call has been answered");
    auto response = mDialog.makeResponse(*mInvite, code);
    addCapabilities(*response, *core().masterProfile, *dialogSet().profile());
    if (withSdp && !mOffers.waiting() && !mSdpIsOut)
        response->setContents(mOffers.proposed().get());
    return response;
}

void ServerInviteUsage::provisional(int code, bool withSdp) {
    if (code <= 100 || code >= 200) throw Exception("no provisional response");
    auto response = makeAnswer(code, withSdp);
    if (!mPeerTakes100rel) return transmit(response);
    if (response->getContents()) mSdpIsOut = true;
    response->header(h_Requires).push_back(TokenValue("100rel"));
    if (mReliable) {
        mLater.push_back(response);
    } else {
        sendReliably(response);
    }
}

void ServerInviteUsage::sendReliably(const std::shared_ptr<SipMessage>& response) {
    if (mRSeq == 0) mRSeq = static_cast<std::uint32_t>(Random::getRandom()) / 2;
    response->header(h_RSeq).setNumber(++mRSeq);
    mReliable = response;
    mRepeatMs = resip::Timer::T1;
    transmit(response);
    startTimer(kRepeatProvisional, mRepeatMs);
    startTimer(kNoPrack, 64 * resip::Timer::T1);
}

void ServerInviteUsage::onPrack(const SipMessage& prack) {
    const bool matches = mReliable && prack.isWellFormed(h_RAck) &&
                         prack.header(h_RAck).rseq() == mReliable->header(h_RSeq).number();
    if (!matches) {
        // RFC 3262 3: our final response did not wait for it.
        const bool isLate =
            !mInvite && prack.isWellFormed(h_RAck) && prack.header(h_RAck).rseq() == mRSeq;
        return transmit(mDialog.makeResponse(prack, isLate ? 200 : 481));
    }
    const bool hadSdp = std::exchange(mReliable, nullptr)->getContents();
    if (hadSdp) mAgreedEarly = true;
    stopTimer(kRepeatProvisional);
    stopTimer(kNoPrack);

    const SdpContents* sdp = SdpContents::find(prack.getContents());
    if (sdp && mOffers.isSettled() && mAgreedEarly) {
        takeOffer(prack, *sdp);  // answered by `provideAnswer`
    } else {
        transmit(mDialog.makeResponse(prack, 200));
        if (sdp && hadSdp && mOffers.peerOwesAnswer()) takeAnswer(prack, *sdp);
    }
    if (mLater.empty() || mReliable) return;
    const auto next = mLater.front();
    mLater.pop_front();
    if (next->header(h_StatusLine).statusCode() >= 200) {
        sendFinal(next);
    } else {
        sendReliably(next);
    }
}

void ServerInviteUsage::accept(int code) {
    if (code < 200 || code >= 300) throw Exception("no acceptance");
    if (mOffers.waiting()) {
        throw Exception(mOffers.weOweOffer() ? "the caller waits for an offer"
                                             : "the offer has no answer yet");
    }
    auto response = makeAnswer(code, true);
    mSessionTimer.answer(*response, *mInvite, *core().masterProfile, *dialogSet().profile());
    mState = State::Accepted;
    // RFC 3262 3: not before the caller has our session description.
    if (mReliable && mSdpIsOut) {
        // Who waits in between only for its own sake is late.
        std::erase_if(mLater, [](const auto& waiting) { return !waiting->getContents(); });
        mLater.push_back(response);
    } else {
        sendFinal(response);
    }
}

void ServerInviteUsage::sendFinal(const std::shared_ptr<SipMessage>& response) {
    stopTimer(kRepeatProvisional);
    stopTimer(kNoPrack);
    mReliable.reset();
    mLater.clear();
    const auto invite = std::move(mInvite);
    if (response->header(h_StatusLine).statusCode() >= 300) return transmit(response);
    sendAccept(response);
    startSessionTimer(*response, false);
    if (!invite->isWellFormed(h_Replaces)) return;
    const auto [replaced, error] = core().dum().findSession(invite->header(h_Replaces));
    if (!replaced.isValid()) return;
    dynamic_cast<InviteSessionUsage&>(*replaced).endReplaced(*invite);
}

void ServerInviteUsage::redirect(const ParserContainer<NameAddr>& contacts, int code,
                                 const Data& reason) {
    if (code < 300 || code > 399) throw Exception("no redirection");
    refuseCall(
        [&](SipMessage& response) {
            response.header(h_Contacts) = contacts;
            addReason(response, reason);
        },
        code);
}

void ServerInviteUsage::refuseCall(const std::function<void(SipMessage&)>& edit, int code) {
    if (!mInvite) throw Exception("the call has been answered");
    auto response = mDialog.makeResponse(*mInvite, code);
    edit(*response);
    sendFinal(response);
    terminateSoon(TerminatedReason::Rejected);
}

// ---- The end

void ServerInviteUsage::endEarly(const Data& reason) {
    refuseCall([&](SipMessage& response) { addReason(response, reason); }, 480);
}

void ServerInviteUsage::onCancel(const SipMessage& cancel) {
    if (!mInvite || mInvite->getTransactionId() != cancel.getTransactionId()) {
        return InviteSessionUsage::onCancel(cancel);
    }
    sendFinal(mDialog.makeResponse(*mInvite, 487));
    terminate(TerminatedReason::RemoteCancel, &cancel);
}

void ServerInviteUsage::onAnswerTooLate(const Data& transactionId) {
    if (mInvite && mInvite->getTransactionId() == transactionId) {
        mInvite.reset();
        return terminate(TerminatedReason::Error, nullptr);
    }
    InviteSessionUsage::onAnswerTooLate(transactionId);
}

void ServerInviteUsage::onTimer(int timer) {
    switch (timer) {
        case kRepeatProvisional:
            if (!mReliable) return;
            sendResponse(mReliable);
            mRepeatMs *= 2;
            return startTimer(kRepeatProvisional, mRepeatMs);
        case kNoPrack:
            if (!mInvite) return;
            sendFinal(mDialog.makeResponse(*mInvite, 504));
            return terminate(TerminatedReason::Timeout, nullptr);
        case kLook:
            if (!mInvite || isAccepted()) return;
            if (Clock::monoMs() < mNextLookMs + kCancelMs) return lookAgainSoon();
            [[fallthrough]];
        case kInviteExpires:  // RFC 3261 13.3.1: the caller has given up
            if (!mInvite || isAccepted()) return;
            sendFinal(mDialog.makeResponse(*mInvite, 487));
            return terminate(TerminatedReason::RemoteCancel, nullptr);
        default:
            InviteSessionUsage::onTimer(timer);
    }
}

}  // namespace resip
