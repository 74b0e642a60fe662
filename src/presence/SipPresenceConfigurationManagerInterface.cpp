/*
 * Holds one number for each phone, the mapping between canned statuses and presence documents,
 * which the presence module reads when it builds or interprets a document.
 */
#include <orvane/SipPresenceConfigurationManager.h>

#include <atomic>

#include "phone/PhoneInterface.h"

namespace Orvane {
namespace SipPresence {
namespace {

class SipPresenceConfigurationManagerInterface final : public PhoneModule,
                                                       public SipPresenceConfigurationManager {
public:
    explicit SipPresenceConfigurationManagerInterface(PhoneInterface*) {}

    void setCannedStatusMapping(int mapping) override { mMapping = mapping; }
    int getCannedStatusMapping() override { return mMapping; }
    void Release() override { delete this; }

private:
    // Atomic, so one thread may set the mapping while another reads it without a lock.
    // CannedStatusMapping_Standard holds until the first set.
    std::atomic<int> mMapping{CannedStatusMapping_Standard};
};

}  // namespace

SipPresenceConfigurationManager* SipPresenceConfigurationManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<SipPresenceConfigurationManagerInterface>(
        phone, "SipPresenceConfigurationManagerInterface");
}

}  // namespace SipPresence
}  // namespace Orvane
