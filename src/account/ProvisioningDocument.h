#pragma once

#include <orvane/SipAccountSettings.h>

#include "base/json/ReadMember.h"

namespace Orvane {
namespace SipAccount {

/// SipAccountManager::decodeProvisioningResponse. Any thread.
int decodeProvisioningDocument(const orv::string& document,
                               orv::vector<SipAccountSettings>& accounts);

}  // namespace SipAccount

namespace Json {

template <>
void Read(const rapidjson::Value& value, SipAccount::SipAccountSettings& settings);

}  // namespace Json
}  // namespace Orvane
