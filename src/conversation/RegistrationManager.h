#pragma once

#include <map>

#include "CallMediaSettings.h"
#include "sip/dialog/ClientRegistration.h"

namespace recon {

class ConversationManager;
class UserAgentRegistration;

/// Registers profiles, for a user agent that has no accounts to do it. A phone has: there
/// `isRegistrationEnabled` says no.
///
/// Whoever uses it makes it the dialog layer's handler of registrations, or hands on those that are
/// not its own. Lives on the worker.
class RegistrationManager : public resip::ClientRegistrationHandler {
public:
    explicit RegistrationManager(ConversationManager& manager) : mManager(manager) {}
    ~RegistrationManager() override;

    virtual bool isRegistrationEnabled() const { return true; }
    /// What is for the profile's own address belongs to it from then on.
    virtual void addRegistration(ConversationProfileHandle profile);
    virtual void removeRegistration(ConversationProfileHandle profile);

    void registerRegistration(UserAgentRegistration& registration);
    void unregisterRegistration(UserAgentRegistration& registration);

    // ---- ClientRegistrationHandler
    void onSuccess(resip::ClientRegistrationHandle, const resip::SipMessage& response) override;
    void onFailure(resip::ClientRegistrationHandle, const resip::SipMessage& response) override;
    void onRemoved(resip::ClientRegistrationHandle, const resip::SipMessage& response) override;

private:
    ConversationManager& mManager;
    std::map<ConversationProfileHandle, UserAgentRegistration*> mRegistrations;
};

}  // namespace recon
