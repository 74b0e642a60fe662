/*
 * Ties a registration's dialog set to the RegistrationManager: it signs in on construction and out
 * on destruction, unless forgetManager() came first.
 */
#include "UserAgentRegistration.h"

#include "RegistrationManager.h"

namespace recon {

UserAgentRegistration::UserAgentRegistration(RegistrationManager& manager,
                                             resip::DialogUsageManager& dum,
                                             ConversationProfileHandle profile)
    : AppDialogSet(dum), mManager(&manager), mProfile(profile) {
    manager.registerRegistration(*this);
}

UserAgentRegistration::~UserAgentRegistration() {
    if (mManager) mManager->unregisterRegistration(*this);
}

void UserAgentRegistration::end() {
    mIsUnwanted = true;
    // Emptied before the call, so that a second end() finds no handle to end. mIsUnwanted stays
    // set for onRegistered(), which comes back here with a late handle.
    const auto registration = std::exchange(mRegistration, {});
    if (registration.isValid()) registration->end();
}

void UserAgentRegistration::onRegistered(resip::ClientRegistrationHandle registration) {
    mRegistration = registration;
    if (mIsUnwanted) end();
}

}  // namespace recon
