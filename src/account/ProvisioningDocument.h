#pragma once

#include <orvane/SipAccountSettings.h>

namespace Orvane {
namespace SipAccount {

/// SipAccountManager::decodeProvisioningResponse. Any thread.
int decodeProvisioningDocument(const orv::string& document,
                               orv::vector<SipAccountSettings>& accounts);

}  // namespace SipAccount
}  // namespace Orvane
