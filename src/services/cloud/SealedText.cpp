#include "SealedText.h"

#include "base/LogSubsystem.h"
#include "base/json/WriteMember.h"
#include "net/JwtUtils.h"

namespace Orvane::CloudConnector {

std::string quoted(std::string_view text) {
    std::string result;
    Json::CommandWriter writer(result);
    Json::Write(writer, text);
    return result;
}

std::optional<std::string> sealed(const std::string& text, const std::string& publicKey) {
    resip::Data result;
    if (publicKey.empty() || JwtUtils::encryptWithPublicKey(publicKey, text, result, true) != 0) {
        LOG_AT(Err, LogSubsystem::PUSH_SERVER, "failed to encrypt the body of a request");
        return {};
    }
    return result.toString();
}

}  // namespace Orvane::CloudConnector
