/*
 * Makes the network media of calls and holds what they share, one flow manager and one port
 * allocator. Each call media keeps a reference to its factory, which therefore has to outlive it.
 */
#pragma once

#include "CallMediaFactory.h"
#include "media/transport/FlowManager.h"
#include "media/transport/RTPPortAllocator.h"

namespace recon {

class UserAgent;

/// Media over the network and the phone's voice engine.
class NetworkMediaFactory final : public CallMediaFactory {
public:
    explicit NetworkMediaFactory(UserAgent& userAgent);

    std::unique_ptr<CallMedia> createCallMedia(CallMedia::Listener& listener) override;
    void prepareKeys(const ConversationProfile& profile) override;
    resip::Data getFingerprint() const override { return mFlows.getMyCertFingerprint(); }

    flowmanager::FlowManager& flows() noexcept { return mFlows; }
    RTPPortAllocator& ports() noexcept { return mPorts; }

private:
    UserAgent& mUserAgent;
    // What prepareKeys sets up lives here, for all calls of this factory.
    flowmanager::FlowManager mFlows;
    RTPPortAllocator mPorts;
};

}  // namespace recon
