#include "NetworkMediaFactory.h"

#include "ConversationProfile.h"
#include "NetworkCallMedia.h"
#include "UserAgent.h"
#include "media/stack/MediaStack.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/transaction/SipStack.h"

namespace recon {

NetworkMediaFactory::NetworkMediaFactory(UserAgent& userAgent)
    : mUserAgent(userAgent), mFlows(userAgent.getMediaStack()->getMediaTransportsReactorFactory()) {
    // The account may have name servers of its own.
    mFlows.setSipDnsStub(userAgent.getDialogUsageManager()->stack().dnsStub());
}

std::unique_ptr<CallMedia> NetworkMediaFactory::createCallMedia(CallMedia::Listener& listener) {
    return std::make_unique<NetworkCallMedia>(mUserAgent, *this, listener);
}

void NetworkMediaFactory::prepareKeys(const ConversationProfile& profile) {
    if (!profile.dtlsSrtpEnabled) return;
    // RFC 5763 6.1: whoever is called sees the certificate, also when the caller hides his name.
    mFlows.initializeDtlsFactory("anonymous@invalid", profile.dtlsTlsVersion,
                                 profile.dtlsCipherSuites, profile.dtlsDhParameters);
}

}  // namespace recon
