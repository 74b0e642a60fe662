#pragma once

#include <orvane/RcsCapabilityDiscoveryManager.h>

#include <map>
#include <mutex>

#include "feature/FeatureModule.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {
namespace RcsCapabilityDiscovery {

class RcsCapabilityDiscoveryImpl;

inline std::ostream& operator<<(std::ostream& out,
                                const RcsOnContactCapabilityStatusChangedEvent&) {
    return out << "RcsOnContactCapabilityStatusChangedEvent";
}

/// The module behind RcsCapabilityDiscoveryManager. It keeps what is known of the contacts, for
/// applications to read on their own threads; the accounts' engines find it out.
class RcsCapabilityDiscoveryInterface final
    : public FeatureModule<RcsCapabilityDiscoveryInterface, RcsCapabilityDiscoveryHandler,
                           RcsCapabilityDiscoveryImpl>,
      public RcsCapabilityDiscoveryManager,
      private resip::DeadlineTimerHandler {
public:
    RcsCapabilityDiscoveryInterface(PhoneInterface* phone,
                                    SipAccount::SipAccountInterface* accounts);

    // ---- For the engines, on the worker.

    void onEngineGone(SipAccountHandle account) override;
    RcsCapabilityStatus statusOf(SipAccountHandle account, const orv::string& address) const;
    /// Tells the application, if the contact is still there.
    void updateStatus(SipAccountHandle account, int responseCode,
                      const RcsCapabilityStatus& status);

    // ---- RcsCapabilityDiscoveryManager

    int setHandler(SipAccountHandle account, RcsCapabilityDiscoveryHandler* handler) override;
    int addContactsWithStatus(SipAccountHandle account,
                              const orv::vector<RcsCapabilityStatus>& contacts) override;
    int getAllContactCapabilityStatus(SipAccountHandle account,
                                      orv::vector<RcsCapabilityStatus>& contacts) override;
    int addContacts(SipAccountHandle account, const orv::vector<orv::string>& addresses) override;
    int removeContacts(SipAccountHandle account,
                       const orv::vector<orv::string>& addresses) override;
    int setContacts(SipAccountHandle account, const orv::vector<orv::string>& addresses) override;
    int getContactCapabilityStatus(SipAccountHandle account, const orv::string& address,
                                   RcsCapabilityStatus& status) override;
    int setMyCapabilities(SipAccountHandle account,
                          const orv::vector<RcsCapability>& capabilities) override;
    int updateSettings(SipAccountHandle account,
                       const RcsCapabilityDiscoverySettings& settings) override;

private:
    /// A contact whose response code is 0 has never answered.
    struct Known {
        RcsCapabilityStatus status;
        int responseCode = 0;
    };
    using Contacts = std::map<orv::string, Known>;

    ~RcsCapabilityDiscoveryInterface() override = default;

    void onTimer(unsigned short, void*) override;
    void makeEngine(SipAccount::Account& account) override;
    void forget(SipAccountHandle account);
    // With the lock held; null when no handler was ever set for the account.
    Contacts* contactsOf(SipAccountHandle account);
    void add(SipAccountHandle account, Contacts& contacts, const orv::string& address,
             const RcsCapabilityStatus& status);
    void remove(SipAccountHandle account, Contacts& contacts, const orv::string& address);

    resip::DeadlineTimer mTimer;  ///< once a second while there are engines

    mutable std::mutex mMutex;
    std::map<SipAccountHandle, Contacts> mKnown;  ///< under mMutex
};

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
