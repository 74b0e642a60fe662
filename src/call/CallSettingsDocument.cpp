/*
 * Reads call settings from a provisioning document through the shared JSON reader, and returns
 * that reader's result code unchanged.
 */
#include "CallSettingsDocument.h"

#include "CallRecords.h"
#include "base/json/ReadSettings.h"

namespace Orvane {
namespace SipConversation {

int decodeCallSettings(const orv::string& document,
                       orv::vector<SipConversationSettings>& settings) {
    return Json::readSettings(document, "conversation", "conversationSettings", settings);
}

}  // namespace SipConversation
}  // namespace Orvane
