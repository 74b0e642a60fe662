#pragma once

#include <orvane/SipAccountSettings.h>

#include "dns/DnsStub.h"
#include "sip/dialog/Profile.h"

namespace Orvane {
namespace SipAccount {

/// Writes what the settings say into the profile of an account's user agent, over whatever stood
/// there. `instanceId` names this device; "" when that is not known. `rinstance` marks the
/// account's contact.
void fillMasterProfile(resip::MasterProfile& profile, const SipAccountSettings& settings,
                       const resip::Data& instanceId, const resip::Data& rinstance);
void applyKeepAliveTimes(resip::MasterProfile& profile, const SipAccountSettings& settings);
/// RFC 5626 ends here: the registrar does not know it.
void switchOffOutbound(resip::MasterProfile& profile, const SipAccountSettings& settings);

/// An account that names no servers uses the system's.
resip::DnsStub::DnsSettings dnsSettingsOf(const SipAccountSettings& settings);

}  // namespace SipAccount
}  // namespace Orvane
