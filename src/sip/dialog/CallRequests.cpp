#include "CallRequests.h"

#include "Dialog.h"
#include "InviteSessionUsage.h"

namespace resip {

void CallRequests::send(MethodTypes method, const Contents& body) {
    mOurs.push_back({method, body.clone()});
    if (mOurs.size() == 1) sendNext();
}

void CallRequests::sendNext() {
    const Request& next = mOurs.front();
    auto request = mCall.dialog().makeRequest(next.method);
    request->setContents(next.body.get());
    mCall.transmit(request);
}

void CallRequests::onResponse(const SipMessage& response) {
    const int code = response.header(h_StatusLine).statusCode();
    if (code < 200 || mOurs.empty()) return;
    mOurs.pop_front();
    const bool isInfo = response.method() == INFO;
    mCall.tell([&](InviteSessionHandler& handler) {
        if (code < 300) {
            isInfo ? handler.onInfoSuccess(mCall.session(), response)
                   : handler.onMessageSuccess(mCall.session(), response);
        } else {
            isInfo ? handler.onInfoFailure(mCall.session(), response)
                   : handler.onMessageFailure(mCall.session(), response);
        }
    });
    if (!mCall.isTerminated() && !mOurs.empty()) sendNext();
}

void CallRequests::onRequest(const SipMessage& request) {
    if (mTheirs) return mCall.transmit(mCall.dialog().makeResponse(request, 500));
    mTheirs = std::make_unique<SipMessage>(request);
    mCall.tell([&](InviteSessionHandler& handler) {
        request.method() == INFO ? handler.onInfo(mCall.session(), request)
                                 : handler.onMessage(mCall.session(), request);
    });
}

void CallRequests::answer(int code) {
    if (!mTheirs) throw DialogUsage::Exception("no INFO or MESSAGE is open");
    mCall.transmit(mCall.dialog().makeResponse(*std::exchange(mTheirs, nullptr), code));
}

void CallRequests::onAnswerTooLate(const Data& transactionId) {
    if (mTheirs && mTheirs->getTransactionId() == transactionId) mTheirs.reset();
}

}  // namespace resip
