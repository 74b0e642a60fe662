#include "CallTransfer.h"

#include "ClientSubscriptionUsage.h"
#include "DumCore.h"
#include "InviteSessionUsage.h"
#include "ServerSubscriptionUsage.h"
#include "SubscriptionRules.h"

namespace resip {
namespace {

ClientSubscriptionUsage& usageOf(const ClientSubscriptionHandle& handle) {
    return static_cast<ClientSubscriptionUsage&>(*handle);
}

}  // namespace

void CallTransfer::refer(const NameAddr& target, bool wantsReports) {
    if (mOurs) throw DialogUsage::Exception("another REFER is under way");
    Dialog& dialog = mCall.dialog();
    mOurs = dialog.makeRequest(REFER);
    mOurs->header(h_ReferTo) = target;
    mOurs->header(h_ReferTo).removeParam("tag");  // of a peer's address
    if (dialog.set().profile()->getMethodParamInReferToEnabled()) {
        Uri uri = target.uri();
        uri.setParam("method", "INVITE");
        mOurs->header(h_ReferTo).setUri(uri);
    }
    NameAddr referrer = mOurs->header(h_From);
    referrer.removeParam("tag");
    // Some servers call us by our registered contact, whose instance nobody else may learn.
    Uri self = referrer.uri();
    self.removeParam("rinstance");
    referrer.setUri(self);
    mOurs->header(h_ReferredBy) = referrer;
    if (!wantsReports) mOurs->header(h_ReferSub).setValue("false");
    if (wantsReports && dialog.set().core().handlers.clientSubscriptions.contains("refer")) {
        // A NOTIFY may come before the answer.
        mReports = dialog.set().addUsage<ClientSubscriptionUsage>(&dialog, mOurs).handle();
    }
    mCall.transmit(mOurs);
}

void CallTransfer::refer(const NameAddr& target, const DialogId& toReplace) {
    NameAddr withReplaces = target;
    Uri uri = target.uri();
    // Our remote tag is what the other end knows as its own: RFC 3891 3.
    uri.addEmbeddedHeader("Replaces", toReplace.set.callId + ";to-tag=" + toReplace.remoteTag +
                                          ";from-tag=" + toReplace.set.localTag);
    withReplaces.setUri(uri);
    refer(withReplaces, true);
}

void CallTransfer::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    mOurs = request;
    if (mReports.isValid()) usageOf(mReports).onRequestRepeated(request);
}

void CallTransfer::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    mCall.tell(
        [&](InviteSessionHandler& handler) { handler.onReferResponse(mCall.session(), response); });
    if (code < 200) return;
    mOurs.reset();
    const ClientSubscriptionHandle reports = std::exchange(mReports, {});
    mCall.tell([&](InviteSessionHandler& handler) {
        if (code < 300) {
            handler.onReferAccepted(mCall.session(), reports, response);
        } else {
            handler.onReferRejected(mCall.session(), response);
        }
    });
    if (reports.isValid()) usageOf(reports).onReferResponse(response);
}

void CallTransfer::onRequest(const SipMessage& request) {
    if (!request.isWellFormed(h_ReferTo)) {  // RFC 3515 2.4.2
        return mCall.transmit(mCall.dialog().makeResponse(request, 400));
    }
    DialogSet& set = mCall.dialog().set();
    if (bringsReports(request) && set.core().handlers.serverSubscriptions.contains("refer")) {
        auto& reports = set.addUsage<ServerSubscriptionUsage>(request);
        return mCall.tell([&](InviteSessionHandler& handler) {
            handler.onRefer(mCall.session(), reports.handle(), request);
        });
    }
    mTheirs = std::make_unique<SipMessage>(request);
    mCall.tell(
        [&](InviteSessionHandler& handler) { handler.onReferNoSub(mCall.session(), request); });
}

void CallTransfer::answer(int code) {
    if (!mTheirs) throw DialogUsage::Exception("no REFER is open");
    auto response = mCall.dialog().makeResponse(*std::exchange(mTheirs, nullptr), code);
    response->header(h_ReferSub).setValue("false");
    mCall.transmit(response);
}

void CallTransfer::onAnswerTooLate(const Data& transactionId) {
    if (mTheirs && mTheirs->getTransactionId() == transactionId) mTheirs.reset();
}

}  // namespace resip
