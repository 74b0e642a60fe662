/*
 * Reads account settings from a provisioning document with the shared JSON reader, whose return
 * value goes to the caller unchanged.
 */
#include "ProvisioningDocument.h"

#include "AccountRecords.h"
#include "base/json/ReadSettings.h"

namespace Orvane {
namespace SipAccount {

int decodeProvisioningDocument(const orv::string& document,
                               orv::vector<SipAccountSettings>& accounts) {
    return Json::readSettings(document, "sipAccount", "sipAccountSettings", accounts);
}

}  // namespace SipAccount
}  // namespace Orvane
