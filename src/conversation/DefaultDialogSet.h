#pragma once

#include "ConversationManager.h"

namespace recon {

/// For first requests that are no calls: they are answered as the account that they are for.
class DefaultDialogSet final : public resip::AppDialogSet {
public:
    explicit DefaultDialogSet(ConversationManager& manager)
        : AppDialogSet(manager.dum()), mManager(manager) {}
    std::shared_ptr<resip::UserProfile> selectUASUserProfile(
        const resip::SipMessage& request) override {
        const auto profile = mManager.getIncomingConversationProfile(request);
        return profile ? profile : AppDialogSet::selectUASUserProfile(request);
    }

private:
    ConversationManager& mManager;
};

}  // namespace recon
