#include "Dialog.h"

#include <algorithm>

#include "DialogSet.h"
#include "DumCore.h"
#include "Requests.h"
#include "base/Random.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

/// Providers of servers, and routers, map a public address to ours without a word.
std::optional<GenericIPAddress> reachedAt(const SipMessage& request) {
    const Uri& uri = request.header(h_RequestLine).uri();
    const auto address = GenericIPAddress::parse(uri.host(), uri.port());
    const bool isOurs =
        address && !address->isPrivate() && !address->isSameHost(request.getSource());
    return isOurs ? address : std::nullopt;
}

}  // namespace

Dialog::Dialog(DialogSet& set, const SipMessage& message, std::unique_ptr<AppDialog> app)
    : mSet(set),
      mId(message),
      mOrigin(message.getSource()),
      mFlow(mOrigin.flowKey()),
      mApp(std::move(app)) {
    mOrigin.setFlowKey(0);  // that connection may be gone one day
    if (message.isRequest()) {
        mReachedAt = reachedAt(message);
        if (message.isWellFormed(h_RecordRoutes)) mRoute = message.header(h_RecordRoutes);
        // Theirs: our tag is the one that every answer will carry.
        mId = DialogId(set.id().callId, set.id().localTag, message.header(h_From).param("tag"));
        mLocal = message.header(h_To);
        mLocal.setParam("tag", set.id().localTag);
        mRemote = message.header(h_From);
        mRemoteSequence = message.header(h_CSeq).sequence();
        mLocalContact = makeContact(*set.profile(), mLocal);
    } else {
        takeRoute(message);
        mLocal = message.header(h_From);
        mRemote = message.header(h_To);
        mLocalSequence = message.header(h_CSeq).sequence();
        const auto request = set.core().requestFor(message);
        mLocalContact =
            request && request->exists(h_Contacts) && !request->header(h_Contacts).empty()
                ? request->header(h_Contacts).front()
                : makeContact(*set.profile(), mLocal);
    }
    refreshTarget(message);
}

void Dialog::refreshTarget(const SipMessage& message) {
    if (!message.isWellFormed(h_Contacts) || message.header(h_Contacts).empty()) return;
    const Uri& target = message.header(h_Contacts).front().uri();
    if (!target.empty()) mRemoteTarget = target;
}

bool Dialog::hasMoved(const SipMessage& request) const {
    if (!request.isWellFormed(h_Contacts) || request.header(h_Contacts).empty()) return false;
    const Uri& target = request.header(h_Contacts).front().uri();
    return target.host() != mRemoteTarget.host() || target.port() != mRemoteTarget.port();
}

void Dialog::takeRoute(const SipMessage& response) {
    mRoute.clear();
    if (!response.isWellFormed(h_RecordRoutes)) return;
    mRoute = response.header(h_RecordRoutes);
    std::reverse(mRoute.begin(), mRoute.end());
}

bool Dialog::acceptSequence(const SipMessage& request) {
    const std::uint32_t sequence = request.header(h_CSeq).sequence();
    const bool repeats = request.method() == ACK || request.method() == CANCEL;
    if (repeats) return true;
    if (mRemoteSequence && sequence < *mRemoteSequence) {
        // A proxy may hand on two requests in the wrong order. RFC 3261 12.2.2 has us refuse the
        // earlier one; but hardly anybody repeats a BYE, and the call would stay for good.
        return request.method() == BYE;
    }
    mRemoteSequence = sequence;
    return true;
}

/// His Contact leads nobody to him then. A server in between would know better, or he may be a
/// neighbour whom it hides.
bool Dialog::isPeerBehindNat() const {
    if (mSet.beginner != DialogSet::Beginner::Sender) return false;
    const auto host = GenericIPAddress::parse(mRemoteTarget.host());
    return host && host->isPrivate() && !mOrigin.isPrivate() && !mOrigin.isLoopback();
}

std::shared_ptr<SipMessage> Dialog::makeRequest(MethodTypes method) {
    auto request = std::make_shared<SipMessage>();
    RequestLine& line = request->header(h_RequestLine);
    line.setMethod(method);
    line.setUri(mRemoteTarget.empty() ? mRemote.uri() : mRemoteTarget);
    request->header(h_From) = mLocal;
    request->header(h_To) = mRemote;
    request->header(h_CallID).setValue(mId.set.callId);
    if (method != ACK && method != CANCEL) ++mLocalSequence;
    request->header(h_CSeq) = CSeq(mLocalSequence, method);
    request->header(h_MaxForwards).setNumber(70);
    request->header(h_Vias).push_back(Via());
    if (!mRoute.empty()) {
        request->header(h_Routes) = mRoute;
        const Uri first = mRoute.front().uri();
        if (!first.hasParam("lr")) {
            // A strict router wants to be the Request-URI, and to get the request: 12.2.1.1.
            request->setForceTarget(first);
            request->header(h_Routes).pop_front();
            request->header(h_Routes).push_back(NameAddr(line.uri()));
            line.setUri(first);
        }
    } else if (const auto proxy = mSet.profile()->getOutboundProxy();
               proxy && mSet.profile()->getForceOutboundProxyOnAllRequestsEnabled()) {
        request->setForceTarget(*proxy);
    } else if (isPeerBehindNat()) {
        Tuple peer = mOrigin;
        peer.setFlowKey(mFlow);  // he alone can open another connection
        request->setForceTarget(peer);
    }
    // Gateways name themselves by hosts and transports that only their own network knows. A call
    // has to be acknowledged and ended all the same; RFC 3261 8.1.2 lets us choose.
    request->setLastResort(mOrigin);
    if (mReachedAt) request->setOutsideAddress(*mReachedAt);
    if (method != BYE && method != CANCEL) request->header(h_Contacts).push_back(mLocalContact);
    addCapabilities(*request, *mSet.core().masterProfile, *mSet.profile());
    return request;
}

std::shared_ptr<SipMessage> Dialog::makeResponse(const SipMessage& request, int statusCode) const {
    std::shared_ptr<SipMessage> response = resip::makeResponse(request, statusCode);
    if (statusCode > 100) response->header(h_To).setParam("tag", mId.set.localTag);
    if (statusCode > 100 && statusCode < 300) response->header(h_Contacts).push_back(mLocalContact);
    if (mReachedAt) response->setOutsideAddress(*mReachedAt);
    return response;
}

}  // namespace resip
