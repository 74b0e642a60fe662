#include "NetworkMediaFactory.h"

#include "ConversationProfile.h"
#include "NetworkCallMedia.h"
#include "UserAgent.h"
#include "media/stack/MediaStack.h"

namespace recon {

NetworkMediaFactory::NetworkMediaFactory(UserAgent& userAgent)
    : mUserAgent(userAgent),
      mFlows(userAgent.getMediaStack()->getMediaTransportsReactorFactory()) {}

std::unique_ptr<CallMedia> NetworkMediaFactory::createCallMedia(CallMedia::Listener& listener) {
    return std::make_unique<NetworkCallMedia>(mUserAgent, *this, listener);
}

void NetworkMediaFactory::prepareKeys(const ConversationProfile& profile) {
    if (!profile.dtlsSrtpEnabled) return;
    mFlows.initializeDtlsFactory(profile.getDefaultFrom().uri().getAorNoPort(),
                                 profile.dtlsTlsVersion, profile.dtlsCipherSuites,
                                 profile.dtlsDhParameters);
}

}  // namespace recon
