#pragma once

#include <orvane/RcsCapability.h>
#include <orvane/SipAccountHandler.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {

class Phone;

namespace RcsCapabilityDiscovery {

using SipAccount::SipAccountHandle;

/// What is known of a contact.
struct RcsCapabilityStatus {
    orv::string targetAddress;
    orv::vector<RcsCapability> capabilities;
    bool isRcsCapable = false;     ///< has at least one of them
    std::int64_t lastUpdated = 0;  ///< seconds since 1970; 0: never
};

struct RcsOnContactCapabilityStatusChangedEvent {
    int sipResponseCode = 0;  ///< 200 also when the contact has asked us
    RcsCapabilityStatus status;
};

struct RcsCapabilityDiscoverySettings {
    int overrideDefaults = 0;   ///< 0: the next three have their defaults
    int maxPendingQueries = 0;  ///< contacts asked at once; 1
    int timingParameter = 0;    ///< not used
    int refreshInterval = 0;    ///< ms until a contact is asked again; 300000
    int discoveryMode = 0;      ///< not used
    int discoveryModeParameter = 0;
    /// A contact that cannot be reached right now can still chat, if it could before.
    bool keepChatWhenUnreachable = false;
};

class ORVANE_API RcsCapabilityDiscoveryHandler {
public:
    virtual int onContactCapabilityStatusChanged(
        SipAccountHandle account, const RcsOnContactCapabilityStatusChangedEvent& event) = 0;
    virtual ~RcsCapabilityDiscoveryHandler() = default;
};

/// Finds out what contacts can do, and tells those who ask what this account can do.
///
/// Set a handler before the account is enabled; other calls fail without one. Any thread. What is
/// known of the contacts can be read at once; changes come to the handler.
class ORVANE_API RcsCapabilityDiscoveryManager {
public:
    static constexpr int kCompletedSynchronously = 0;
    static constexpr int kCompletedAsynchronously = 1;

    /// Null for a null phone and for one that ends.
    static RcsCapabilityDiscoveryManager* getInterface(Phone* phone);

    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, RcsCapabilityDiscoveryHandler* handler) = 0;

    /// With what you know of them from before. Whatever is newer counts.
    virtual int addContactsWithStatus(SipAccountHandle account,
                                      const orv::vector<RcsCapabilityStatus>& contacts) = 0;
    virtual int getAllContactCapabilityStatus(SipAccountHandle account,
                                              orv::vector<RcsCapabilityStatus>& contacts) = 0;
    virtual int addContacts(SipAccountHandle account,
                            const orv::vector<orv::string>& addresses) = 0;
    virtual int removeContacts(SipAccountHandle account,
                               const orv::vector<orv::string>& addresses) = 0;
    /// These, and no others.
    virtual int setContacts(SipAccountHandle account,
                            const orv::vector<orv::string>& addresses) = 0;
    /// Asks the contact again, unless it has told within ten seconds. kCompletedSynchronously when
    /// `status` holds what was known before.
    virtual int getContactCapabilityStatus(SipAccountHandle account, const orv::string& address,
                                           RcsCapabilityStatus& status) = 0;

    virtual int setMyCapabilities(SipAccountHandle account,
                                  const orv::vector<RcsCapability>& capabilities) = 0;
    virtual int updateSettings(SipAccountHandle account,
                               const RcsCapabilityDiscoverySettings& settings) = 0;

protected:
    virtual ~RcsCapabilityDiscoveryManager() = default;
};

}  // namespace RcsCapabilityDiscovery
}  // namespace Orvane
