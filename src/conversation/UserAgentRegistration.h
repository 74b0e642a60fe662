#pragma once

#include "CallMediaSettings.h"
#include "sip/dialog/AppDialogSet.h"
#include "sip/dialog/ClientRegistration.h"

namespace recon {

class RegistrationManager;

/// One profile at its registrar. The dialog layer owns it.
class UserAgentRegistration final : public resip::AppDialogSet {
public:
    UserAgentRegistration(RegistrationManager& manager, resip::DialogUsageManager& dum,
                          ConversationProfileHandle profile);
    ~UserAgentRegistration() override;

    ConversationProfileHandle profile() const noexcept { return mProfile; }
    /// Also before the registrar has answered: then as soon as it does.
    void end() override;
    void onRegistered(resip::ClientRegistrationHandle registration);
    void forgetManager() { mManager = nullptr; }

private:
    RegistrationManager* mManager;  ///< null once it has gone
    const ConversationProfileHandle mProfile;
    resip::ClientRegistrationHandle mRegistration;
    bool mIsUnwanted = false;
};

}  // namespace recon
