#pragma once

#include <orvane/SipConversationSettings.h>

namespace Orvane {
namespace SipConversation {

/// SipConversationManager::decodeProvisioningResponse. Any thread.
int decodeCallSettings(const orv::string& document, orv::vector<SipConversationSettings>& settings);

}  // namespace SipConversation
}  // namespace Orvane
