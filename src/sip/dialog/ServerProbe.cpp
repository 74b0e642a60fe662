/*
 * Sends a request to our own address by way of the host at the head of the challenged request's
 * route, and judges from what comes back who asked for the digest. The constructor builds and
 * sends the probe, onRequestRepeated() notes whether its repetition is signed for the realm of the
 * challenge, and onRequest() whether the digest was gone on arrival. A final response or the timer
 * then concludes. The verdict is noted before the challenge is posted again, so that it is known
 * when the challenge is handled.
 */
#include "ServerProbe.h"

#include <algorithm>

#include "ClientAuthManager.h"
#include "DumCore.h"
#include "Requests.h"
#include "sip/message/Responses.h"

namespace resip {
namespace {

constexpr std::uint32_t kPatienceMs = 5000;

/// Where the registrar reaches us; without a host before it has said so.
Uri ownAddress(const UserProfile& profile) {
    Uri uri = makeContact(profile, profile.getDefaultFrom()).uri();
    uri.removeParam("addTransport");
    return uri;
}

}  // namespace

bool ServerProbe::isPossible(const UserProfile& profile) {
    return !ownAddress(profile).host().empty();
}

ServerProbe::ServerProbe(DialogSet& set, const SipMessage& request, const SipMessage& challenge)
    : Usage(set), mChallenge(challenge) {
    const UserProfile& profile = *set.profile();
    const NameAddr self(profile.getDefaultFrom().uri());
    const auto probe = makeRequest(set, request.method(), self, ownAddress(profile));
    // Servers judge by who asks, and by whether it is inside a dialog.
    probe->header(h_From).setUri(request.header(h_From).uri());
    probe->header(h_To).setParam("tag", set.id().localTag);
    // The rest of the route is what he wrote, and may lead to him.
    const Uri& first = request.header(h_Routes).front().uri();
    // Only host and port are taken over; other parameters of the original route entry stay behind.
    Uri server;
    server.setHost(first.host());
    server.setPort(first.port());
    server.setFlag("lr");
    probe->header(h_Routes).clear();
    probe->header(h_Routes).push_back(NameAddr(server));
    // The probe goes to where the challenge came from, whatever the route's host would resolve to.
    Tuple next(challenge.getSource(), challenge.getSource().getType());
    next.setTargetDomain(challenge.getSource().targetDomain());
    probe->setForceTarget(next);
    startTimer(0, kPatienceMs);
    sendRequest(probe);
}

void ServerProbe::onRequestRepeated(const std::shared_ptr<SipMessage>& request) {
    if (!request->exists(h_ProxyAuthorizations)) return;
    const Data realm = mChallenge.header(h_ProxyAuthenticates).front().param("realm");
    const auto& digests = request->header(h_ProxyAuthorizations);
    // A digest for another realm says nothing about this challenge.
    mIsSigned = std::any_of(digests.begin(), digests.end(),
                            [&](const Auth& digest) { return digest.param("realm") == realm; });
}

void ServerProbe::onRequest(const SipMessage& request) {
    // Both halves count: a probe that was never signed also arrives without a digest, and that
    // proves nothing.
    mIsKept = mIsSigned && !request.exists(h_ProxyAuthorizations);
    if (request.method() != ACK) sendResponse(makeResponse(request, 481));
}

void ServerProbe::onResponse(const SipMessage& response) {
    if (response.header(h_StatusLine).statusCode() >= 200) conclude();
}

void ServerProbe::conclude() {
    finish();
    // The call that was challenged may have gone while the probe was under way; then nobody needs
    // the verdict.
    if (!core().auth || !core().findSet(DialogSetId(mChallenge))) return;
    core().auth->noteProbe(mChallenge, mIsKept);
    core().dum().post(std::make_unique<SipMessage>(mChallenge));
}

}  // namespace resip
