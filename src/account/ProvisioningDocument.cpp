#include "ProvisioningDocument.h"

#include "AccountRecords.h"
#include "base/LogSubsystem.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"

namespace Orvane {
namespace SipAccount {
namespace {

constexpr int kSuccess = 0;
constexpr int kFailure = static_cast<int>(0x80000001);

void warn(std::string_view text) {
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "Invalid provisioning format, " << text);
}

}  // namespace

int decodeProvisioningDocument(const orv::string& document,
                               orv::vector<SipAccountSettings>& accounts) {
    rapidjson::Document root;
    if (!Json::parse(document.view(), root)) {
        warn("parse error occured:" + std::to_string(root.GetParseError()) + "Aborting decode.");
        return kFailure;
    }
    const rapidjson::Value* const list = Json::findMember(root, "sipAccount");
    if (!list) {
        warn("sipAccount node missing. Aborting decode.");
        return kFailure;
    }
    if (!list->IsArray()) {
        warn("sipAccount node not an array. Aborting decode.");
        return kFailure;
    }
    for (const rapidjson::Value& account : list->GetArray()) {
        const rapidjson::Value* const settings = Json::findMember(account, "sipAccountSettings");
        if (!settings) {
            warn("sipAccountSettings node missing.");
        } else if (!settings->IsObject()) {
            warn("sipAccountSettings not an object.");
        } else {
            accounts.push_back({});
            Json::Read(*settings, accounts.back());
        }
    }
    return kSuccess;
}

}  // namespace SipAccount
}  // namespace Orvane
