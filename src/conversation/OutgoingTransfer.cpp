/*
 * Sends the peer of a call on to another target and reports the outcome to the manager. An
 * incoming call that is still unanswered is redirected at once with a 302; otherwise begin leaves
 * the target in mWaiting until proceed sends a REFER. The answer and the peer's reports then lead
 * to succeed or fail, which close the transfer so that no second outcome is reported.
 * mIsUnanswered covers the time until the REFER is answered, mIsOpen the time until the outcome is
 * known.
 */
#include "OutgoingTransfer.h"

#include "ConversationManager.h"
#include "RemoteParticipant.h"
#include "UserAgentLog.h"
#include "sip/dialog/InviteSession.h"
#include "sip/dialog/Subscription.h"
#include "sip/message/SipFragContents.h"

namespace recon {

void OutgoingTransfer::begin(Target target) {
    const bool isBusy = mIsUnanswered || mWaiting;
    const bool namesNobody = !target.session.isValid() && target.address.uri().empty();
    if (isBusy)
        LOG_AT(Warning, kUserAgentLog, "RemoteParticipant::redirect error: request pending");
    if (namesNobody) {
        LOG_AT(Warning, kUserAgentLog,
               "RemoteParticipant::redirectToParticipant error: destParticipant has no valid "
               "InviteSession");
    }
    // Not fail, which would also close the transfer that is still under way.
    if (isBusy || namesNobody) return reportFailure(406, {}, nullptr);
    if (target.session.isValid()) {
        const resip::Uri& name = target.session->peerAddress().uri();
        // RFC 3323 4.1.1.3: of a caller who hides his number we know no more than where he is.
        const bool isHidden = resip::equalsNoCase(name.host(), "anonymous.invalid");
        target.address = resip::NameAddr(isHidden ? target.session->remoteTarget() : name);
    }
    if (resip::ServerInviteSession* const call = mLeg.unanswered()) {
        return answerInvite(*call, target);
    }
    mWaiting = std::move(target);
    mLeg.settleSoon();
}

void OutgoingTransfer::answerInvite(resip::ServerInviteSession& call, const Target& target) {
    resip::ParserContainer<resip::NameAddr> contacts;
    contacts.push_back(target.address);
    try {
        call.redirect(contacts, 302, target.reason);
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog, "RemoteParticipant::redirect exception: " << e);
        return reportFailure(406, {}, nullptr);
    }
    succeed(nullptr);
}

bool OutgoingTransfer::proceed() {
    if (!mWaiting) return false;
    // Taking the target out means it is tried once only, whatever comes of it.
    const Target target = *std::exchange(mWaiting, std::nullopt);
    // An id other than 0 tells a session that has ended from a target that was only ever an
    // address.
    const bool hasHungUp = target.session.getId() != 0 && !target.session.isValid();
    if (hasHungUp) {  // whoever said no meanwhile is not called again
        fail(481, {}, nullptr);
        return false;
    }
    const auto session = mLeg.inviteSession();
    // Both are set before the REFER, so that an exception passes through fail, which clears them
    // again and makes this return false.
    mIsOpen = mIsUnanswered = true;
    mLeg.logState();
    try {
        if (target.session.isValid()) {
            session->refer(target.address, target.session);
        } else {
            session->refer(target.address, true);
        }
        const auto reports = mLeg.clientSubscriptions();
        // The last subscription is taken for the one of this REFER; onNotify and
        // onSubscriptionEnded compare with it.
        mReports = reports.empty() ? resip::ClientSubscriptionHandle() : reports.back();
    } catch (const resip::BaseException& e) {
        LOG_AT(Warning, kUserAgentLog, "RemoteParticipant::redirect exception: " << e);
        fail(406, {}, nullptr);
    }
    return mIsOpen;
}

void OutgoingTransfer::abandon() {
    mWaiting.reset();
    // Cleared before the subscriptions end, so that their ending is not reported as a failed
    // transfer.
    mIsOpen = mIsUnanswered = false;
    for (const auto& reports : mLeg.clientSubscriptions()) {
        LOG_AT(Debug, kUserAgentLog,
               "onTerminated: Ending client subscription to terminated remote end");
        reports->end(true);
    }
}

// ---- What the peer says

void OutgoingTransfer::onAccepted(const resip::SipMessage& response) {
    // RFC 4488: it will say no more.
    const bool isLast =
        response.isWellFormed(resip::h_ReferSub) && response.header(resip::h_ReferSub) == "false";
    if (isLast && mIsOpen) return succeed(&response);
    // The transfer stays open for the peer's reports, but begin accepts another one from here on.
    mIsUnanswered = false;
    mLeg.settleSoon();
}

void OutgoingTransfer::onRejected(const resip::SipMessage& response) {
    if (!mIsOpen || !response.isResponse()) return;
    const auto& line = response.header(resip::h_StatusLine);
    fail(static_cast<unsigned>(line.statusCode()), line.reason(), &response);
}

void OutgoingTransfer::onNotify(const resip::ClientSubscriptionHandle& reports,
                                const resip::SipMessage& notify) {
    const auto* body = dynamic_cast<const resip::SipFragContents*>(notify.getContents());
    if (!mIsOpen || !body) return;
    const resip::StatusLine* line = nullptr;
    try {
        if (body->message().isResponse()) line = &body->message().header(resip::h_StatusLine);
    } catch (const resip::BaseException& e) {
        LOG_AT(Info, kUserAgentLog, "the peer reports nonsense: " << e);
    }
    if (!line || line->statusCode() <= 0) return;
    const bool isAccepted = line->statusCode() >= 200 && line->statusCode() < 300;
    // After a second transfer has begun, older reports may still come in. A 486 from the first is
    // ignored, while a 200 from it counts, since the peer has got through.
    if (reports != mReports && !isAccepted) return;  // the next one is being tried
    // A 180 is passed on and leaves the transfer open, 200 to 299 end it well, and 300 or more end
    // it as a failure.
    if (line->statusCode() < 200) {
        mLeg.manager().onParticipantRedirectProgress(mLeg.handle(), notify);
    } else if (isAccepted) {
        succeed(&notify);
    } else {
        fail(static_cast<unsigned>(line->statusCode()), line->reason(), &notify);
    }
}

void OutgoingTransfer::onSubscriptionEnded(const resip::ClientSubscriptionHandle& reports,
                                           const resip::SipMessage* message) {
    // The last NOTIFY may carry the result, so it is read first. After a 200 in it the transfer is
    // closed and the 408 below is not reported; without a final result it is.
    if (message && message->isRequest()) onNotify(reports, *message);
    if (reports != mReports) return;
    if (message && message->isResponse()) onRejected(*message);
    if (mIsOpen) fail(408, {}, nullptr);
}

void OutgoingTransfer::close() {
    mIsUnanswered = false;
    if (std::exchange(mIsOpen, false)) mLeg.logState();
}

void OutgoingTransfer::succeed(const resip::SipMessage* message) {
    close();
    // Without a handle there is nobody to tell, but the leg still has to settle.
    if (mLeg.handle()) mLeg.manager().onParticipantRedirectSuccess(mLeg.handle(), message);
    mLeg.settleSoon();
}

void OutgoingTransfer::fail(unsigned code, const resip::Data& reason,
                            const resip::SipMessage* message) {
    // Closing comes before the report, so that a handler which begins the next transfer at once
    // does not find this one unanswered.
    close();
    reportFailure(code, reason, message);
    mLeg.settleSoon();
}

void OutgoingTransfer::reportFailure(unsigned code, const resip::Data& reason,
                                     const resip::SipMessage* message) {
    if (!mLeg.handle()) return;
    mLeg.manager().onParticipantRedirectFailure(mLeg.handle(), code, reason, message);
}

}  // namespace recon
