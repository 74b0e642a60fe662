/*
 * Starts, finds and ends the registrations of conversation profiles, with one entry per profile in
 * a map that does not own them. A registration goes to the dialog layer when it is made; entries
 * come and go through registerRegistration and unregisterRegistration. Results from the dialog
 * layer are logged, and a success is handed to the registration it belongs to.
 */
#include "RegistrationManager.h"

#include "ConversationManager.h"
#include "UserAgentLog.h"
#include "UserAgentRegistration.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SipMessage.h"

namespace recon {
RegistrationManager::~RegistrationManager() {
    // The registrations can outlive the manager, so each must drop its reference to it here.
    for (const auto& [profile, registration] : mRegistrations) registration->forgetManager();
}

void RegistrationManager::addRegistration(ConversationProfileHandle handle) {
    const auto profile = mManager.getConversationProfile(handle);
    // A registration time of 0 means that this profile does not register.
    if (!profile || !isRegistrationEnabled() || !profile->getDefaultRegistrationTime()) return;
    mManager.setIncomingConversationProfile(profile->getDefaultFrom().uri(), handle);
    resip::DialogUsageManager& dum = mManager.dum();
    auto registration = std::make_unique<UserAgentRegistration>(*this, dum, handle);
    dum.send(dum.makeRegistration(profile->getDefaultFrom(), profile, registration.release()));
}

void RegistrationManager::removeRegistration(ConversationProfileHandle profile) {
    const auto entry = mRegistrations.find(profile);
    // The entry stays until unregisterRegistration takes it out.
    if (entry != mRegistrations.end()) entry->second->end();
}

void RegistrationManager::registerRegistration(UserAgentRegistration& registration) {
    mRegistrations[registration.profile()] = &registration;
}

void RegistrationManager::unregisterRegistration(UserAgentRegistration& registration) {
    const auto entry = mRegistrations.find(registration.profile());
    // A newer registration may have taken the profile's place; the older one must not remove it
    // when it leaves.
    if (entry != mRegistrations.end() && entry->second == &registration) {
        mRegistrations.erase(entry);
    }
}

void RegistrationManager::onSuccess(resip::ClientRegistrationHandle registration,
                                    const resip::SipMessage& response) {
    LOG_AT(Info, kUserAgentLog, "onSuccess(ClientRegistrationHandle): " << response);
    // Null if the dialog set is of another kind; then the success is only logged.
    auto* const owner = dynamic_cast<UserAgentRegistration*>(registration->getAppDialogSet().get());
    if (owner) owner->onRegistered(registration);
}

void RegistrationManager::onFailure(resip::ClientRegistrationHandle,
                                    const resip::SipMessage& response) {
    LOG_AT(Info, kUserAgentLog, "onFailure(ClientRegistrationHandle): " << response);
}

void RegistrationManager::onRemoved(resip::ClientRegistrationHandle,
                                    const resip::SipMessage& response) {
    LOG_AT(Info, kUserAgentLog, "onRemoved(ClientRegistrationHandle): " << response);
}

}  // namespace recon
