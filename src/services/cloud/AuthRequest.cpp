#include "AuthRequest.h"

#include "CloudRequests.h"
#include "SealedText.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "net/CurlTrace.h"
#include "platform/DeviceUuid.h"

namespace Orvane::CloudConnector {
namespace {

using Result = AuthRequest::Result;

constexpr const char* kWhere = "CloudServerConnection::AuthRequestor::postAuthRequest(): ";

/// Whoever cannot answer now has refused nobody: after a change of the network all of an office
/// come at once (RFC 9110, 15.5.9 and 15.6; RFC 6585, 4; RFC 8470, 5.2).
bool asksToComeLater(int status) {
    return status >= 500 || status == 408 || status == 425 || status == 429;
}

Result read(const CloudRequests::Answer& answer) {
    if (answer.status != 200) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "failure response: " << answer.status);
        return {asksToComeLater(answer.status) ? Result::Unreachable : Result::Refused, "",
                "response: " + std::to_string(answer.status) + ": " + answer.body};
    }
    // As from a proxy whose server is away: nobody has refused the user.
    if (answer.body.empty()) return {Result::Unreachable, "", "the answer is empty"};
    rapidjson::Document document;
    if (!Json::parse(answer.body, document)) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "response parse error");
        return {Result::Refused, "", ""};
    }
    const rapidjson::Value* const token = Json::findMember(document, "token");
    if (!token || !token->IsString()) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "response missing token");
        return {Result::Refused, "",
                R"(incomplete response from authentication server, missing "token")"};
    }
    return {Result::Success, std::string(token->GetString(), token->GetStringLength()), ""};
}

}  // namespace

// Servers may depend on the blanks.
std::string AuthRequest::text(const std::string& shownPassword) const {
    orv::string device;
    DeviceUuid::get(device);
    if (device.empty()) device = "00000000-0000-0000-0000-000000000000";
    std::string list;
    for (const std::string& resource : resources) {
        list += (list.empty() ? "" : ", ") + quoted(resource);
    }
    if (!list.empty()) list += ' ';
    return R"({ "username": )" + quoted(username) + R"(, "password": )" + quoted(shownPassword) +
           R"(, "device_uuid": )" + quoted(device.view()) + R"(, "requested_resources": [)" + list +
           "] }";
}

Result AuthRequest::send(CloudRequests& requests) const {
    CloudRequests::Post post{.url = url,
                             .body = text(password),
                             .timeoutSeconds = timeoutSeconds,
                             .ignoreCertVerification = ignoreCertVerification,
                             .isTraced = true};
    if (!serverPublicKey.empty()) {
        const auto body = sealed(post.body, serverPublicKey);
        if (!body) {
            const char* const error = "failed to encrypt add user request body";
            LOG_AT(Err, LogSubsystem::PUSH_SERVER,
                   "CloudServerConnection::AuthRequestor::doAuth(): " << error);
            return {Result::Refused, "", error};
        }
        post.body = *body;
    }
    LOG_AT(Debug, LogSubsystem::PUSH_SERVER,
           kWhere << "auth server url: " << qesh::CurlTrace::withoutUser(url)
                  << " request: " << text("<redacted>"));
    CloudRequests::Answer answer = requests.post(post);
    if (answer.curlCode != 0) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "curlpp exception: " << answer.error);
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "curlpp attempt authentication retry");
        answer = requests.post(post);
    }
    if (answer.curlCode != 0) {
        LOG_AT(Debug, LogSubsystem::PUSH_SERVER, kWhere << "curlpp exception: " << answer.error);
        return {Result::Unreachable, "", "exception: " + answer.error};
    }
    return read(answer);
}

}  // namespace Orvane::CloudConnector
